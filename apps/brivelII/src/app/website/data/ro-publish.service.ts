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

/** Screens that are opened one after another share the list. */
const SHARED = 30_000;

/** Why nothing was built when the sites server says nothing. */
export const NO_ANSWER = 'website.publish.noAnswer';

/** Looks up pages of a club's website for who only reads them, and has the sites server build them. */
@Injectable({ providedIn: 'root' })
export class RoPublishService {
  private readonly bsms = inject(SocketSubjectCacheService);
  private readonly clubs = inject(ClubService);
  private readonly files = inject(SiteFilesReader);
  private readonly sites = inject(SiteFilesService);

  /** The live page of that address, also of one that it had before. Nothing when there is none, "error" when nobody could say. */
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

  /** Asks the server anew next time: a page was changed. */
  forgetPages(): void {
    const { dravoVoucherId } = this.clubs.getCurrentClub();
    this.bsms.getSubject('findSitesPages', dravoVoucherId).lastStart = 0;
  }

  loadTemplate(name: string, club: ClubRecord): Promise<PageLayout | undefined> {
    return this.files.read<PageLayout>(club, `${name}.json`);
  }

  /**
   * Has the sites server build these parts of the site, such as "page=club-news&np=true". In the background it takes
   * its time. True when that is done.
   */
  async publishRoutes(routes: string[], isBackground = false, club?: ClubRecord): Promise<boolean> {
    return !(await this.build(routes, isBackground, club));
  }

  /**
   * The same, but answers with the reason when it isn't done: in the server's words, or the key of ours. With `onlyLists`
   * the pages stay as they were published, but for what they list.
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
      // A single page is built all the same when the server only stumbles over the answer.
      const { error } = failure instanceof HttpErrorResponse ? (failure as { error: unknown }) : {};
      const text = typeof error === 'string' ? error : '';
      if (routes.length === 1 && text.includes('SyntaxError')) return '';
      // A gateway before it answers with a page of its own.
      return text && !/<\w/.test(text) ? text : NO_ANSWER;
    }
  }

  /** Publishes the page of an event, for clubs that show their events on the website. Answers where visitors find it. */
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
