import { inject, Injectable } from '@angular/core';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ShareService } from '@app/platform/data/share.service';
import { ToastService } from '@app/platform/data/toast.service';
import { isPublicPage } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { pageRoute } from './publish-routes';
import { RoPublishService } from './ro-publish.service';
import { liveAddress } from './site-links';
import { SiteWriter } from './site-writer';
import { WebPagesService } from './web-pages.service';

/** Shares pages of the website. A page that was never published is published first, so that the link works. */
@Injectable({ providedIn: 'root' })
export class PageSharingService {
  private readonly clipboard = inject(ClipboardService);
  private readonly loader = inject(LoaderService);
  private readonly webPages = inject(WebPagesService);
  private readonly readers = inject(RoPublishService);
  private readonly sharing = inject(ShareService);
  private readonly toasts = inject(ToastService);
  private readonly writer = inject(SiteWriter);

  async share(page: SitePage, club: ClubRecord): Promise<void> {
    const { title, description } = page;
    if (!(await this.publishFirst(page, club))) return this.notOnline();
    await this.sharing.shareWithOptions({
      title,
      description: description ? `${title} - ${description}` : title,
      url: liveAddress(club, page.url),
    });
  }

  async copyLink(page: SitePage, club: ClubRecord): Promise<void> {
    if (!(await this.publishFirst(page, club))) return this.notOnline();
    const url = liveAddress(club, page.url);
    await this.clipboard.write({ string: url }, url);
  }

  /** Publishes the page if necessary. Returns false if visitors still can't see it. */
  async publishFirst(page: SitePage, club: ClubRecord): Promise<boolean> {
    if (page.lastPublishedTimestamp || !isPublicPage(page)) return true;
    // Other members can only publish reports about events.
    if (!this.writer.mayEdit(club) && !page.data.eventFixtureId) return false;

    const publishing = () => this.readers.publishRoutes([pageRoute(page.url)], false, club);
    const isOnline = await this.loader.withLoader(publishing);
    // People who can publish a page may not be allowed to change its status.
    const isHere = club.club === this.webPages.currentClub.club;
    if (isOnline && isHere) {
      void this.webPages.setPagesPublished([page.sitesPageId], true);
    }
    return isOnline;
  }

  private notOnline(): Promise<void> {
    return this.toasts.presentToast('website.article.notOnline');
  }
}
