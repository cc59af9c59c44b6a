import type { ClubRecord } from '@common/wire/session';
import { noClub } from './club.service';

const records = ['branding', 'registrationSettings', 'clientSettings', 'sitesData', 'partnerData'] as const;

/** The server may leave fields out, and sends some records within a club's as JSON text. */
export function readClubRecord(sent: Partial<ClubRecord>): ClubRecord {
  const club: ClubRecord = { ...noClub, ...sent };
  for (const field of records) {
    const value: unknown = club[field];
    if (typeof value === 'string') {
      Object.assign(club, { [field]: parse(value) });
    }
  }
  club.branding ??= {};
  return club;
}

/** A newer record in place of a known one, with what only the app counts. */
export function renewClubRecord(known: ClubRecord | undefined, sent: Partial<ClubRecord>): ClubRecord {
  const { unreadChatCount, unreadNotificationCount, unreadTotal, localGroupIcon } = known ?? {};
  const renewed = readClubRecord({ ...known, ...sent });
  return {
    ...renewed,
    unreadChatCount,
    unreadNotificationCount,
    unreadTotal,
    // The device's copy is one of the logo that the club had.
    localGroupIcon: known && logoOf(known) === logoOf(renewed) ? localGroupIcon : undefined,
  };
}

const logoOf = ({ branding, groupIcon }: ClubRecord) => branding?.logo || groupIcon;

function parse(text: string): unknown {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' ? (value ?? undefined) : undefined;
  } catch {
    return undefined;
  }
}
