/*
 * Checks how page names become addresses, and when a name or address counts as taken. The table
 * passes some folders through `parentFolder`, so those rows cover both functions together.
 */
import type { SitePage } from '@common/wire/website';
import { expect, it } from 'vitest';
import { createPageAddress, isNameOrAddressTaken, parentFolder } from './page-address';

// "Über Uns" loses its first letter, because only unaccented letters are kept. "club-news" already
// contains "news", so no second news folder is added. A name without usable characters gives an
// empty address, even in a folder.
it.each([
  ['Contact Us', 'Information', '', 'contactUs'],
  ['Fixtures & Results', 'Calendar', '', 'fixturesResults'],
  ['Über Uns', 'Information', '', 'berUns'],
  ['Mud at Hillside', 'Information', '', 'mudAtHillside'],
  ['Club Awards', 'News article', '', 'news/clubAwards'],
  ['Club Awards', 'News article', 'club-news', 'club-news/clubAwards'],
  ['Under 12s', 'Information', parentFolder('teams/under11s'), 'teams/under12s'],
  ['!?', 'Information', 'teams', ''],
  ['Home', 'Information', parentFolder('/'), 'home'],
])('gives the page “%s” (%s, in “%s”) the address %s', (name, template, folder, address) => {
  expect(createPageAddress(name, template, folder)).toBe(address);
});

it('does not allow two pages with the same name or address', () => {
  const page = (uuid: string, url: string, pageName: string) => ({ uuid, url, pageName }) as SitePage;
  const pages = [page('a', 'about', 'About'), page('b', '/', 'Home')];
  expect(isNameOrAddressTaken(page('a', 'about', 'About'), pages)).toBe(false);
  // The address "home" is free here, but the name "Home" belongs to page b.
  expect(isNameOrAddressTaken(page('c', 'home', 'Home'), pages)).toBe(true);
  expect(isNameOrAddressTaken(page('c', 'about', 'About us'), pages)).toBe(true);
  expect(isNameOrAddressTaken(page('c', 'index', 'Index'), pages)).toBe(true);
});

it('lets a page keep its name, even if another page has the same one', () => {
  const page = (uuid: string, url: string, pageName = 'Training') => ({ uuid, url, pageName }) as SitePage;
  const [report, other] = [page('a', 'events/reports/1'), page('b', 'events/reports/2')];
  // The third argument is the previous version. With the same address and name as before, the
  // other pages aren't compared at all.
  expect(isNameOrAddressTaken({ ...report, title: 'Mud' }, [report, other], report)).toBe(false);
  expect(isNameOrAddressTaken({ ...report, url: other.url }, [report, other], report)).toBe(true);
});
