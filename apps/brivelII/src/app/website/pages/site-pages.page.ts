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

/** Narrower windows have no space for the menu beside the page. */
const NARROW = '(width < 700px)';
/** The menu has no space for more top-level entries. */
const MOST = 7;
const DEEPEST = 3;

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

  /** Read only once, because the routes also depend on it. */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  private readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly siteMenu = toSignal(this.menu.getViewMenu());
  protected readonly mainMenu = computed(() => this.siteMenu()?.mainMenu);
  private readonly due = toSignal(this.publishing.getPublishStatus());
  protected readonly publishDueCount = computed(() => this.due()?.length ?? 0);
  protected readonly menuHide = signal(false);
  /** The ids of the expanded entries. */
  protected readonly open = signal<ReadonlySet<string>>(new Set());
  protected readonly isFull = computed(() => (this.mainMenu()?.length ?? MOST) >= MOST);
  protected readonly deepest = DEEPEST;
  protected readonly holdsOthers = holdsOthers;
  /** Returns the path of an entry's list, for the recursive template. */
  protected readonly below = (path: readonly string[], { uuid }: MenuItem) => [...path, uuid];
  protected readonly noPath: readonly string[] = [];
  protected readonly keepsFirst = (to: number, _drag: CdkDrag, list: CdkDropList<readonly string[]>) =>
    list.data.length > 0 || to > 0;

  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  protected readonly pageCount = computed(() => this.pages()?.length);
  /** The page that was last shown in the preview. */
  private readonly shown = toSignal(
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

  protected isShown(item: MenuItem): boolean {
    const isPage = !holdsOthers(item) && !item.externalDestination;
    return isPage && plainAddress(item.page) === plainAddress(this.shown() ?? '');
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
      this.open.update((open) => {
        const next = new Set(open);
        if (!next.delete(item.uuid)) {
          next.add(item.uuid);
        }
        return next;
      });
    } else if (!item.externalDestination) {
      this.menuHide.set(matchMedia(NARROW).matches);
      await this.preview(item.page);
    }
  }

  /** Adds an entry below the one at this path. An empty path means the top level. */
  protected async addMenuItem(path: readonly string[]): Promise<void> {
    const list = this.listAt(path);
    const added = await this.edit(path, list.length);
    if (!added || added === 'delete') return;
    this.open.update((open) => new Set([...open, ...path]));
    await this.change(path, (items) => [...items, added]);
  }

  protected async editMenuItem(path: readonly string[], item: MenuItem): Promise<void> {
    const edited = await this.edit(path, item.orderIndex, item);
    if (!edited) return;
    await this.change(path, (items) =>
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
    await this.change(container.data, (items) => moved(items, previousIndex, currentIndex));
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
      await this.offerEntry(page);
    }
  }

  /** Offers to add a new page to the menu, if there is space. Otherwise, visitors may not find it. */
  private async offerEntry({ pageName, url, template }: SitePage): Promise<void> {
    const { length } = this.mainMenu() ?? [];
    if (template === 'News article') return;
    if (this.isFull()) return this.toasts.presentToast('website.builder.notInMenu');

    const entry = { ...newItem(length), anchorText: pageName, page: url, lastEditedTimestamp: Date.now() };
    const go = () => this.change([], (items) => [...items, entry]);
    await this.toasts.presentToast('website.builder.notInMenu', undefined, {
      text: 'website.builder.addToMenu',
      action: go,
    });
  }

  protected async openPageFinder(): Promise<void> {
    const look = { id: 'page-finder', cssClass: 'modal-fullscreen-center' };
    const page = await this.modals.open(pageFinder, { canWrite: true }, look);
    if (!page) return;
    this.menuHide.set(matchMedia(NARROW).matches);
    await this.preview(page.url);
  }

  protected async publishOptions(tap: Event): Promise<void> {
    await this.publishing.publishOptions(tap);
  }

  private edit(path: readonly string[], currentLength: number, menuItem?: MenuItem) {
    const names = path.map((uuid, depth) => {
      return this.listAt(path.slice(0, depth)).find((item) => item.uuid === uuid)?.anchorText ?? '';
    });
    const parentPath = names.map((name) => `${name} >`).join(' ');
    const inputs = { menuItem, currentLength, parentPath, canBeSubMenu: path.length < DEEPEST - 1 };
    return this.modals.open(editMenuItem, inputs, { id: 'addEditmenuItem1' });
  }

  private listAt(path: readonly string[]): MenuItem[] {
    return path.reduce<MenuItem[]>(
      (items, uuid) => items.find((item) => item.uuid === uuid)?.subMenuItems ?? [],
      this.mainMenu() ?? [],
    );
  }

  protected readonly saveMenu = new Task(() => this.menu.save());

  private async change(path: readonly string[], change: (items: MenuItem[]) => MenuItem[]): Promise<void> {
    this.menu.change(changeList(this.mainMenu() ?? [], path, change));
    await this.menu.save();
  }
}
