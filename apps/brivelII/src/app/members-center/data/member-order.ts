import { daysSince } from '@app/payments/invoices/data/centre-member';
import { ageOf, hasStoppedEmails } from '@common/members';
import type { Contact } from '@common/wire/contacts';

export type MemberSort = 'lastNameFirstName' | 'brivelmail' | 'joined' | 'dob' | 'active';

/** The columns by which the table can be sorted. */
export const sortsByColumn: Partial<Record<string, MemberSort>> = {
  lastName: 'lastNameFirstName',
  brivelmail: 'brivelmail',
  joined: 'joined',
  dob: 'dob',
  active: 'active',
};

const collator = new Intl.Collator();

/** Members without a last name come last. */
const nameForSorting = ({ lastName, firstName }: Contact) =>
  lastName ? `${lastName}${firstName || ''}`.toLowerCase() : 'zzz';

/** Sorts the members. Those with equal values keep their previous order. */
export function sortMembers(
  members: readonly Contact[],
  sort: MemberSort,
  direction: 1 | -1,
  now = Date.now(),
): Contact[] {
  const sortValues: Record<MemberSort, (member: Contact) => string | number> = {
    lastNameFirstName: nameForSorting,
    brivelmail: (member) => `${hasStoppedEmails(member)}${nameForSorting(member)}`,
    joined: ({ address }) => daysSince(address.createdTimestamp, now),
    dob: ({ dob }) => birthTimestamp(dob),
    active: ({ lastActiveTimestamp }) => daysSince(lastActiveTimestamp, now) || 0,
  };
  // Members who get no emails should be at the top at first.
  const beginsWithHighestValue = sort === 'brivelmail';
  const sign = beginsWithHighestValue ? -direction : direction;
  const sortValueOf = sortValues[sort];
  return members
    .map((member) => ({ member, sortValue: sortValueOf(member) }))
    .sort((entryA, entryB) => sign * compareValues(entryA.sortValue, entryB.sortValue))
    .map(({ member }) => member);
}

function compareValues(valueA: string | number, valueB: string | number): number {
  if (typeof valueA === 'number') return valueA - Number(valueB);
  return collator.compare(valueA, String(valueB));
}

/** The value for unknown birthdays, which sorts them before all others. */
const UNKNOWN_BIRTHDAY = -1e15;

function birthTimestamp(dob: string | null): number {
  const age = ageOf(dob);
  if (age === 'Unknown' || age < 1) return UNKNOWN_BIRTHDAY;
  const [day = 1, month = 1, year = 0] = (dob ?? '').split('/').map(Number);
  return Date.UTC(year, month - 1, day);
}
