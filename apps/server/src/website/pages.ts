import { Environment } from '@common/environment';
import { canReadPage, isPublicPage } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { DeletedPage, PageLayout, PagesSearch, SitePage, WebsiteMethods } from '@common/wire/website';
import { pageWriters } from '@common/writers';
import {
  allow,
  type Handlers,
  Refusal,
  refuseUnless,
  type Session,
  type WithUntrustedIds,
} from '../handlers';
import { isMissingId, matchesAnyId, matchesId } from '../record-access';
import { areaState, type DrawnPage, type World } from '../world';
import { allowedChanges, mergeIntoLatest } from '../writing';
import { createSite, type Site, sitesOf } from './demo';
import { isPageOnline } from './online';
import { publishedSite } from './published';
import { page as pageDoor } from './record-access';
import { canWriteReportAt, readerOf } from './rights';

/**
 * Returns a page’s record for drawing the website. Other pages appear with their published titles, and not with those
 * that a webmaster is still editing.
 */
function asPublished(page: SitePage, { record, hasLatestTitles }: DrawnPage, session: Session): SitePage {
  if (page.sitesPageId === record?.sitesPageId) return record;
  const title = hasLatestTitles
    ? undefined
    : publishedSite(session.world, session.club).publishedTitleOf(page);
  return title === undefined ? page : { ...page, title };
}

export const pageHandlers: Pick<
  Handlers<WebsiteMethods>,
  'findSitesPages' | 'saveSitesPage' | 'setPagesPublished'
> = {
  findSitesPages: allow('waiting', ({ options }, session) => {
    const isProduct = options.club === 'brivel';
    const site = siteOf(session.world, isProduct ? brivelClub : session.clubRecord);
    const reader = { ...readerOf(session), ...(isProduct && { isMember: false, canEditWebsite: false }) };
    const { drawnPage } = session.pass ?? {};
    const asked = [...site.pages.values()]
      .map((page) => (drawnPage ? asPublished(page, drawnPage, session) : page))
      .filter((page) => matchesSearch(page, options));
    return { sitesPages: asked.filter((page) => canReadPage(page, reader)) };
  }),

  setPagesPublished: ({ sitesPageIds }, session) => {
    const { pages } = siteOf(session.world, session.clubRecord);
    const { canEditWebsite } = readerOf(session);
    // People who write a public report can publish it themselves.
    const isOwn = (page: SitePage) =>
      canEditWebsite || (isPublicPage(page) && canWriteReportAt(session, page.url));
    const isAsked = matchesAnyId(sitesPageIds);
    const asked = [...pages.values()].filter(isOwn).filter((page) => isAsked(page.sitesPageId));
    refuseUnless(
      canEditWebsite || (asked.length && asked.length === new Set(sitesPageIds).size),
      'Only the club’s administrators and webmasters can publish its website',
    );
    const published = publishedSite(session.world, session.club);
    // If somebody has edited a page while it was being drawn, it has to be published again.
    const found = asked.filter((page) => !published.isOlderThan(page));
    for (const page of found) {
      const lastPublishedTimestamp = Math.max(Date.now(), page.editedTimestamp + 1);
      pages.set(page.sitesPageId, { ...page, lastPublishedTimestamp });
    }
    return { sitesPages: found.map(({ sitesPageId }) => sitesPageId) };
  },

  saveSitesPage: ({ sitesPage, before }, session) => {
    const site = siteOf(session.world, session.clubRecord);
    const { uuid, url } = sitesPage;
    const pages = [...site.pages.values()];
    // If the first answer got lost, the app sends a new page again. It has the same `uuid`.
    const named = isMissingId(sitesPage.sitesPageId)
      ? pages.find((page) => uuid && page.uuid === uuid)
      : pageDoor(session, sitesPage.sitesPageId, 'see');
    const there = pages.find(
      (page) => page !== named && url.trim() && page.url === url && isNotDeleted(page),
    );
    // Two people may begin the report of a match or the first pages of a website at the same time. Then they edit the
    // same page.
    const known = named ?? (before || canWriteReportAt(session, url) ? there : undefined);
    const isEditor = readerOf(session).canEditWebsite;
    const isTheirs = isEditor || ((!known || known.url === url) && canWriteReportAt(session, url));
    refuseUnless(isTheirs, 'Only the club’s administrators and webmasters can change its website');
    if (known && !named && !before) return { sitesPage: known };

    const isBack = !!known && !isNotDeleted(known) && isNotDeleted(sitesPage);
    if (isBack && (!before || isNotDeleted(before))) {
      throw new Refusal('Somebody has deleted this page', { deletedPage: known } satisfies DeletedPage);
    }

    const isMoved = isBack || (before ?? known)?.url !== url;
    refuseUnless(
      !isMoved || !there || there === known,
      'Somebody has just created another page at this address',
    );
    const { dravoVoucherId } = session.clubRecord;
    const mayWrite = (who: string) => isEditor || who === 'author';
    const asked = allowedChanges<SitePage, 'author'>(sitesPage, pageWriters, mayWrite);
    const sent = known ? mergeIntoLatest<SitePage>(known, asked, before as SitePage | undefined) : asked;
    const sitesPageId = known?.sitesPageId ?? session.world.nextId('sitesPage');
    const saved = {
      contactLabelIds: [],
      template: 'News article',
      ...known,
      ...(isEditor ? sent : allowedReportChanges(session, site, { url, data: {}, ...sent }, known)),
      ...((sent.deleted ?? -1) > 0 && { deletorId: session.userId }),
      // The time must be later than that of the previous change, so that devices notice two changes in a row.
      sitesPageId,
      dravoVoucherId,
      editedTimestamp: Math.max(Date.now(), (known?.editedTimestamp ?? 0) + 1),
    } as SitePage;
    site.pages.set(sitesPageId, saved);
    // The page has become visible or has disappeared, so the menus and lists with links to it have to be drawn again.
    if (known && isPageOnline(known) !== isPageOnline(saved)) {
      publishedSite(session.world, session.club).markAsChanged();
    }
    // Text is saved with every pause in typing, and loaded when somebody opens the page. So only tell other devices if
    // the lists change.
    if (newsListContent(saved) !== (known ? newsListContent(known) : '')) {
      session.push('saveSitesPage', {});
    }
    return { sitesPage: saved };
  },
};

