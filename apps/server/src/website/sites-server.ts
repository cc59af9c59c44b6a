import { decodeUriSafely } from '@common/parse-url';
import { formatRenderTarget, parseRenderTarget, type RenderTarget } from '@common/render-target';
import { MINUTE_MS } from '@common/time';
import { DateTime } from 'luxon';
import { runInBackground, runLater } from '../background';
import { labelsOf } from '../contacts/records';
import { daysFromToday } from '../demo/tools';
import {
  allowUpload,
  FileResponse,
  type Paths,
  Redirect,
  Refusal,
  refuseUnless,
  Session,
  StatusRefusal,
} from '../handlers';
import { parseForm } from '../shapes';
import type { StoredClub, World } from '../world';
import { type Site, siteFor } from './demo';
import { createNoticePage, createUnknownClubPage, escapeHtml } from './notice';
import {
  findEventByUrl,
  findPagesByUrl,
  findTeamSiteData,
  hasPublishedHomePage,
  isEventPageVisible,
  isPageOnline,
  isPageUnavailable,
} from './online';
import { type PublishedSite, publishedSite } from './published';
import { canPublish, canWriteReportAt, isWebsiteEditor } from './rights';
import { logProblem, rendererOf, type RenderOptions } from './site-renderer';
import { sitePolicy, staticPaths } from './static';

/** The largest request for publishing, in bytes. */
const MAX_PUBLISH_REQUEST_BYTES = 1_000_000;
/**
 * How long a visitor waits for the latest version of a page, in milliseconds. After that, the visitor sees the previous
 * version.
 */
const VISITOR_WAIT_MS = 5000;

const isEventPage = ({ page, partials }: RenderTarget): boolean =>
  !partials.length && /^events\/event\/\d+$/.test(page);

/** Stands in for the server of the clubs’ websites. */
export const sitesServerPaths = (world: World): Paths => ({
  ...staticPaths,
  'POST /sites/': allowUpload(async ({ subpath, body, pass }) => {
    const [club = '', action = ''] = subpath.split('/');
    const site = siteFor(world, club);
    refuseUnless(site, 'We can’t find this website');
    // The app draws the pages in a browser on this computer, and sends the finished files here. Nobody else may send
    // files.
    if (action === 'files') {
      refuseUnless(pass?.purpose === 'render', 'We didn’t ask for these files');
      return rendererOf(world).receiveFiles(club, pass, parseForm('siteFiles', body));
    }
    const isPublishing = action === 'publish';
    const isTooLarge = isPublishing && body.length > MAX_PUBLISH_REQUEST_BYTES;
    if (pass?.purpose !== 'site' || isTooLarge) throw new StatusRefusal(403, 'You can’t change this site');

    const request = isPublishing ? parseForm('publishing', body).publishPost : undefined;
    const { publishUrls = [], publishNow = true, onlyLists = false } = request ?? {};
    const targets = publishUrls.map((route) => parseRenderTarget(new URLSearchParams(route)));
    const isAllowed = canPublish(world, pass, club, isPublishing ? targets : undefined);
    if (!isAllowed) throw new StatusRefusal(403, 'You can’t change this site');

    switch (action) {
      case 'favicon':
        favicons.set(club, extractUploadedFile(body));
        return {};
      case 'fetchRedirects':
        loadRedirects(world, club, site);
        return {};
      case 'reFetchRoutes':
        deleteRemovedPages(world, club, site);
        return {};
      case 'publish':
        await publishTargets(world, club, site, pass.userAccountId, { targets, publishNow, onlyLists });
        return 'done';
      default:
        throw new StatusRefusal(404, 'Not found');
    }
  }),
  'GET /sites/': async ({ subpath, query, language, pass }) => {
    const [club = '', ...path] = subpath.split('/');
    const [firstPart = ''] = path;
    if (club === 'favicons') return faviconResponse(firstPart);
    if (firstPart === '_traffic') {
      if (canPublish(world, pass, club)) return createDemoTraffic(club);
      throw new StatusRefusal(403, 'Only webmasters can see who visits a website');
    }

    const record = world.clubs.get(club) ?? world.clubsWithoutMembers.get(club);
    if (!record) return sitePageResponse(createUnknownClubPage(language, `${world.origin}/`), 404);

    const site = siteFor(world, club);
    // Nobody has opened the club’s website in the app yet.
    if (!site) return sitePageResponse(createNoticePage('notYet', record), 404);

    const published = publishedSite(world, club);
    if (!published.redirects) {
      loadRedirects(world, club, site);
    }
    const url = path.join('/').replace(/\/$/, '') || '/';
    const attachedFile = published.findAttachedFile(url);
    if (attachedFile) {
      const isUnavailable = !!attachedFile.url && isPageUnavailable(world, club, site, attachedFile.url);
      if (isUnavailable) throw new StatusRefusal(404, 'We can’t find this file');
      return attachedFile.file;
    }
    if (url === 'sitemap.xml') return createSitemap(world, club, site, `${world.origin}/sites/${club}`);
    if (url === 'robots.txt') return `Sitemap: ${world.origin}/sites/${club}/sitemap.xml\n`;

    // The club’s old website may have used one path for several pages, which only differed in the text after the "?".
    // So look for a redirect with this text first.
    const oldAddress = normaliseAddress(`/${url === '/' ? '' : url}`);
    const newAddress = query.size ? findRedirectByQuery(published.redirects, oldAddress, query) : undefined;
    if (newAddress !== undefined) return new Redirect(`/sites/${club}${newAddress}`);
    return pageResponse(world, record, site, url, query);
  },
});

