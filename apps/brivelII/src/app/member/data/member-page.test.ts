/*
 * Checks the pure functions behind the member page with small hand-made contacts and events,
 * without Angular or a server. The contacts hold only a few fields and refer to each other by id,
 * so the tests about families pass a `find` function that looks up relatives in a local list. An
 * id that is missing from that list stands for somebody the reader doesn't know.
 */
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import {
  availabilityByTeam,
  availabilityWindow,
  childrenWithoutOtherGuardian,
  emailRecipientsFor,
  guardiansWithoutOtherChildren,
  mergeNotes,
} from './member-page';

/**
 * One entry of a table of relatives. Several are spread together under 5, the address book id that
 * `person` sets.
 */
const link = (id: number) => ({ [id]: { userAccountId: id } });
/**
 * `more` replaces whole properties, so an `address` given there drops the default `deleted: -1`.
 */
const person = (userAccountId: number, dob: string | null, more: object = {}) =>
  ({
    userAccountId,
    dob,
    addressBookId: 5,
    guardians: {},
    dependants: {},
    address: { deleted: -1 },
    ...more,
  }) as unknown as Contact;
const ids = (contacts: Contact[]) => contacts.map(({ userAccountId }) => userAccountId);

// The columns are the name, the notes as first read, the reader's version, the latest saved
// version and the result. "Tall\nOwes a shirt" starts with "Tall", so only "Owes a shirt" is added
// to the latest notes. "Short" doesn't, so it is added whole.
it.each([
  ['nobody else wrote', 'Tall', 'Tall and left-footed', 'Tall', 'Tall and left-footed'],
  [
    'both added something',
    'Tall',
    'Tall\nOwes a shirt',
    'Tall\nLeft-footed',
    'Tall\nLeft-footed\nOwes a shirt',
  ],
  ['both were the first', '', 'Owes a shirt', 'Left-footed', 'Left-footed\nOwes a shirt'],
  ['one rewrote all', 'Tall', 'Short', 'Tall\nLeft-footed', 'Tall\nLeft-footed\nShort'],
])('merges notes that two people have written at the same time: %s', (_, read, written, latest, both) => {
  expect(mergeNotes(read, written, latest)).toBe(both);
});

it('shows the right weeks around Wednesday, 15 May', () => {
  const zone = 'Europe/London';
  // The week starts on Monday, 13 May. 24 days earlier is Friday, 19 April, and 26 days later is
  // Saturday, 8 June at midnight, which is the end of Friday, 7 June.
  const { from, to } = availabilityWindow(DateTime.fromISO('2024-05-15T18:30', { zone }));
  const day = (time: number) => DateTime.fromMillis(time, { zone }).toFormat('ccc d MMM HH:mm');
  expect([day(from), day(to)]).toEqual(['Fri 19 Apr 00:00', 'Sat 8 Jun 00:00']);
});

it('groups matches by their team and trainings by the member’s team, and lists unknown teams separately', () => {
  const labels = [1, 2].map((contactLabelId) => ({ contactLabelId, deletedDate: -1 }) as ContactLabel);
  const event = (eventType: string, startDate: number, ...contactLabelIds: number[]) =>
    ({ eventType, startDate, contactLabelIds, deletedDate: -1 }) as unknown as EventFixture;
  // Start times are out of order to test the sorting. Teams 77 and 78 have no label.
  const events = [
    event('Fixture', 3, 1),
    event('Fixture', 1, 1, 2),
    event('Fixture', 4, 77),
    event('Fixture', 2, 77),
    event('Fixture', 4, 78),
    event('Training', 5, 1, 2),
    event('Social', 6, 1),
  ];
  const addressLabels = [
    { contactLabelId: 2, deletedTimestamp: -1, clubRole: { name: 'Player', isPlayer: true } },
    { contactLabelId: 78, deletedTimestamp: -1, clubRole: { name: 'Guardian' } },
  ] as Contact['addressLabels'];
  const { fixturesByTeam, trainingByTeam } = availabilityByTeam(events, { addressLabels }, labels);
  const short = (groups: typeof fixturesByTeam) =>
    groups.map((group) => [group.team?.contactLabelId, ...group.events.map(({ startDate }) => startDate)]);
  // Each row is a team id followed by start times. The match of teams 1 and 2 counts for team 1,
  // its first id, although the member plays in team 2. The match of team 78 is missing because the
  // member is only a guardian there.
  expect(short(fixturesByTeam)).toEqual([
    [1, 1, 3],
    [undefined, 2, 4],
  ]);
  expect(short(trainingByTeam)).toEqual([[2, 5]]);
});

it('sends a child’s email to the guardians, and finds children who would be left without one', () => {
  const parent = person(1, '01/01/1980', { dependants: { 5: { ...link(2), ...link(3), ...link(6) } } });
  const gone = person(5, '01/01/1980', { deleted: 1, address: { deleted: 1 } });
  const left = person(6, '01/01/2020', { guardians: { 5: { ...link(1), ...link(5) } } });
  // This father has no rights for the child, so he doesn't get their emails.
  const father = person(7, '01/01/1980');
  const child = person(2, '01/01/2020', {
    guardians: { 5: { ...link(1), 7: { userAccountId: 7, guardian: false } } },
  });
  // Guardian 4 can't be found, but only guardians known to be deleted are ignored, so child 3
  // doesn't count as left alone. Child 6 does, because guardian 5 is deleted.
  const other = person(3, '01/01/2020', { guardians: { 5: { ...link(1), ...link(4) } } });
  const find = (id: number) =>
    [parent, gone, left, father, child, other].find(({ userAccountId }) => userAccountId === id);
  expect(ids(emailRecipientsFor(child, find))).toEqual([1, 2]);
  expect(ids(emailRecipientsFor(parent, find))).toEqual([1]);
  // Somebody of unknown age is treated as a child if they have a guardian.
  expect(ids(emailRecipientsFor({ ...child, dob: null }, find))[0]).toBe(1);
  expect(ids(emailRecipientsFor(person(9, null), find))).toEqual([9]);
  expect(ids(childrenWithoutOtherGuardian(parent, find))).toEqual([2, 6]);
});

it('finds only those guardians who were in the club because of the deleted child', () => {
  const on = (...names: string[]) => ({
    addressLabels: names.map((name) => ({ deletedTimestamp: -1, clubRole: { name } })),
  });
  const child = person(2, '01/01/2020', {
    guardians: { 5: { ...link(1), ...link(3), ...link(4), ...link(6), ...link(8) } },
  });
  const guardian = (id: number, more: object) => person(id, null, { dependants: { 5: link(2) }, ...more });
  // Each guardian but the first has one reason to stay: 3 also plays, 4 has another child, 6 has
  // an administrator's right and 8 has a title. Child 7 must be in the list, as children who can't
  // be found don't count.
  const people = [
    child,
    guardian(1, on('Guardian')),
    guardian(3, on('Guardian', 'Player')),
    guardian(4, { ...on('Guardian'), dependants: { 5: { ...link(2), ...link(7) } } }),
    guardian(6, { ...on(), voucherAdministrator: true }),
    guardian(8, { ...on('Guardian'), address: { clubAccesses: { title: 'Treasurer' } } }),
    person(7, '01/01/2019'),
  ];
  const find = (id: number) => people.find(({ userAccountId }) => userAccountId === id);
  expect(ids(guardiansWithoutOtherChildren(child, find))).toEqual([1]);
});
