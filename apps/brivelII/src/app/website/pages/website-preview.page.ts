import { Component, computed, effect, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import type { WebsiteFeature } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { SitePreviewComponent } from '../components/site-preview.component';
import { findPageByAddress } from '../data/page-address';
import { PublishService } from '../data/publish.service';
import { publicPageUrl } from '../data/site-links';
import { WebPagesService } from '../data/web-pages.service';
import { createPage, homeEditor, pageEditor, reelItem } from '../website.screens';

/** The server's value for ids, times and positions that aren't set. */
const NOT_SET = -1;

/** A preview of a page of the website before it is published. */
@Component({
  selector: 'app-website-preview',
  imports: [ionic, NotLoadedComponent, SitePreviewComponent, StandardHeaderComponent, TranslatePipe],
  templateUrl: './website-preview.page.html',
  styleUrl: './website-preview.page.css',
})
export class WebsitePreviewPage {
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private readonly publishing = inject(PublishService);
  protected readonly webPages = inject(WebPagesService);
  private readonly toasts = inject(ToastService);

  /** The address of the page, from the query parameters. */
  readonly page = input('/');
  readonly dt = input('');

  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly pages = toSignal(this.webPages.getViewAllPages());
  /** The page that is currently shown. It changes when somebody follows a link in the preview. */
  protected readonly currentPage = linkedSignal({
    source: () => [this.page(), this.dt()],
    computation: ([page = '/']) => page,
  });
  protected readonly responsiveShape = signal<'desktop' | 'phone'>('desktop');
  protected readonly pageRecord = computed(() => findPageByAddress(this.pages() ?? [], this.currentPage()));
  /** The page's current address, because old links may contain a former one. */
  private readonly url = computed(() => this.pageRecord()?.url ?? this.currentPage());
  protected readonly displayedAddress = computed(() =>
    publicPageUrl(this.club(), this.url()).replace(/^https?:\/\/(www\.)?|\/$/g, ''),
  );
  protected readonly isTextPage = computed(() =>
    ['Information', 'News article'].includes(this.pageRecord()?.template ?? ''),
  );
  /** The address for the preview. It is empty until the list of pages is loaded. */
  protected readonly previewedUrl = computed(() => (this.pages() ? this.url() : ''));
  protected readonly previewVersion = computed(
    () =>
      `${this.dt()} ${this.pageRecord()?.editedTimestamp} ${this.editorCloseCount()} ${this.pages()?.length}`,
  );
  /** Increases when the page editor closes, because other pages may show the changed text, too. */
  private readonly editorCloseCount = signal(0);

  constructor() {
    let lastFoundUrl: string | undefined;
    effect(() => {
      const url = this.currentPage();
      const isFound = !!this.pageRecord();
      if (isFound) {
        lastFoundUrl = url;
        return;
      }
      // If the page is deleted in the list beside the preview, go back to the home page.
      const wasFoundBefore = url === lastFoundUrl;
      if (this.pages() && wasFoundBefore) {
        this.currentPage.set('/');
      }
    });
  }

  protected changeShape(shape: unknown): void {
    this.responsiveShape.set(shape === 'phone' ? 'phone' : 'desktop');
  }

  /** Features the current page on the home page for a limited time. */
  protected async createReelItem(): Promise<void> {
    const modalStyle = { id: 'requested-item', cssClass: 'requested-item', backdropDismiss: false };
    const savedReel = await this.modals.open(reelItem, { reel: this.newReel() }, modalStyle);
    const isActive = !!savedReel && savedReel.activated > 0;
    if (!isActive) return;

    const isPublished = await this.publishing.publishUnqiuePartial('partials%2FpromoFeed.ejs');
    if (isPublished) {
      await this.toasts.presentToast('website.preview.republished');
    }
  }

  private newReel(): WebsiteFeature {
    const { userAccountId } = this.account.getCurrentUser();
    return {
      websiteFeatureId: NOT_SET,
      dravoVoucherId: this.club().dravoVoucherId,
      userAccountId,
      managerId: userAccountId,
      requested: Date.now(),
      editedTimestamp: NOT_SET,
      title: this.pageRecord()?.title ?? '',
      subtext: '',
      cta: '',
      message: '',
      contentType: '',
      pageUrl: this.url(),
      imageUrl: '',
      overideImageUrl: '',
      activated: NOT_SET,
      denied: NOT_SET,
      expiry: NOT_SET,
      defaultOrderIndex: NOT_SET,
    };
  }

  /** Creates an article. This is offered on pages that list the news. */
  protected async createArticle(): Promise<void> {
    const inputs = { clearPage: true, createNews: true, currentClub: this.club() };
    const modalStyle = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    const article = await this.modals.open(createPage, inputs, modalStyle);
    if (article) {
      await this.openPageEditor(article);
    }
  }

  /** Opens a page in the editor, by default the one in the preview. */
  protected async openPageEditor(webPage = this.pageRecord()): Promise<void> {
    if (!webPage) return;

    const isPreviewedPage = webPage === this.pageRecord();
    await this.modals.open(pageEditor, { webPage }, { id: 'diy-page', cssClass: 'diy-page' });
    // Look for the page again, because it may have been deleted and restored in the meantime.
    const latestVersion = this.pages()?.find(({ uuid }) => uuid === webPage.uuid);
    if (isPreviewedPage && latestVersion) {
      this.currentPage.set(latestVersion.url);
    }
    this.editorCloseCount.update((count) => count + 1);
  }

  protected async editPage(): Promise<void> {
    const page = this.pageRecord();
    if (!page) return;

    if (page.template === 'home') {
      const modalStyle = { id: 'home-editor', cssClass: 'diy-page' };
      await this.modals.open(homeEditor, { page, club: this.club() }, modalStyle);
      return;
    }

    const inputs = { pageData: page, currentClub: this.club() };
    const modalStyle = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    const savedPage = await this.modals.open(createPage, inputs, modalStyle);
    if (savedPage) {
      this.currentPage.set(savedPage.url);
    }
  }
}
