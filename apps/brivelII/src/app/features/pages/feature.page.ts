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
  private readonly fs = inject(FeaturesService);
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
  private readonly features = toSignal(this.fs.getFeaturesData(), { initialValue: [] });
  private readonly pages = toSignal(this.fs.getInfoPages(), { initialValue: [] });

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
    ]).pipe(
      switchMap(
        async ([page]) => page && ((await this.fs.getLayout(page).catch(() => false as const)) ?? null),
      ),
    ),
  );
  private readonly subPages = computed(() => (this.templateData() || undefined)?.subPages ?? []);
  protected readonly loading = new Task(() => this.fs.load());
  /** Whether the page can't be shown because loading has failed. */
  protected readonly hasFailed = computed(
    () =>
      this.templateData() === false ||
      (!this.loading.running() &&
        ((!this.pages().length && !this.features().length) || (!this.hasContent() && this.fs.isPartial()))),
  );
  private readonly hasContent = computed(() => {
    const { page, tabs = [] } = this.featureData() ?? {};
    return !!page || tabs.length > 0;
  });

  protected readonly segments = computed(() => {
    const data = this.featureData();
    const parts = data?.page
      ? this.subPages().map(({ menuText }) => menuText)
      : data?.tabs.map(({ heading }) => heading);
    return parts && parts.length > 1 ? parts : [];
  });
  private readonly firstSegmentIndex = computed(() => {
    if (this.currentKey() !== this.key1()) return 0;
    const { page, tabs = [] } = this.featureData() ?? {};
    const names = page ? this.subPages().map(({ id }) => id) : tabs.map(({ key }) => key);
    return Math.max(0, names.indexOf(this.key2())) || Number(this.key2()) || 0;
  });
  protected readonly currentSegmentIndex = linkedSignal(() => this.firstSegmentIndex());
  protected readonly blocks = computed(() => {
    const parts = this.subPages();
    return (parts[this.currentSegmentIndex()] ?? parts[0])?.blocks ?? [];
  });
  protected readonly selectedTab = computed<FeatureTab | undefined>(() => {
    const tabs = this.featureData()?.tabs ?? [];
    return tabs[this.currentSegmentIndex()] ?? tabs[0];
  });
  protected readonly blocksView = lazySignal(siteBlocks);
  protected readonly video = computed(() => {
    const name = (this.templateData() || undefined)?.videoFileName;
    return name ? parseVideoFileName(name) : undefined;
  });
  protected readonly articleImage = computed(() => {
    const picture = this.featureData()?.page?.bannerImageUrl;
    return picture ? toMediaUrl(picture) : '';
  });

  constructor() {
    super();
    void this.loading.run();
  }

  protected async tryAgain(): Promise<void> {
    await this.loading.run();
    this.retryCount.update((tries) => tries + 1);
  }

  protected readonly openPage = (page: string) => this.currentKey.set(page.replace(/^\//, ''));

  protected segmentChanged(value: unknown): void {
    this.currentSegmentIndex.set(Number(value) || 0);
  }

  protected toVimeoVideo(id: number | string) {
    return { id: String(id), player: 'vimeo' as const };
  }

  protected async onCancel(): Promise<void> {
    if (this.directModal()) return this.close();
    const here = this.router.url;
    if ((this.isMobile || this.fromSearch()) && (await tryGoBack(this.router, this.navigation))) return;
    // There is no previous page if a link has opened this one directly. Go to the list that contains this page.
    const [above = ''] = here.split(this.fromSearch() ? '/s/' : '/features/');
    await this.navigation.navigateBack(this.fromSearch() ? above : `${above}/features`);
  }
}
