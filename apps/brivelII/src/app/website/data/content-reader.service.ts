import { inject, Injectable } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import type { PageLayout, SitePage, SiteSettings } from '@common/wire/website';
import { contentReader } from '../website.screens';
import { RoPublishService } from './ro-publish.service';
import { SiteFilesReader } from './site-files';

export interface ReaderItem {
  content: SitePage;
  contentType: 'News article';
}

/** Lets members read the website's articles within the app. */
@Injectable({ providedIn: 'root' })
export class ContentReaderService {
  private readonly account = inject(UserAccountService);
  private readonly files = inject(SiteFilesReader);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly readers = inject(RoPublishService);
  private readonly toasts = inject(ToastService);

  private held?: { club: string; settings: Promise<SiteSettings> };

  /** The settings of the club's website, or an empty object if it has none. They are cached for the current club. */
  getSettings(club: ClubRecord): Promise<SiteSettings> {
    if (this.held?.club !== club.club) {
      const settings = this.files.find<SiteSettings>(club, 'site-settings.json').then(
        (found) => found ?? {},
        () => {
          this.held = undefined;
          return {};
        },
      );
      this.held = { club: club.club, settings };
    }
    return this.held.settings;
  }

  /** Loads the text of a page. Returns undefined if it has none, and throws if it can't be loaded. */
  async getLayout({ data }: SitePage, club: ClubRecord): Promise<PageLayout | undefined> {
    return data.srcUrl ? this.files.find<PageLayout>(club, `${data.srcUrl}.json`) : undefined;
  }

  /** Opens an article from a link in a message. */
  async openArticle(url: string): Promise<void> {
    const club = this.account.clubService.getCurrentClub();
    const content = await this.loader.withLoader(() => this.readers.loadPage(url, club));
    if (content === 'error') return this.toasts.presentToast('website.editor.unreadable');
    if (!content) return this.toasts.presentToast('website.preview.none');
    await this.openReader([{ content, contentType: 'News article' }], 0, club);
  }

  /** Opens an article. The others in the list can be reached by swiping. */
  async openReader(content: ReaderItem[], initialIndex: number, currentClub: ClubRecord): Promise<void> {
    await this.modals.open(
      contentReader,
      { content, initialIndex, currentClub },
      {
        id: 'diyContent',
        cssClass: 'fullHeight',
        presentingElement: this.account.tabsRouterOutlet?.nativeEl,
        canDismiss: true,
      },
    );
  }
}
