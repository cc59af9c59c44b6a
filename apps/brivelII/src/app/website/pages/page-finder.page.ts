/*
 * Builds the data behind a modal list of website pages, and creates and deletes pages from it. The
 * list is a chain of signals: the loaded pages pass through allPages, then filteredPages applies
 * the selected types, the search term and the sort order, and pageList takes the result. Handlers
 * therefore only set a signal, and the list recalculates by itself. Deleting has a fixed order:
 * confirm, delete, update the menu links, then publish again if the page was published before.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { incrementalList } from '@app/shared/incremental-list';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import type { CurrentUser } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { PublishService } from '../data/publish.service';
import { RoPublishService } from '../data/ro-publish.service';
import { SiteWriter } from '../data/site-writer';
import { tagNameOrKey } from '../data/tag-groups';
import { WebMenuService } from '../data/web-menu.service';
import { WebPagesService } from '../data/web-pages.service';
import { createPage, pageEditor } from '../website.screens';

/**
 * The keys are compared exactly with a page's template and also become the filter choices through
 * pageTypes, so a new entry here adds a filter as well. Templates such as 'home' and '404' have no
 * entry, and a lookup for them gives undefined although the type says string.
 */
const templateIcons: Record<string, string> = {
  Contact: 'mail-outline',
  Information: 'document-text-outline',
  Calendar: 'calendar-outline',
  'News article': 'newspaper-outline',
  'News index': 'list-outline',
};

type SortOrder = 'pageTitleSort' | 'lastEditedSort';
/**
 * The direction is a number because comparePages multiplies its result by it: -1 turns the order
 * round.
 */
type SortDirection = 1 | -1;
const ASCENDING = 1;
const DESCENDING = -1;

/** Lets the person search for a page of the website. */
@Component({
  selector: 'app-page-finder',
  imports: [ionic, ModalHeadComponent, DateTimePipe, LoadingStateComponent, TranslatePipe],
  templateUrl: './page-finder.page.html',
  styleUrl: './page-finder.page.css',
})
export class PageFinderComponent extends ModalScreen<SitePage> {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly menu = inject(WebMenuService);
  protected readonly webPages = inject(WebPagesService);
  private readonly publishing = inject(PublishService);
  private readonly readers = inject(RoPublishService);

  readonly fromManager = input<boolean>();
  readonly currentUser = input<CurrentUser>();
  /** True if webmasters can also create an article here. */
  readonly canWrite = input(false);

  /**
   * Reads webPages while the fields are being initialised, so it has to stay below that field.
   */
  protected readonly canEditWebsite = inject(SiteWriter).canEditSite(this.webPages.currentClub);
  /**
   * With requireSync, the observable must emit as soon as it is subscribed to, otherwise toSignal
   * throws.
   */
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  /**
   * Undefined until the first list arrives. allPages and filteredPages pass this undefined on, so
   * "not loaded yet" stays different from an empty list.
   */
  private readonly loadedPages = toSignal(this.webPages.getViewAllPages());
  protected readonly allPages = computed(() => {
    const pages = this.loadedPages();
    // Hide default pages that were never saved.
    return this.fromManager() ? pages?.filter(({ sitesPageId }) => sitesPageId > 0) : pages;
  });
  protected readonly searchTerm = signal('');
  protected readonly searchVisible = signal(false);
  protected readonly currentSort = signal<SortOrder>('lastEditedSort');
  protected readonly sortDirection = signal<SortDirection>(DESCENDING);
  protected readonly selectedTypes = signal<ReadonlySet<string>>(new Set());
  protected readonly filterMenuEvent = signal<Event | undefined>(undefined);
  protected readonly isDev = Environment.devApp;
  /**
   * Read by deletePage after the deletion, so the value at that moment decides whether the website
   * is published again.
   */
  protected readonly republishOnDelete = signal(true);
  protected readonly tagName = tagNameOrKey;
  protected readonly pageTypes = Object.keys(templateIcons);
  protected readonly templateIcons = templateIcons;

  protected readonly filteredPages = computed(() => {
    // The term is normalised in the same way as the text in searchTextOf, otherwise the two could
    // not be compared. An empty term is included in every text and so filters nothing out.
    const searchTerm = normaliseForSearch(this.searchTerm().trim());
    const sortOrder = this.currentSort();
    const direction = this.sortDirection();
    const foundPages = this.allPages()?.filter(
      (page) => this.hasSelectedType(page) && this.searchTextOf(page).includes(searchTerm),
    );
    // Sorting in place is fine here because filter has already made a new array. Without that
    // copy, the order of the loaded list itself would change.
    return foundPages?.sort((page, otherPage) => comparePages(page, otherPage, sortOrder, direction));
  });
  protected readonly pageList = incrementalList(this.filteredPages, () => [
    this.searchTerm(),
    this.currentSort(),
    this.sortDirection(),
    this.selectedTypes(),
  ]);
  /**
   * The constant is declared further down in the module. That works because this field is only
   * initialised when a component is created, after the whole module has run.
   */
  protected readonly pageTitle = pageTitle;

