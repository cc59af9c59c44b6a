import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { SitePreviewComponent } from '../components/site-preview.component';
import { plainAddress } from '../data/site-links';
import { WebPagesService } from '../data/web-pages.service';
import { createPage } from '../website.screens';

/** A page of the site as visitors will see it, before anybody publishes it. */
@Component({
  selector: 'app-website-preview',
  imports: [ionic, SitePreviewComponent, StandardHeaderComponent, TranslatePipe],
  templateUrl: './website-preview.page.html',
  styleUrl: './website-preview.page.css',
})
export class WebsitePreviewPage {
  private readonly modals = inject(ModalService);
  private readonly sitePages = inject(WebPagesService);

  /** Its address, of the page's own query. */
  readonly page = input('/');
  readonly dt = input('');

  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly pages = toSignal(this.sitePages.getViewAllPages());
  /** The links of the preview lead on. */
  protected readonly currentPage = linkedSignal({
    source: () => [this.page(), this.dt()],
    computation: ([page = '/']) => page,
  });
  protected readonly responsiveShape = signal<'desktop' | 'phone'>('desktop');
  protected readonly record = computed(() => {
    const asked = plainAddress(this.currentPage());
    return this.pages()?.find(({ url }) => plainAddress(url) === asked);
  });
  /** Nothing is drawn before the pages are known. Whatever is saved of this one shows at once. */
  protected readonly shown = computed(() => (this.pages() ? this.currentPage() : ''));
  protected readonly version = computed(() => `${this.dt()} ${this.record()?.editedTimestamp}`);

  protected changeShape(shape: unknown): void {
    this.responsiveShape.set(shape === 'phone' ? 'phone' : 'desktop');
  }

  protected async edit(): Promise<void> {
    const pageData = this.record();
    if (!pageData) return;
    const look = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    const page = await this.modals.open(createPage, { pageData, currentClub: this.club() }, look);
    if (page) this.currentPage.set(page.url);
  }
}
