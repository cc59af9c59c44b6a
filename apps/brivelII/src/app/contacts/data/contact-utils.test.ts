/*
 * Checks how members are aged, listed, merged and labelled with their teams, and how their email
 * addresses are kept out of published text. The simpler tests pass small hand-made records to
 * plain functions. The tests of team names sign in to a simulated world, take services from
 * TestBed, enter a club and then advance fake timers, because the address book and labels are read
 * synchronously and must have loaded by then. Where a test changes people in the world, it does so
 * before signing in.
 */
import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { ageOf, isAdult, isAdultMember, isDeletedMember, isListedAsActive } from '@common/members';
import { DAY_MS } from '@common/time';
import type { ClubAccesses, Contact } from '@common/wire/contacts';
import { expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';
import { ContactUtilsService } from './contact-utils.service';
import { linkEmails, removeMemberEmails } from './email-links';
import { mergeContacts } from './merge-contacts';

it('calculates the age today, or on the day that decides who is a junior', () => {
  // Months count from 0, so today is 15 June 2026. Somebody born on 15/06/2008 turns 18 today, and
  // somebody born a day later is still 17. Empty, unreadable and future dates all give 'Unknown'.
  vi.useFakeTimers({ now: new Date(2026, 5, 15) });
  const cutOff = new Date(2025, 8, 1).getTime();
  expect(['15/06/2008', '16/06/2008', '', 'soon', '15/06/2030'].map((dob) => ageOf(dob))).toEqual([
    18,
    17,
    'Unknown',
    'Unknown',
    'Unknown',
  ]);
  // On 1 September 2025 the same person was still 17. A cut-off of 0 gives 18, the age today, so
  // it acts as if no day were set.
  expect([ageOf('15/06/2008', cutOff), ageOf('15/06/2008', 0)]).toEqual([17, 18]);
  // An unknown age counts as adult, so a missing date of birth alone doesn't make somebody a
  // child.
  expect([isAdult('Unknown'), isAdult(17), isAdult(18)]).toEqual([true, false, true]);
  // The outer key of guardians matches addressBookId. With no date of birth, having a guardian
  // there is what makes this member a child; without one, the unknown age counts as adult.
  const child = { dob: '', addressBookId: 1, guardians: { 1: { 7: { userAccountId: 7 } } } };
  expect([isAdultMember(child), isAdultMember({ ...child, guardians: {} })]).toEqual([false, true]);
});

it('distinguishes deleted and inactive members from others', () => {
  // Here -1 means "not deleted" and "not inactive". Any check must compare with it rather than
  // test for truthiness, since a deletion time of 0 still counts as deleted below.
  const address = { deleted: -1, inactive: -1 } as Contact['address'];
  expect(isDeletedMember({ deleted: -1, address })).toBe(false);
  expect(isDeletedMember({ deleted: 5, address })).toBe(true);
  expect(isDeletedMember({ deleted: -1, address: { deleted: 0 } })).toBe(true);

  // Builds a member who became inactive the given number of days ago. The extra fields are spread
  // last, so they can replace the defaults, such as the invitation date of -1.
  const entered = (days: number, more = {}) => ({
    address: {
      ...address,
      contactAccount: true,
      invitationDateTimestamp: -1,
      inactive: Date.now() - days * DAY_MS,
      ...more,
    },
  });
  const since = (days: number) => ({
    createdTimestamp: Date.now() - days * DAY_MS,
    invitationDateTimestamp: Date.now(),
  });
  // Both members became inactive 10 days ago and were invited just now, so only the creation time
  // differs: 10 days ago is still listed, 90 days ago is not.
  expect([since(10), since(90)].map((more) => isListedAsActive(entered(10, more), true))).toEqual([
    true,
    false,
  ]);
  // Without an invitation, the time since becoming inactive decides: 10 days is still listed, 20
  // is not. The second argument is the club's newMembersInactive setting; when it is false, even
  // 20 days is listed.
  expect([entered(10), entered(20)].map((contact) => isListedAsActive(contact, true))).toEqual([true, false]);
  expect(isListedAsActive(entered(20), false)).toBe(true);
});

it('merges new contacts into the stored ones', () => {
  const row = (userAccountId: number, more: object = {}) => ({ userAccountId, ...more }) as Contact;
  const stored = [
    row(1, { portraitSource: 'a', localPortraitSource: 'file', notes: 'old', rowId: 4 }),
    row(2, { portraitSource: 'b', localPortraitSource: 'file' }),
    row(3),
  ];
  const incoming = [
    row(2, { portraitSource: 'new' }),
    row(9, { firstName: 'First' }),
    row(1, { portraitSource: 'a' }),
    row(1, { portraitSource: 'late' }),
  ];
  // An incoming record replaces the stored one, so the old notes disappear, but rowId survives.
  // The local portrait is kept only while portraitSource is unchanged: member 1 keeps 'file',
  // member 2 loses it. Of two incoming records for member 1, the first wins, so 'late' is ignored.
  // Stored order is kept and new members go to the end.
  expect(mergeContacts(stored, incoming)).toEqual([
    { userAccountId: 1, portraitSource: 'a', localPortraitSource: 'file', rowId: 4 },
    { userAccountId: 2, portraitSource: 'new' },
    { userAccountId: 3 },
    { userAccountId: 9, firstName: 'First' },
  ]);
});

it('shows the names of teams and roles as plain text', async () => {
  vi.useFakeTimers();
  const device = await signIn('Noor Haddad');
  const book = TestBed.inject(AddressBookService);
  const labels = TestBed.inject(ContactLabelService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  // Replaces one team's name with markup in a copy, leaving the service's own labels untouched.
  // The result must contain it escaped.
  const current = labels
    .getSeasonContactLabelsById(0)
    .map((label) => (label.name === 'Women’s 2nds' ? { ...label, name: '<img src=x>' } : label));
  const utils = TestBed.inject(ContactUtilsService);
  const [noor] = utils.calcAllTeams(book.getViewAddressBook(), current, book.currentClub.addressBookId);
  expect(noor?.teams).toBe('&lt;img src=x&gt;, Under 12 Otters (Guardian)');

  const [place] = noor?.addressLabels ?? [];
  if (!noor || !place) throw new Error('She is on no team');
  const manager = {
    ...place,
    clubRole: { ...place.clubRole, name: 'Coach', isManager: true, isPlayer: false },
  };
  const both = { ...noor, addressLabels: [manager, place] };
  expect(utils.calcTeams(both, current, book.currentClub.addressBookId)).toContain(' (C)');
  // A label that is shown for registration but not as a team is named only if the member has
  // nothing better: alone it appears, beside a real team it is left out.
  const entry = current.find((label) => label.displayRegistration && !label.displayTeam);
  const joined = { ...place, contactLabelId: entry?.contactLabelId ?? 0 };
  const teamsOf = (...addressLabels: (typeof place)[]) =>
    utils.calcTeams({ ...noor, addressLabels }, current, book.currentClub.addressBookId);
  expect([teamsOf(joined), teamsOf(joined, place)]).toEqual([entry?.name, '&lt;img src=x&gt;']);
});

it.each([
  ['an administrator', 'Gwenllian Prys-Abercrombie', ', 40'],
  ['another mother', 'Grace Park', ''],
])('distinguishes people with the same name by their guardians or age for %s', async (_, reader, age) => {
  vi.useFakeTimers();
  const world = new World();
  const thisYear = new Date().getFullYear();
  const boys = [world.personNamed('Umar Fitzgerald'), world.personNamed('Umar Campbell')] as const;
  const man = world.personNamed('Dai Delacroix');
  // A birthday on 1 January makes the ages exactly 11 and 40 on whatever day the test runs. After
  // these changes all three people share one full name, so the team alone can't tell them apart.
  Object.assign(boys[0], { dob: `01/01/${thisYear - 11}` });
  Object.assign(boys[1], { dob: `01/01/${thisYear - 11}`, lastName: 'Fitzgerald' });
  Object.assign(man, { dob: `01/01/${thisYear - 40}`, firstName: 'Umar', lastName: 'Fitzgerald' });
  const device = await signIn(reader, { world });
  const book = TestBed.inject(AddressBookService);
  const labels = TestBed.inject(ContactLabelService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  // Returns only the inserted values, so the expected results show the guardian's first name or
  // the age without any surrounding wording.
  vi.spyOn(TestBed.inject(LanguageService), 'text').mockImplementation((_key, values = {}) =>
    String(Object.values(values)),
  );
  const contacts = TestBed.inject(ContactUtilsService).calcAllTeams(
    book.getViewAddressBook(),
    labels.getSeasonContactLabelsById(0),
    book.currentClub.addressBookId,
  );
  const teamsOf = ({ userAccountId }: { userAccountId: number }) =>
    contacts.find((contact) => contact.userAccountId === userAccountId)?.teams;
  // Children are told apart by a guardian, and the man by his age, which only the administrator
  // sees. The last person's name is unique, so nothing is added.
  expect([...boys, man, world.personNamed('Zoë O’Brien')].map(teamsOf)).toEqual([
    'Under 12 Otters, Harriet',
    'Under 12 Otters, Leandro',
    `Men’s 1sts${age}`,
    'Under 12 Otters',
  ]);
});

it('hides members’ email addresses in published texts, and fails if it cannot look them up', async () => {
  const member = { userAccountId: 7, firstName: 'Ann', lastName: '<b>Lee</b>' };
  const lookUp = async () => new Map([['ann.lee@club.example', member]]);
  const hide = async (id: number) => `hidden ${id}`;
  // Covers an address in plain text with capitals, one in an existing mailto link, and an
  // outsider's address inside a nested element.
  const text =
    '<p>Write to Ann.Lee@club.example, <a rel="x" href="mailto:ann.lee@club.example">her</a> or <i>bar@pub.technology</i>!</p>';
  const linked = await linkEmails(text, lookUp, hide);
  expect(linked).not.toMatch(/ann\.lee@/i);
  expect(linked.match(/>Message Ann &lt;b&gt;Lee&lt;\/b&gt;</g)).toHaveLength(2);
  // The attribute is set as targetId, but HTML elements store attribute names in lower case.
  expect(linked).toContain('targetid="hidden 7"');
  expect(linked).toContain('<i><a href="mailto:bar@pub.technology">bar@pub.technology</a></i>!');
  // A failed lookup must reject; returning the text instead would publish the addresses in it.
  const broken = async () => Promise.reject(new Error('offline'));
  await expect(linkEmails(text, broken, hide)).rejects.toThrow('offline');
});

it('does not name members who have refused this, and removes their addresses where no link is possible', async () => {
  const member = {
    userAccountId: 7,
    firstName: 'Ann',
    lastName: 'Lee',
    address: { publicationConsent: false },
  };
  // The second address has a letter outside ASCII in its domain, which the pattern must match too.
  const lookUp = async () => new Map(['ann.lee@club.example', 'ann@fc-köln.de'].map((one) => [one, member]));
  const linked = await linkEmails('Ask ann.lee@club.example', lookUp, async () => 'hidden');
  expect(linked).toContain('>Write a message<');
  expect(linked).not.toMatch(/ann/i);
  // Taking out an address leaves two spaces in a row, which are reduced to one. The second text
  // has no member's address and comes back as it was.
  expect(
    await removeMemberEmails(
      ['Ask Ann.Lee@club.example or ann@fc-köln.de now', 'Or bar@pub.example'],
      lookUp,
    ),
  ).toEqual(['Ask or now', 'Or bar@pub.example']);
});

it('calls only full administrators “Administrator”, and others by their post', async () => {
  await signIn('Noor Haddad');
  const addPosts = TestBed.inject(ContactUtilsService).createTeamsAdder([], 1, { showClubPost: true });
  const postsOf = (clubAccesses?: ClubAccesses) =>
    addPosts({
      voucherAdministrator: true,
      addressLabels: [],
      address: { clubAccesses },
    } as unknown as Contact).teams;
  const role = { title: 'Treasurer', roleRef: 'treasurer' } as const;
  // The voucherAdministrator flag is set in all three cases. With noClubAdmin, only the post is
  // shown; a post without that restriction is followed by the administrator title, and no post at
  // all leaves just that title.
  const appointedTreasurer = { ...role, access: { noClubAdmin: true } };
  const founder = role;
  // The texts aren't loaded here, so the titles are their keys.
  const [administrator, treasurer] = ['brivelAdmin', 'treasurer'].map(
    (ref) => `clubTools.roles.refs.${ref}.title`,
  );
  expect([postsOf(), postsOf(appointedTreasurer), postsOf(founder)]).toEqual([
    administrator,
    treasurer,
    `${treasurer}, ${administrator}`,
  ]);
});
