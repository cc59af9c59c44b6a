/*
 * Checks how the edits of two people to the same menu, settings or lists are combined, and how
 * menu links, publishing and redirects follow the pages. The merge tests start from a common
 * earlier state, derive `mine` and `theirs` from it, and compare the merged result. That earlier
 * state is what tells an entry that one person has added from an entry that the other has deleted.
 * Menu entries also carry edit times, which decide between versions when no earlier state is
 * given.
 */
import { hasConflict, mergeChanges } from '@common/merge-changes';
import type { MenuItem, SiteMenu, SitePage } from '@common/wire/website';
import { expect, it } from 'vitest';
import {
  changeItemsAt,
  createDefaultFooter,
  createDefaultHeader,
  createMenuItem,
  mergeMainMenu,
  mergeTree,
  updateMenuLinks,
} from './menu-tree';
import { createRedirectRules, itemsToPublish } from './publish-routes';

/**
 * The uuid doubles as the visible text, so that `names` shows which entry ended up where. `more`
 * is spread last and can replace any of these values.
 */
const item = (uuid: string, orderIndex: number, stamp: number, more: Partial<MenuItem> = {}): MenuItem => ({
  ...createMenuItem(orderIndex),
  uuid,
  anchorText: uuid,
  lastEditedTimestamp: stamp,
  ...more,
});
/**
 * Writes a menu tree as one line, such as 'home club(about join) news'. An empty submenu would
 * appear as 'club()', because an empty list is truthy.
 */
const names = (items: MenuItem[]): string =>
  items.map((one) => one.anchorText + (one.subMenuItems ? `(${names(one.subMenuItems)})` : '')).join(' ');

/**
 * The state from which both people start. Its entries have the edit time 1, so the times from 5 to
 * 9 in the tests below count as later edits.
 */
const known = [
  item('home', 0, 1),
  item('club', 1, 1, { subMenuItems: [item('about', 0, 1), item('join', 1, 1)] }),
  item('news', 2, 1),
];

// Each row contains the title, my change, the other person's change and the expected menu. Both
// changes receive the same `known` list, so they must return new lists instead of modifying it.
it.each<[string, (items: MenuItem[]) => MenuItem[], (items: MenuItem[]) => MenuItem[], string]>([
  [
    'keeps the entries that both people have added',
    (a) => [...a, item('x', 3, 5)],
    (a) => [...a, item('y', 3, 6)],
    'home club(about join) news x y',
  ],
  [
    'deletes the entries that either person has deleted',
    (a) => a.slice(0, 2),
    (a) => a.slice(1),
    'club(about join)',
  ],
  [
    'keeps a deleted entry if the other person has edited it since',
    (a) => a.slice(0, 2),
    (a) =>
      a.map((one) => (one.uuid === 'news' ? { ...one, anchorText: 'News!', lastEditedTimestamp: 7 } : one)),
    'home club(about join) News!',
  ],
  [
    'deletes an entry even if the other person has moved it',
    (a) => changeItemsAt(a, [], ([home, club, news]) => [news, home, club] as MenuItem[], 9),
    (a) => changeItemsAt(a, [], (all) => all.slice(1), 8),
    'news club(about join)',
  ],
  [
    'keeps changes to different entries of the same submenu',
    (a) => changeItemsAt(a, ['club'], (below) => below.filter(({ uuid }) => uuid !== 'join'), 8),
    (a) => changeItemsAt(a, ['club'], (below) => [...below, item('ground', 2, 7)], 7),
    'home club(about ground) news',
  ],
  [
    'keeps the other person’s new order',
    (a) => a,
    (a) => changeItemsAt(a, [], ([home, club, news]) => [news, home, club] as MenuItem[], 9),
    'news home club(about join)',
  ],
])('%s', (_, mine, theirs, merged) => {
  // Without the third argument, a missing entry would be ambiguous. 'home' is in `known` but not
  // in one of the versions, so it was deleted. 'x' isn't in `known`, so it was added and stays.
  expect(names(mergeTree(mine(known), theirs(known), known))).toBe(merged);
});

it('shows an entry only once if one person moves it to another level while another renames it', () => {
  const [home, club, news] = known as [MenuItem, MenuItem, MenuItem];
  const renamed = [home, club, { ...news, anchorText: 'News!', lastEditedTimestamp: 8 }];
  const moved = changeItemsAt([home, club], ['club'], (below) => [...below, news], 9);
  for (const [mine, theirs] of [
    [renamed, moved],
    [moved, renamed],
  ] as const) {
    // The place comes from the move and the text from the rename, whichever person did which. The
    // renamed version still has the entry at the top level, so merging each level on its own could
    // show it twice.
    expect(names(mergeMainMenu(mine, theirs, known))).toBe('home club(about join News!)');
  }
  // One person moves the entry, and another person deletes it.
  expect(names(mergeMainMenu(moved, [home, club], known))).toBe('home club(about join)');
  // Swapping the two sides must not bring the entry back: a deletion wins over a move.
  expect(names(mergeMainMenu([home, club], moved, known))).toBe('home club(about join)');
});

