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
import type { World } from '../world';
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
/** How long a visitor waits for the latest version of a page, in milliseconds. Then they get the previous one. */
const VISITOR_WAIT_MS = 5000;

const EVENT_ROUTE_PATTERN = /^page=(events\/event\/\d+)(&|$)/;

/** Stands in for the server of the clubs’ websites. */
export const sitesServerPaths = (world: World): Paths => ({
  ...staticPaths,
  'POST /sites/': allowUpload(async ({ subpath, body, pass }) => {
    const [club = '', action = ''] = subpath.split('/');
    const site = siteFor(world, club);
    refuseUnless(site, 'We can’t find this site');
    // Only the app sends files, when it draws pages for this server. Large requests of anybody else aren’t even parsed.
    if (action === 'files') {
      refuseUnless(pass?.purpose === 'render', 'Nobody has asked for these files');
      return rendererOf(world).receiveFiles(club, pass, parseForm('siteFiles', body));
    }
    if (pass?.purpose !== 'site' || (action === 'publish' && body.length > MAX_PUBLISH_REQUEST_BYTES)) {
      throw new StatusRefusal(403, 'You can’t change this site');
    }

    const {
      publishUrls = [],
      publishNow = true,
      onlyLists = false,
    } = (action === 'publish' ? parseForm('publishing', body).publishPost : {}) ?? {};
    const drawings = publishUrls.map((route) => parseRenderTarget(new URLSearchParams(route)));
    const routes = drawings.map(formatRenderTarget);
    if (!canPublish(world, pass, club, action === 'publish' ? drawings : undefined)) {
      throw new StatusRefusal(403, 'You can’t change this site');
    }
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
      case 'publish': {
        const events = routes.flatMap((route) => EVENT_ROUTE_PATTERN.exec(route)?.[1] ?? []);
        // A coach who plans a whole season doesn’t have to wait for the events’ pages. These are drawn when somebody
        // visits them.
        if (events.length) {
          publishedSite(world, club).markAsChanged();
        }
        // The app also sends the address of an event that was deleted.
        const isNone = ({ page, partials }: RenderTarget) =>
          !partials.length &&
          (isEventPageVisible(world, club, page) ?? findTeamSiteData(world, club, page)) === false;
        const isEditor = isWebsiteEditor(world, club, pass?.userAccountId ?? 0);
        const wanted = isEditor ? routes : drawings.filter((one) => !isNone(one)).map(formatRenderTarget);
        const orders = combinePartRoutes(
          wanted.filter((route) => publishNow || !EVENT_ROUTE_PATTERN.test(route)),
        );
        // The writer of a report publishes only that page, and not what webmasters are still changing.
        const session = new Session(world, pass?.userAccountId ?? 0, club);
        const isWhole = !onlyLists && isEditor;
        const changesOf = (route: string) => {
          if (isWhole) return 'site';
          return canWriteReportAt(session, parseRenderTarget(new URLSearchParams(route)).page)
            ? 'page'
            : 'none';
        };
        const built = await Promise.allSettled(
          orders.map((route) =>
            renderRoute(world, club, route, { isPublishing: true, changes: changesOf(route) }),
          ),
        );
        const failed = built.flatMap((result, place) =>
          result.status === 'rejected'
            ? `${orders.length > 1 ? `${describeRoute(orders[place])}: ` : ''}${failureReason(result.reason)}`
            : [],
        );
        if (events.length) {
          scheduleEventPage(world, club, site, events.at(-1) ?? '');
        }
        if (failed.length) throw new StatusRefusal(500, failed.join('\n'));
        return 'done';
      }
      default:
        throw new StatusRefusal(404, 'There is nothing like that');
    }
  }),
  'GET /sites/': async ({ subpath, query, language, pass }) => {
    const [club = '', ...path] = subpath.split('/');
    if (club === 'favicons') {
      const icon = favicons.get(path[0] ?? '');
      if (!icon) throw new StatusRefusal(404, 'We can’t find this icon');
      return new FileResponse('image/png', icon);
    }
    if (path[0] === '_traffic') {
      if (!canPublish(world, pass, club))
        throw new StatusRefusal(403, 'Only webmasters can see who visits a website');
      return createDemoTraffic(club);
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
    const attached = published.findAttachedFile(url);
    if (attached) {
      const isThere = !attached.url || !isPageUnavailable(world, club, site, attached.url);
      if (!isThere) throw new StatusRefusal(404, 'We can’t find this file');
      return attached.file;
    }
    if (url === 'sitemap.xml') return createSitemap(world, club, site, `${world.origin}/sites/${club}`);
    if (url === 'robots.txt') return `Sitemap: ${world.origin}/sites/${club}/sitemap.xml\n`;

    // On the club’s old website, different pages may have had the same address with different texts after the "?".
    const old = query.size
      ? findRedirectByQuery(published.redirects, normaliseAddress(`/${url === '/' ? '' : url}`), query)
      : undefined;
    if (old !== undefined) return new Redirect(`/sites/${club}${old}`);

    const [, listPage] = /viewPage(\d+)/.exec(query.toString()) ?? [];
    await updatePageForVisitor(world, club, site, url);
    const isLive = !isPageUnavailable(world, club, site, url) && findPagesByUrl(site, url).length > 0;
    const target = isLive
      ? undefined
      : (findNewAddress(world, club, site, url) ?? published.redirects?.get(`/${url}`));
    const isHere = isLive || (!isPageUnavailable(world, club, site, url) && target === undefined);
    const found = isHere
      ? published.createPageForVisitor(url, {
          listPage: Number(listPage ?? 1),
          tag: query.get('tag') ?? '',
          isUnavailable: (item) => isPageUnavailable(world, club, site, item),
        })
      : undefined;
    if (found) return sitePageResponse(found);
    if (target !== undefined) return new Redirect(`/sites/${club}${target}`);

    // The page exists, but couldn’t be drawn just now. With this status, search engines try again later.
    const isLate = isHere && (published.hasPage(url) || isPublishedPage(world, club, site, url));
    if (isLate) return sitePageResponse(createNoticePage('soon', record), 503);

    // The “Page not found” page links to the home page, so it only makes sense if the club has one.
    const hasStart = hasPublishedHomePage(world, club, site);
    if (hasStart) {
      await updatePageForVisitor(world, club, site, '/404');
    }
    if (!hasStart) return sitePageResponse(createNoticePage('notYet', record), 404);
    return sitePageResponse(
      published.createPageForVisitor('/404') ?? createNoticePage('missing', record),
      404,
    );
  },
});

