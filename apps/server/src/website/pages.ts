import { Environment } from '@common/environment';
import { canReadPage, isPublicPage, newsListContent } from '@common/site-pages';
import type { DeletedPage, PageLayout, PagesSearch, SitePage, WebsiteMethods } from '@common/wire/website';
import { pageWriters } from '@common/writers';
import { areaState } from '../area-state';
import { EventView } from '../events/view';
import {
  allow,
  type Handlers,
  Refusal,
  refuseUnless,
  type Session,
  type WithUntrustedIds,
} from '../handlers';
import { isMissingId, matchesAnyId, matchesId } from '../record-access';
import type { DrawnPage } from '../world';
import { allowedChanges, mergeIntoLatest } from '../writing';
import { readArticleVersion, tellAuthorLater } from './author-letters';
import { type Site, siteOf } from './demo';
import { isPageOnline } from './online';
import { publishedSite } from './published';
import { page as pageDoor } from './record-access';
import { canWriteReportAt, eventOfReport, readerOf } from './rights';

/**
 * Returns the record of a page, to draw this page or to show its title on another page. On other pages, visitors
 * mustn’t see a new title before somebody has published it.
 */
function recordForDrawing(page: SitePage, drawnPage: DrawnPage, session: Session): SitePage {
  const { record, hasLatestTitles } = drawnPage;
  const isDrawnPage = page.sitesPageId === record?.sitesPageId;
  if (isDrawnPage) return record;
  if (hasLatestTitles) return page;

  const publishedTitle = publishedSite(session.world, session.club).publishedTitleOf(page);
  return publishedTitle === undefined ? page : { ...page, title: publishedTitle };
}

export const pageHandlers: Pick<
  Handlers<WebsiteMethods>,
  'findSitesPages' | 'saveSitesPage' | 'setPagesPublished'
> = {
  findSitesPages: allow('waiting', ({ options }, session) => {
    const isBrivelSite = options.club === 'brivel';
    const site = siteOf(session.world, isBrivelSite ? brivelClub : session.clubRecord);
    const reader = readerOf(session);
    if (isBrivelSite) {
      reader.isMember = false;
      reader.canEditWebsite = false;
    }
    const { drawnPage } = session.pass ?? {};
    const pages = [...site.pages.values()]
      .map((page) => (drawnPage ? recordForDrawing(page, drawnPage, session) : page))
      .filter((page) => matchesSearch(page, options));
    return { sitesPages: pages.filter((page) => canReadPage(page, reader)) };
  }),

  setPagesPublished: ({ sitesPageIds }, session) => {
    const { pages } = siteOf(session.world, session.clubRecord);
    const { canEditWebsite } = readerOf(session);
    // Webmasters can publish all pages. People who write a report can publish it if the report is public.
    const canPublishPage = (page: SitePage) =>
      canEditWebsite || (isPublicPage(page) && canWriteReportAt(session, page.url));
    const isRequested = matchesAnyId(sitesPageIds);
    const requestedPages = [...pages.values()]
      .filter(canPublishPage)
      .filter((page) => isRequested(page.sitesPageId));
    const canPublishAll = requestedPages.length > 0 && requestedPages.length === new Set(sitesPageIds).size;
    refuseUnless(
      canEditWebsite || canPublishAll,
      'Only the club’s administrators and webmasters can publish its website',
    );
    const published = publishedSite(session.world, session.club);
    // If somebody has edited a page while it was being drawn, the published version is already outdated. So the page
    // doesn’t count as published.
    const publishedPages = requestedPages.filter((page) => !published.isEditedSincePublishing(page));
    for (const page of publishedPages) {
      const lastPublishedTimestamp = Math.max(Date.now(), page.editedTimestamp + 1);
      pages.set(page.sitesPageId, { ...page, lastPublishedTimestamp });
    }
    return { sitesPages: publishedPages.map(({ sitesPageId }) => sitesPageId) };
  },

  saveSitesPage: ({ sitesPage, before }, session) => {
    const site = siteOf(session.world, session.clubRecord);
    const { uuid, url } = sitesPage;
    const pages = [...site.pages.values()];
    // If the app gets no answer after saving a new page, it sends the page again. The `uuid` shows that it is the same
    // page.
    const pageWithId = isMissingId(sitesPage.sitesPageId)
      ? pages.find((page) => uuid && page.uuid === uuid)
      : pageDoor(session, sitesPage.sitesPageId, 'see');
    const otherPageAtUrl = pages.find(
      (page) => page !== pageWithId && url.trim() && page.url === url && !isDeleted(page),
    );
    const canWriteReport = canWriteReportAt(session, url);
    // If two people begin the report of the same match at the same time, they edit the same page. The same is true for
    // the first pages of a website.
    const isSharedPage = !pageWithId && (!!before || canWriteReport);
    const storedPage = isSharedPage ? otherPageAtUrl : pageWithId;
    const isEditor = readerOf(session).canEditWebsite;
    const isOwnReport = canWriteReport && (!storedPage || storedPage.url === url);
    refuseUnless(
      isEditor || isOwnReport,
      'Only the club’s administrators and webmasters can change its website',
    );
    if (storedPage && isSharedPage && !before) return { sitesPage: storedPage };

    refuseConflictingChange(sitesPage, before, storedPage, otherPageAtUrl);
    const previousVersion = readArticleVersion(site, storedPage);
    const allowedFields = allowedChanges<SitePage, 'author'>(
      sitesPage,
      pageWriters,
      (writer) => isEditor || writer === 'author',
    );
    const changes = storedPage
      ? mergeIntoLatest<SitePage>(storedPage, allowedFields, before as SitePage | undefined)
      : allowedFields;
    const finalChanges = isEditor
      ? changes
      : allowedReportChanges(session, site, { url, data: {}, ...changes }, storedPage);
    const savedPage = createSavedPage(session, storedPage, finalChanges);
    keepReportDown(session, storedPage, savedPage);
    site.pages.set(savedPage.sitesPageId, savedPage);
    reportChangedPage(session, storedPage, savedPage);
    tellAuthorLater(session, site, savedPage, previousVersion);
    return { sitesPage: savedPage };
  },
};

