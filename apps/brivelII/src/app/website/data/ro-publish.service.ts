import { HttpErrorResponse } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { RequestError } from '@app/session/data/websocket.service';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { PageLayout, SitePage } from '@common/wire/website';
import { pageAt } from './page-address';
import { SiteFilesReader } from './site-files';
import { SiteFilesService } from './site-files.service';
import { liveAddress } from './site-links';
import { everything } from './sites-pages.service';

/** Pages that are opened within this time share the list. In milliseconds. */
const SHARED = 30_000;

/** The reason for a failure if the sites server doesn't reply. */
export const NO_ANSWER = 'website.publish.noAnswer';

/** Finds pages of a club's website for readers, and has the sites server build pages. */
@Injectable({ providedIn: 'root' })
export class RoPublishService {
  private readonly bsms = inject(SocketSubjectCacheService);
  private readonly clubs = inject(ClubService);
  private readonly files = inject(SiteFilesReader);
  private readonly sites = inject(SiteFilesService);

  /**
   * Finds a page by its address, or by a former one. Returns undefined if there is none, and "error" if the list can't
   * be loaded.
   */
  async loadPage(url: string, { dravoVoucherId }: ClubRecord): Promise<SitePage | 'error' | undefined> {
    try {
      const fields = { options: everything };
      const { sitesPages } = await this.bsms.request('findSitesPages', fields, dravoVoucherId, SHARED);
      const live = sitesPages.filter(({ deleted = -1 }) => deleted < 1);
      return pageAt(live, url);
    } catch (error) {
      if (error instanceof RequestError) return 'error';
      throw error;
    }
  }

  /** Clears the cached list of pages after a change. */
  forgetPages(): void {
    const { dravoVoucherId } = this.clubs.getCurrentClub();
    this.bsms.getSubject('findSitesPages', dravoVoucherId).lastStart = 0;
  }

  loadTemplate(name: string, club: ClubRecord): Promise<PageLayout | undefined> {
    return this.files.read<PageLayout>(club, `${name}.json`);
  }

  /**
   * Has the sites server build parts of the website, such as "page=club-news&np=true". `isBackground` gives the task a
   * low priority. Returns whether it was successful.
   */
  async publishRoutes(routes: string[], isBackground = false, club?: ClubRecord): Promise<boolean> {
    return !(await this.build(routes, isBackground, club));
  }

  /**
   * The same, but returns the reason for a failure as a text or a translation key. If `onlyLists` is true, only the
   * lists on the pages are updated.
   */
  async build(
    routes: string[],
    isBackground = false,
    { club }: Pick<ClubRecord, 'club'> = this.clubs.getCurrentClub(),
    onlyLists = false,
  ): Promise<string> {
    if (!routes.length) return '';
    const publishPost = {
      shortCode: club,
      publishNow: !isBackground,
      publishUrls: routes,
      ...(onlyLists && { onlyLists }),
    };
    try {
      await this.sites.post(club, 'publish', { publishPost });
      return '';
    } catch (failure) {
      // If the server fails only while it creates its reply, a single page has still been built.
      const { error } = failure instanceof HttpErrorResponse ? (failure as { error: unknown }) : {};
      const text = typeof error === 'string' ? error : '';
      if (routes.length === 1 && text.includes('SyntaxError')) return '';
      // A gateway replies with an HTML page, which can't be shown as a reason.
      return text && !/<\w/.test(text) ? text : NO_ANSWER;
    }
  }

  /** Publishes the page of an event if the club shows events on its website. Returns its address, or false. */
  async publishEvent(
    { eventFixtureId }: Pick<EventFixture, 'eventFixtureId'>,
    club = this.clubs.getCurrentClub(),
  ): Promise<string | false> {
    if (!club.sitesData?.sitesContent?.publishedEvents) return false;
    const url = `events/event/${eventFixtureId}`;
    const isDone = await this.publishRoutes([`page=${url}&np=true`], true, club);
    return isDone && liveAddress(club, url);
  }
}
