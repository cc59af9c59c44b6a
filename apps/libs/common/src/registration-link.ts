import { decodeUriSafely } from './parse-url';

/** A link in emails and previews that leads a member to the club's registration questions. */
export interface RegistrationLink {
  club: string;
  userAccountId: number;
  /** Signs the member in. */
  userHash: string;
}

const reversed = (text: string) => [...text].reverse().join('');

export function registrationLinkFor({ club, userAccountId, userHash }: RegistrationLink): string {
  const parts = [club, reversed(String(userAccountId)), reversed(userHash)];
  return `/reg/${parts.map((part) => encodeURIComponent(part)).join('/')}`;
}

export function parseRegistrationLink(address: string): RegistrationLink | undefined {
  const [, club, reversedId, reversedHash] = /\/reg\/([^/]+)\/([^/]+)\/([^/]+)\/?$/.exec(address) ?? [];
  if (!club || !reversedId || !reversedHash) return undefined;
  return {
    club: decodeUriSafely(club),
    userAccountId: Number(reversed(decodeUriSafely(reversedId))),
    userHash: reversed(decodeUriSafely(reversedHash)),
  };
}
