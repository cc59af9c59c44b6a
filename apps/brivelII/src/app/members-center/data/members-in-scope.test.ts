/*
 * Checks which people the members table lists, how it sorts them, and what its search finds and
 * suggests. One small club of two sections, each with a team, serves the scope and search tests,
 * while the sorting tests build their own people. Results are compared as first names in order, so
 * each expectation checks both the choice of members and their sequence.
 */
import {
  isKeyword,
  searchMembers,
  sortKeywordsFirst,
  suggestKeywords,
} from '@app/payments/invoices/data/member-search';
import { labelsById } from '@common/members';
import { DAY_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { describe, expect, it } from 'vitest';
import { sortMembers } from './member-order';
import { hasIndependentRole, isListedByDefault, membersInScope } from './members-in-scope';

const BOOK = 7;
const [JUNIORS, OTTERS, MENS, FIRSTS] = [1, 2, 3, 4];
/**
 * A `section` of 0 marks a label at the top level. The teams name their section instead, such as
 * Otters under Juniors.
 */
const label = (contactLabelId: number, name: string, section = 0) =>
  ({ contactLabelId, name, parentSectionContactLabelId: section, deletedDate: -1 }) as ContactLabel;
const labels = labelsById([
  label(JUNIORS, 'Juniors'),
  label(OTTERS, 'Under 12 Otters', JUNIORS),
  label(MENS, 'Men'),
  label(FIRSTS, 'Men’s 1sts', MENS),
]);

let next = 100;
/**
 * The role name decides the flags: "Portera" counts as a player, "Coach" as a manager, and
 * "Guardian" as neither. A `deletedTimestamp` of -1 means that the place is still held.
 */
const place = (contactLabelId: number, name = 'Player', deletedTimestamp = -1) => ({
  contactLabelId,
  deletedTimestamp,
  clubRole: { name, isPlayer: ['Player', 'Captain', 'Portera'].includes(name), isManager: name === 'Coach' },
});
/**
 * `more` is spread last and only one level deep, so passing an `address` replaces the whole
 * default address, including `deleted` and `inactive`.
 */
function member(firstName: string, places: ReturnType<typeof place>[], more: object = {}): Contact {
  return {
    userAccountId: next++,
    firstName,
    lastName: 'Ito',
    email: '',
    mobiles: [],
    dob: '',
    deleted: -1,
    addressLabels: places,
    address: { deleted: -1, inactive: -1 },
    lastActiveTimestamp: -1,
    ...more,
  } as unknown as Contact;
}
const names = (members: readonly Contact[]) => members.map(({ firstName }) => firstName);

const child = member('Child', [place(OTTERS)], {
  dob: '09/02/2015',
  mobiles: [{ number: '+447700900008' }],
});
/**
 * Links the guardian to the child by address book and then by user id. The guardian has no place
 * of their own, so this link is the only reason to list them.
 */
const dependants = { [BOOK]: { [child.userAccountId]: { userAccountId: child.userAccountId } } };
/**
 * The last two people are absent in different ways: Former has only a deleted place, while Gone
 * has a live place but a deleted address.
 */
const club = [
  child,
  member('Guardian', [], { dependants }),
  member('Coach', [place(OTTERS, 'Coach')]),
  member('CoachWhoPlays', [place(OTTERS, 'Coach'), place(FIRSTS)]),
  member('Senior', [place(FIRSTS, 'Captain')]),
  member('Former', [place(OTTERS, 'Player', 5)]),
  member('Gone', [place(OTTERS)], { address: { deleted: 9, inactive: -1 } }),
];

describe('the members in the table', () => {
  // An empty set of sections stands for the whole club, not for nobody.
  const whole = { labels, addressBookId: BOOK, sectionIds: new Set<number>() };
  const juniors = { ...whole, sectionIds: new Set([JUNIORS, OTTERS]) };

  // CoachWhoPlays tells the cases apart: they coach the Otters but play for the Men’s 1sts. They
  // drop out of the Juniors section and out of a scope without the men, but stay for the person
  // who manages Juniors.
  it.each([
    ['the whole club', whole, ['Child', 'Guardian', 'Coach', 'CoachWhoPlays', 'Senior']],
    ['a section, where somebody plays before where they help', juniors, ['Child', 'Guardian', 'Coach']],
    [
      'a section without its players',
      { ...whole, excludedIds: new Set([MENS, FIRSTS]) },
      ['Child', 'Guardian', 'Coach'],
    ],
    [
      'what somebody manages, with the guardians',
      { ...whole, managedIds: new Set([JUNIORS]) },
      ['Child', 'Guardian', 'Coach', 'CoachWhoPlays'],
    ],
  ])('shows the right members for %s', (_, scope, expected) => {
    expect(names(membersInScope(club, scope))).toEqual(expected);
  });

  it('can leave out people who are only there for somebody else', () => {
    const parent = member('Parent', [place(OTTERS, 'Guardian')]);
    const keeper = member('Keeper', [place(OTTERS, 'Portera')]);
    // Gone is expected here although `membersInScope` leaves them out, because this check is about
    // roles and not about deleted addresses. Parent's only role is "Guardian", so they are left
    // out despite having a place.
    expect(names([...club, parent, keeper].filter((one) => hasIndependentRole(one, juniors)))).toEqual([
      'Child',
      'Coach',
      'CoachWhoPlays',
      'Gone',
      'Keeper',
    ]);
  });

  // Being inactive hides a member only together with `newMembersInactive`. `waitingData` alone
  // doesn't hide anybody once `acceptedById` is set.
  it.each([
    ['waits', { waitingData: {}, acceptedById: 0 }, {}, false],
    ['was let in', { waitingData: {}, acceptedById: 4 }, {}, true],
    [
      'is inactive in a club that activates its members',
      { inactive: 4 },
      { newMembersInactive: true },
      false,
    ],
    ['is inactive elsewhere', { inactive: 4 }, {}, true],
  ])('decides whether to list a member who %s', (_, address, registrationSettings, isListed) => {
    const one = member('One', [], { address: { deleted: -1, inactive: -1, ...address } });
    expect(isListedByDefault(one, { registrationSettings })).toBe(isListed);
  });
});

describe('the order of members', () => {
  // Months count from zero, so this is 1 June 2026. Passing a fixed time keeps the results
  // independent of the day on which the tests run.
  const now = Date.UTC(2026, 5, 1);
  const one = (firstName: string, lastName: string, stopped: number, dob: string, days: number) =>
    member(firstName, [], {
      lastName,
      dob,
      lastActiveTimestamp: now - days * DAY_MS,
      address: { stopBrivelMailTimestamp: stopped, createdTimestamp: now - days * DAY_MS },
    });
  const people = [
    one('Ann', 'Zed', 5, '1/1/1990', 3),
    one('Bo', '', -1, '', 0.2),
    one('Cy', 'Adams', 5, '1/1/1950', 40),
    one('Di', 'Moore', -1, '1/1/2010', 1),
  ];
  // An empty last name sorts after the others, but an empty birth date sorts first. For
  // "brivelmail", those who stopped emails come first, and ties keep their input order: Ann stays
  // before Cy although Adams precedes Zed.
  it.each([
    ['lastNameFirstName', 1, ['Cy', 'Di', 'Ann', 'Bo']],
    ['lastNameFirstName', -1, ['Bo', 'Ann', 'Di', 'Cy']],
    ['brivelmail', 1, ['Ann', 'Cy', 'Bo', 'Di']],
    ['dob', 1, ['Bo', 'Cy', 'Ann', 'Di']],
    ['active', 1, ['Bo', 'Di', 'Ann', 'Cy']],
  ] as const)('sorts by %s in direction %i', (sort, direction, expected) => {
    expect(names(sortMembers(people, sort, direction, now))).toEqual(expected);
  });
});

describe('the search for members', () => {
  const facts = {
    labels,
    addressBookId: BOOK,
    seasonId: 0,
    signedIds: new Set([child.userAccountId]),
    // Contains only the first name, so a search by phone number has to succeed through `mobiles`:
    // "07700 900 008" is reduced to 7700900008, which is part of the child's 447700900008.
    searchTextOf: ({ firstName }: Contact) => firstName.toLowerCase(),
  };
  // Tags in a list must all match, while "|" separates alternatives within one tag. "lastActive:"
  // without a number finds everybody, because the person may still be typing.
  it.each([
    [['coach'], ['Coach', 'CoachWhoPlays']],
    [
      ['ingroup: Under 12 Otters', '!coach'],
      ['Child', 'Gone'],
    ],
    [['ingroup: Under 12'], []],
    [['oach'], []],
    [
      ['!regFormComplete', 'senior|former'],
      ['Senior', 'Former'],
    ],
    [['lastActive: <31'], []],
    [['07700 900 008'], ['Child']],
    [['+44 (0)7700-900008'], ['Child']],
    [['/02/'], ['Child']],
    [['9/2/2015'], ['Child']],
    [['02/09'], []],
    [['02'], []],
    [['lastActive:'], names(club)],
  ])('the search %j finds %j', (tags, expected) => {
    expect(names(searchMembers(club, tags, facts))).toEqual(expected);
  });

  it('sorts keywords before other text', () => {
    expect(sortKeywordsFirst(['otters', '!isFirstAider', 'smith', 'age: >8'])).toEqual([
      '!isFirstAider',
      'age: >8',
      'otters',
      'smith',
    ]);
    // "Waiting" chooses the list instead of testing members, but it still has to count as a
    // keyword.
    expect(isKeyword('Waiting')).toBe(true);
  });

  it('suggests groups that begin with the typed text', () => {
    // No columns are visible here, so only keywords that aren't tied to a column can be suggested,
    // such as "isFirstAider".
    const offered = (typed: string) =>
      suggestKeywords(typed, {}, ['Under 12', 'Men']).map(({ value }) => value);
    expect(offered('ingroup:')).toEqual(['ingroup: Under 12', 'ingroup: Men']);
    expect(offered('ingroup: un')).toEqual(['ingroup: Under 12']);
    expect(offered('!isfirst')).toEqual(['!isFirstAider']);
  });
});
