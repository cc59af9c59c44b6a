import { inject, Injectable } from '@angular/core';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { RequestError } from '@app/session/data/websocket.service';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { everything } from './sites-pages.service';

/** Screens that are opened one after another share the list. */
const SHARED = 30_000;

/** Looks up pages of a club's website for who only reads them. */
@Injectable({ providedIn: 'root' })
export class RoPublishService {
  private readonly bsms = inject(SocketSubjectCacheService);

  /** The live page of that address. Nothing when there is none, "error" when nobody could say. */
  async loadPage(url: string, { dravoVoucherId }: ClubRecord): Promise<SitePage | 'error' | undefined> {
    try {
      const fields = { options: everything };
      const { sitesPages } = await this.bsms.request('findSitesPages', fields, dravoVoucherId, SHARED);
      return sitesPages.find((page) => page.url === url && (page.deleted ?? -1) < 1);
    } catch (error) {
      if (error instanceof RequestError) return 'error';
      throw error;
    }
  }
}
