import type { SitePage } from '@common/wire/website';
import { expect, it } from 'vitest';
import { addressOf, folderOf, isTaken } from './page-address';

it.each([
  ['Contact Us', 'Information', '', 'contactUs'],
  ['Fixtures & Results', 'Calendar', '', 'fixturesResults'],
  ['Über Uns', 'Information', '', 'berUns'],
  ['Mud at Hillside', 'Information', '', 'mudAtHillside'],
  ['Club Awards', 'News article', '', 'news/clubAwards'],
  ['Club Awards', 'News article', 'club-news', 'club-news/clubAwards'],
  ['Under 12s', 'Information', folderOf('teams/under11s'), 'teams/under12s'],
  ['!?', 'Information', 'teams', ''],
  ['Home', 'Information', folderOf('/'), 'home'],
])('gives the page “%s” (%s, in “%s”) the address %s', (name, template, folder, address) => {
  expect(addressOf(name, template, folder)).toBe(address);
});

it('does not allow two pages with the same name or address', () => {
  const page = (uuid: string, url: string, pageName: string) => ({ uuid, url, pageName }) as SitePage;
  const pages = [page('a', 'about', 'About'), page('b', '/', 'Home')];
  expect(isTaken(page('a', 'about', 'About'), pages)).toBe(false);
  expect(isTaken(page('c', 'home', 'Home'), pages)).toBe(true);
  expect(isTaken(page('c', 'about', 'About us'), pages)).toBe(true);
  expect(isTaken(page('c', 'index', 'Index'), pages)).toBe(true);
});

it('lets a page keep its name, even if another page has the same one', () => {
  const page = (uuid: string, url: string, pageName = 'Training') => ({ uuid, url, pageName }) as SitePage;
  const [report, other] = [page('a', 'events/reports/1'), page('b', 'events/reports/2')];
  expect(isTaken({ ...report, title: 'Mud' }, [report, other], report)).toBe(false);
  expect(isTaken({ ...report, url: other.url }, [report, other], report)).toBe(true);
});
