import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ModalService } from '@app/shared/modal.service';
import { ContentReaderService } from '@app/website/data/content-reader.service';
import { publicPageUrl } from '@app/website/data/site-links';
import { createPage, pageEditor, pageFinder } from '@app/website/website.screens';
import { isPublicPage } from '@common/site-pages';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';

/** Lets administrators create and find articles from the club's page. */
@Injectable({ providedIn: 'root' })
export class ArticlesService {
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly reader = inject(ContentReaderService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /**
   * Asks for the title of a new article and opens the editor. Nobody can see the article before it is published.
   * Returns false if the person cancels.
   */
  async newArticle(currentClub: ClubRecord): Promise<boolean> {
    const look = { id: 'create-page', cssClass: 'add-menu-items' };
    const inputs = { clearPage: true, createNews: true, currentClub };
    const webPage = await this.modals.open(createPage, inputs, look);
    if (webPage) {
      await this.modals.open(pageEditor, { webPage }, { id: 'diy-page', cssClass: 'diy-page' });
    }
    return !!webPage;
  }

  /**
   * Lets people search for a page and open it. Articles open in the reader. For other pages, webmasters see a preview,
   * and everybody else the public website.
   */
  async openPageFinder(currentClub: ClubRecord, currentUser: CurrentUser): Promise<void> {
    const look = { id: 'page-finder', cssClass: 'page-finder' };
    const page = await this.modals.open(pageFinder, { fromManager: true, currentUser }, look);
    if (!page) return;
    if (page.template === 'News article') {
      await this.reader.openReader([{ content: page, contentType: 'News article' }], 0, currentClub);
    } else if (currentUser.address?.isWebmaster) {
      const query = new URLSearchParams({ page: page.url, dt: String(Date.now()) });
      await this.navigation.navigateForward(`/app/website/pages/preview?${query}`);
    } else if (page.lastPublishedTimestamp && isPublicPage(page)) {
      this.generalUtils.openTab(publicPageUrl(currentClub, page.url));
    } else {
      await this.toasts.presentToast('website.article.notOnline');
    }
  }
}