interface PublishRequest {
  targets: RenderTarget[];
  /** False if the pages of events don’t have to be drawn before somebody visits them. */
  publishNow: boolean;
  /** True if unpublished changes of the website aren’t included. */
  onlyLists: boolean;
}

/** Draws and publishes pages. If some of them fail, the others are still published. */
async function publishTargets(
  world: World,
  club: string,
  site: Site,
  userAccountId: number,
  { targets, publishNow, onlyLists }: PublishRequest,
): Promise<void> {
  const eventUrls = targets.filter(isEventPage).map(({ page }) => page);
  // If a coach plans a whole season, it would take long to draw the pages of all these events. They are drawn when
  // somebody visits them.
  if (eventUrls.length) {
    publishedSite(world, club).markAsChanged();
  }

  const isEditor = isWebsiteEditor(world, club, userAccountId);
  const session = new Session(world, userAccountId, club);
  const changesFor = ({ page }: RenderTarget): RenderOptions['changes'] => {
    if (isEditor && !onlyLists) return 'site';
    // Somebody who writes a report publishes only this report, and not the unfinished changes of the webmasters.
    return canWriteReportAt(session, page) ? 'page' : 'none';
  };
  const targetsToDraw = targets
    .filter((target) => isEditor || !isHiddenPage(world, club, target))
    .filter((target) => publishNow || !isEventPage(target));
  const routes = combinePartRoutes(targetsToDraw.map(formatRenderTarget));
  const results = await Promise.allSettled(
    routes.map((route) => {
      const changes = changesFor(parseRenderTarget(new URLSearchParams(route)));
      return renderRoute(world, club, route, { isPublishing: true, changes });
    }),
  );
  const latestEventUrl = eventUrls.at(-1);
  if (latestEventUrl) {
    scheduleEventPage(world, club, site, latestEventUrl);
  }

  const failures = results.flatMap((result, index) => {
    if (result.status === 'fulfilled') return [];
    const reason = failureReason(result.reason);
    return routes.length > 1 ? `${describeRoute(routes[index])}: ${reason}` : reason;
  });
  if (failures.length) throw new StatusRefusal(500, failures.join('\n'));
}

/**
 * Whether this is the page of an event or team that was deleted or hidden. The app also asks the server to publish such
 * pages.
 */
function isHiddenPage(world: World, club: string, { page, partials }: RenderTarget): boolean {
  if (partials.length) return false;

  const isHiddenEvent = isEventPageVisible(world, club, page) === false;
  const isHiddenTeam = findTeamSiteData(world, club, page) === false;
  return isHiddenEvent || isHiddenTeam;
}

function faviconResponse(club: string): FileResponse {
  const icon = favicons.get(club);
  if (!icon) throw new StatusRefusal(404, 'We can’t find this icon');
  return new FileResponse('image/png', icon);
}

/**
 * Answers a visitor. The answer is the page, a redirect to its new address, or a short page that says why there is
 * nothing to see.
 */
