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
 * The URL from which a competition's table is loaded. Undefined if the text isn't a URL of the hockey association's
 * competitions.
 */
export function hockeyTableAddress(pageAddress: string): string | undefined {
  if (!isHockeyPage(pageAddress)) return undefined;

  if (pageAddress.includes('&match-day')) {
    const [path, ...queries] = pageAddress.split('?');
    const query = queries.map((text) => `?${text}`).join('');
    return pagePartAddress(`${path}/table${query}`, '.c-table-container');
  }
  const tablePage = pageAddress.includes('/table') ? pageAddress : `${pageAddress}/table`;
  return pagePartAddress(tablePage, '.js-competition-table');
}

/**
 * The URL from which a competition's fixtures are loaded. People may have copied the URL of any page of the
 * competition.
 */
export function hockeyFixturesAddress(pageAddress: string): string | undefined {
  if (!isHockeyPage(pageAddress)) return undefined;

  const [path = '', ...queries] = pageAddress.split('?');
  const fixturesPath = `${path.replace(/\/table\/?$/, '')}/fixtures`;
  return pagePartAddress([fixturesPath, ...queries].join('?'), '.js-fixtures-list');
}

/** Reads a league table. Fails if the page has none. */
export function parseHockeyTable(html: string): LeaguePages {
  const table = findElement(html, '.js-competition-table');
  return { league: competitionHtml(table), results: '', fixtures: '' };
}

export function parseLeaguePages(html: string): LeaguePages {
  return {
    fixtures: htmlWithoutLinks(findElement(html, '.page-contents > table')),
    results: htmlWithoutLinks(findElement(html, '#table_2')),
    league: htmlWithoutLinks(findElement(html, '#ehLeagueTable')),
  };
}

/**
 * Reads the fixtures of a competition. They are empty between two seasons. The URLs of images are completed, because
 * they are relative to the original page.
 */
export function parseHockeyFixtures(html: string, pageAddress: string): string {
  const fixtureList = parsePageBody(html).querySelector('.js-fixtures-list');
  if (!fixtureList) return '';

  for (const image of fixtureList.querySelectorAll('img[src]')) {
    const { host, pathname, search } = new URL(image.getAttribute('src') ?? '', pageAddress);
    image.setAttribute('src', `https://${host}${pathname}${search}`);
  }
  return competitionHtml(fixtureList);
}

/**
 * Whether this is a page of the hockey association's competitions. The server would load any page, so the app must only
 * ask for these.
 */
function isHockeyPage(pageAddress: string): boolean {
  const url = parseUrl(pageAddress);
  const competitions = new URL(Environment.hockeyCompetitions);
  return url?.origin === competitions.origin && url.pathname.startsWith(competitions.pathname);
}

function pagePartAddress(url: string, querySelector: string): string {
  return `${Environment.webHost}/brivel/gms/domGrab.jsp?${new URLSearchParams({ url, querySelector })}`;
}

/** The content of another site's page. Nothing in it is run or loaded. Fails if the text isn't a web page. */
export function parsePageBody(html: string): DocumentFragment {
  const bodyHtml = /<body[^>]*>([\s\S]*)<\/body>/i.exec(html)?.[1];
  if (bodyHtml === undefined) throw new Error('This is no page');
  return sanitiseToNodes(bodyHtml);
}

function findElement(html: string, selector: string): Element {
  const element = parsePageBody(html).querySelector(selector);
  if (!element) throw new Error(`The league's page has no ${selector}`);
  return element;
}

/** Removes the links, because they wouldn't work in the app. */
function htmlWithoutLinks(element: Element): string {
  for (const link of element.querySelectorAll('a')) {
    link.replaceWith(...link.childNodes);
  }
  return element.outerHTML;
}

/**
 * Removes the links, and replaces the "@" in CSS classes such as "hide@lg", because the app's styles can't name them.
 */
const competitionHtml = (element: Element) => htmlWithoutLinks(element).replaceAll('@lg', '-lg');