it('updates links after a page has moved, and removes them after it was deleted', () => {
  // This link has no leading slash, while the header's link to the same page is '/stories'. Both
  // must be recognised as links to 'stories'.
  const linked = known.map((one) => (one.uuid === 'news' ? { ...one, page: 'stories' } : one));
  const menu: SiteMenu = {
    mainMenu: linked,
    header: { ...createDefaultHeader(), menuLinks: [item('old', 0, 1, { page: '/stories' })] },
    footer: { ...createDefaultFooter(), joinLink: item('join', 0, 1, { page: 'joining' }) },
    editedTimestamp: 1,
  };
  // If no link leads to the page, the same object is returned rather than a copy.
  expect(updateMenuLinks(menu, 'elsewhere')).toBe(menu);
  // The last argument becomes the edit time of the changed entries, so that a later merge treats
  // the new address as a recent edit.
  const moved = updateMenuLinks(menu, 'stories', 'ourNews', 9);
  expect([moved.mainMenu[2], moved.header.menuLinks[0]]).toMatchObject([
    { page: 'ourNews', lastEditedTimestamp: 9 },
    { page: 'ourNews' },
  ]);
  // The footer only links to 'joining', so it keeps its identity.
  expect(moved.footer).toBe(menu.footer);
  // Without a new address, the page counts as deleted. The first call removes the links to
  // 'stories', the second one handles the footer's link.
  const gone = updateMenuLinks(updateMenuLinks(menu, 'stories'), 'joining');
  expect(names(gone.mainMenu)).toBe('home club(about join)');
  // Entries of lists disappear, but the footer has a single join link, which stays with an empty
  // page.
  expect(gone).toMatchObject({ header: { menuLinks: [] }, footer: { joinLink: { page: '' } } });
});

it('keeps the later edit of an entry, even if it switches something off', () => {
  const mine = [item('home', 0, 100, { showIcon: true })];
  const theirs = [item('home', 0, 200, { showIcon: false })];
  // No earlier state is passed here, so the edit time decides: 200 is later than 100, and the icon
  // is off. Combining the switches with "or" would wrongly leave it on.
  expect(mergeTree(mine, theirs)[0]?.showIcon).toBe(false);
  expect(mergeTree(mine, [item('home', 0, 100)])[0]?.showIcon).toBe(true);
});

it('keeps a setting that somebody else has just switched on for the first time', () => {
  type Settings = { colour: string; accessible?: boolean };
  const before: Settings = { colour: 'red' };
  // `accessible` is missing from my version only because it didn't exist before. This must not be
  // taken for a deletion.
  const merged = mergeChanges(before, { colour: 'blue' }, { colour: 'red', accessible: true });
  expect(merged).toEqual({ colour: 'blue', accessible: true });
});

it('keeps another person’s new order of a list if only a name was changed here', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((uuid) => ({ uuid, name: uuid })) as [object, object, object];
  const renamed = { uuid: 'b', name: 'B' };
  const added = { uuid: 'x', name: 'x' };
  // The result has their order c, a, b and my new name for `b`. The added entry is in second
  // place, as in my list.
  expect(mergeChanges([a, b, c], [a, added, renamed, c], [c, a, b])).toEqual([c, added, a, renamed]);
  // If both people have reordered the list, my order wins.
  expect(mergeChanges([a, b, c], [c, b, a], [b, a, c])).toEqual([c, b, a]);
  // Plain values are merged too, including 0: their order 5, 0 is kept, and my 9 is added.
  expect(mergeChanges([0, 5], [0, 5, 9], [5, 0])).toEqual([5, 0, 9]);
  // Two different new orders are a conflict. In the next line, the other person has only appended
  // an entry, which isn't one.
  expect(hasConflict([a, b, c], [c, b, a], [b, a, c])).toBe(true);
  expect(hasConflict([a, b, c], [c, b, a], [a, b, c, added])).toBe(false);
  // An entry that somebody else has inserted before `b` stays before `b`.
  expect(mergeChanges([a, b], [a, b, c], [a, added, b])).toEqual([a, added, b, c]);
});

it('does not publish drafts and internal reports of teams', () => {
  const page = (url: string, data: object) => ({ url, data, editedTimestamp: 1, deleted: -1 }) as SitePage;
  const pages = [
    page('about', {}),
    page('draft', { isDraft: true }),
    page('events/reports/7', { eventFixtureId: 7 }),
    page('events/reports/8', { eventFixtureId: 8, visible: 'public' }),
  ];
  const none = { editedTimestamp: 1, lastPublishedTimestamp: 2 } as never;
  // `flatMap` drops items of other types and narrows the type, so that `data.url` can be read.
  const due = itemsToPublish(pages, [], none, undefined).flatMap((item) =>
    item.type === 'Page' ? item.data.url : [],
  );
  // Report 7 belongs to a fixture but isn't marked as public, so it is left out like the draft.
  // Report 8 is public.
  expect(due).toEqual(['about', 'events/reports/8']);
});

