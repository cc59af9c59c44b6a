import { inject, Service } from '@angular/core';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ShareService } from '@app/platform/data/share.service';
import { ToastService } from '@app/platform/data/toast.service';
import { isPublicPage } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { pageRoute } from './publish-routes';
import { RoPublishService } from './ro-publish.service';
import { publicPageUrl } from './site-links';
import { SiteWriter } from './site-writer';
import { WebPagesService } from './web-pages.service';

/** Shares pages of the website. A page that was never published is published first, so that the link works. */
@Service()
export class PageSharingService {
  private readonly clipboard = inject(ClipboardService);
  private readonly loader = inject(LoaderService);
  private readonly webPages = inject(WebPagesService);
  private readonly sitePages = inject(RoPublishService);
  private readonly sharing = inject(ShareService);
  private readonly toasts = inject(ToastService);
  private readonly writer = inject(SiteWriter);

  async share(page: SitePage, club: ClubRecord): Promise<void> {
    const isPublished = await this.publishIfNeeded(page, club);
    if (!isPublished) return this.showNotPublished();

    const { title, description, url } = page;
    await this.sharing.shareWithOptions({
      title,
      description: description ? `${title} - ${description}` : title,
      url: publicPageUrl(club, url),
    });
  }

  async copyLink(page: SitePage, club: ClubRecord): Promise<void> {
    const isPublished = await this.publishIfNeeded(page, club);
    if (!isPublished) return this.showNotPublished();

    const url = publicPageUrl(club, page.url);
    await this.clipboard.write({ string: url }, url);
  }

  /** Publishes a page that was never published. Returns false if visitors still can't see the page. */
  async publishIfNeeded(page: SitePage, club: ClubRecord): Promise<boolean> {
    const wasPublished = !!page.lastPublishedTimestamp;
    if (wasPublished || !isPublicPage(page)) return true;
    // Members who can't edit the website can only publish reports about events.
    const isEventReport = !!page.data.eventFixtureId;
    if (!this.writer.canEditSite(club) && !isEventReport) return false;

    const publish = () => this.sitePages.publishRoutes([pageRoute(page.url)], false, club);
    const isPublished = await this.loader.withLoader(publish);
    const isCurrentClub = club.club === this.webPages.currentClub.club;
    if (isPublished && isCurrentClub) {
      // Ignore errors here, because some people can publish a page, but not mark it as published.
      void this.webPages.setPagesPublished([page.sitesPageId], { isQuiet: true });
    }
    return isPublished;
  }

  private showNotPublished(): Promise<void> {
    return this.toasts.presentToast('website.article.notOnline');
  }
}
