import { inject, Injectable } from '@angular/core';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ShareService } from '@app/platform/data/share.service';
import { isPublicPage } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { pageRoute } from './publish-routes';
import { RoPublishService } from './ro-publish.service';
import { liveAddress } from './site-links';

/** Hands on a page of the website. Who follows the link finds it: one that was never published is published first. */
@Injectable({ providedIn: 'root' })
export class PageSharingService {
  private readonly clipboard = inject(ClipboardService);
  private readonly loader = inject(LoaderService);
  private readonly readers = inject(RoPublishService);
  private readonly sharing = inject(ShareService);

  async share(page: SitePage, club: ClubRecord): Promise<void> {
    const { title, description } = page;
    await this.publishFirst(page, club);
    await this.sharing.shareWithOptions({
      title,
      description: description ? `${title} - ${description}` : title,
      url: liveAddress(club, page.url),
    });
  }

  async copyLink(page: SitePage, club: ClubRecord): Promise<void> {
    await this.publishFirst(page, club);
    const url = liveAddress(club, page.url);
    await this.clipboard.write({ string: url }, url);
  }

  async publishFirst(page: SitePage, club: ClubRecord): Promise<void> {
    if (page.lastPublishedTimestamp || !isPublicPage(page)) return;
    await this.loader.withLoader(() => this.readers.publishRoutes([pageRoute(page.url)], false, club));
  }
}
