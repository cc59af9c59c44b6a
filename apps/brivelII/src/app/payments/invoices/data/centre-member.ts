import { ageOf, parsePosition, relativeIds } from '@common/members';
import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';

/** A member with what tables of all members show. */
export interface CentreMember extends Contact {
  guardiansList: Contact[];
  dependantsList: { relationshipType: string; contact: Contact }[];
  /** Days since they joined the club, and since they last opened the app; parts of a day only for the first one. */
  joinedDays?: number;
  lastActive: number;
  position: { shirtNo?: string | number; position?: string } | '';
}

export function centreMember(
  contact: Contact,
  addressBookId: number,
  find: (userAccountId: number) => Contact | undefined,
  teams: (contact: Contact) => string,
  now = Date.now(),
): CentreMember {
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
    email: isDeletedDetail(contact.email) ? '' : contact.email,
    mobiles: isDeletedDetail(String(first?.number ?? '')) ? mobiles.slice(1) : mobiles,
    calculatedAge: ageOf(contact.dob),
    teams: teams(contact),
    joinedDays: daysSince(address.createdTimestamp, now),
    lastActive: daysSince(contact.lastActiveTimestamp, now),
    position: positionOf(contact),
  };
}

/** The server marks what somebody took away: "noor@club.example_deleted". María del Gado keeps her address. */
const isDeletedDetail = (text: string | undefined) => /_del(eted)?(?!\p{L})/u.test(text ?? '');

/** Whole days, and within the first one its part. */
export function daysSince(time: number, now = Date.now()): number {
  const days = (now - time) / DAY_MS;
  return Math.round(days) > 0 ? Math.round(days) : Math.round(days * 100) / 100;
}

/** What the club knows goes before what the member said of themselves. */
function positionOf(contact: Contact): CentreMember['position'] {
  const [club, own] = [contact.address.position, (contact as { position?: unknown }).position].map(
    parsePosition,
  );
  if (!club && !own) return '';
  return {
    shirtNo: club?.shirtNo || own?.shirtNo || '',
    position: club?.position || own?.position || '',
  };
}
