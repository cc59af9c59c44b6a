import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ModalService } from '@app/shared/modal.service';
import { ContentReaderService } from '@app/website/data/content-reader.service';
import { publicPageUrl } from '@app/website/data/site-links';
import { createPage, pageEditor, pageFinder } from '@app/website/website.screens';
import { isPublicPage } from '@common/site-pages';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { NavController } from '@ionic/angular/nav-controller';

/** Lets administrators create and find articles from the club's page. */
@Service()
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
    const inputs = { clearPage: true, createNews: true, currentClub };
    const dialogStyle = { id: 'create-page', cssClass: 'add-menu-items' };
    const newPage = await this.modals.open(createPage, inputs, dialogStyle);
    if (newPage) {
      const editorStyle = { id: 'diy-page', cssClass: 'diy-page' };
      await this.modals.open(pageEditor, { webPage: newPage }, editorStyle);
    }
    return !!newPage;
  }

  /**
   * Lets people search for a page and open it. Articles open in the reader. For other pages, webmasters see a preview,
   * and everybody else the public website.
   */
  async openPageFinder(currentClub: ClubRecord, currentUser: CurrentUser): Promise<void> {
    const finderStyle = { id: 'page-finder', cssClass: 'page-finder' };
    const page = await this.modals.open(pageFinder, { fromManager: true, currentUser }, finderStyle);
    if (!page) return;

    const isOnWebsite = !!page.lastPublishedTimestamp && isPublicPage(page);
    if (page.template === 'News article') {
      await this.reader.openReader([{ content: page, contentType: 'News article' }], 0, currentClub);
    } else if (currentUser.address?.isWebmaster) {
      await this.openPreview(page);
    } else if (isOnWebsite) {
      this.generalUtils.openTab(publicPageUrl(currentClub, page.url));
    } else {
      await this.toasts.presentToast('website.article.notOnline');
    }
  }

  private async openPreview(page: SitePage): Promise<void> {
    const query = new URLSearchParams({ page: page.url, dt: String(Date.now()) });
    await this.navigation.navigateForward(`/app/website/pages/preview?${query}`);
  }
}