async function pageResponse(
  world: World,
  record: StoredClub,
  site: Site,
  url: string,
  query: URLSearchParams,
): Promise<FileResponse | Redirect> {
  const { club } = record;
  await updatePageForVisitor(world, club, site, url);
  const published = publishedSite(world, club);
  const isUnavailable = isPageUnavailable(world, club, site, url);
  const hasRecord = !isUnavailable && findPagesByUrl(site, url).length > 0;
  const newAddress = hasRecord
    ? undefined
    : (findNewAddress(world, club, site, url) ?? published.redirects?.get(`/${url}`));
  if (newAddress !== undefined) return new Redirect(`/sites/${club}${newAddress}`);
  if (isUnavailable) return notFoundResponse(world, record, site);

  const [, listPage] = /viewPage(\d+)/.exec(query.toString()) ?? [];
  const html = published.createPageForVisitor(url, {
    listPage: Number(listPage ?? 1),
    tag: query.get('tag') ?? '',
    isUnavailable: (itemUrl) => isPageUnavailable(world, club, site, itemUrl),
  });
  if (html) return sitePageResponse(html);

  const shouldExist = published.hasPage(url) || isPublishedPage(world, club, site, url);
  if (!shouldExist) return notFoundResponse(world, record, site);
  // The page can’t be drawn at the moment. The status 503 tells search engines to try again later.
  return sitePageResponse(createNoticePage('soon', record), 503);
}

async function notFoundResponse(world: World, record: StoredClub, site: Site): Promise<FileResponse> {
  const { club } = record;
  // The “Page not found” page has a link to the home page. If the club has no home page, show a simple notice instead.
  const hasHomePage = hasPublishedHomePage(world, club, site);
  if (!hasHomePage) return sitePageResponse(createNoticePage('notYet', record), 404);

  await updatePageForVisitor(world, club, site, '/404');
  const html = publishedSite(world, club).createPageForVisitor('/404');
  return sitePageResponse(html ?? createNoticePage('missing', record), 404);
}

async function renderRoute(
  world: World,
  club: string,
  route: string,
  options: RenderOptions = { isPublishing: false, changes: 'none' },
): Promise<void> {
  const webmasterId = findWebmasterId(world, club);
  await rendererOf(world).render(club, route, webmasterId, options);
}

/**
 * Finds the webmaster in whose name pages are drawn. This should be an administrator, who can see all members’ email
 * addresses. The app needs to know these addresses to hide them on the page.
 */
function findWebmasterId(world: World, club: string): number {
  const webmasters = world
    .members(club)
    .filter(({ userAccountId }) => isWebsiteEditor(world, club, userAccountId));
  const webmaster = webmasters.find(({ isAdministrator }) => isAdministrator) ?? webmasters[0];
  refuseUnless(webmaster, 'This website has no webmaster');
  return webmaster.userAccountId;
}

/**
 * The pages that are being drawn for visitors, by club and route. A page that couldn’t be drawn stays in this list for
 * a minute, so that the server doesn’t try again at once.
 */
const runningDrawings = new WeakMap<World, Map<string, Promise<void>>>();

/**
 * Draws a page again if it may be outdated: something in the club has changed, a new day has begun, a featured story has
 * expired, or the server has restarted.
 */
async function updatePage(world: World, club: string, site: Site, url: string): Promise<void> {
  const published = publishedSite(world, club);
  const { lastEditedTimestamp: clubEditedAt = 0, timezone } = world.clubs.get(club) ?? {};
  // The page of a match shows the selected players. So it is outdated if a manager has changed the event since.
  const eventEditedAt = findEventByUrl(world, club, url)?.editedDate ?? 0;
  const startOfToday = +DateTime.now().setZone(timezone).startOf('day');
  const pastExpiries = [...site.features.values()]
    .map(({ expiry }) => expiry)
    .filter((expiry) => expiry <= Date.now());
  const lastChangedAt = Math.max(clubEditedAt, eventEditedAt, startOfToday, ...pastExpiries);
  if (published.isPageOutdated(url, lastChangedAt) && canDrawPage(world, club, site, url)) {
    const areSharedPartsDrawn = published.hasFile('partials/menu.ejs');
    const route = formatRenderTarget({ page: url, partials: [], noPartials: areSharedPartsDrawn });
    await drawOnce(world, club, route);
  }
  // The parts, such as the menu, are only known after the page itself was drawn.
  const outdatedParts = published.findOutdatedParts(url, lastChangedAt);
  const [partsRoute] = combinePartRoutes(outdatedParts.map((path) => `partial=${path}`));
  if (partsRoute) {
    await drawOnce(world, club, partsRoute);
  }
}

