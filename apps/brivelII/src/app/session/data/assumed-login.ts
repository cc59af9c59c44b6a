import { MINUTE_MS } from '@common/time';

/** The content of a link with which an administrator sees the app as another member. */
export interface AssumedLogin {
  userAccountId: number;
  userHash: string;
  lastClubCode: string;
  /** The time at which the link was created, with its digits reversed. */
  key: string;
}

const path = '/logAdminIn/';
const lasts = 5 * MINUTE_MS;

const reversed = (text: string) => [...text].reverse().join('');

export function assumeLink({ userAccountId, userHash, lastClubCode }: Omit<AssumedLogin, 'key'>): string {
  const parts = [userAccountId, userHash, lastClubCode, reversed(String(Date.now()))];
  return path + parts.map((part) => encodeURIComponent(part)).join('/');
}

export function isFresh({ key }: AssumedLogin): boolean {
  return Math.abs(Date.now() - Number(reversed(key) || NaN)) < lasts;
}

export function readAssumeLink(address: string): AssumedLogin | undefined {
  if (!address.startsWith(path)) return undefined;
  const [userAccountId, userHash = '', lastClubCode = '', key = ''] = address
    .slice(path.length)
    .split('/')
    .map(decodeURIComponent);
  return { userAccountId: Number(userAccountId), userHash, lastClubCode, key };
}

/**
 * The link is removed from the address at once, so that its credential doesn't get into the history, a log or another
 * service.
 */
export const assumedLogin = readAssumeLink(location.pathname);
if (assumedLogin) {
  history.replaceState(null, '', path.slice(0, -1));
}