async function renderRoute(
  world: World,
  club: string,
  route: string,
  order: RenderOptions = { isPublishing: false, changes: 'none' },
): Promise<void> {
  await rendererOf(world).render(club, route, findWebmasterId(world, club), order);
}

/**
 * The webmaster in whose name pages are drawn. An administrator is best, because the app can only hide members’ email
 * addresses on a page if the webmaster may see them.
 */
function findWebmasterId(world: World, club: string): number {
  const writers = world
    .members(club)
    .filter(({ userAccountId }) => isWebsiteEditor(world, club, userAccountId));
  const writer = writers.find(({ isAdministrator }) => isAdministrator) ?? writers[0];
  refuseUnless(writer, 'This website has no webmaster');
  return writer.userAccountId;
}

const runningDrawings = new WeakMap<World, Map<string, Promise<void>>>();

/**
 * Draws a page again if something in the club has changed or a new day has begun, or if it was published before this
 * server started.
 */
async function updatePage(world: World, club: string, site: Site, url: string): Promise<void> {
  const published = publishedSite(world, club);
  const { lastEditedTimestamp = 0, timezone } = world.clubs.get(club) ?? {};
  // When a manager selects other players, the event’s page is outdated, although nobody has published anything.
  const eventEdited = findEventByUrl(world, club, url)?.editedDate ?? 0;
  const today = +DateTime.now().setZone(timezone).startOf('day');
  const since = Math.max(lastEditedTimestamp, eventEdited, today);
  const noPartials = published.hasFile('partials/menu.ejs');
  // If a page has moved, it isn’t shown at its new address before somebody publishes it there.
  const isKept = published.hasPage(url) && !isPageUnavailable(world, club, site, url);
  if (published.isPageOutdated(url, since) && (isKept || isPublishedPage(world, club, site, url))) {
    await drawOnce(world, club, formatRenderTarget({ page: url, partials: [], noPartials }));
  }
  // Only a finished page says which parts it needs.
  const [parts] = combinePartRoutes(published.findOutdatedParts(url, since).map((path) => `partial=${path}`));
  if (parts) {
    await drawOnce(world, club, parts);
  }
}

/** Updates a page for a visitor. They only wait long if there is no version that can be shown. */
async function updatePageForVisitor(world: World, club: string, site: Site, url: string): Promise<void> {
  await new Promise<void>((done) => {
    runInBackground(() => updatePage(world, club, site, url).finally(done));
    if (publishedSite(world, club).canShowPage(url)) {
      runLater(VISITOR_WAIT_MS, done);
    }
  });
}

