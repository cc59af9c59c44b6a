import { sanitiseToNodes } from '@app/platform/data/markup';
import { Environment } from '@common/environment';
import { parseUrl } from '@common/parse-url';

/** The markup of a league's pages. A page that the league doesn't have is empty. */
export interface LeaguePages {
  league: string;
  results: string;
  fixtures: string;
}

export const leagueAddress = (leagueId: string) =>
  `${Environment.webHost}/brivel/gms/league.jsp?leagueId=${encodeURIComponent(leagueId)}`;

/**
 * The address from which a competition's table is loaded. Undefined if the text isn't an address of the hockey
 * association's competitions.
 */
export function hockeyTableAddress(page: string): string | undefined {
  if (!isHockeyPage(page)) return undefined;
  if (page.includes('&match-day')) {
    const [path, ...queries] = page.split('?');
    return pagePartAddress(
      `${path}/table${queries.map((query) => `?${query}`).join('')}`,
      '.c-table-container',
    );
  }
  return pagePartAddress(page.includes('/table') ? page : `${page}/table`, '.js-competition-table');
}

/**
 * The address from which a competition's fixtures are loaded. People may have copied the address of any page of the
 * competition.
 */
export function hockeyFixturesAddress(page: string): string | undefined {
  if (!isHockeyPage(page)) return undefined;
  const [path = '', ...queries] = page.split('?');
  const fixtures = `${path.replace(/\/table\/?$/, '')}/fixtures`;
  return pagePartAddress([fixtures, ...queries].join('?'), '.js-fixtures-list');
}

/** Reads a league table. Fails if the page has none. */
export function parseHockeyTable(text: string): LeaguePages {
  return { league: htmlWithoutLinks(findElement(text, '.js-competition-table')), results: '', fixtures: '' };
}

export function parseLeaguePages(text: string): LeaguePages {
  const [fixtures, results, league] = ['.page-contents > table', '#table_2', '#ehLeagueTable'].map(
    (selector) => htmlWithoutLinks(findElement(text, selector), false),
  ) as [string, string, string];
  return { league, results, fixtures };
}

/**
 * Reads the fixtures of a competition. They are empty between two seasons. The addresses of images are completed,
 * because they are relative to the original page.
 */
export function parseHockeyFixtures(text: string, page: string): string {
  const list = parsePageBody(text).querySelector('.js-fixtures-list');
  if (!list) return '';
  for (const image of list.querySelectorAll('img[src]')) {
    const address = new URL(image.getAttribute('src') ?? '', page);
    image.setAttribute('src', `https://${address.host}${address.pathname}${address.search}`);
  }
  return htmlWithoutLinks(list);
}

/**
 * Whether this is a page of the hockey association's competitions. The server would load any page, so the app must only
 * ask for these.
 */
function isHockeyPage(page: string): boolean {
  const [asked, known] = [parseUrl(page), new URL(Environment.hockeyCompetitions)];
  return asked?.origin === known.origin && asked.pathname.startsWith(known.pathname);
}

function pagePartAddress(url: string, querySelector: string): string {
  return `${Environment.webHost}/brivel/gms/domGrab.jsp?${new URLSearchParams({ url, querySelector })}`;
}

/** The content of another site's page. Nothing in it is run or loaded. Fails if the text isn't a web page. */
export function parsePageBody(text: string): DocumentFragment {
  const body = /<body[^>]*>([\s\S]*)<\/body>/i.exec(text)?.[1];
  if (body === undefined) throw new Error('This is no page');
  return sanitiseToNodes(body);
}

function findElement(text: string, selector: string): Element {
  const found = parsePageBody(text).querySelector(selector);
  if (!found) throw new Error(`The league's page has no ${selector}`);
  return found;
}

/** Removes the links, because they wouldn't work in the app. */
function htmlWithoutLinks(element: Element, isHockey = true): string {
  for (const link of element.querySelectorAll('a')) {
    link.replaceWith(...link.childNodes);
  }
  return isHockey ? element.outerHTML.replaceAll('@lg', '-lg') : element.outerHTML;
}
