/*
 * Checks which settings, sections and venues the home page starts with, depending on whether it
 * was saved before.
 */
import type { ContactLabel } from '@common/wire/contacts';
import type { EventVenue } from '@common/wire/events';
import type { SitePage } from '@common/wire/website';
import { expect, test } from 'vitest';
import {
  allHomeSections,
  type HomePageData,
  initialHomePageData,
  shownVenueIds,
  venueLabel,
} from './home-page';

/**
 * With -1 in both fields, a label is neither deleted nor archived. The tests override only what
 * matters to them.
 */
const label = (contactLabelId: number, more: Partial<ContactLabel>) =>
  ({ contactLabelId, deletedDate: -1, archiveSeasonId: -1, ...more }) as ContactLabel;
/**
 * The positive id makes this a saved page; otherwise its settings would be ignored.
 */
const saved = (data: HomePageData) => ({ sitesPageId: 7, data }) as SitePage;
const labels = [
  label(10, { displayAddressBook: true }),
  label(11, { displayTeam: true, parentSectionContactLabelId: 10 }),
  label(12, { displayTeam: true, parentSectionContactLabelId: 10, archiveSeasonId: 4 }),
  label(20, { displayAddressBook: true, deletedDate: 5 }),
];
const venues = [
  { addressId: 1, homeFixture: 'Away' },
  { addressId: 2, homeFixture: 'Home', venueName: 'The Park', address1: '', city: 'Oxley', postCode: 'OX1' },
] as EventVenue[];

test('includes new venues, teams and contacts on a home page that nobody has configured', () => {
  const begun = initialHomePageData(saved({ infoText: 'Hello' }));
  expect(begun.fixturesResults).toEqual({ show: true, calendarUrl: '' });
  // Team 12 is left out because it belongs to an archived season, and section 20 because it was
  // deleted.
  expect(allHomeSections(labels)).toEqual([{ sectionContactLabelId: 10, teamContactLabelIds: [11] }]);
  expect(begun).toMatchObject({ infoText: 'Hello', showNews: true, showContactUs: true });
  // Without chosen venues, the first one marked as "Home" is used, here 2. If there is none, the
  // list is empty.
  expect([shownVenueIds(begun, []), shownVenueIds(begun, venues)]).toEqual([[], [2]]);
  // The webmaster has removed all venues.
  expect(shownVenueIds({ ...begun, locations: [] }, venues)).toEqual([]);
});

test('treats teams without a section as sections of their own', () => {
  // These teams have no parent, so each one becomes a section and is also listed as its own only
  // team.
  const teams = [11, 12].map((id) => label(id, { displayTeam: true }));
  expect(allHomeSections(teams)).toEqual([
    { sectionContactLabelId: 11, teamContactLabelIds: [11] },
    { sectionContactLabelId: 12, teamContactLabelIds: [12] },
  ]);
});

test('keeps the configured settings, and shows news unless they were switched off', () => {
  const fixturesResults = { show: false, sections: [] };
  // Once the matches are configured, no other defaults are filled in except `showNews`.
  expect(initialHomePageData(saved({ fixturesResults }))).toEqual({
    fixturesResults,
    showNews: true,
  });
  expect(initialHomePageData(saved({ fixturesResults, showNews: false })).showNews).toBe(false);
});

test('ignores the default settings of a page that was never saved', () => {
  const data = { fixturesResults: { show: false, sections: [] } };
  // An id of -1 marks a page that was never saved, so `show: false` is dropped in favour of the
  // defaults.
  const { fixturesResults } = initialHomePageData({ ...saved(data), sitesPageId: -1 });
  expect(fixturesResults).toEqual({ show: true, calendarUrl: '' });
});

test('leaves out missing parts of a venue’s name', () => {
  // The first venue has no name or address, which gives an empty text. The second has a blank
  // `address1`, which is skipped without leaving a double comma.
  expect(venues.map(venueLabel)).toEqual(['', 'The Park, Oxley OX1']);
});
