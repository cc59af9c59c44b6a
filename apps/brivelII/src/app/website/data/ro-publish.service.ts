import { HttpErrorResponse } from '@angular/common/http';
import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { RequestError } from '@app/session/data/websocket.service';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { PageLayout, SitePage } from '@common/wire/website';
import { findPageByAddress } from './page-address';
import { SiteFilesService } from './site-files.service';
import { publicPageUrl } from './site-links';
import { ALL_PAGES, isLivePage } from './sites-pages.service';

/** How long the list of pages is cached, in milliseconds. */
const PAGE_LIST_CACHE_MS = 30_000;

/** The error message if the sites server doesn't reply. */
export const NO_ANSWER = 'website.publish.noAnswer';

/**
 * Finds pages of a club's website, and asks the sites server to build pages. Members who can't edit the website use it,
 * too.
 */
@Service()
export class RoPublishService {
  private readonly requestCache = inject(SocketSubjectCacheService);
  private readonly clubs = inject(ClubService);
  private readonly siteFiles = inject(SiteFilesReader);
  private readonly sitesServer = inject(SiteFilesService);

  /**
   * Finds a page by its address, or by a former address. Returns undefined if the page doesn't exist, and "error" if
   * the list of pages can't be loaded.
   */
  async loadPage(url: string, { dravoVoucherId }: ClubRecord): Promise<SitePage | 'error' | undefined> {
    try {
      const { sitesPages } = await this.requestCache.request(
        'findSitesPages',
        { options: ALL_PAGES },
        dravoVoucherId,
        PAGE_LIST_CACHE_MS,
      );
      return findPageByAddress(sitesPages.filter(isLivePage), url);
    } catch (error) {
      if (error instanceof RequestError) return 'error';
      throw error;
    }
  }

  clearPageCache(): void {
    const { dravoVoucherId } = this.clubs.getCurrentClub();
    const cachedList = this.requestCache.getSubject('findSitesPages', dravoVoucherId);
    // `lastStart` is the time of the last request. Set it to 0, so that the next call loads the list again.
    cachedList.lastStart = 0;
  }

  loadTemplate(name: string, club: ClubRecord): Promise<PageLayout | undefined> {
    return this.siteFiles.readJsonIfPossible<PageLayout>(club, `${name}.json`);
  }

  /**
   * Asks the sites server to build parts of the website, such as "page=club-news&np=true". `isBackground` gives the
   * task a low priority. Returns whether it was successful.
   */
  async publishRoutes(routes: string[], isBackground = false, club?: ClubRecord): Promise<boolean> {
    const failureReason = await this.buildRoutes(routes, { isBackground, club });
    return !failureReason;
  }

  /**
   * Asks the sites server to build parts of the website. Returns an empty text, or the reason for a failure as a text
   * or a translation key. If `onlyLists` is true, only the lists on the pages are updated.
   */
  async buildRoutes(
    routes: string[],
    options: { isBackground?: boolean; onlyLists?: boolean; club?: ClubRecord } = {},
  ): Promise<string> {
    if (!routes.length) return '';
    const { isBackground = false, onlyLists = false, club: { club } = this.clubs.getCurrentClub() } = options;

    const publishPost = {
      shortCode: club,
      publishNow: !isBackground,
      publishUrls: routes,
      ...(onlyLists && { onlyLists }),
    };
    try {
      await this.sitesServer.post(club, 'publish', { publishPost });
      return '';
    } catch (error) {
      const reply = readErrorReply(error);
      // A "SyntaxError" means that the server has built the page, and only failed to create its reply.
      const isBuilt = routes.length === 1 && reply.includes('SyntaxError');
      if (isBuilt) return '';
      // If the server isn't available, the reply may be a whole HTML page, which can't be shown as an error message.
      const isHtml = /<\w/.test(reply);
      return reply && !isHtml ? reply : NO_ANSWER;
    }
  }

  /** Publishes the page of an event if the club shows events on its website. Returns its address, or false. */
  async publishEvent(
    { eventFixtureId }: Pick<EventFixture, 'eventFixtureId'>,
    club = this.clubs.getCurrentClub(),
  ): Promise<string | false> {
    const showsEvents = club.sitesData?.sitesContent?.publishedEvents;
    if (!showsEvents) return false;

    const url = `events/event/${eventFixtureId}`;
    const failureReason = await this.buildRoutes([`page=${url}&np=true`], { isBackground: true, club });
    return failureReason ? false : publicPageUrl(club, url);
  }
}

/** The text with which the server has replied to a failed request, or an empty text. */
function readErrorReply(error: unknown): string {
  if (!(error instanceof HttpErrorResponse)) return '';
  const reply: unknown = error.error;
  return typeof reply === 'string' ? reply : '';
}
