import { MINUTE_MS } from '@common/time';

/** The content of a link with which an administrator sees the app as another member. */
export interface AssumedLogin {
  userAccountId: number;
  userHash: string;
  lastClubCode: string;
  /** The time at which the link was created, with its digits reversed. */
  key: string;
}

const assumedLoginPath = '/logAdminIn/';
const LINK_LIFETIME_MS = 5 * MINUTE_MS;

const reverseText = (text: string) => [...text].reverse().join('');

/** Writes a time with its digits reversed, as the `key` of a link contains it. */
const encodeTime = (time: number) => reverseText(String(time));
const decodeTime = (key: string) => (key ? Number(reverseText(key)) : NaN);

export function createAssumedLoginLink(member: Omit<AssumedLogin, 'key'>): string {
  const { userAccountId, userHash, lastClubCode } = member;
  const key = encodeTime(Date.now());
  const parts = [userAccountId, userHash, lastClubCode, key];
  return assumedLoginPath + parts.map((part) => encodeURIComponent(part)).join('/');
}

/** Whether the link was created within the last minutes. The clocks of the two devices may differ a little. */
export function isLinkStillValid({ key }: AssumedLogin): boolean {
  const createdAt = decodeTime(key);
  const age = Math.abs(Date.now() - createdAt);
  return age < LINK_LIFETIME_MS;
}

export function parseAssumedLoginLink(path: string): AssumedLogin | undefined {
  if (!path.startsWith(assumedLoginPath)) return undefined;

  const parts = path.slice(assumedLoginPath.length).split('/').map(decodeURIComponent);
  const [userAccountId, userHash = '', lastClubCode = '', key = ''] = parts;
  return { userAccountId: Number(userAccountId), userHash, lastClubCode, key };
}

/**
 * The link with which this window was opened. It is removed from the address at once, so that its credential doesn't
 * get into the history, a log or another service.
 */
export const assumedLogin = parseAssumedLoginLink(location.pathname);
if (assumedLogin) {
  history.replaceState(null, '', assumedLoginPath.slice(0, -1));
}