/** Refuses a change if somebody else has deleted the page meanwhile, or has created another page at its address. */
function refuseConflictingChange(
  sentPage: Pick<SitePage, 'url' | 'deleted'>,
  before: Pick<SitePage, 'url' | 'deleted'> | undefined,
  storedPage: SitePage | undefined,
  otherPageAtUrl: SitePage | undefined,
): void {
  const isRestored = !!storedPage && isDeleted(storedPage) && !isDeleted(sentPage);
  const knewAboutDeletion = !!before && isDeleted(before);
  if (isRestored && !knewAboutDeletion) {
    throw new Refusal('Somebody has deleted this page', { deletedPage: storedPage } satisfies DeletedPage);
  }

  const isNewAtUrl = isRestored || (before ?? storedPage)?.url !== sentPage.url;
  const isUrlTaken = !!otherPageAtUrl && otherPageAtUrl !== storedPage;
  refuseUnless(!isNewAtUrl || !isUrlTaken, 'Somebody has just created another page at this address');
}

function createSavedPage(
  session: Session,
  storedPage: SitePage | undefined,
  changes: Partial<SitePage>,
): SitePage {
  const savedPage = {
    contactLabelIds: [],
    template: 'News article',
    ...storedPage,
    ...changes,
    sitesPageId: storedPage?.sitesPageId ?? session.world.nextId('sitesPage'),
    dravoVoucherId: session.clubRecord.dravoVoucherId,
    // The time must be later than that of the previous change, so that devices notice two changes in a row.
    editedTimestamp: Math.max(Date.now(), (storedPage?.editedTimestamp ?? 0) + 1),
  } as SitePage;
  const isDeletedNow = (changes.deleted ?? -1) > 0;
  if (isDeletedNow) {
    savedPage.deletorId = session.userId;
  }
  return savedPage;
}

/** If the change is visible in the lists of the website, draws them again and notifies other devices. */
function reportChangedPage(session: Session, previousPage: SitePage | undefined, savedPage: SitePage): void {
  const hasAppearedOrDisappeared = !!previousPage && isPageOnline(previousPage) !== isPageOnline(savedPage);
  if (hasAppearedOrDisappeared) {
    publishedSite(session.world, session.club).markAsChanged();
  }
  // While somebody is typing, the page is saved again and again. Other devices load the text when they open the page,
  // so only notify them if the page looks different in a list.
  const previousContent = previousPage ? newsListContent(previousPage) : '';
  if (newsListContent(savedPage) !== previousContent) {
    session.push('saveSitesPage', {});
  }
}

const isDeleted = ({ deleted = -1 }: { deleted?: number }): boolean => deleted >= 1;

/** Brivel’s own website, which explains the app. */
const brivelClub = { dravoVoucherId: Environment.brivelDravoVoucherId };