/**
 * Whether the page at this address may be drawn. If a page was moved to a new address, somebody has to publish it there
 * first.
 */
function canDrawPage(world: World, club: string, site: Site, url: string): boolean {
  const wasDrawnBefore = publishedSite(world, club).hasPage(url);
  const isStillOnline = wasDrawnBefore && !isPageUnavailable(world, club, site, url);
  return isStillOnline || isPublishedPage(world, club, site, url);
}

/**
 * Draws an outdated page again for a visitor. If there is a previous version, the visitor waits only a few seconds for
 * the new one.
 */
async function updatePageForVisitor(world: World, club: string, site: Site, url: string): Promise<void> {
  await new Promise<void>((stopWaiting) => {
    runInBackground(() => updatePage(world, club, site, url).finally(stopWaiting));
    const hasPreviousVersion = publishedSite(world, club).canShowPage(url);
    if (hasPreviousVersion) {
      runLater(VISITOR_WAIT_MS, stopWaiting);
    }
  });
}

/** Draws a page. If several visitors are waiting for the same page, it is drawn only once. */
async function drawOnce(world: World, club: string, route: string): Promise<void> {
  const drawings = runningDrawings.get(world) ?? new Map<string, Promise<void>>();
  runningDrawings.set(world, drawings);
  const key = `${club} ${route}`;
  const drawing = drawings.get(key) ?? drawForVisitors(world, club, route, () => drawings.delete(key));
  drawings.set(key, drawing);
  await drawing;
}

async function drawForVisitors(
  world: World,
  club: string,
  route: string,
  allowNextDrawing: () => void,
): Promise<void> {
  try {
    await renderRoute(world, club, route);
    allowNextDrawing();
  } catch (error) {
    logProblem(world, `${club} ${route} could not be drawn: ${failureReason(error)}`);
    // Wait a minute before trying again, so that not every visitor has to wait.
    runLater(MINUTE_MS, allowNextDrawing);
  }
}

const EVENT_PAGE_DELAY_MS = 2000;

const eventPageTimers = new WeakMap<PublishedSite, NodeJS.Timeout>();

/**
 * Draws the page of a new event soon, because the person who created it may want to share a link to it. If several
 * events were created, only the page of the last one is drawn.
 */
function scheduleEventPage(world: World, club: string, site: Site, eventUrl: string): void {
  const published = publishedSite(world, club);
  clearTimeout(eventPageTimers.get(published));
  const timer = runLater(EVENT_PAGE_DELAY_MS, async () => {
    const isServerRunning = !!world.origin;
    if (isServerRunning) {
      await updatePage(world, club, site, eventUrl);
    }
  });
  eventPageTimers.set(published, timer);
}

/**
 * Whether visitors can see a page. After a restart of the server, this includes pages that it hasn’t drawn again yet.
 */
function isPublishedPage(world: World, club: string, site: Site, url: string): boolean {
  if (url === '/404') return true;

  const pagesAtUrl = findPagesByUrl(site, url);
  if (pagesAtUrl.length) {
    return pagesAtUrl.some((page) => !!page.lastPublishedTimestamp && isPageOnline(page));
  }

  // A competition has separate pages for its matches and its news. They are online if the competition’s main page is.
  const [, competitionUrl] = /^(.+)\/comp(?:Calendar|News)$/.exec(url) ?? [];
  if (competitionUrl) return isPublishedPage(world, club, site, competitionUrl);

  const teamSiteData = findTeamSiteData(world, club, url);
  const isTeamPage = teamSiteData !== undefined;
  if (isTeamPage) return !!teamSiteData && !!teamSiteData.lastPublishedTimestamp;
  return isEventPageVisible(world, club, url) ?? false;
}

/** Whether visitors can write to a member from a published page. */
export function isContactOnWebsite(world: World, club: string, encryptedMemberId: string): boolean {
  const site = siteFor(world, club);
  if (!site) return false;

  const isUnavailable = (url: string) => isPageUnavailable(world, club, site, url);
  return publishedSite(world, club).hasContactCard(encryptedMemberId, isUnavailable);
}

