/*
 * Checks who can be chosen as a recipient, how a search orders its results, and how a role in a
 * team is put into words. The builders `on`, `member` and `asking` fill in a few fields and cast
 * the result, so the compiler doesn't report a field that is missing. Each picker test reduces the
 * result to ids or first names and compares whole lists, so the order counts as well.
 */
import { roleInTeam } from '@common/role-in-team';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { expect, it } from 'vitest';
import {
  type PickerContext,
  type PickerEntry,
  canContactMembers,
  findReachableMembers,
  searchMembers,
} from './member-picker';

const [quiet, team, joining] = [1, 2, 3];
/**
 * The last label has `displayRegistration` without `displayTeam`. A plain role there is therefore
 * ignored, although the label allows messages.
 */
const labels = [
  { contactLabelId: quiet, deletedDate: -1, displayCommunications: false },
  { contactLabelId: team, deletedDate: -1, displayCommunications: true, displayTeam: true },
  { contactLabelId: joining, deletedDate: -1, displayCommunications: true, displayRegistration: true },
] as Partial<ContactLabel>[] as ContactLabel[];

/**
 * Only "Manager" and "Player" set a flag. Names such as "Coach" leave both false.
 */
const on = (contactLabelId: number, name = 'Player') =>
  ({
    contactLabelId,
    deletedTimestamp: -1,
    clubRole: { clubRoleId: 1, name, isManager: name === 'Manager', isPlayer: name === 'Player' },
  }) as AddressLabel;

/**
 * `more` is spread last and replaces whole fields. A test that passes `address` must repeat the -1
 * values, or the defaults are lost.
 */
const member = (userAccountId: number, fullName: string, more: Partial<Contact> = {}) => {
  const [firstName = '', lastName = ''] = fullName.split(' ');
  const address = { deleted: -1, inactive: -1, acceptedById: 0 };
  const base = { addressBookId: 7, addressLabels: [], dependants: {}, deleted: -1, address };
  return { userAccountId, firstName, lastName, ...base, ...more } as unknown as Contact;
};

/**
 * Without `places`, the person has no role in any team.
 */
const asking = (more: Partial<PickerContext> = {}, ...places: AddressLabel[]): PickerContext => ({
  action: 'newGroup',
  user: { userAccountId: 100, addressLabels: places } as CurrentUser,
  club: {} as ClubRecord,
  labels,
  isAdministrator: false,
  excludedIds: new Set(),
  isManagerOf: () => false,
  ...more,
});

it('offers only members whom the person may contact', () => {
  // Differs from the default address only in `waitingData`, so nothing else can keep member 6 out.
  const waiting = {
    deleted: -1,
    inactive: -1,
    waitingData: {},
    acceptedById: 0,
  } as unknown as Contact['address'];
  const contacts = [
    member(100, 'My Self', { addressLabels: [on(team)] }),
    member(1, 'Team Mate', { addressLabels: [on(team)] }),
    member(2, 'Quiet One', { addressLabels: [on(quiet)] }),
    member(3, 'Quiet Manager', { addressLabels: [on(quiet, 'Manager')] }),
    member(4, 'New Comer', { addressLabels: [on(joining)] }),
    member(5, 'Club Admin', { voucherAdministrator: true }),
    member(6, 'Waits Still', { addressLabels: [on(team)], address: waiting }),
    member(7, 'Gone Away', { addressLabels: [on(team)], deleted: 5 }),
    member(8, 'Keeps Money', {
      address: { deleted: -1, inactive: -1, clubAccesses: { roleRef: 'treasurer' } } as Contact['address'],
    }),
  ];
  const ids = (asked: PickerContext) =>
    findReachableMembers(contacts, asked).map(({ userAccountId }) => userAccountId);

  expect(ids(asking({}, on(team)))).toEqual([1]);
  // A role in a team without messages between members still reaches its manager, 3, but not the
  // other member, 2.
  expect(ids(asking({}, on(quiet)))).toEqual([3]);
  const isQuiet = (id: number) => id === quiet;
  expect(ids(asking({ isManagerOf: isQuiet }, on(quiet, 'Manager')))).toEqual([2, 3]);
  // The head of a section manages its teams without a role in them.
  expect(ids(asking({ isManagerOf: isQuiet }, on(joining, 'Manager')))).toEqual([2, 3, 4]);
  // New members without a team can only write to administrators.
  expect(ids(asking({}, on(joining)))).toEqual([]);
  // A new chat also offers people for questions: 5 as administrator and 8 as treasurer. A new
  // group does so only if members were already chosen.
  expect(ids(asking({ action: 'newChat' }, on(joining)))).toEqual([5, 8]);
  expect([team, joining].map((id) => canContactMembers(asking({}, on(id)).user, labels))).toEqual([
    true,
    false,
  ]);
  // An administrator needs no shared team, but the other filters still apply: 1 is excluded, 6
  // waits, 7 is deleted and 100 is the person.
  expect(ids(asking({ isAdministrator: true, excludedIds: new Set([1]) }))).toEqual([2, 3, 4, 5, 8]);
});

