import type { ClubRecord } from '@common/wire/session';
import { noClub } from './club.service';

const nestedRecordFields = [
  'branding',
  'registrationSettings',
  'clientSettings',
  'sitesData',
  'partnerData',
] as const;

/** Completes a club's record from the server, which may lack some fields and contain nested records as JSON text. */
export function completeClubRecord(sent: Partial<ClubRecord>): ClubRecord {
  const club: ClubRecord = { ...noClub, ...sent };
  for (const field of nestedRecordFields) {
    const value: unknown = club[field];
    if (typeof value === 'string') {
      Object.assign(club, { [field]: parseNestedRecord(value) });
    }
  }
  club.branding ??= {};
  return club;
}

/** Updates a club's record, and keeps the fields that only the app knows, such as the number of unread messages. */
export function mergeClubRecord(known: ClubRecord | undefined, sent: Partial<ClubRecord>): ClubRecord {
  const { unreadChatCount, unreadNotificationCount, unreadTotal, localGroupIcon } = known ?? {};
  const renewed = completeClubRecord({ ...known, ...sent });
  return {
    ...renewed,
    unreadChatCount,
    unreadNotificationCount,
    unreadTotal,
    // The copy on the device can only be used if the club still has the same logo.
    localGroupIcon: known && logoOf(known) === logoOf(renewed) ? localGroupIcon : undefined,
  };
}

const logoOf = ({ branding, groupIcon }: ClubRecord) => branding?.logo || groupIcon;

function parseNestedRecord(text: string): unknown {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' ? (value ?? undefined) : undefined;
  } catch {
    return undefined;
  }
}
