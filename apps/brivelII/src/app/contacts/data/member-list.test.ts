/*
 * Checks the filters, the sorting and the search of the member list with a few made-up members.
 * Their names, ages, roles and joining times are chosen so that each setting changes who is shown
 * or in which order.
 */
import { HOUR_MS } from '@common/time';
import type { Contact, ContactsFilter } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { defaultContactsFilter } from './contacts-filter';
import { createMemberSearch, filterMembers, joinedDays } from './member-list';

const ago = (time: number) => ({ createdTimestamp: Date.now() - time, contactAccount: false });
const on = (...roles: string[]) => roles.map((name) => ({ deletedTimestamp: -1, clubRole: { name } }));
const member = (name: string, more: object = {}) => {
  const [firstName, lastName] = name.split(' ');
  // The id is the length of the name, so "ann Zed" and "Bo Moss" share the id 7, and a search for
  // 7 finds both.
  const base = {
    userAccountId: name.length,
    dob: '',
    address: ago(900 * HOUR_MS),
    addressLabels: on('Player'),
  };
  return { firstName, lastName, ...base, ...more } as unknown as Contact;
};

const members = [
  member('Cy Abbot', { dob: '01/01/2020', address: ago(2 * HOUR_MS) }),
  member('ann Zed', { dob: '01/01/1980', addressLabels: on('Guardian') }),
  member('Bo Moss', {
    address: { ...ago(50 * HOUR_MS), contactAccount: true },
    addressLabels: on('Guardian', 'Player'),
  }),
];
const names = (filter: Partial<ContactsFilter>) =>
  filterMembers(members, { ...defaultContactsFilter, ...filter }).map(({ firstName }) => firstName);

it.each<[Partial<ContactsFilter>, string[]]>([
  [{}, ['ann', 'Bo', 'Cy']],
  [{ defaultSort: 'lastFirst' }, ['Cy', 'Bo', 'ann']],
  [{ sortBy: 'Joined' }, ['Cy', 'Bo', 'ann']],
  [{ filterAge: 'Under18' }, ['Cy']],
  [{ filterAge: 'Over18' }, ['ann', 'Bo']],
  [{ showInvited: false }, ['ann', 'Cy']],
  [{ showGuardians: false }, ['Bo', 'Cy']],
])('filters and sorts members by %o', (filter, shown) => {
  expect(names(filter)).toEqual(shown);
});

it('counts parts of the first day, and finds members by name, team or id', () => {
  // 6 of 24 hours are 0.25 days. 92 hours are about 3.83 days, which is rounded to 4.
  expect([6, 92].map((time) => joinedDays({ address: ago(time * HOUR_MS) as Contact['address'] }))).toEqual([
    0.25, 4,
  ]);
  const search = createMemberSearch(({ teams = '' }) => teams).find;
  const found = (term: string) => search(members, term).map(({ firstName }) => firstName);
  expect(found('   ')).toHaveLength(3);
  expect([found('o mo'), found('7'), found('ZÉD')]).toEqual([['Bo'], ['ann', 'Bo'], ['ann']]);
  // Team names arrive with escaped characters, but people type plain ones.
  const teams = member('Di Moor', { teams: 'Men&#39;s 1sts, Boys &amp; Girls' });
  expect(["men's 1", 'boys & g'].map((term) => search([teams], term).length)).toEqual([1, 1]);

  const reached = { email: 'noor@club.example', mobiles: [{ number: '+447700900001' }] };
  const noor = member('Noor Haddad', { ...reached, teams: 'Women’s 2nds' });
  expect(search([member('小龍 李')], '李小龍')).toHaveLength(1);
  // The phone number matches without its leading zero, as 7700900001 is part of 447700900001.
  // "noor moss" finds nobody, because every word must match.
  const terms = ['haddad noor', '2nds noor', 'noor@club', '07700 900001', 'noor moss', '07700 900002'];
  expect(terms.map((term) => search([noor], term).length)).toEqual([1, 1, 1, 1, 0, 0]);
});