it('searches the section and then the club, and lists people last who are already there', () => {
  const ann = member(1, 'Ann Smith', { teams: 'Colts' });
  const elsewhere = [member(2, 'Bo Smithers'), member(3, 'Cy Smart'), member(44, 'Di Jones')];
  const club = { allMembers: [ann, ...elsewhere], excluded: new Set([2]) };
  const shown = (entries: PickerEntry[]) =>
    entries.map((entry) =>
      'contact' in entry ? entry.contact.firstName + (entry.present ? '!' : '') : entry.heading,
    );

  // One match is fewer than five, so the search goes on in the club. Ann is in both lists but
  // appears once, and Bo moves to the end because 2 is excluded.
  expect(shown(searchMembers('sm', [ann], club))).toEqual([
    'Ann',
    'restofclub',
    'Cy',
    'alreadyInEvent',
    'Bo!',
  ]);
  // Blank text returns the section as it is, without the rest of the club.
  expect(shown(searchMembers('  ', [ann], club))).toEqual(['Ann']);
  expect(shown(searchMembers('colt', [ann]))).toEqual(['Ann']);
  expect(shown(searchMembers('smith a', [ann]))).toEqual(['Ann']);
  const tom = member(5, 'Tom Lee', { teams: 'Men&#39;s 1sts' });
  expect(shown(searchMembers("men's", [ann, tom]))).toEqual(['Tom']);
  // The text is also compared as a number with the whole id.
  expect(shown(searchMembers('44', elsewhere))).toEqual(['Di']);
  expect(shown(searchMembers('isAdmin', [member(9, 'Ed Min', { isAdmin: true }), ann]))).toEqual(['Ed']);
});

it('says which role a member has in a team, and whose guardian they are', () => {
  // Keyed by id, so that several children can be spread into one object.
  const child = (id: number, more = {}) => ({ [id]: { userAccountId: id, dependant: true, ...more } });
  const members = new Map([
    [1, member(1, 'Ann Lee')],
    [2, member(2, 'Tom Lee')],
    [3, member(3, 'Gone Lee', { deleted: 9 })],
  ]);
  const parent = (role: string, links: object) =>
    member(50, 'Pat Lee', {
      addressLabels: [on(team, role)],
      dependants: { 7: links } as Contact['dependants'],
    });
  const here = { contactLabelId: team };
  const mother = { relationshipType: 'Mother' };

  expect(roleInTeam(parent('Player', child(1)), here, members)).toBe('');
  expect(roleInTeam(parent('Coach', child(1, mother)), here, members)).toBe('Coach, Mother of Ann Lee');
  // The deleted child, 3, isn't named.
  expect(roleInTeam(parent('Guardian', { ...child(1), ...child(2), ...child(3) }), here, members)).toBe(
    'Guardian of Ann Lee and Tom Lee',
  );
  expect(roleInTeam(parent('Guardian', {}), here, members)).toBe('Guardian');
});