/** Keeps a report down that a manager or webmaster has taken down, until one of them makes it live again. */
function keepReportDown(session: Session, storedPage: SitePage | undefined, savedPage: SitePage): void {
  const view = new EventView(session);
  const event = eventOfReport(view, savedPage.url);
  if (!event) return;

  const { reportsTakenDown } = view.calendar;
  const isLive = (page: SitePage) => !page.data.isDraft && !isDeleted(page);
  const canDecide = readerOf(session).canEditWebsite || view.canManage(event);
  if (isLive(savedPage)) {
    if (!canDecide) {
      view.refuseReportTakenDown(event);
    }
    reportsTakenDown.delete(event.eventFixtureId);
  } else if (canDecide && storedPage && isLive(storedPage) && storedPage.authorId !== session.userId) {
    reportsTakenDown.add(event.eventFixtureId);
  }
}

/** The people who have written each report, by club and address. */
const reportWritersOf = areaState(() => new Map<string, Set<number>>());

/** The ids of everybody who has written something in this report. */
function reportWriterIdsOf({ world, club }: Session, url: string): Set<number> {
  const writersByReport = reportWritersOf(world);
  const reportKey = `${club} ${url}`;
  const writerIds = writersByReport.get(reportKey) ?? new Set<number>();
  writersByReport.set(reportKey, writerIds);
  return writerIds;
}

export function rememberReportWriter(session: Session, url: string): void {
  reportWriterIdsOf(session, url).add(session.userId);
}

/**
 * Returns those changes of a report that its writer may make. Only webmasters can change the report’s address and
 * choose who can read it.
 */
function allowedReportChanges(
  session: Session,
  site: Site,
  changes: Partial<SitePage> & Pick<SitePage, 'url' | 'data'>,
  storedPage: SitePage | undefined,
): Partial<SitePage> {
  const { url } = changes;
  const { srcUrl, tags, isDraft, createdTimestamp } = changes.data;
  const isOwnText = !srcUrl || srcUrl.startsWith(`${url}_template_`);
  refuseUnless(isOwnText, 'This text doesn’t belong to the report');
  const authorId = allowedAuthorId(session, changes, storedPage);
  const textFile = `${srcUrl}.json`;
  const text = site.files.get(textFile);
  if (text && !isDraft) {
    site.files.set(textFile, withCorrectAuthor(text, authorId));
  }

  // The address of a report ends with the id of its event.
  const [eventFixtureId] = /(?<!\d)\d+$/.exec(url) ?? [];
  const data = {
    ...storedPage?.data,
    srcUrl,
    tags,
    // If a webmaster has deleted the report meanwhile, the writer restores it as a draft.
    isDraft: isDraft || (!!storedPage && isDeleted(storedPage)),
    createdTimestamp,
    authorId,
    eventFixtureId: Number(eventFixtureId),
    visible: storedPage?.data.visible ?? ('teamOnly' as const),
  };
  return { ...changes, authorId, data };
}

/**
 * Who can be named as the author of a report. In a draft, it can be anybody, to ask this person to write it. A
 * published report only names people who have written something in it.
 */
function allowedAuthorId(
  session: Session,
  { url, authorId, data }: Partial<SitePage> & Pick<SitePage, 'url' | 'data'>,
  storedPage: SitePage | undefined,
): SitePage['authorId'] {
  rememberReportWriter(session, url);
  if (!authorId) return authorId;

  const isAskedToWriteDraft = !!data.isDraft;
  const hasWrittenReport = reportWriterIdsOf(session, url).has(authorId);
  const wasPublishedAsAuthor = storedPage?.authorId === authorId && !storedPage.data.isDraft;
  const canBeAuthor = isAskedToWriteDraft || hasWrittenReport || wasPublishedAsAuthor;
  return canBeAuthor ? authorId : session.userId;
}

/** Parses JSON that the app has sent. Refuses the request if it isn’t valid. */
export function parseJson<T>(text: string): T {
  try {
    return JSON.parse(text) as T;
  } catch {
    throw new Refusal('We couldn’t read this text');
  }
}

/** Corrects the author’s name in the text of a page, so that it is the same author as in the page’s record. */
export function withCorrectAuthor(text: string, authorId: SitePage['authorId'] = ''): string {
  const layout = parseJson<PageLayout>(text);
  const isCorrect = !layout.authorId || layout.authorId === authorId;
  return isCorrect ? text : JSON.stringify({ ...layout, authorId });
}

function matchesSearch(page: SitePage, search: WithUntrustedIds<PagesSearch>): boolean {
  const { editedSince, userId, contactLabelIds, template } = search;
  const isSelectedTeam = matchesAnyId(contactLabelIds);
  const isNewEnough = page.editedTimestamp > editedSince;
  const hasTemplate = !template || page.template === template;
  const hasAuthor = isMissingId(userId) || matchesId(userId, page.authorId || 0);
  const hasTeam = !contactLabelIds.length || !!page.contactLabelIds?.some(isSelectedTeam);
  return isNewEnough && hasTemplate && hasAuthor && hasTeam;
}
