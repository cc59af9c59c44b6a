import { NgComponentOutlet, NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { FilmComponent } from '@app/shared/components/film.component';
import { tryGoBack } from '@app/shared/data/go-back';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { parseVideoFileName } from '@app/website/data/site-video';
import { siteBlocks } from '@app/website/website.screens';
import type { PageLayout, SitePage } from '@common/wire/website';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, switchMap } from 'rxjs';
import { ArticleComponent } from '../components/article.component';
import { FaqComponent } from '../components/faq.component';
import { FeaturesService, type FeatureTab } from '../data/features.service';

/** The help page of a feature. It is either a page of Brivel's website or has tabs with texts and videos. */
@Component({
  selector: 'app-feature',
  imports: [
    ionic,
    ArticleComponent,
    FaqComponent,
    FilmComponent,
    NgComponentOutlet,
    NgTemplateOutlet,
    TranslatePipe,
  ],
  templateUrl: './feature.page.html',
  styleUrl: './feature.page.css',
})
export class FeaturePageComponent extends ModalScreen<void> {
  private readonly helpPages = inject(FeaturesService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);

  /** The key of the feature. */
  readonly key1 = input.required<string>();
  /** The tab to open first, as an index or a name. */
  readonly key2 = input('');
  /** Whether the page is open in a modal. */
  readonly directModal = input(false);
  readonly fromSearch = input(false);

  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  /**
   * The key of the page that is shown. It starts with `key1`, and changes when the person follows a link to another
   * help page.
   */
  private readonly currentKey = linkedSignal(() => this.key1());
  private readonly features = toSignal(this.helpPages.getFeaturesData(), { initialValue: [] });
  private readonly pages = toSignal(this.helpPages.getInfoPages(), { initialValue: [] });

  protected readonly featureData = computed(() => {
    const page = this.pages().find(({ url }) => url === this.currentKey());
    const feature = this.features().find(({ key }) => key === this.currentKey());
    const title = page?.title ?? feature?.heading;
    return title ? { title, page, tabs: feature?.tabs ?? [] } : undefined;
  });
  private readonly retryCount = signal(0);
  /** The content of the page: undefined while it is loading, null if there is none, or false if it can't be loaded. */
  protected readonly templateData = toSignal(
    combineLatest([
      toObservable(computed(() => this.featureData()?.page)),
      toObservable(this.retryCount),
    ]).pipe(switchMap(([page]) => this.loadLayout(page))),
  );
  private readonly subPages = computed(() => (this.templateData() || undefined)?.subPages ?? []);
  protected readonly loading = new Task(() => this.helpPages.load());
  /** Whether the page can't be shown because loading has failed. */
  protected readonly hasFailed = computed(() => {
    const hasLayoutFailed = this.templateData() === false;
    if (hasLayoutFailed) return true;
    if (this.loading.running()) return false;

    const hasNoPages = !this.pages().length && !this.features().length;
    const mayBeMissing = !this.hasContent() && this.helpPages.isPartial();
    return hasNoPages || mayBeMissing;
  });
  private readonly hasContent = computed(() => {
    const { page, tabs = [] } = this.featureData() ?? {};
    return !!page || tabs.length > 0;
  });

  protected readonly segments = computed(() => {
    const feature = this.featureData();
    const names = feature?.page
      ? this.subPages().map(({ menuText }) => menuText)
      : feature?.tabs.map(({ heading }) => heading);
    return names && names.length > 1 ? names : [];
  });
  private readonly firstSegmentIndex = computed(() => {
    if (this.currentKey() !== this.key1()) return 0;
    const { page, tabs = [] } = this.featureData() ?? {};
    const names = page ? this.subPages().map(({ id }) => id) : tabs.map(({ key }) => key);
    const indexOfName = names.indexOf(this.key2());
    return indexOfName > 0 ? indexOfName : Number(this.key2()) || 0;
  });
  protected readonly currentSegmentIndex = linkedSignal(() => this.firstSegmentIndex());
  protected readonly blocks = computed(() => {
    const subPages = this.subPages();
    const selectedPage = subPages[this.currentSegmentIndex()] ?? subPages[0];
    return selectedPage?.blocks ?? [];
  });
  protected readonly selectedTab = computed<FeatureTab | undefined>(() => {
    const tabs = this.featureData()?.tabs ?? [];
    return tabs[this.currentSegmentIndex()] ?? tabs[0];
  });
  protected readonly blocksView = lazySignal(siteBlocks);
  protected readonly video = computed(() => {
    const fileName = (this.templateData() || undefined)?.videoFileName;
    return fileName ? parseVideoFileName(fileName) : undefined;
  });
  protected readonly articleImage = computed(() => {
    const imageUrl = this.featureData()?.page?.bannerImageUrl;
    return imageUrl ? toMediaUrl(imageUrl) : '';
  });

  constructor() {
    super();
    void this.loading.run();
  }

  /** Returns the content of a page of Brivel's website, null if it has none, or false if it can't be loaded. */
  private async loadLayout(page?: SitePage): Promise<PageLayout | null | false | undefined> {
    if (!page) return undefined;
    try {
      const layout = await this.helpPages.getLayout(page);
      return layout ?? null;
    } catch {
      return false;
    }
  }

  protected async tryAgain(): Promise<void> {
    await this.loading.run();
    this.retryCount.update((count) => count + 1);
  }

  protected readonly openPage = (page: string) => this.currentKey.set(page.replace(/^\//, ''));

  protected segmentChanged(value: unknown): void {
    this.currentSegmentIndex.set(Number(value) || 0);
  }

  protected toVimeoVideo(id: number | string) {
    return { id: String(id), player: 'vimeo' as const };
  }

  protected async onCancel(): Promise<void> {
    if (this.directModal()) {
      await this.close();
      return;
    }
    const pageUrl = this.router.url;
    const canGoBack = this.isMobile || this.fromSearch();
    const hasGoneBack = canGoBack && (await tryGoBack(this.router, this.navigation));
    // There is no previous page if a link has opened this one directly.
    if (!hasGoneBack) {
      await this.navigation.navigateBack(this.listUrl(pageUrl));
    }
  }

  /** Returns the URL of the page from which people usually open this one: a tab, or the list of help pages. */
  private listUrl(pageUrl: string): string {
    if (this.fromSearch()) {
      const [tabUrl = ''] = pageUrl.split('/s/');
      return tabUrl;
    }
    const [appUrl = ''] = pageUrl.split('/features/');
    return `${appUrl}/features`;
  }
}