/** Draws a page only once if several visitors are waiting for it. */
async function drawOnce(world: World, club: string, route: string): Promise<void> {
  const known = runningDrawings.get(world) ?? new Map<string, Promise<void>>();
  runningDrawings.set(world, known);
  const key = `${club} ${route}`;
  const drawn =
    known.get(key) ??
    renderRoute(world, club, route)
      .then(() => void known.delete(key))
      .catch((error: unknown) => {
        logProblem(world, `${key} could not be drawn: ${failureReason(error)}`);
        // Wait a minute before trying again, so that not every visitor has to wait.
        runLater(MINUTE_MS, () => known.delete(key));
      });
  known.set(key, drawn);
  await drawn;
}

const eventPageTimers = new WeakMap<PublishedSite, NodeJS.Timeout>();

/** Draws the last of several new events soon, because somebody may just be sharing a link to it. */
function scheduleEventPage(world: World, club: string, site: Site, event: string): void {
  const published = publishedSite(world, club);
  clearTimeout(eventPageTimers.get(published));
  const draw = async () => void (world.origin && (await updatePage(world, club, site, event)));
  eventPageTimers.set(published, runLater(2000, draw));
}

function isPublishedPage(world: World, club: string, site: Site, url: string): boolean {
  if (url === '/404') return true;

  const own = findPagesByUrl(site, url);
  if (own.length) return own.some((page) => !!page.lastPublishedTimestamp && isPageOnline(page));

  // The matches and news of a competition belong to its page.
  const [, first] = /^(.+)\/comp(?:Calendar|News)$/.exec(url) ?? [];
  if (first) return isPublishedPage(world, club, site, first);

  const team = findTeamSiteData(world, club, url);
  if (team !== undefined) return !!team && !!team.lastPublishedTimestamp;
  return isEventPageVisible(world, club, url) ?? false;
}

/** Whether visitors can write to a member from a published page. `contact` is the member’s encrypted id. */
export function isContactOnWebsite(world: World, club: string, contact: string): boolean {
  const site = siteFor(world, club);
  return (
    !!site &&
    publishedSite(world, club).hasContactCard(contact, (url) => isPageUnavailable(world, club, site, url))
  );
}

/** The new address of a page that was published here before. Undefined until it is published there. */
function findNewAddress(world: World, club: string, site: Site, url: string): string | undefined {
  if (findPagesByUrl(site, url).length) return undefined;

  const published = publishedSite(world, club);
  const shown = site.pages.get(published.publishedPageId(url) ?? 0);
  if (shown) return isPageOnline(shown) && published.hasPage(shown.url) ? `/${shown.url}` : undefined;

  // The page was last published before this server started.
  const moved = [...site.pages.values()].find(({ data }) => data.formerUrls?.includes(url));
  return moved && isPublishedPage(world, club, site, moved.url) ? `/${moved.url}` : undefined;
}

function loadRedirects(world: World, club: string, site: Site): void {
  const rules = JSON.parse(site.files.get('redirects.json') ?? '{}') as Record<
    string,
    { from: string; to: string }[]
  >;
  const redirects = new Map(rules[club]?.map(({ from, to }) => [normaliseAddress(from), to]));
  // Visitors may come with other texts after the "?", such as the name of a campaign. If only one old page had this
  // path, the path alone is enough.
  const targets = new Map<string, Set<string>>();
  for (const [from, to] of redirects) {
    const [path = ''] = from.split('?');
    targets.set(path, (targets.get(path) ?? new Set()).add(to));
  }
  for (const [path, [to = path, ...others]] of targets) {
    if (path !== '/' && normaliseAddress(to) !== path && !others.length && !redirects.has(path)) {
      redirects.set(path, to);
    }
  }
  publishedSite(world, club).redirects = redirects;
}

/**
 * Finds the new address of an old page by its path and the values after the "?". Further values don’t matter, because
 * links for campaigns and statistics add some.
 */
function findRedirectByQuery(
  redirects: ReadonlyMap<string, string> | undefined,
  path: string,
  query: URLSearchParams,
): string | undefined {
  const [closest] = [...(redirects ?? [])]
    .flatMap(([from, to]) => {
      const [place, ...marks] = from.split('?');
      const wanted = [...new URLSearchParams(marks.join('?'))];
      const isAsked = wanted.every(([name, value]) => query.getAll(name).includes(value));
      return place === path && wanted.length && isAsked ? [{ to, marks: wanted.length }] : [];
    })
    .sort((one, other) => other.marks - one.marks);
  return closest?.to;
}