/** The new address of a page that has moved. It is undefined as long as nobody has published the page there. */
function findNewAddress(world: World, club: string, site: Site, url: string): string | undefined {
  const isAddressInUse = findPagesByUrl(site, url).length > 0;
  if (isAddressInUse) return undefined;

  const published = publishedSite(world, club);
  const publishedPage = site.pages.get(published.publishedPageId(url) ?? 0);
  if (publishedPage) {
    const isAtNewAddress = isPageOnline(publishedPage) && published.hasPage(publishedPage.url);
    return isAtNewAddress ? `/${publishedPage.url}` : undefined;
  }

  // The server forgets published pages when it restarts. The record of a page still contains its old addresses.
  const movedPage = [...site.pages.values()].find(({ data }) => data.formerUrls?.includes(url));
  const isOnline = !!movedPage && isPublishedPage(world, club, site, movedPage.url);
  return isOnline ? `/${movedPage.url}` : undefined;
}

/** Reads the new addresses for the pages of the club’s old website. */
function loadRedirects(world: World, club: string, site: Site): void {
  const file = site.files.get('redirects.json') ?? '{}';
  const rulesByClub = JSON.parse(file) as Record<string, { from: string; to: string }[]>;
  const rules = rulesByClub[club] ?? [];
  const redirects = new Map(rules.map(({ from, to }) => [normaliseAddress(from), to]));
  // Links to old pages may have other texts after the "?", such as the name of a campaign. If only one old page had
  // this path, redirect all of these links to its new address.
  for (const [path, newAddresses] of newAddressesByPath(redirects)) {
    const [newAddress = ''] = newAddresses;
    const isOnlyPageWithPath = newAddresses.size === 1 && !redirects.has(path);
    const leadsToItself = normaliseAddress(newAddress) === path;
    if (isOnlyPageWithPath && !leadsToItself && path !== '/') {
      redirects.set(path, newAddress);
    }
  }
  publishedSite(world, club).redirects = redirects;
}

/** Groups redirects by the path of the old address, without the text after the "?". */
function newAddressesByPath(redirects: ReadonlyMap<string, string>): Map<string, Set<string>> {
  const groups = new Map<string, Set<string>>();
  for (const [oldAddress, newAddress] of redirects) {
    const [path = ''] = oldAddress.split('?');
    const newAddresses = groups.get(path) ?? new Set();
    groups.set(path, newAddresses.add(newAddress));
  }
  return groups;
}

/**
 * Finds the new address of an old page by its path and by the values after the "?". The link may contain further
 * values, which campaigns and statistics add.
 */
function findRedirectByQuery(
  redirects: ReadonlyMap<string, string> = new Map(),
  requestedPath: string,
  query: URLSearchParams,
): string | undefined {
  let bestMatch: { newAddress: string; valueCount: number } | undefined;
  for (const [oldAddress, newAddress] of redirects) {
    const [path, ...queryParts] = oldAddress.split('?');
    const values = [...new URLSearchParams(queryParts.join('?'))];
    const hasAllValues = values.every(([name, value]) => query.getAll(name).includes(value));
    const isMatch = path === requestedPath && values.length > 0 && hasAllValues;
    if (isMatch && values.length > (bestMatch?.valueCount ?? 0)) {
      bestMatch = { newAddress, valueCount: values.length };
    }
  }
  return bestMatch?.newAddress;
}

/** Changes an old address to the form that visitors’ requests have: decoded, and without a "/" at the end. */
function normaliseAddress(address: string): string {
  const [path = '', ...queryParts] = address.split('?');
  const decodedPath = decodeUriSafely(path.replace(/(.)\/$/, '$1'));
  if (!queryParts.length) return decodedPath;
  return `${decodedPath}?${new URLSearchParams(queryParts.join('?'))}`;
}

/**
 * Deletes published pages that are no longer in the website’s list of addresses. The pages of events are never in this
 * list, so they stay.
 */
function deleteRemovedPages(world: World, club: string, site: Site): void {
  const { routes } = JSON.parse(site.files.get('routes.json') ?? '{}') as { routes?: string[] };
  if (!routes) return;

  const published = publishedSite(world, club);
  const remainingUrls = new Set([...routes, '/', '/404']);
  for (const url of published.pageUrls) {
    const isEvent = url.startsWith('events/');
    const isPartOfCompetition = routes.some((route) => url.startsWith(`${route}/comp`));
    const isRemaining = remainingUrls.has(url) || isEvent || isPartOfCompetition;
    // Keep a page that was moved to a new address. It is needed to redirect visitors there.
    const isOldPage = site.pages.has(published.publishedPageId(url) ?? 0);
    const hasMoved = isOldPage && !findPagesByUrl(site, url).length;
    if (!isRemaining && !hasMoved) {
      published.deletePage(url);
    }
  }
}

