import { CdkDrag, type CdkDragDrop, CdkDropList } from '@angular/cdk/drag-drop';
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { ClubService } from '@app/session/data/club.service';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { mergeChanges } from '@common/merge-changes';
import type { MenuItem, SitePage } from '@common/wire/website';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, startWith } from 'rxjs';
import { SiteHeadComponent } from '../components/site-head.component';
import { changeList, holdsOthers, newItem } from '../data/menu-tree';
import { moved } from '../data/moved';
import { PublishService } from '../data/publish.service';
import { plainAddress } from '../data/site-links';
import { WebMenuService } from '../data/web-menu.service';
import { WebPagesService } from '../data/web-pages.service';
import { createPage, editMenuItem, menuSettings, pageFinder } from '../website.screens';

/** In a window that is narrower than this, there is no space for the menu beside the page. */
const NARROW_WINDOW = '(width < 700px)';
/** The menu has no space for more top-level entries. */
const MAX_TOP_LEVEL_ENTRIES = 7;
const MAX_MENU_DEPTH = 3;

/** Edits the website's menu and pages, with a preview beside them. */
@Component({
  selector: 'app-site-pages',
  imports: [
    ionic,
    LoadingStateComponent,
    CdkDrag,
    CdkDropList,
    DragGripComponent,
    NgTemplateOutlet,
    SiteHeadComponent,
    TranslatePipe,
  ],
  templateUrl: './site-pages.page.html',
  styleUrl: './site-pages.page.css',
})
export class SitePagesPage {
  protected readonly menu = inject(WebMenuService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly publishing = inject(PublishService);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);

