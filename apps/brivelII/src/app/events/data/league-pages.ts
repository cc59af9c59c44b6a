import { markupNodes } from '@app/platform/data/markup';
import { Environment } from '@common/environment';
import { parseUrl } from '@common/parse-url';

/** Markup of a league's page; empty for what it doesn't have. */
export interface LeaguePages {
  league: string;
  results: string;
  fixtures: string;
}

export const leagueAddress = (leagueId: string) =>
  `${Environment.webHost}/brivel/gms/league.jsp?leagueId=${encodeURIComponent(leagueId)}`;

/** Where the table of a competition of the hockey body is read; undefined for a text that is none of its addresses. */
export function grabAddress(page: string): string | undefined {
  if (!isHockeyPage(page)) return undefined;
  if (page.includes('&match-day')) {
    const [path, ...queries] = page.split('?');
    return grab(`${path}/table${queries.map((query) => `?${query}`).join('')}`, '.c-table-container');
  }
  return grab(page.includes('/table') ? page : `${page}/table`, '.js-competition-table');
}

/** People copy a competition's address from any of its pages. */
export function fixturesAddress(page: string): string | undefined {
  if (!isHockeyPage(page)) return undefined;
  const [path = '', ...queries] = page.split('?');
  const fixtures = `${path.replace(/\/table\/?$/, '')}/fixtures`;
  return grab([fixtures, ...queries].join('?'), '.js-fixtures-list');
}

/** Fails when the page lacks what was looked for. */
export function readHockeyTable(text: string): LeaguePages {
  return { league: clean(find(text, '.js-competition-table')), results: '', fixtures: '' };
}

export function readLeague(text: string): LeaguePages {
  const [fixtures, results, league] = ['.page-contents > table', '#table_2', '#ehLeagueTable'].map(
    (selector) => clean(find(text, selector), false),
  ) as [string, string, string];
  return { league, results, fixtures };
}

/** Empty between two seasons. Its pictures have addresses that count from the page on which they stand. */
export function readFixtures(text: string, page: string): string {
  const list = pageBody(text).querySelector('.js-fixtures-list');
  if (!list) return '';
  for (const image of list.querySelectorAll('img[src]')) {
    const address = new URL(image.getAttribute('src') ?? '', page);
    image.setAttribute('src', `https://${address.host}${address.pathname}${address.search}`);
  }
  return clean(list);
}

/** The server fetches whatever it is given, so it is given nothing else. */
function isHockeyPage(page: string): boolean {
  const [asked, known] = [parseUrl(page), new URL(Environment.hockeyCompetitions)];
  return asked?.origin === known.origin && asked.pathname.startsWith(known.pathname);
}

function grab(url: string, querySelector: string): string {
  return `${Environment.webHost}/brivel/gms/domGrab.jsp?${new URLSearchParams({ url, querySelector })}`;
}

/** What a page of another site shows; nothing in it runs or loads. Fails for what is no page. */
export function pageBody(text: string): DocumentFragment {
  const body = /<body[^>]*>([\s\S]*)<\/body>/i.exec(text)?.[1];
  if (body === undefined) throw new Error('This is no page');
  return markupNodes(body);
}

function find(text: string, selector: string): Element {
  const found = pageBody(text).querySelector(selector);
  if (!found) throw new Error(`The league's page has no ${selector}`);
  return found;
}

/** Without its links, which lead nowhere here. */
function clean(element: Element, isHockey = true): string {
  for (const link of element.querySelectorAll('a')) {
    link.replaceWith(...link.childNodes);
  }
  return isHockey ? element.outerHTML.replaceAll('@lg', '-lg') : element.outerHTML;
}