it('merges the changes of two people field by field', () => {
  const before = { colour: 'red', accounts: { x: '', y: 'us' }, links: [{ uuid: 'a', to: 1 }] };
  const mine = { ...before, accounts: { x: 'new', y: 'us' }, links: [] };
  const theirs = { ...before, colour: 'blue', links: [...before.links, { uuid: 'b', to: 2 }] };
  expect(mergeChanges(before, mine, theirs)).toEqual({
    colour: 'blue',
    accounts: { x: 'new', y: 'us' },
    links: [{ uuid: 'b', to: 2 }],
  });
});

it.each<[string, object, object, boolean]>([
  ['another field', { name: 'Rovers' }, { isOn: false }, false],
  ['the same field', { name: 'Rovers' }, { name: 'United' }, true],
  ['the same field to the same value', { name: 'Rovers' }, { name: 'Rovers' }, false],
  ['another link', { links: [{ uuid: 'a', to: 'x' }, { uuid: 'b' }] }, { links: [{ uuid: 'a' }] }, false],
  ['the same link', { links: [{ uuid: 'a', to: 'x' }] }, { links: [{ uuid: 'a', to: 'y' }] }, true],
  ['only another field and the time', { editedTimestamp: 2, isOn: false }, { editedTimestamp: 3 }, false],
])('recognises whether somebody else has changed %s', (_, mine, theirs, isOverruled) => {
  const before = { name: 'FC', isOn: true, editedTimestamp: 1, links: [{ uuid: 'a' }, { uuid: 'b' }] };
  // A conflict needs two different new values for the same field. The last row shows that
  // `editedTimestamp` doesn't count, although both people have changed it from 1.
  expect(hasConflict(before, { ...before, ...mine }, { ...before, ...theirs })).toBe(isOverruled);
});

it('merges lists entry by entry, whatever identifies the entries', () => {
  const before = {
    teams: [1, 2],
    people: [{ userAccountId: 7, title: 'Coach' }],
    times: [{ day: 'Monday' }],
  };
  const mine = {
    teams: [2, 1, 3],
    times: [{ day: 'Monday' }, { day: 'Friday' }],
    people: [{ userAccountId: 7, title: 'Head coach' }],
  };
  const theirs = {
    teams: [2, 4],
    times: [],
    people: [
      { userAccountId: 7, title: 'Coach', canMessage: true },
      { userAccountId: 8, title: 'Tea' },
    ],
  };
  // Team 1 is gone because they removed it, while 3 and 4 were added by one person each. Person 7
  // gets my title and their `canMessage`. Monday was deleted by them, and Friday was added by me.
  expect(mergeChanges<object>(before, mine, theirs)).toEqual({
    teams: [2, 3, 4],
    people: [
      { userAccountId: 7, title: 'Head coach', canMessage: true },
      { userAccountId: 8, title: 'Tea' },
    ],
    times: [{ day: 'Friday' }],
  });
});

it('keeps both people’s changes of the same entry', () => {
  const known = [item('matches', 0, 1, { anchorText: 'Matches', page: 'matches' })];
  const change = (more: Partial<MenuItem>, lastEditedTimestamp: number) =>
    known.map((one) => ({ ...one, ...more, lastEditedTimestamp }));
  // Choosing the later version as a whole would lose 'Games', because 6 is later than 5. With the
  // earlier state, both fields survive, and the entry gets the later time.
  const merged = mergeTree(change({ anchorText: 'Games' }, 5), change({ page: 'fixtures' }, 6), known);
  expect(merged).toMatchObject([{ anchorText: 'Games', page: 'fixtures', lastEditedTimestamp: 6 }]);
});

it('redirects old addresses, the longest first, but never those of a live page', () => {
  // `url` is the page's new address, and `currentSiteUrl` is its address on the old website.
  const page = (url: string, currentSiteUrl = '') => ({ url, currentSiteUrl }) as SitePage;
  const pages = [
    page('news', 'https://old.example:80/page.php?id=1'),
    page('history', 'old.example/page.php?id=23'),
    page('contact', 'https://old.example/?p=9#top'),
    page('about', '/about'),
    page('/', 'https://old.example/'),
  ];
  const links = [
    { oldLink: '/news', newLink: 'about' },
    { oldLink: 'a/very/long/one', newLink: 'about' },
    { oldLink: '/x', newLink: '' },
    { oldLink: 'www.old.example/kit', newLink: 'about' },
    { oldLink: 'old.example/cup.html', newLink: 'news' },
    { oldLink: 'index.php/club', newLink: 'about' },
  ];
  // Protocol, host, port and fragment are removed, but the query stays, because it identifies the
  // old page. There are no rules for '/news', '/about' and '/', which are live pages, or for '/x',
  // which has no target. Rules are sorted by the length of `from`: 16 characters, twice 15, then
  // 14, 9, 5 and 4.
  expect(createRedirectRules(pages, links)).toEqual([
    { from: '/a/very/long/one', to: '/about', status: 301 },
    { from: '/page.php?id=23', to: '/history', status: 301 },
    { from: '/index.php/club', to: '/about', status: 301 },
    { from: '/page.php?id=1', to: '/news', status: 301 },
    { from: '/cup.html', to: '/news', status: 301 },
    { from: '/?p=9', to: '/contact', status: 301 },
    { from: '/kit', to: '/about', status: 301 },
  ]);
});
