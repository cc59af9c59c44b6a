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
import { changeItemsAt, createMenuItem, isSubmenuItem } from '../data/menu-tree';
import { PublishService } from '../data/publish.service';
import { withoutLeadingSlash } from '../data/site-links';
import { WebMenuService } from '../data/web-menu.service';
import { WebPagesService } from '../data/web-pages.service';
import { withItemMoved } from '../data/with-item-moved';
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

  /**
   * Whether this page was opened on a small screen. It keeps its layout when the window changes, because phones and
   * wide screens have different routes.
   */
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
  protected readonly holdsOthers = isSubmenuItem;
  /** The path of the list inside a menu entry. It consists of the ids of the entry and its parents. */
  protected readonly pathBelow = (path: readonly string[], { uuid }: MenuItem) => [...path, uuid];
  protected readonly topLevelPath: readonly string[] = [];
  /** Nothing can be dropped above the home page, which is always the first entry of the menu. */
  protected readonly canDropAt = (index: number, _drag: CdkDrag, list: CdkDropList<readonly string[]>) => {
    const isTopLevel = list.data.length === 0;
    return !isTopLevel || index > 0;
  };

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
    guardUnsavedChanges(this.menu.hasUnsavedMenu);
  }

  /** Hides the app's own navigation, because this page needs the whole window. */
  ionViewWillEnter(): void {
    document.documentElement.classList.add('noChrome', 'noAlertBanner');
  }

  ionViewWillLeave(): void {
    document.documentElement.classList.remove('noChrome', 'noAlertBanner');
  }

  async ionViewDidEnter(): Promise<void> {
    const isPreviewOpen = this.router.url.includes('/preview');
    if (!this.isMobile && !isPreviewOpen) {
      await this.preview('/');
    }
  }

  protected isPreviewed(item: MenuItem): boolean {
    const isPage = !isSubmenuItem(item) && !item.externalDestination;
    return isPage && withoutLeadingSlash(item.page) === withoutLeadingSlash(this.previewedUrl() ?? '');
  }

  protected async preview(pageUrl: string): Promise<void> {
    const query = new URLSearchParams({ page: pageUrl, dt: String(Date.now()) });
    const previewUrl = `/app/website/pages/preview?${query}`;
    if (this.isMobile) {
      await this.navigation.navigateForward(previewUrl);
    } else {
      await this.router.navigateByUrl(previewUrl, { replaceUrl: true });
    }
  }

  protected async previewOrToggleSubMenu(entry: MenuItem): Promise<void> {
    if (isSubmenuItem(entry)) {
      this.toggleSubMenu(entry.uuid);
    } else if (!entry.externalDestination) {
      this.hideMenuInNarrowWindow();
      await this.preview(entry.page);
    }
  }

  private toggleSubMenu(entryId: string): void {
    const expandedIds = new Set(this.expandedIds());
    if (expandedIds.has(entryId)) {
      expandedIds.delete(entryId);
    } else {
      expandedIds.add(entryId);
    }
    this.expandedIds.set(expandedIds);
  }

  private hideMenuInNarrowWindow(): void {
    const isNarrow = matchMedia(NARROW_WINDOW).matches;
    this.menuHide.set(isNarrow);
  }

  /** Adds an entry to the list at this path. An empty path means the top level of the menu. */
  protected async addMenuItem(path: readonly string[]): Promise<void> {
    const entryCount = this.entriesAt(path).length;
    const newEntry = await this.openEntryForm(path, entryCount);
    if (!newEntry || newEntry === 'delete') return;

    this.expandedIds.update((expandedIds) => new Set([...expandedIds, ...path]));
    await this.changeEntries(path, (entries) => [...entries, newEntry]);
  }

  protected async editMenuItem(path: readonly string[], originalEntry: MenuItem): Promise<void> {
    const editedEntry = await this.openEntryForm(path, originalEntry.orderIndex, originalEntry);
    if (!editedEntry) return;

    const isEdited = ({ uuid }: MenuItem) => uuid === originalEntry.uuid;
    if (editedEntry === 'delete') {
      await this.changeEntries(path, (entries) => entries.filter((entry) => !isEdited(entry)));
    } else {
      await this.changeEntries(path, (entries) =>
        entries.map((entry) => (isEdited(entry) ? mergeEntry(originalEntry, editedEntry, entry) : entry)),
      );
    }
  }

  protected async doReorder({ previousIndex, currentIndex, container }: CdkDragDrop<readonly string[]>) {
    const path = container.data;
    const isTopLevel = path.length === 0;
    const hasMoved = previousIndex !== currentIndex;
    // The home page always stays first.
    const affectsHomePage = isTopLevel && (previousIndex === 0 || currentIndex === 0);
    if (hasMoved && !affectsHomePage) {
      await this.changeEntries(path, (entries) => withItemMoved(entries, previousIndex, currentIndex));
    }
  }

  protected async menuSettings(tap: Event): Promise<void> {
    const wasHorizontal = !!this.siteMenu()?.settings?.horizontal;
    const inputs = { horizontal: wasHorizontal };
    const isHorizontal = await this.modals.open(menuSettings, inputs, { openedBy: tap });
    if (isHorizontal === undefined || isHorizontal === wasHorizontal) return;

    const isSaved = await this.menu.saveSettings({ horizontal: isHorizontal });
    if (isSaved) {
      await this.preview('/');
    }
  }

  protected async editHeader(tab: 'header' | 'footer'): Promise<void> {
    await this.navigation.navigateForward(`/app/website/headerFooter?tab=${tab}`);
  }

  /** Edits the settings of a page. Without a page, a new one is created. */
  protected async editPage(originalPage?: SitePage): Promise<void> {
    const isNew = !originalPage;
    const inputs = { pageData: originalPage, clearPage: isNew, currentClub: this.currentClub() };
    const modalStyle = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    const savedPage = await this.modals.open(createPage, inputs, modalStyle);
    if (!savedPage) return;

    await this.preview(savedPage.url);
    if (isNew) {
      await this.offerMenuEntry(savedPage);
    }
  }

  /**
   * Offers to add a new page to the menu, so that visitors can find it. If the menu is full, a message explains this.
   */
  private async offerMenuEntry({ pageName, url, template }: SitePage): Promise<void> {
    if (template === 'News article') return;
    if (this.isMenuFull()) {
      await this.toasts.presentToast('website.builder.notInMenu');
      return;
    }

    const entryCount = this.mainMenu()?.length ?? 0;
    const newEntry = {
      ...createMenuItem(entryCount),
      anchorText: pageName,
      page: url,
      lastEditedTimestamp: Date.now(),
    };
    await this.toasts.presentToast('website.builder.notInMenu', undefined, {
      text: 'website.builder.addToMenu',
      action: () => this.changeEntries(this.topLevelPath, (entries) => [...entries, newEntry]),
    });
  }

  protected async openPageFinder(): Promise<void> {
    const modalStyle = { id: 'page-finder', cssClass: 'modal-fullscreen-center' };
    const page = await this.modals.open(pageFinder, { canWrite: true }, modalStyle);
    if (!page) return;
    this.hideMenuInNarrowWindow();
    await this.preview(page.url);
  }

  protected async publishOptions(tap: Event): Promise<void> {
    await this.publishing.publishOptions(tap);
  }

  /** Opens the form to edit a menu entry. If no entry is given, the form creates a new one. */
  private openEntryForm(path: readonly string[], currentLength: number, menuItem?: MenuItem) {
    const parentNames = path.map((parentId, depth) => {
      const siblings = this.entriesAt(path.slice(0, depth));
      return siblings.find(({ uuid }) => uuid === parentId)?.anchorText ?? '';
    });
    const parentPath = parentNames.map((name) => `${name} >`).join(' ');
    const canBeSubMenu = path.length < MAX_MENU_DEPTH - 1;
    const inputs = { menuItem, currentLength, parentPath, canBeSubMenu };
    return this.modals.open(editMenuItem, inputs, { id: 'addEditmenuItem1' });
  }

  private entriesAt(path: readonly string[]): MenuItem[] {
    let entries = this.mainMenu() ?? [];
    for (const parentId of path) {
      const parent = entries.find(({ uuid }) => uuid === parentId);
      entries = parent?.subMenuItems ?? [];
    }
    return entries;
  }

  protected readonly saveMenu = new Task(() => this.menu.save());

  private async changeEntries(
    path: readonly string[],
    change: (entries: MenuItem[]) => MenuItem[],
  ): Promise<void> {
    const changedMenu = changeItemsAt(this.mainMenu() ?? [], path, change);
    this.menu.changeMainMenu(changedMenu);
    await this.menu.save();
  }
}

/** Adds the person's edits to the latest version of a menu entry, which others may have changed in the meantime. */
function mergeEntry(original: MenuItem, edited: MenuItem, latest: MenuItem): MenuItem {
  const isSubMenu = !!edited.subMenuItems;
  return {
    ...mergeChanges(original, edited, latest),
    lastEditedTimestamp: edited.lastEditedTimestamp,
    // The form doesn't change the sub-entries, so keep the latest ones.
    subMenuItems: isSubMenu ? (latest.subMenuItems ?? []) : undefined,
  };
}
