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
import type { SitePage } from '@common/wire/website';
import type { ViewDidEnter, ViewWillLeave } from '@ionic/angular';
import { MenuController } from '@ionic/angular/menu-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom, skip } from 'rxjs';
import { FeaturesService } from '../data/features.service';
import { helpCategories, type HelpCategory } from '../data/help-categories';
import { onboardingDemos } from '../features.screens';

/** A second tap on a help page is ignored for this time, in milliseconds. */
const DOUBLE_TAP_MS = 500;
const PAGES_PER_CATEGORY = 6;
const SIDE_MENU_ID = 'm1';
/** If a help page is open beside the list, it is loaded first. The list waits for this time, in milliseconds. */
const HELP_PAGE_LEAD_MS = 1000;

/** The help centre with all help pages by category. */
@Component({
  selector: 'app-features',
  imports: [ionic, DocsCardComponent, MobileHeaderSearchComponent, NgTemplateOutlet, TranslatePipe],
  templateUrl: './features.page.html',
  styleUrl: './features.page.css',
})
export class FeaturesPage implements OnInit, ViewDidEnter, ViewWillLeave {
  private readonly features = inject(FeaturesService);
  private readonly menu = inject(MenuController);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly generalUtils = inject(GeneralUtilsService);
  protected readonly isBrowser = !inject(PlatformService).isNative;
  private readonly webDataService = inject(WebDataService);

  /** The name of a guide, from `?page=…` in the URL. With it, authors open a preview of their guide in the demos. */
  readonly page = input('');

  private readonly search = viewChild(MobileHeaderSearchComponent);

  /** Doesn't change if the window is resized, because the URLs of the help pages depend on it. */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * Whether this page is under /app, where everybody is signed in. The menu for members can then appear before the club
   * is loaded.
   */
  private readonly isInApp = inject(ActivatedRoute).snapshot.pathFromRoot.some(
    ({ url }) => url[0]?.path === 'app',
  );
  protected readonly signedIn = computed(() => this.isInApp || this.club().addressBookId > 0);
  protected readonly childOpen = toSignal(this.features.getChildOpen(), { initialValue: '' });

  private readonly categories = signal<HelpCategory[]>([]);
  private readonly selectedCategory = signal<HelpCategory | undefined>(undefined);
  protected readonly section = this.selectedCategory.asReadonly();
  protected readonly visibleCategories = computed(() => {
    const selectedCategory = this.selectedCategory();
    if (selectedCategory) return [selectedCategory];
    return this.categories().map((category) => ({
      ...category,
      newsData: category.newsData.slice(0, PAGES_PER_CATEGORY),
    }));
  });
  protected readonly loading = new Task(() => this.load());
  /** Whether loading has ended without any categories. */
  protected readonly hasFailed = computed(() => !this.loading.running() && !this.categories().length);

  private lastOpenedAt = -Infinity;

  constructor() {
    void this.loading.run();
    // Load the categories again after the language has changed.
    this.features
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
    await this.menu.enable(true, SIDE_MENU_ID);
  }

  ionViewWillLeave(): void {
    this.search()?.didLeave();
  }

  protected setSection(category?: HelpCategory): void {
    this.selectedCategory.set(category);
  }

  /** Opens a help page. `tab` is the index of the tab to open. */
  protected async openFeature(key: string, tab = 0): Promise<void> {
    const now = performance.now();
    if (now - this.lastOpenedAt < DOUBLE_TAP_MS) return;

    this.lastOpenedAt = now;
    const isOldWebsite = key === 'muchMore';
    if (isOldWebsite) {
      this.generalUtils.openTab(`${Environment.oldWebApp}/bweb/features/index.jsp`);
    } else {
      await this.navigation.navigateForward(this.helpPagePath(key, tab));
    }
  }

  private helpPagePath(key: string, tab: number): (string | number)[] {
    const path: (string | number)[] = this.signedIn() ? ['/', 'app', 'features'] : ['/', 'features'];
    if (!this.isMobile) {
      path.push('md');
    }
    path.push(key);
    if (tab > 0) {
      path.push(tab);
    }
    return path;
  }

  protected async openMenu(): Promise<void> {
    await this.menu.open(SIDE_MENU_ID);
  }

  protected async openWelcomePage(): Promise<void> {
    await this.navigation.navigateRoot('/welcome');
  }

  protected thumbnailUrl(thumb: string | undefined): string {
    return thumb ? toMediaUrl(thumb) : '';
  }

  private async load(): Promise<void> {
    const isHelpPageOpen = !!this.childOpen();
    if (isHelpPageOpen) {
      await wait(HELP_PAGE_LEAD_MS);
    }
    await this.features.load();
    const pages = await firstValueFrom(this.features.getInfoPages());
    const categories = await Promise.all(helpCategories.map((path) => this.createCategory(path, pages)));
    this.categories.set(categories.filter((category) => category !== undefined));
  }

  private async createCategory(path: string, pages: SitePage[]): Promise<HelpCategory | undefined> {
    const catPage = pages.find(({ url }) => url === path);
    if (!catPage) return undefined;

    const newsData = await this.webDataService.renderNewsWithDescriptions(catPage, pages);
    return { path, catPage, newsData };
  }
}
