import { escapeMarkup } from '@app/platform/data/markup';

const appleDevice = /iphone|ipad/i;
/** Names of browsers, and names that can't be distinguished from browsers. Their versions aren't shown. */
const ignoredDevices = new Set([
  'Macintosh',
  'WindowsNT',
  'web',
  'SAMSUNGSMAF',
  'SAMSUNGSMGB',
  'K',
  'motorolaonemacro',
]);
const MAX_VERSIONS = 2;

/** The latest versions of the app on a member's phones, such as "iOS: 3.1.0, Drd: 3.0.12". */
export function formatAppVersions(versions: Record<string, string> | undefined, plainText = true): string {
  const told = Object.entries(versions ?? {})
    .sort(([, one], [, other]) => other.localeCompare(one))
    .flatMap(([device, version]) => {
      if (!version || ignoredDevices.has(device)) return [];
      if (appleDevice.test(device)) return `iOS: ${version}`;
      return version.length === 6 ? `Drd: ${version}` : [];
    });
  const shown = told.slice(0, MAX_VERSIONS);
  const text = plainText
    ? shown.join(', ')
    : shown.map((one) => `<span>${escapeMarkup(one)}</span>`).join('');
  return text || 'N/A';
}
