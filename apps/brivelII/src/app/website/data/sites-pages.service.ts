import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { ClubRecord } from '@common/wire/session';
import type { DeletedPage, PagesSearch, SitePage } from '@common/wire/website';

/** All pages of the club. */
export const everything: PagesSearch = {
  editedSince: -1,
  previousId: -1,
  userId: -1,
  contactLabelIds: [],
  template: null,
};

/** A page that nobody deleted. */
export const isLivePage = ({ deleted = -1 }: SitePage) => deleted < 1;

/** The pages of the club's website. All answer false when the server refuses, and the person was told why. */
@Injectable({ providedIn: 'root' })
export class SitesPagesService {
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /** By the site that they are of. */
  private readonly loading = new Map<string, Promise<SitePage[] | false | undefined>>();

  /**
   * The live pages of the club, or with `ownClub` those about the product itself. Who asks for the same ones
   * meanwhile shares the answer: nothing when it is of a club that was left.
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

  /** The deleted ones too. */
  async findSitesPages(options: Partial<PagesSearch> = {}): Promise<SitePage[] | false> {
    const request = this.wss.request('findSitesPages', { options: { ...everything, ...options } });
    const answer = await toastOnError(this.toasts, request);
    // Records of pages that nobody has set up yet may come without their settings.
    return answer && answer.sitesPages.map((page) => ({ ...page, data: page.data ?? {} }));
  }

  /**
   * With `before`, what others changed since then stays. Where somebody has deleted the page meanwhile, `isWanted` decides
   * whether it comes back; without an answer it stays deleted.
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

  /** Answers with the ids of those that are marked now. With `isQuiet` a refusal is told nobody. */
  async setPagesPublished(sitesPageIds: number[], isQuiet = false): Promise<number[] | false> {
    const marking = this.wss.request('setPagesPublished', { sitesPageIds });
    const answer = await (isQuiet ? marking.catch(() => false as const) : toastOnError(this.toasts, marking));
    return answer && answer.sitesPages;
  }
}