  /** Sorts the pages. If they are sorted like this already, their order is reversed. */
  protected sortBy(sortOrder: SortOrder): void {
    if (this.currentSort() === sortOrder) {
      this.sortDirection.update((direction) => (direction === ASCENDING ? DESCENDING : ASCENDING));
    } else {
      this.currentSort.set(sortOrder);
      // A newly chosen order starts with its usual direction: titles from A to Z, edit times with
      // the latest first.
      this.sortDirection.set(sortOrder === 'pageTitleSort' ? ASCENDING : DESCENDING);
    }
  }

  /**
   * No selected type means no restriction. With several selected types, a page needs to match just
   * one of them.
   */
  private hasSelectedType({ template }: SitePage): boolean {
    const selectedTypes = this.selectedTypes();
    return selectedTypes.size === 0 || selectedTypes.has(template);
  }

  private searchTextOf({ title, pageName, data }: SitePage): string {
    // Tags are searched by their text in the person's language, not by their key. Pages without
    // tags add nothing.
    const tagNames = data.tags?.map((tag) => this.language.text(tagNameOrKey(tag))) ?? [];
    return normaliseForSearch([title, pageName, ...tagNames].join(' '));
  }

  protected toggleFilter(type: string): void {
    // Works on a copy, because a signal compares by identity: changing the existing set and
    // setting it again would not update the list.
    const selectedTypes = new Set(this.selectedTypes());
    if (selectedTypes.has(type)) {
      selectedTypes.delete(type);
    } else {
      selectedTypes.add(type);
    }
    this.selectedTypes.set(selectedTypes);
  }

  /** Creates an article. This list is closed before the editor opens. */
  protected async createArticle(): Promise<void> {
    const inputs = { clearPage: true, createNews: true, currentClub: this.webPages.currentClub };
    const modalStyle = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    const webPage = await this.modals.open(createPage, inputs, modalStyle);
    // Without a new page there is nothing to edit, so the finder stays open.
    if (!webPage) return;

    await this.close();
    await this.modals.open(pageEditor, { webPage }, { id: 'diy-page', cssClass: 'diy-page' });
  }

  /**
   * Tells whether a page is the "not found" page or the home page. The deletePage method below
   * does not check this itself, so its caller has to.
   */
  protected isPermanentPage({ template }: SitePage): boolean {
    return template === '404' || template === 'home';
  }

  protected async deletePage(page: SitePage): Promise<void> {
    const question = this.language.text('website.finder.deleteSure');
    const questionWithTitle = markup`${question} <strong>${pageTitle(page)}</strong>`;
    const isSure = await this.alerts.confirm('website.finder.delete', questionWithTitle, 'Delete');
    if (!isSure) return;

    const isDeleted = await this.webPages.deletePage(page);
    // If the deletion did not succeed, the menu and the published website stay as they are.
    if (!isDeleted) return;
    // The result is kept because the menu only needs publishing again if it had a link to this
    // page.
    const wasInMenu = await this.menu.updatePageLinks(page.url);
    // A missing or zero timestamp counts as never published, so nothing is published again for
    // such a page.
    const wasPublished = !!page.lastPublishedTimestamp;
    if (wasPublished && this.republishOnDelete()) {
      await this.publishWithoutPage(page, wasInMenu);
    }
  }

  /** Publishes the lists and the menu of the website again, so that no link leads to the deleted page. */
  private async publishWithoutPage(deletedPage: SitePage, wasInMenu: boolean): Promise<void> {
    await this.publishing.publishListsOf(deletedPage, { withMenu: wasInMenu });
    const { eventFixtureId } = deletedPage.data;
    // Only pages that belong to an event have this ID. The event is published after the lists are
    // done.
    if (eventFixtureId) {
      await this.readers.publishEvent({ eventFixtureId });
    }
  }
}

/**
 * An empty title also falls back to the page name, which is why this uses || and not ??.
 */
const pageTitle = ({ title, pageName }: SitePage) => title || pageName;

function comparePages(
  page: SitePage,
  otherPage: SitePage,
  sortOrder: SortOrder,
  direction: SortDirection,
): number {
  // The "not found" page comes last, because nobody searches for it.
  const isNotFoundPage = page.template === '404';
  const isOtherNotFoundPage = otherPage.template === '404';
  // This result is not multiplied by the direction, so the page stays last in descending order
  // too.
  if (isNotFoundPage !== isOtherNotFoundPage) return isNotFoundPage ? 1 : -1;

  const byTitle = pageTitle(page).localeCompare(pageTitle(otherPage));
  if (sortOrder === 'pageTitleSort') return direction * byTitle;
  // Pages without an edit time count as 0, the oldest, and come after the edited pages when the
  // latest is first.
  const byTime = (page.editedTimestamp || 0) - (otherPage.editedTimestamp || 0);
  // With times 300 and 200 and direction -1, the result is -100 and the first page comes first.
  // Equal times give 0, so the title decides, from A to Z in both directions.
  return direction * byTime || byTitle;
}
