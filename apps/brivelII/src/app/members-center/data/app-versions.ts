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
/** The length of a version such as "3.0.12". */
const ANDROID_VERSION_LENGTH = 6;

/** The latest versions of the app on a member's phones, such as "iOS: 3.1.0, Drd: 3.0.12". */
export function formatAppVersions(versions: Record<string, string> | undefined, plainText = true): string {
  const newestFirst = Object.entries(versions ?? {}).sort(([, versionA], [, versionB]) =>
    versionB.localeCompare(versionA),
  );
  const phoneVersions = newestFirst
    .flatMap(([device, version]) => phoneVersion(device, version) ?? [])
    .slice(0, MAX_VERSIONS);
  if (!phoneVersions.length) return 'N/A';
  if (plainText) return phoneVersions.join(', ');
  return phoneVersions.map((version) => `<span>${escapeMarkup(version)}</span>`).join('');
}

/** The version with the phone's system, such as "iOS: 3.1.0". Undefined if the device isn't a phone. */
function phoneVersion(device: string, version: string): string | undefined {
  if (!version || ignoredDevices.has(device)) return undefined;
  if (appleDevice.test(device)) return `iOS: ${version}`;

  const isAndroidVersion = version.length === ANDROID_VERSION_LENGTH;
  return isAndroidVersion ? `Drd: ${version}` : undefined;
}
