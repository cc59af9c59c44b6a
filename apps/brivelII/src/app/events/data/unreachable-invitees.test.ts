/*
 * These cases run `countUnreachable` against a small club of four people and check the count
 * together with its two flags. Labels and members are built once with just the fields these cases
 * need and are shared by all the cases. Each case then picks who is in the member list and which
 * event they are invited to. The coach is always passed as the person who invites, so the coach
 * never counts, even as a member of the invited team.
 */
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { expect, it } from 'vitest';
import { countUnreachable } from './unreachable-invitees';

/**
 * The values double as label ids. The club is the parent of the other two, so a social for label 1
 * has to reach people who only have label 2 or 3.
 */
const [club, team, other] = [1, 2, 3];
/**
 * A `deletedDate` of -1 marks a label that still exists. Only live labels are used to find the
 * teams below a section, so without this field's value the case with the social could lose its
 * teams.
 */
const labels = [club, team, other].map((contactLabelId) => ({
  contactLabelId,
  parentContactLabelId: contactLabelId === club ? -1 : club,
  deletedDate: -1,
})) as ContactLabel[];

/**
 * The guardians are stored by address book first and by the parent's account second. The 7 in
 * `guardians` therefore has to be the same as the `addressBookId` in `address`. Without a parent
 * the field stays undefined.
 */
const member = (userAccountId: number, contactLabelId: number, contactAccount: boolean, parent?: number) =>
  ({
    userAccountId,
    address: { addressBookId: 7, contactAccount },
    addressLabels: [{ contactLabelId, deletedTimestamp: -1 }],
    guardians: parent ? { 7: { [parent]: { guardian: true } } } : undefined,
  }) as unknown as Contact;

/**
 * The coach is in the invited team, which is what makes the case "a coach alone" meaningful: the
 * list has a matching member, but the exclusion of the own id leaves nobody.
 */
const coach = member(1, team, false);
/**
 * The one person whom the cases expect to be out of reach. Every expected count of 1 is this
 * member.
 */
const newcomer = member(2, team, true);
/**
 * Has the same `contactAccount` value as the newcomer, but also account 4 as a guardian. The child
 * counts as reached only if the lookup by id finds that parent in the member list.
 */
const child = member(3, team, true, 4);
/**
 * Belongs to the other team, so an event for label 2 doesn't invite this person through a label.
 * That makes the parent usable as a guest who is invited by account id alone.
 */
const parent = member(4, other, false);
const people = [coach, newcomer, child, parent];

// Each row has a name, the event's fields, the member list, the expected count and the flag that
// should be true, where an empty text means neither. In the second row the newcomer and the child
// are invited and one is out of reach, so the count is 1 but `isAll` is false. In the first row
// the newcomer is the only one invited besides the coach, so the same count of 1 means all.
it.each<[string, Partial<EventFixture>, Contact[], number, 'all' | 'nobody' | '']>([
  ['a team of newcomers', { contactLabelIds: [team] }, [coach, newcomer, parent], 1, 'all'],
  ['a child whose parent reads for them', { contactLabelIds: [team] }, people, 1, ''],
  ['a coach alone', { contactLabelIds: [team] }, [coach], 0, 'nobody'],
  ['a social of the whole club', { eventType: 'Social', contactLabelIds: [club] }, people, 1, ''],
  [
    'a guest who hears',
    {
      contactLabelIds: [team],
      eventUsersData: { data: [{ userAccountId: 4 }] } as EventFixture['eventUsersData'],
    },
    [coach, newcomer, parent],
    ...([1, ''] as const),
  ],
])('counts the invited people whom the club can’t reach: %s', (_, fields, members, count, who) => {
  // The row's fields come after the default type, so the social replaces `Training`. The other
  // rows keep a type that invites only the labels named in the event, not those below them.
  const event = { eventType: 'Training', ...fields } as EventFixture;
  // The comparison covers the whole result, so both flags are checked in every row. With nobody
  // invited, `isAll` has to be false although 0 unreachable people equal 0 invited ones.
  expect(countUnreachable(event, members, labels, coach.userAccountId)).toEqual({
    count,
    isAll: who === 'all',
    isNobody: who === 'nobody',
  });
});
