import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { mediaAddress } from '@app/platform/data/addresses';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { SiteBlocksComponent } from '../components/site-blocks.component';
import { plainAddress } from '../data/site-links';
import { SiteSettingsService } from '../data/site-settings.service';
import { WebDataService } from '../data/web-data.service';
import { WebMenuService } from '../data/web-menu.service';
import { WebPagesService } from '../data/web-pages.service';
import { createPage } from '../website.screens';

/** A page of the site as it is now, before anybody publishes it. */
@Component({
  selector: 'app-website-preview',
  imports: [ionic, SiteBlocksComponent, StandardHeaderComponent, TranslatePipe],
  templateUrl: './website-preview.page.html',
  styleUrl: './website-preview.page.css',
})
export class WebsitePreviewPage {
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly news = inject(WebDataService);
  private readonly sitePages = inject(WebPagesService);

  /** Its address, of the page's own query. */
  readonly page = input('/');
  readonly dt = input('');

  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly menu = toSignal(inject(WebMenuService).getViewMenu());
  private readonly settings = toSignal(inject(SiteSettingsService).getViewSiteSettings());
  private readonly pages = toSignal(this.sitePages.getViewAllPages());
  protected readonly record = computed(() =>
    this.pages()?.find(({ url }) => plainAddress(url) === plainAddress(this.page())),
  );
  protected readonly isKnown = computed(() => !!this.pages());
  protected readonly picture = computed(() => {
    const source =
      this.record()?.bannerImageUrl || this.settings()?.defaultHeaderImage || this.club().bannerImage;
    return source && mediaAddress(source);
  });
  protected readonly colours = computed(() => this.club().sitesData?.siteColours);
  protected readonly part = signal(0);

  private readonly content = resource({
    params: () => ({ record: this.record(), dt: this.dt() }),
    loader: async ({ params: { record } }) => {
      if (!record) return undefined;
      const isList = ['home', 'News index'].includes(record.template);
      const { srcUrl } = record.data;
      const layout = srcUrl
        ? await this.sitePages.loadNLockTemplate(srcUrl, record, { readOnly: true }).catch(() => undefined)
        : undefined;
      return {
        parts: (layout && layout.subPages) || [],
        news: isList ? await this.news.renderNews(record, true, this.pages()) : [],
      };
    },
  });
  protected readonly parts = computed(() => this.content.value()?.parts);
  protected readonly newsItems = computed(() => this.content.value()?.news ?? []);
  protected readonly blocks = computed(
    () => (this.parts()?.[this.part()] ?? this.parts()?.[0])?.blocks ?? [],
  );

  protected readonly show = (page: string): void => {
    this.part.set(0);
    const query = new URLSearchParams({ page, dt: String(Date.now()) });
    void this.navigation.navigateForward(`/app/website/pages/preview?${query}`, { animated: false });
  };

  protected async edit(): Promise<void> {
    const pageData = this.record();
    if (!pageData) return;
    const look = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    const page = await this.modals.open(createPage, { pageData, currentClub: this.club() }, look);
    const saved = page && (await this.sitePages.savePage(page, pageData));
    if (saved && saved.url !== pageData.url) this.show(saved.url);
  }
}
