import { ageOf, parsePosition, relativeIds } from '@common/members';
import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';

/** A member with additional data for the tables. */
export interface TableMember extends Contact {
  guardiansList: Contact[];
  dependantsList: { relationshipType: string; contact: Contact }[];
  /** The number of days since the member joined the club. On the first day, this is a fraction. */
  daysSinceJoined?: number;
  /** The number of days since the member last opened the app. On the first day, this is a fraction. */
  daysSinceActive: number;
  position: { shirtNo?: string | number; position?: string } | '';
}

export function createTableMember(
  contact: Contact,
  addressBookId: number,
  findContact: (userAccountId: number) => Contact | undefined,
  teamNamesOf: (contact: Contact) => string,
  now = Date.now(),
): TableMember {
  const { address, guardians, dependants, mobiles } = contact;
  const guardianIds = relativeIds(guardians, addressBookId);
  const dependantIds = relativeIds(dependants, addressBookId);
  const isFirstMobileDeleted = isMarkedAsDeleted(String(mobiles[0]?.number ?? ''));
  return {
    ...contact,
    guardiansList: guardianIds.flatMap((id) => findContact(id) ?? []),
    dependantsList: dependantIds.flatMap((id) => {
      const dependant = findContact(id);
      const { relationshipType = '' } = dependants?.[addressBookId]?.[id] ?? {};
      return dependant ? [{ relationshipType, contact: dependant }] : [];
    }),
    email: isMarkedAsDeleted(contact.email) ? '' : contact.email,
    mobiles: isFirstMobileDeleted ? mobiles.slice(1) : mobiles,
    calculatedAge: ageOf(contact.dob),
    teams: teamNamesOf(contact),
    daysSinceJoined: daysSince(address.createdTimestamp, now),
    daysSinceActive: daysSince(contact.lastActiveTimestamp, now),
    position: positionAndShirtNumber(contact),
  };
}

/**
 * Whether the server has marked an email address or a phone number as deleted, such as "noor@club.example_deleted". A
 * name such as "del Gado" doesn't count.
 */
const isMarkedAsDeleted = (text: string | undefined) => /_del(eted)?(?!\p{L})/u.test(text ?? '');

/** The number of days since a time: a whole number, or a fraction on the first day. */
export function daysSince(timestamp: number, now = Date.now()): number {
  const days = (now - timestamp) / DAY_MS;
  const wholeDays = Math.round(days);
  return wholeDays > 0 ? wholeDays : Math.round(days * 100) / 100;
}

/** The position and shirt number that the club has entered, or else those from the member's own profile. */
function positionAndShirtNumber(contact: Contact): TableMember['position'] {
  const clubPosition = parsePosition(contact.address.position);
  const profilePosition = parsePosition((contact as { position?: unknown }).position);
  if (!clubPosition && !profilePosition) return '';

  return {
    shirtNo: clubPosition?.shirtNo || profilePosition?.shirtNo || '',
    position: clubPosition?.position || profilePosition?.position || '',
  };
}