  /** This isn't updated while the page is open, because phones and wide screens have different routes. */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  private readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly siteMenu = toSignal(this.menu.getViewMenu());
  protected readonly mainMenu = computed(() => this.siteMenu()?.mainMenu);
  private readonly unpublishedPages = toSignal(this.publishing.getPublishStatus());
  protected readonly publishDueCount = computed(() => this.unpublishedPages()?.length ?? 0);
  protected readonly menuHide = signal(false);
  /** The ids of the expanded entries. */
  protected readonly expandedIds = signal<ReadonlySet<string>>(new Set());
  protected readonly isMenuFull = computed(
    () => (this.mainMenu()?.length ?? MAX_TOP_LEVEL_ENTRIES) >= MAX_TOP_LEVEL_ENTRIES,
  );
  protected readonly maxMenuDepth = MAX_MENU_DEPTH;
  protected readonly holdsOthers = holdsOthers;
  /** The path of the list inside a menu entry. It consists of the ids of the entry and its parents. */
  protected readonly pathBelow = (path: readonly string[], { uuid }: MenuItem) => [...path, uuid];
  protected readonly topLevelPath: readonly string[] = [];
  /** Nothing can be dropped above the home page, which is always the first entry of the menu. */
  protected readonly canDropAt = (to: number, _drag: CdkDrag, list: CdkDropList<readonly string[]>) =>
    list.data.length > 0 || to > 0;

  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  protected readonly pageCount = computed(() => this.pages()?.length);
  /** The page that was last shown in the preview. */
  private readonly previewedUrl = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      startWith(undefined),
      map(() => this.router.parseUrl(this.router.url).queryParams['page'] as string | undefined),
      filter(Boolean),
    ),
  );

  constructor() {
    guardUnsavedChanges(this.menu.isUnsaved);
  }

  /** Hides the app's own navigation, because this page needs the whole window. */
  ionViewWillEnter(): void {
    document.documentElement.classList.add('noChrome', 'noAlertBanner');
  }

  ionViewWillLeave(): void {
    document.documentElement.classList.remove('noChrome', 'noAlertBanner');
  }

  async ionViewDidEnter(): Promise<void> {
    if (!this.isMobile && !this.router.url.includes('/preview')) {
      await this.preview('/');
    }
  }

  protected isPreviewed(item: MenuItem): boolean {
    const isPage = !holdsOthers(item) && !item.externalDestination;
    return isPage && plainAddress(item.page) === plainAddress(this.previewedUrl() ?? '');
  }

  protected async preview(page: string): Promise<void> {
    const query = new URLSearchParams({ page, dt: String(Date.now()) });
    const address = `/app/website/pages/preview?${query}`;
    if (this.isMobile) {
      await this.navigation.navigateForward(address);
    } else {
      await this.router.navigateByUrl(address, { replaceUrl: true });
    }
  }

  protected async previewOrToggleSubMenu(item: MenuItem): Promise<void> {
    if (holdsOthers(item)) {
      this.expandedIds.update((open) => {
        const next = new Set(open);
        if (!next.delete(item.uuid)) {
          next.add(item.uuid);
        }
        return next;
      });
    } else if (!item.externalDestination) {
      this.menuHide.set(matchMedia(NARROW_WINDOW).matches);
      await this.preview(item.page);
    }
  }

  /** Adds an entry to the list at this path. An empty path means the top level of the menu. */
  protected async addMenuItem(path: readonly string[]): Promise<void> {
    const list = this.entriesAt(path);
    const added = await this.openEntryForm(path, list.length);
    if (!added || added === 'delete') return;
    this.expandedIds.update((open) => new Set([...open, ...path]));
    await this.changeEntries(path, (items) => [...items, added]);
  }

  protected async editMenuItem(path: readonly string[], item: MenuItem): Promise<void> {
    const edited = await this.openEntryForm(path, item.orderIndex, item);
    if (!edited) return;
    await this.changeEntries(path, (items) =>
      edited === 'delete'
        ? items.filter(({ uuid }) => uuid !== item.uuid)
        : items.map((other) => {
            if (other.uuid !== item.uuid) return other;
            // Others may have changed the entry or its sub-entries while it was being edited.
            const { lastEditedTimestamp } = edited;
            const subMenuItems = edited.subMenuItems && (other.subMenuItems ?? []);
            return { ...mergeChanges(item, edited, other), lastEditedTimestamp, subMenuItems };
          }),
    );
  }

  protected async doReorder({ previousIndex, currentIndex, container }: CdkDragDrop<readonly string[]>) {
    const isTop = !container.data.length;
    // The home page always stays first.
    if (previousIndex === currentIndex || (isTop && (!previousIndex || !currentIndex))) return;
    await this.changeEntries(container.data, (items) => moved(items, previousIndex, currentIndex));
  }

  protected async menuSettings(tap: Event): Promise<void> {
    const before = !!this.siteMenu()?.settings?.horizontal;
    const horizontal = await this.modals.open(menuSettings, { horizontal: before }, { openedBy: tap });
    if (horizontal === undefined || horizontal === before) return;
    if (await this.menu.saveSettings({ horizontal })) {
      await this.preview('/');
    }
  }

  protected async editHeader(tab: 'header' | 'footer'): Promise<void> {
    await this.navigation.navigateForward(`/app/website/headerFooter?tab=${tab}`);
  }

  protected async editPage(pageData?: SitePage): Promise<void> {
    const inputs = { pageData, clearPage: !pageData, currentClub: this.currentClub() };
    const look = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    const page = await this.modals.open(createPage, inputs, look);
    if (!page) return;

    await this.preview(page.url);
    if (!pageData) {
      await this.offerMenuEntry(page);
    }
  }

  /** Offers to add a new page to the menu, if there is space. Otherwise, visitors may not find it. */
  private async offerMenuEntry({ pageName, url, template }: SitePage): Promise<void> {
    const { length } = this.mainMenu() ?? [];
    if (template === 'News article') return;
    if (this.isMenuFull()) return this.toasts.presentToast('website.builder.notInMenu');

    const entry = { ...newItem(length), anchorText: pageName, page: url, lastEditedTimestamp: Date.now() };
    const go = () => this.changeEntries([], (items) => [...items, entry]);
    await this.toasts.presentToast('website.builder.notInMenu', undefined, {
      text: 'website.builder.addToMenu',
      action: go,
    });
  }

  protected async openPageFinder(): Promise<void> {
    const look = { id: 'page-finder', cssClass: 'modal-fullscreen-center' };
    const page = await this.modals.open(pageFinder, { canWrite: true }, look);
    if (!page) return;
    this.menuHide.set(matchMedia(NARROW_WINDOW).matches);
    await this.preview(page.url);
  }

  protected async publishOptions(tap: Event): Promise<void> {
    await this.publishing.publishOptions(tap);
  }

  private openEntryForm(path: readonly string[], currentLength: number, menuItem?: MenuItem) {
    const names = path.map((uuid, depth) => {
      return this.entriesAt(path.slice(0, depth)).find((item) => item.uuid === uuid)?.anchorText ?? '';
    });
    const parentPath = names.map((name) => `${name} >`).join(' ');
    const inputs = { menuItem, currentLength, parentPath, canBeSubMenu: path.length < MAX_MENU_DEPTH - 1 };
    return this.modals.open(editMenuItem, inputs, { id: 'addEditmenuItem1' });
  }

  private entriesAt(path: readonly string[]): MenuItem[] {
    return path.reduce<MenuItem[]>(
      (items, uuid) => items.find((item) => item.uuid === uuid)?.subMenuItems ?? [],
      this.mainMenu() ?? [],
    );
  }

  protected readonly saveMenu = new Task(() => this.menu.save());

  private async changeEntries(
    path: readonly string[],
    change: (items: MenuItem[]) => MenuItem[],
  ): Promise<void> {
    this.menu.change(changeList(this.mainMenu() ?? [], path, change));
    await this.menu.save();
  }
}
