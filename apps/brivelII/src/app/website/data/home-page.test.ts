import type { ContactLabel } from '@common/wire/contacts';
import type { EventVenue } from '@common/wire/events';
import type { SitePage } from '@common/wire/website';
import { expect, test } from 'vitest';
import { beginning, chosenVenues, everySection, type HomePageData, venueLabel } from './home-page';

const label = (contactLabelId: number, more: Partial<ContactLabel>) =>
  ({ contactLabelId, deletedDate: -1, archiveSeasonId: -1, ...more }) as ContactLabel;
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

test('a first page that nobody arranged shows also what the club gets later: a ground, teams, and who reads its mail', () => {
  const begun = beginning(saved({ infoText: 'Hello' }));
  expect(begun.fixturesResults).toEqual({ show: true, calendarUrl: '' });
  expect(everySection(labels)).toEqual([{ sectionContactLabelId: 10, teamContactLabelIds: [11] }]);
  expect(begun).toMatchObject({ infoText: 'Hello', showNews: true, showContactUs: true });
  expect([chosenVenues(begun, []), chosenVenues(begun, venues)]).toEqual([[], [2]]);
  // Who took the ground out wants none.
  expect(chosenVenues({ ...begun, locations: [] }, venues)).toEqual([]);
});

test('teams that stand in no section yet are there by themselves', () => {
  const teams = [11, 12].map((id) => label(id, { displayTeam: true }));
  expect(everySection(teams)).toEqual([
    { sectionContactLabelId: 11, teamContactLabelIds: [11] },
    { sectionContactLabelId: 12, teamContactLabelIds: [12] },
  ]);
});

test('what was arranged stays, and news are shown unless they were switched off', () => {
  const fixturesResults = { show: false, sections: [] };
  expect(beginning(saved({ fixturesResults }))).toEqual({
    fixturesResults,
    showNews: true,
  });
  expect(beginning(saved({ fixturesResults, showNews: false })).showNews).toBe(false);
});

test('what a page was given before it was ever saved is nobody’s decision', () => {
  const data = { fixturesResults: { show: false, sections: [] } };
  const { fixturesResults } = beginning({ ...saved(data), sitesPageId: -1 });
  expect(fixturesResults).toEqual({ show: true, calendarUrl: '' });
});

test('the name of a venue leaves out what is missing', () => {
  expect(venues.map(venueLabel)).toEqual(['', 'The Park, Oxley OX1']);
});
