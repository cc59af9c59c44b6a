/*
 * Checks the tab lists, the page lookup and the mapping from addresses to tabs with plain objects,
 * without a router or rendered components. The lists are compared as one string of names joined by
 * spaces, so a wrong order fails just like a missing tab. The test users build on one another: the
 * manager adds a right to the member, and the administrator adds one to the manager.
 */
import { HOCKEY, SCHOOL } from '@common/sports';
import { expect, it } from 'vitest';
import { hasPage, phoneTabs, tabOf, wideTabs } from './tabs';

const member = { isManager: false, clubAdmin: false, isWebmaster: false };
const manager = { ...member, isManager: true };
const administrator = { ...manager, clubAdmin: true };

// The last row has no `clubEmail` either, but `isWebmaster` is checked first, so `website` appears
// instead of `club-website`.
it.each([
  [member, {}, 'dashboard chats events fundraising'],
  [manager, {}, 'dashboard contacts chats events fundraising'],
  [administrator, {}, 'dashboard contacts chats events manage fundraising club-website'],
  [
    administrator,
    { clubEmail: { general: ['us@club.test'] } },
    'dashboard contacts chats events manage fundraising',
  ],
  [{ ...administrator, isWebmaster: true }, {}, 'dashboard contacts chats events manage fundraising website'],
])('shows the tabs for each role', (rights, sitesData, tabs) => {
  expect(names(wideTabs(rights, { sitesData }))).toBe(tabs);
});

it('shows the team instead of the club if there is only one', () => {
  // Without slides, the list begins with home and notifications, so index 2 is the club or team
  // tab.
  const names = (showClub: boolean, sportCodeId: number) =>
    phoneTabs({ showClub, isManager: true }, { sportCodeId }).map(({ label }) => label)[2];
  expect([names(true, HOCKEY), names(true, SCHOOL), names(false, HOCKEY)]).toEqual([
    'tabs.club',
    'tabs.school',
    'tabs.team',
  ]);
});

it('hides the tab for notifications if they are part of the home page', () => {
  const tabs = (isManager: boolean) =>
    names(phoneTabs({ showClub: true, isManager }, { sportCodeId: HOCKEY }, true));
  expect([tabs(false), tabs(true)]).toEqual([
    'dashboard club chats events',
    'dashboard contacts club chats events',
  ]);
});

// Only the first segment after /app counts, so /app/manage/md/events belongs to `manage` and not
// to `events`.
it.each([
  ['/app/dashboard/s/events/open/7', 'dashboard', 'dashboard'],
  ['/app/events?date=1', 'events', 'events'],
  ['/app/manage/md/events', undefined, 'manage'],
  ['/app/contacts/7', undefined, 'contacts'],
  ['/app/settings', undefined, undefined],
])('finds the tab to which %s belongs', (address, phone, wide) => {
  expect([tabOf(address, true), tabOf(address, false)]).toEqual([phone, wide]);
});

it('finds out whether an area provides a page', () => {
  // `hasPage` checks that a loader exists but doesn't call it, so this one may reject.
  const page = { path: '', loadComponent: () => Promise.reject() };
  const app = [
    { path: 'events', loadComponent: page.loadComponent },
    { path: 'club', children: [{ path: 'team/:id', loadComponent: page.loadComponent }] },
    { path: 'manage', children: [page] },
    { path: ':tab/s', children: [{ path: 'contacts', loadComponent: page.loadComponent }] },
  ];
  // `club` has no default child and `club/team` lacks the id, so neither opens a page.
  // `club/s/contacts` fails under `club` but then matches `:tab/s`.
  const asked = [
    'events',
    'club',
    'club/team/7',
    'club/team',
    'manage',
    'manage/roles',
    'chats',
    'club/s/contacts',
  ];
  const there = asked.filter((name) => hasPage(name, [{ path: 'app', children: app }]));
  expect(there).toEqual(['events', 'club/team/7', 'manage', 'club/s/contacts']);
});

function names(tabs: { name: string }[]): string {
  return tabs.map(({ name }) => name).join(' ');
}
