import { inject, Service } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import { ModalService } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import type { PageLayout, SitePage, SiteSettings } from '@common/wire/website';
import { contentReader } from '../website.screens';
import { RoPublishService } from './ro-publish.service';

export interface ReaderItem {
  content: SitePage;
  contentType: 'News article';
}

/** Lets members read the website's articles within the app. */
@Service()
export class ContentReaderService {
  private readonly account = inject(UserAccountService);
  private readonly siteFiles = inject(SiteFilesReader);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly sitePages = inject(RoPublishService);
  private readonly toasts = inject(ToastService);

  private cachedSettings?: { club: string; settings: Promise<SiteSettings> };

  /**
   * Loads the settings of a club's website, or an empty object if there are none. They are cached until another club's
   * settings are loaded.
   */
  getSettings(club: ClubRecord): Promise<SiteSettings> {
    if (this.cachedSettings?.club !== club.club) {
      this.cachedSettings = { club: club.club, settings: this.loadSettings(club) };
    }
    return this.cachedSettings.settings;
  }

  private async loadSettings(club: ClubRecord): Promise<SiteSettings> {
    try {
      const settings = await this.siteFiles.readJson<SiteSettings>(club, 'site-settings.json');
      return settings ?? {};
    } catch {
      // Don't keep the failed request in the cache, so that the next call tries again.
      this.cachedSettings = undefined;
      return {};
    }
  }

  /** Loads the text of a page. Returns undefined if the page has no text, and throws if the text can't be loaded. */
  async getLayout({ data }: SitePage, club: ClubRecord): Promise<PageLayout | undefined> {
    return data.srcUrl ? this.siteFiles.readJson<PageLayout>(club, `${data.srcUrl}.json`) : undefined;
  }

  /** Opens an article from a link in a message. */
  async openArticle(url: string): Promise<void> {
    const club = this.account.clubService.getCurrentClub();
    const article = await this.loader.withLoader(() => this.sitePages.loadPage(url, club));
    if (article === 'error') return this.toasts.presentToast('website.editor.unreadable');
    if (!article) return this.toasts.presentToast('website.preview.none');

    await this.openReader([{ content: article, contentType: 'News article' }], 0, club);
  }

  /** Opens the article at this index. The reader can swipe to all other articles in the list. */
  async openReader(articles: ReaderItem[], initialIndex: number, currentClub: ClubRecord): Promise<void> {
    await this.modals.open(
      contentReader,
      { content: articles, initialIndex, currentClub },
      {
        id: 'diyContent',
        cssClass: 'fullHeight',
        presentingElement: this.account.tabsRouterOutlet?.nativeEl,
        canDismiss: true,
      },
    );
  }
}
