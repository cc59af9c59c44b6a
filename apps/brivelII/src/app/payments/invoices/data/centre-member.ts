import { ageOf, parsePosition, relativeIds } from '@common/members';
import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';

/** A member with additional data for the tables. */
export interface TableMember extends Contact {
  guardiansList: Contact[];
  dependantsList: { relationshipType: string; contact: Contact }[];
  /**
   * The number of days since they joined the club, and since they last opened the app. On the first day, these are
   * fractions.
   */
  daysSinceJoined?: number;
  daysSinceActive: number;
  position: { shirtNo?: string | number; position?: string } | '';
}

export function createTableMember(
  contact: Contact,
  addressBookId: number,
  find: (userAccountId: number) => Contact | undefined,
  teams: (contact: Contact) => string,
  now = Date.now(),
): TableMember {
  const { address, guardians, dependants, mobiles } = contact;
  const [first] = mobiles;
  return {
    ...contact,
    guardiansList: relativeIds(guardians, addressBookId).flatMap((id) => find(id) ?? []),
    dependantsList: relativeIds(dependants, addressBookId).flatMap((id) => {
      const relative = find(id);
      const { relationshipType = '' } = dependants?.[addressBookId]?.[id] ?? {};
      return relative ? [{ relationshipType, contact: relative }] : [];
    }),
    email: isMarkedAsDeleted(contact.email) ? '' : contact.email,
    mobiles: isMarkedAsDeleted(String(first?.number ?? '')) ? mobiles.slice(1) : mobiles,
    calculatedAge: ageOf(contact.dob),
    teams: teams(contact),
    daysSinceJoined: daysSince(address.createdTimestamp, now),
    daysSinceActive: daysSince(contact.lastActiveTimestamp, now),
    position: positionAndShirtNumber(contact),
  };
}

/**
 * Whether the server has marked a detail as deleted, such as "noor@club.example_deleted". A name such as "del Gado"
 * doesn't count.
 */
const isMarkedAsDeleted = (text: string | undefined) => /_del(eted)?(?!\p{L})/u.test(text ?? '');

/** The number of days since then: a whole number, or a fraction within the first day. */
export function daysSince(time: number, now = Date.now()): number {
  const days = (now - time) / DAY_MS;
  return Math.round(days) > 0 ? Math.round(days) : Math.round(days * 100) / 100;
}

/** The position and shirt number that the club has entered, or else those from the member's own profile. */
function positionAndShirtNumber(contact: Contact): TableMember['position'] {
  const [club, own] = [contact.address.position, (contact as { position?: unknown }).position].map(
    parsePosition,
  );
  if (!club && !own) return '';
  return {
    shirtNo: club?.shirtNo || own?.shirtNo || '',
    position: club?.position || own?.position || '',
  };
}
