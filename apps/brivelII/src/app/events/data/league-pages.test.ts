/*
 * Feeds markup from the local server's route handlers, called directly instead of over the
 * network, to the parsers of the league pages. The addresses that the app builds must therefore
 * match the server's routes, or reading fails. The remaining tests check only how addresses are
 * built or refused.
 */
import { Environment } from '@common/environment';
import { expect, it } from 'vitest';
import { paths } from '../../../../../server/src/events/paths';
import type { FileResponse, PathRequest } from '../../../../../server/src/handlers';
import { World } from '../../../../../server/src/world';
import {
  hockeyFixturesAddress,
  hockeyTableAddress,
  leagueAddress,
  parseHockeyFixtures,
  parseHockeyTable,
  parseLeaguePages,
} from './league-pages';

const league = `${Environment.hockeyCompetitions}/1007`;

/** What the local server answers at a URL. */
function read(address: string | undefined): string {
  // A missing address becomes `none:`, which parses but has an empty path. If no handler matches
  // the path, reading `content` throws and the test fails.
  const { pathname, searchParams: query } = new URL(address ?? 'none:');
  const answer = paths(new World())[`GET ${pathname}` as `GET /${string}`];
  return String((answer?.({ query } as PathRequest) as FileResponse).content);
}

it('reads tables, results and fixtures, without links', () => {
  const pages = parseLeaguePages(read(leagueAddress('1007')));
  expect(pages.league).toMatch(/Saltmarsh Athletic/);
  expect(pages.fixtures + pages.results).toMatch(/Tolver Green/);
  expect(Object.values(pages).join()).not.toMatch(/<a\b/);
  expect(parseHockeyTable(read(hockeyTableAddress(league))).league).toMatch(/Oxley/);
  expect(parseHockeyFixtures(read(hockeyFixturesAddress(league)), league)).toMatch(/Hillside Rovers/);
  // League pages without their tables are an error, but a body without a fixtures list gives an
  // empty string. Text without a body fails for fixtures too.
  expect(() => parseLeaguePages('<body>Out of order</body>')).toThrow();
  expect(parseHockeyFixtures('<body></body>', league)).toBe('');
  expect(() => parseHockeyFixtures('Out of order', league)).toThrow();
});

// With `&match-day`, `/table` goes between the path and the query. An address that already has
// `/table` isn't extended again.
it.each([
  [`${league}?a=1&match-day=2`, `${league}/table?a=1&match-day=2`],
  [league, `${league}/table`],
  [`${league}/table`, `${league}/table`],
])('finds the address of the table for %s', (page, asked) => {
  expect(new URL(hockeyTableAddress(page) ?? '').searchParams.get('url')).toBe(asked);
});

it.each([league, `${league}/table`])('finds the address of the fixtures for %s', (page) => {
  const asked = (address: string) => new URL(hockeyFixturesAddress(address) ?? '').searchParams.get('url');
  expect(asked(page)).toBe(`${league}/fixtures`);
  expect(asked(`${page}?a=1&match-day=2`)).toBe(`${league}/fixtures?a=1&match-day=2`);
});

// The second address has an allowed one in its query, so searching the text wouldn't be enough.
// The origin and the start of the path decide.
it('lets the server load only pages of the league', () => {
  for (const page of [
    '1007',
    `https://elsewhere.test/?${league}`,
    'file:///etc/passwd',
    'javascript:alert(1)',
  ]) {
    expect(hockeyTableAddress(page)).toBeUndefined();
  }
});
