import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { ClubRecord } from '@common/wire/session';
import type { DeletedPage, PagesSearch, SitePage } from '@common/wire/website';

/** Finds all pages of the club. */
export const everything: PagesSearch = {
  editedSince: -1,
  previousId: -1,
  userId: -1,
  contactLabelIds: [],
  template: null,
};

/** Whether the page hasn't been deleted. */
export const isLivePage = ({ deleted = -1 }: SitePage) => deleted < 1;

/**
 * Loads and saves the records of the website's pages. Its methods return false if the server refuses; the person has
 * seen an error then.
 */
@Injectable({ providedIn: 'root' })
export class SitesPagesService {
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /** Requests that are still running, by website. */
  private readonly loading = new Map<string, Promise<SitePage[] | false | undefined>>();

  /**
   * Loads the club's live pages, or those of Brivel's own website if `ownClub` is true. Simultaneous requests share the
   * reply. Returns undefined if the person has switched clubs in the meantime.
   */
  loadPages(
    club?: ClubRecord,
    dravoVoucherId?: number,
    ownClub = false,
  ): Promise<SitePage[] | false | undefined> {
    const site = ownClub ? 'brivel' : (club?.club ?? '');
    const known = this.loading.get(site);
    if (known) return known;

    const loading = this.load(ownClub, club && [club.dravoVoucherId, dravoVoucherId]).finally(() =>
      this.loading.delete(site),
    );
    this.loading.set(site, loading);
    return loading;
  }

  private async load(ownClub: boolean, wanted?: (number | undefined)[]) {
    const pages = await this.findSitesPages(ownClub ? { club: 'brivel' } : {});
    const isOther = pages && pages[0] && wanted && !wanted.includes(pages[0].dravoVoucherId);
    return isOther ? undefined : pages && pages.filter(isLivePage);
  }

  /** Finds pages, including deleted ones. */
  async findSitesPages(options: Partial<PagesSearch> = {}): Promise<SitePage[] | false> {
    const request = this.wss.request('findSitesPages', { options: { ...everything, ...options } });
    const answer = await toastOnError(this.toasts, request);
    // Pages that were never configured may have no data.
    return answer && answer.sitesPages.map((page) => ({ ...page, data: page.data ?? {} }));
  }

  /**
   * Saves a page. If `before` is given, other people's changes since then are kept. If somebody has deleted the page,
   * `isWanted` decides whether to restore it. Without it, the page stays deleted.
   */
  async saveSitesPage(
    sitesPage: SitePage,
    before?: SitePage,
    isWanted?: (deleted: SitePage) => Promise<boolean>,
  ): Promise<SitePage | false> {
    const save = (page: SitePage, known?: SitePage) =>
      this.wss.request('saveSitesPage', { sitesPage: page, ...(known && { before: known }) });
    const saving = save(sitesPage, before).catch(async (error: unknown) => {
      const { deletedPage } = ((error instanceof RequestError && error.data) || {}) as Partial<DeletedPage>;
      if (!deletedPage || !isWanted) throw error;
      return (await isWanted(deletedPage)) && save({ ...sitesPage, deleted: -1 }, deletedPage);
    });
    const answer = await toastOnError(this.toasts, saving);
    return answer && answer.sitesPage;
  }

  /** Marks pages as published and returns their ids. If `isQuiet` is true, no error is shown. */
  async setPagesPublished(sitesPageIds: number[], isQuiet = false): Promise<number[] | false> {
    const marking = this.wss.request('setPagesPublished', { sitesPageIds });
    const answer = await (isQuiet ? marking.catch(() => false as const) : toastOnError(this.toasts, marking));
    return answer && answer.sitesPages;
  }
}
