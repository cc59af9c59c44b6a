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
export function completeClubRecord(sentRecord: Partial<ClubRecord>): ClubRecord {
  const club: ClubRecord = { ...noClub, ...sentRecord };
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
export function mergeClubRecord(
  knownRecord: ClubRecord | undefined,
  sentRecord: Partial<ClubRecord>,
): ClubRecord {
  const { unreadChatCount, unreadNotificationCount, unreadTotal, localGroupIcon } = knownRecord ?? {};
  const newRecord = completeClubRecord({ ...knownRecord, ...sentRecord });
  const hasSameLogo = !!knownRecord && logoOf(knownRecord) === logoOf(newRecord);
  return {
    ...newRecord,
    unreadChatCount,
    unreadNotificationCount,
    unreadTotal,
    // The device's copy of the logo can only be used if the club still has the same logo.
    localGroupIcon: hasSameLogo ? localGroupIcon : undefined,
  };
}

const logoOf = ({ branding, groupIcon }: ClubRecord) => branding?.logo || groupIcon;

/** Returns undefined if the text isn't a JSON object. */
function parseNestedRecord(text: string): unknown {
  try {
    const value: unknown = JSON.parse(text);
    const isRecord = typeof value === 'object' && value !== null;
    return isRecord ? value : undefined;
  } catch {
    return undefined;
  }
}