/** The addresses of all published pages, including pages of demo clubs that this server hasn’t drawn yet. */
function publishedPageUrls(world: World, club: string, site: Site): string[] {
  const teamPageUrls = labelsOf(world, club).flatMap(({ contactLabelId }) => {
    const teamUrl = `teams/team/${contactLabelId}`;
    return [teamUrl, `${teamUrl}/calendar`, `${teamUrl}/news`, `${teamUrl}/squad`];
  });
  const otherPageUrls = Array.from(site.pages.values(), ({ url }) => url);
  const onlineUrls = [...otherPageUrls, ...teamPageUrls].filter((url) =>
    isPublishedPage(world, club, site, url),
  );
  return [...new Set([...publishedSite(world, club).pageUrls, ...onlineUrls])].sort();
}

function createSitemap(world: World, club: string, site: Site, siteUrl: string): FileResponse {
  const visibleUrls = publishedPageUrls(world, club, site).filter(
    (url) => url !== '/404' && !isPageUnavailable(world, club, site, url),
  );
  const entries = visibleUrls.map((url) => {
    const path = url === '/' ? '' : encodeURI(url);
    return `<url><loc>${escapeHtml(`${siteUrl}/${path}`)}</loc></url>`;
  });
  const text = `<?xml version="1.0" encoding="UTF-8"?>\n<urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">${entries.join('')}</urlset>`;
  return new FileResponse('application/xml', text);
}

/** Combines the routes of all parts into one, because parts are quick to draw. The routes of pages stay as they are. */
function combinePartRoutes(routes: string[]): string[] {
  const isPart = (route: string) => route.startsWith('partial=');
  const pageRoutes = routes.filter((route) => !isPart(route));
  const partsRoute = routes.filter(isPart).join('&');
  return partsRoute ? [...pageRoutes, partsRoute] : pageRoutes;
}

/** Describes a route in an error message, for example as "about", or as "menu, footer" for two parts. */
function describeRoute(route = ''): string {
  const query = new URLSearchParams(route);
  const partNames = query.getAll('partial').map((path) => path.replace(/^partials\/|\.ejs$/g, ''));
  return query.get('page') ?? partNames.join(', ');
}
function failureReason(error: unknown): string {
  const isExpected = error instanceof Refusal;
  return isExpected ? error.message.replaceAll('SyntaxError', 'a mistake') : 'It failed';
}

/** The response with a page of a club’s website. */
function sitePageResponse(html: string, status = 200): FileResponse {
  const [, analyticsScript] = /<script>(window\.dataLayer[^<]*)<\/script>/.exec(html) ?? [];
  const headers = { 'content-security-policy': sitePolicy(analyticsScript) };
  return new FileResponse('text/html', html, headers, status);
}

/** Makes up a month of visits, with more of them at weekends. */
function createDemoTraffic(club: string) {
  const hasVisitors = club === 'saltmarsh';
  if (!hasVisitors) return { types: [], days: [] };

  const days = Array.from({ length: 30 }, (_, index) => {
    const daysFromNow = index - 29;
    const date = daysFromToday(daysFromNow);
    const isWeekend = [0, 6].includes(new Date(date).getDay());
    const variation = (daysFromNow * 37) % 23;
    return { date, count: (isWeekend ? 140 : 60) + variation };
  });
  const totalCount = days.reduce((sum, day) => sum + day.count, 0);
  const types = [
    { name: 'phone', count: Math.round(totalCount * 0.66) },
    { name: 'computer', count: Math.round(totalCount * 0.27) },
    { name: 'tablet', count: Math.round(totalCount * 0.07) },
  ];
  return { types, days };
}

const favicons = new Map<string, Buffer>();

/** Extracts the file from a form that contains nothing else. */
function extractUploadedFile(body: Buffer): Buffer {
  const endOfHeaders = '\r\n\r\n';
  const startOfFile = body.indexOf(endOfHeaders) + endOfHeaders.length;
  const endOfFile = body.lastIndexOf('\r\n--');
  return body.subarray(startOfFile, endOfFile);
}
