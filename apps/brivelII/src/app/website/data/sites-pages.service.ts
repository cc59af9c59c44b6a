import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { newsListContent } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { DeletedPage, PagesSearch, SitePage } from '@common/wire/website';
import { Subject } from 'rxjs';

/** The search options that find all pages of the club. */
export const ALL_PAGES: PagesSearch = {
  editedSince: -1,
  previousId: -1,
  userId: -1,
  contactLabelIds: [],
  template: null,
};

/** Whether the page hasn't been deleted. */
export const isLivePage = ({ deleted = -1 }: SitePage) => deleted < 1;

/**
 * Loads and saves the records of the website's pages. Its methods show an error and return false if the server refuses.
 */
@Service()
export class SitesPagesService {
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  private readonly newsSaves = new Subject<void>();
  /** Emits when this person has changed what lists of news show. The server only tells other devices about it. */
  readonly ownNewsChanges = this.newsSaves.asObservable();

  /** Requests that are still running, by website. */
  private readonly runningRequests = new Map<string, Promise<SitePage[] | false | undefined>>();

  /**
   * Loads the pages of the club, or of Brivel's own website if `ownClub` is true. Deleted pages are left out.
   * Simultaneous requests share the reply. Returns undefined if the person has switched clubs in the meantime.
   */
  loadPages(
    club?: ClubRecord,
    dravoVoucherId?: number,
    ownClub = false,
  ): Promise<SitePage[] | false | undefined> {
    const site = ownClub ? 'brivel' : (club?.club ?? '');
    const runningRequest = this.runningRequests.get(site);
    if (runningRequest) return runningRequest;

    const expectedClubIds = club ? [club.dravoVoucherId, dravoVoucherId] : undefined;
    const request = this.requestLivePages(ownClub, expectedClubIds).finally(() =>
      this.runningRequests.delete(site),
    );
    this.runningRequests.set(site, request);
    return request;
  }

  /** Loads the pages of Brivel's own website. */
  loadBrivelPages(): Promise<SitePage[] | false | undefined> {
    return this.loadPages(undefined, undefined, true);
  }

  private async requestLivePages(
    ownClub: boolean,
    expectedClubIds?: (number | undefined)[],
  ): Promise<SitePage[] | false | undefined> {
    const pages = await this.findSitesPages(ownClub ? { club: 'brivel' } : {});
    if (!pages) return false;

    const [firstPage] = pages;
    const isOfOtherClub = firstPage && expectedClubIds && !expectedClubIds.includes(firstPage.dravoVoucherId);
    return isOfOtherClub ? undefined : pages.filter(isLivePage);
  }

  /** Finds pages, including deleted ones. */
  async findSitesPages(options: Partial<PagesSearch> = {}): Promise<SitePage[] | false> {
    const request = this.socket.request('findSitesPages', { options: { ...ALL_PAGES, ...options } });
    const reply = await toastOnError(this.toasts, request);
    if (!reply) return false;
    // Pages that were never configured may have no data.
    return reply.sitesPages.map((page) => ({ ...page, data: page.data ?? {} }));
  }

  /**
   * Saves a page. `before` is the page without this person's changes: if it is given, other people's changes are kept.
   * If somebody has deleted the page, `isWanted` decides whether to restore it. Without this function, the page stays
   * deleted.
   */
  async saveSitesPage(
    sitesPage: SitePage,
    before?: SitePage,
    isWanted?: (deleted: SitePage) => Promise<boolean>,
  ): Promise<SitePage | false> {
    const save = (page: SitePage, previousVersion?: SitePage) => {
      const request = previousVersion ? { sitesPage: page, before: previousVersion } : { sitesPage: page };
      return this.socket.request('saveSitesPage', request);
    };
    const saving = save(sitesPage, before).catch(async (error: unknown) => {
      const deletedPage = findDeletedPage(error);
      if (!deletedPage || !isWanted) throw error;

      const isRestored = await isWanted(deletedPage);
      return isRestored ? save({ ...sitesPage, deleted: -1 }, deletedPage) : (false as const);
    });
    const reply = await toastOnError(this.toasts, saving);
    if (!reply) return false;

    const previousContent = before ? newsListContent(before) : '';
    if (newsListContent(reply.sitesPage) !== previousContent) {
      this.newsSaves.next();
    }
    return reply.sitesPage;
  }

  /** Marks pages as published and returns their ids. If `isQuiet` is true, no error is shown. */
  async setPagesPublished(sitesPageIds: number[], { isQuiet = false } = {}): Promise<number[] | false> {
    const request = this.socket.request('setPagesPublished', { sitesPageIds });
    const reply = isQuiet
      ? await request.catch(() => false as const)
      : await toastOnError(this.toasts, request);
    return reply ? reply.sitesPages : false;
  }
}

/** If a page couldn't be saved because somebody has deleted it, finds the deleted page in the error. */
function findDeletedPage(error: unknown): SitePage | undefined {
  if (!(error instanceof RequestError)) return undefined;
  const data = error.data as Partial<DeletedPage> | undefined;
  return data?.deletedPage;
}