/** What the app’s news lists show of a page, or an empty text if it isn’t in them. */
function newsListContent(page: SitePage): string {
  const { template, title, description, bannerImageUrl, url, data } = page;
  const { isDraft, visible, tags, authorId, createdTimestamp } = data;
  if (template !== 'News article' || isDraft || !isNotDeleted(page)) return '';
  return JSON.stringify([title, description, bannerImageUrl, url, visible, tags, authorId, createdTimestamp]);
}

const isNotDeleted = ({ deleted = -1 }: { deleted?: number }) => deleted < 1;

/** Brivel’s own website, which explains the app. */
const brivelClub = { dravoVoucherId: Environment.brivelDravoVoucherId };

export function siteOf(world: World, { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>): Site {
  const club = [...world.clubs.values()].find((one) => one.dravoVoucherId === dravoVoucherId);
  const site = sitesOf(world).get(dravoVoucherId) ?? createSite(club?.countryCode);
  sitesOf(world).set(dravoVoucherId, site);
  return site;
}

/** The people who have written each report, by club and address. */
const reportWritersOf = areaState(() => new Map<string, Set<number>>());

export function rememberReportWriter({ world, club, userId }: Session, url: string): Set<number> {
  const writers = reportWritersOf(world).get(`${club} ${url}`) ?? new Set();
  reportWritersOf(world).set(`${club} ${url}`, writers.add(userId));
  return writers;
}

/** The changes that the writer of a report may make. Its address and readers are decided by webmasters. */
function allowedReportChanges(
  session: Session,
  site: Site,
  sent: Partial<SitePage> & Pick<SitePage, 'url' | 'data'>,
  known: SitePage | undefined,
): Partial<SitePage> {
  const { srcUrl, tags, isDraft, createdTimestamp } = sent.data;
  refuseUnless(!srcUrl || srcUrl.startsWith(`${sent.url}_template_`), 'The text of a report lies with it');
  const [, eventFixtureId] = /(?<!\d)(\d+)$/.exec(sent.url) ?? [];
  // While the report is a draft, anybody can be named as its author, to ask them to write it. A published report only
  // names people who have written something.
  const writers = rememberReportWriter(session, sent.url);
  const isNamed = (id: number) =>
    isDraft || writers.has(id) || (known?.authorId === id && !known.data.isDraft);
  const authorId = sent.authorId && !isNamed(sent.authorId) ? session.userId : sent.authorId;
  const text = site.files.get(`${srcUrl}.json`);
  if (text && !isDraft) {
    site.files.set(`${srcUrl}.json`, withCorrectAuthor(text, authorId));
  }
  const data = {
    ...known?.data,
    srcUrl,
    tags,
    isDraft,
    createdTimestamp,
    authorId,
    eventFixtureId: Number(eventFixtureId),
    visible: known?.data.visible ?? ('teamOnly' as const),
  };
  return { ...sent, authorId, data };
}

/** Parses JSON that the app has sent. */
export function parseJson<T>(text: string): T {
  try {
    return JSON.parse(text) as T;
  } catch {
    refuseUnless(false, 'We couldn’t read this text');
  }
}

/** If the text of a page names an author, replaces them with the author in the page’s record. */
export function withCorrectAuthor(text: string, authorId: SitePage['authorId'] = ''): string {
  const layout = parseJson<PageLayout>(text);
  return !layout.authorId || layout.authorId === authorId ? text : JSON.stringify({ ...layout, authorId });
}

function matchesSearch(page: SitePage, asked: WithUntrustedIds<PagesSearch>): boolean {
  const { editedSince, userId, contactLabelIds, template } = asked;
  const isOfTeam = matchesAnyId(contactLabelIds);
  return (
    page.editedTimestamp > editedSince &&
    (!template || page.template === template) &&
    (isMissingId(userId) || matchesId(userId, page.authorId || 0)) &&
    (!contactLabelIds.length || !!page.contactLabelIds?.some(isOfTeam))
  );
}
