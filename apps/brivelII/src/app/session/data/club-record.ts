import type { ClubRecord } from '@common/wire/session';
import { noClub } from './club.service';

const records = ['branding', 'registrationSettings', 'clientSettings', 'sitesData', 'partnerData'] as const;

/** The server may leave fields out, and sends some records within a club's as JSON text. */
export function readClubRecord(sent: Partial<ClubRecord>): ClubRecord {
  const club: ClubRecord = { ...noClub, ...sent };
  for (const field of records) {
    const value: unknown = club[field];
    if (typeof value === 'string') Object.assign(club, { [field]: parse(value) });
  }
  club.branding ??= {};
  return club;
}

/** A newer record in place of a known one, with what only the app counts. */
export function renewClubRecord(known: ClubRecord | undefined, sent: Partial<ClubRecord>): ClubRecord {
  const { unreadChatCount, unreadNotificationCount, unreadTotal } = known ?? {};
  return { ...readClubRecord({ ...known, ...sent }), unreadChatCount, unreadNotificationCount, unreadTotal };
}

function parse(text: string): unknown {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' ? (value ?? undefined) : undefined;
  } catch {
    return undefined;
  }
}
