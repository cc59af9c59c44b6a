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

const reversed = (text: string) => [...text].reverse().join('');

export function createAssumedLoginLink({
  userAccountId,
  userHash,
  lastClubCode,
}: Omit<AssumedLogin, 'key'>): string {
  const parts = [userAccountId, userHash, lastClubCode, reversed(String(Date.now()))];
  return assumedLoginPath + parts.map((part) => encodeURIComponent(part)).join('/');
}

export function isLinkStillValid({ key }: AssumedLogin): boolean {
  return Math.abs(Date.now() - Number(reversed(key) || NaN)) < LINK_LIFETIME_MS;
}

export function parseAssumedLoginLink(address: string): AssumedLogin | undefined {
  if (!address.startsWith(assumedLoginPath)) return undefined;
  const [userAccountId, userHash = '', lastClubCode = '', key = ''] = address
    .slice(assumedLoginPath.length)
    .split('/')
    .map(decodeURIComponent);
  return { userAccountId: Number(userAccountId), userHash, lastClubCode, key };
}

/**
 * The link is removed from the address at once, so that its credential doesn't get into the history, a log or another
 * service.
 */
export const assumedLogin = parseAssumedLoginLink(location.pathname);
if (assumedLogin) {
  history.replaceState(null, '', assumedLoginPath.slice(0, -1));
}
