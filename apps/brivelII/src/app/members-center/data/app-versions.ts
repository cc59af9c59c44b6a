import { escapeMarkup } from '@app/platform/data/markup';

const apple = /iphone|ipad/i;
/** These entries are browsers, or can't be distinguished from browsers. */
const skipped = new Set([
  'Macintosh',
  'WindowsNT',
  'web',
  'SAMSUNGSMAF',
  'SAMSUNGSMGB',
  'K',
  'motorolaonemacro',
]);
const MOST = 2;

/** The latest versions of the app on a member's phones, such as "iOS: 3.1.0, Drd: 3.0.12". */
export function appVersions(versions: Record<string, string> | undefined, plainText = true): string {
  const told = Object.entries(versions ?? {})
    .sort(([, one], [, other]) => other.localeCompare(one))
    .flatMap(([device, version]) => {
      if (!version || skipped.has(device)) return [];
      if (apple.test(device)) return `iOS: ${version}`;
      return version.length === 6 ? `Drd: ${version}` : [];
    });
  const shown = told.slice(0, MOST);
  const text = plainText
    ? shown.join(', ')
    : shown.map((one) => `<span>${escapeMarkup(one)}</span>`).join('');
  return text || 'N/A';
}