/** Writes an old address in the way in which visitors’ requests arrive: decoded, and without a "/" at the end. */
function normaliseAddress(address: string): string {
  const [path = '', ...query] = address.split('?');
  const asked = decodeUriSafely(path.replace(/(.)\/$/, '$1'));
  return query.length ? `${asked}?${new URLSearchParams(query.join('?'))}` : asked;
}

/**
 * Deletes published pages whose address the website no longer has. The pages of events stay, because they are in no
 * list.
 */
function deleteRemovedPages(world: World, club: string, site: Site): void {
  const { routes } = JSON.parse(site.files.get('routes.json') ?? '{}') as { routes?: string[] };
  if (!routes) return;
  const published = publishedSite(world, club);
  const kept = new Set([...routes, '/', '/404']);
  for (const url of published.pageUrls) {
    // The page has moved, and visitors are redirected to it.
    if (site.pages.has(published.publishedPageId(url) ?? 0) && !findPagesByUrl(site, url).length) continue;
    const isBelow = routes.some((route) => url.startsWith(`${route}/comp`));
    if (!kept.has(url) && !url.startsWith('events/') && !isBelow) {
      published.deletePage(url);
    }
  }
}

/** The addresses of all published pages, also those of demo clubs that haven’t been drawn yet. */
function publishedPageUrls(world: World, club: string, site: Site): string[] {
  const teams = labelsOf(world, club).flatMap(({ contactLabelId }) =>
    ['', '/calendar', '/news', '/squad'].map((part) => `teams/team/${contactLabelId}${part}`),
  );
  const stored = [...site.pages.values()].map(({ url }) => url);
  const known = [...stored, ...teams].filter((url) => isPublishedPage(world, club, site, url));
  return [...new Set([...publishedSite(world, club).pageUrls, ...known])].sort();
}

function createSitemap(world: World, club: string, site: Site, address: string): FileResponse {
  const shown = publishedPageUrls(world, club, site).filter(
    (url) => url !== '/404' && !isPageUnavailable(world, club, site, url),
  );
  const entries = shown.map(
    (url) => `<url><loc>${escapeHtml(`${address}/${url === '/' ? '' : encodeURI(url)}`)}</loc></url>`,
  );
  const text = `<?xml version="1.0" encoding="UTF-8"?>\n<urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">${entries.join('')}</urlset>`;
  return new FileResponse('application/xml', text);
}

/** Combines the orders for parts of pages into one, because they are quick to draw. */
function combinePartRoutes(routes: string[]): string[] {
  const isPart = (route: string) => route.startsWith('partial=');
  const parts = routes.filter(isPart).join('&');
  return [...routes.filter((route) => !isPart(route)), ...(parts ? [parts] : [])];
}

const describeRoute = (route = '') => {
  const query = new URLSearchParams(route);
  const parts = query.getAll('partial').map((path) => path.replace(/^partials\/|\.ejs$/g, ''));
  return query.get('page') ?? parts.join(', ');
};
const failureReason = (error: unknown) =>
  error instanceof Refusal ? error.message.replaceAll('SyntaxError', 'a mistake') : 'It failed';

/** The response with a page of a club’s website. */
function sitePageResponse(html: string, status = 200): FileResponse {
  const counting = /<script>(window\.dataLayer[^<]*)<\/script>/.exec(html)?.[1];
  return new FileResponse('text/html', html, { 'content-security-policy': sitePolicy(counting) }, status);
}

/** Makes up a month of visits, with more of them at weekends. */
function createDemoTraffic(club: string) {
  const isVisited = club === 'saltmarsh';
  const count = (days: number) =>
    ([0, 6].includes(new Date(daysFromToday(days)).getDay()) ? 140 : 60) + ((days * 37) % 23);
  const days = Array.from({ length: 30 }, (_, day) => ({
    date: daysFromToday(day - 29),
    count: count(day - 29),
  }));
  const all = days.reduce((sum, day) => sum + day.count, 0);
  const share = (name: string, part: number) => ({ name, count: Math.round(all * part) });
  return {
    types: isVisited ? [share('phone', 0.66), share('computer', 0.27), share('tablet', 0.07)] : [],
    days: isVisited ? days : [],
  };
}

const favicons = new Map<string, Buffer>();

/** Extracts the file from a form that contains nothing else. */
function extractUploadedFile(body: Buffer): Buffer {
  const start = body.indexOf('\r\n\r\n') + 4;
  return body.subarray(start, body.lastIndexOf('\r\n--'));
}
