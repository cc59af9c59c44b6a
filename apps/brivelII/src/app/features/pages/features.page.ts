import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, type OnInit, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute } from '@angular/router';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { DocsCardComponent } from '@app/shared/components/docs-card.component';
import { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { WebDataService } from '@app/website/data/web-data.service';
import { Environment } from '@common/environment';
import { wait } from '@common/wait';
import type { ViewDidEnter, ViewWillLeave } from '@ionic/angular';
import { MenuController } from '@ionic/angular/menu-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom, skip } from 'rxjs';
import { FeaturesService } from '../data/features.service';
import { helpCategories, type HelpCategory } from '../data/help-categories';
import { onboardingDemos } from '../features.screens';

/** Two taps in a row open one page. */
const BURST = 500;
const FIRST = 6;

/** All that is explained about the app, by subject. */
@Component({
  selector: 'app-features',
  imports: [ionic, DocsCardComponent, MobileHeaderSearchComponent, NgTemplateOutlet, TranslatePipe],
  templateUrl: './features.page.html',
  styleUrl: './features.page.css',
})
export class FeaturesPage implements OnInit, ViewDidEnter, ViewWillLeave {
  private readonly fs = inject(FeaturesService);
  private readonly menu = inject(MenuController);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly generalUtils = inject(GeneralUtilsService);
  protected readonly isBrowser = !inject(PlatformService).isNative;
  private readonly webDataService = inject(WebDataService);

  /** Who writes a guide sees it as it will be, by its address. */
  readonly page = input('');

  private readonly search = viewChild(MobileHeaderSearchComponent);

  /** Chosen once, like the pages that a tap leads to. */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /** Nobody else gets to the pages under /app, so a member is one from the first moment. */
  private readonly isInApp = inject(ActivatedRoute).snapshot.pathFromRoot.some(
    ({ url }) => url[0]?.path === 'app',
  );
  protected readonly signedIn = computed(() => this.isInApp || this.club().addressBookId > 0);
  protected readonly childOpen = toSignal(this.fs.getChildOpen(), { initialValue: '' });

  private readonly categories = signal<HelpCategory[]>([]);
  private readonly chosen = signal<HelpCategory | undefined>(undefined);
  protected readonly section = this.chosen.asReadonly();
  protected readonly shown = computed(() => {
    const section = this.chosen();
    return section
      ? [section]
      : this.categories().map((category) => ({ ...category, newsData: category.newsData.slice(0, FIRST) }));
  });
  protected readonly loading = new Task(() => this.load());
  /** Nothing came. */
  protected readonly failed = computed(() => !this.loading.running() && !this.categories().length);

  private lastOpened = -Infinity;

  constructor() {
    void this.loading.run();
    // They come anew in another language.
    this.fs
      .getInfoPages()
      .pipe(
        filter((pages) => pages.length > 0),
        skip(1),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.loading.runLatest());
  }

  async ngOnInit(): Promise<void> {
    if (!this.page()) return;
    await this.modals.open(onboardingDemos, { isPreview: true, isMobileOverride: false }, sidePanel);
  }

  async ionViewDidEnter(): Promise<void> {
    this.search()?.didEnter();
    await this.menu.enable(true, 'm1');
  }

  ionViewWillLeave(): void {
    this.search()?.didLeave();
  }

  protected setSection(category?: HelpCategory): void {
    this.chosen.set(category);
  }

  /** A tab is named by its position; the first is where a page begins anyway. */
  protected async openFeature(key: string, tab = 0): Promise<void> {
    const now = performance.now();
    if (now - this.lastOpened < BURST) return;

    this.lastOpened = now;
    if (key === 'muchMore') {
      this.generalUtils.openTab(`${Environment.oldWebApp}/bweb/features/index.jsp`);
      return;
    }

    const path = [
      ...(this.signedIn() ? ['app'] : []),
      'features',
      ...(this.isMobile ? [] : ['md']),
      key,
      ...(tab ? [tab] : []),
    ];
    await this.navigation.navigateForward(['/', ...path]);
  }

  /** Visitors have one of their own. */
  protected async openMenu(): Promise<void> {
    await this.menu.open('m1');
  }

  protected async start(): Promise<void> {
    await this.navigation.navigateRoot('/welcome');
  }

  protected picture(thumb: string | undefined): string {
    return thumb ? toMediaUrl(thumb) : '';
  }

  private async load(): Promise<void> {
    // The page beside the list comes first.
    if (this.childOpen()) {
      await wait(1000);
    }
    await this.fs.load();
    const pages = await firstValueFrom(this.fs.getInfoPages());
    const categories = await Promise.all(
      helpCategories.map(async (path) => {
        const catPage = pages.find(({ url }) => url === path);
        return (
          catPage && { path, catPage, newsData: await this.webDataService.renderNews(catPage, true, pages) }
        );
      }),
    );
    this.categories.set(categories.filter((category) => category !== undefined));
  }
}
