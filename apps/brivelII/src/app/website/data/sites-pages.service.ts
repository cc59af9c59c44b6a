import { inject, Injectable } from '@angular/core';
import { told } from '@app/contacts/data/told';
import { ToastService } from '@app/platform/data/toast.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { PagesSearch, SitePage } from '@common/wire/website';

/** All pages of the club. */
export const everything: PagesSearch = {
  editedSince: -1,
  previousId: -1,
  userId: -1,
  contactLabelIds: [],
  template: null,
};

/** The pages of the club's website. Both answer false when the server refuses, and the person was told why. */
@Injectable({ providedIn: 'root' })
export class SitesPagesService {
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /** The deleted ones too. */
  async findSitesPages(options: Partial<PagesSearch> = {}): Promise<SitePage[] | false> {
    const request = this.wss.request('findSitesPages', { options: { ...everything, ...options } });
    const answer = await told(this.toasts, request);
    return answer && answer.sitesPages;
  }

  async saveSitesPage(sitesPage: SitePage): Promise<SitePage | false> {
    const answer = await told(this.toasts, this.wss.request('saveSitesPage', { sitesPage }));
    return answer && answer.sitesPage;
  }
}
