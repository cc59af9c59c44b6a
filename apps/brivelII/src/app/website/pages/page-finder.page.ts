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
import { tagName } from '../data/tag-groups';
import { WebMenuService } from '../data/web-menu.service';
import { WebPagesService } from '../data/web-pages.service';
import { createPage, pageEditor } from '../website.screens';

const templateIcons: Record<string, string> = {
  Contact: 'mail-outline',
  Information: 'document-text-outline',
  Calendar: 'calendar-outline',
  'News article': 'newspaper-outline',
  'News index': 'list-outline',
};

type SortOrder = 'pageTitleSort' | 'lastEditedSort';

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
  protected readonly pages = inject(WebPagesService);
  private readonly publishing = inject(PublishService);
  private readonly readers = inject(RoPublishService);

  readonly fromManager = input<boolean>();
  readonly currentUser = input<CurrentUser>();
  /** True if webmasters can also create an article here. */
  readonly canWrite = input(false);

  protected readonly canEditWebsite = inject(SiteWriter).mayEdit(this.pages.currentClub);
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  private readonly loadedPages = toSignal(this.pages.getViewAllPages());
  protected readonly allPages = computed(() => {
    const pages = this.loadedPages();
    // Hide default pages that were never saved.
    return this.fromManager() ? pages?.filter(({ sitesPageId }) => sitesPageId > 0) : pages;
  });
  protected readonly searchTerm = signal('');
  protected readonly searchVisible = signal(false);
  protected readonly currentSort = signal<SortOrder>('lastEditedSort');
  protected readonly sortDirection = signal<1 | -1>(-1);
  protected readonly selectedTypes = signal<ReadonlySet<string>>(new Set());
  protected readonly filterMenuEvent = signal<Event | undefined>(undefined);
  protected readonly isDev = Environment.devApp;
  protected readonly republishOnDelete = signal(true);
  protected readonly tagName = tagName;
  protected readonly pageTypes = Object.keys(templateIcons);
  protected readonly templateIcons = templateIcons;

  protected readonly filteredPages = computed(() => {
    const term = normaliseForSearch(this.searchTerm().trim());
    const [sort, direction, types] = [this.currentSort(), this.sortDirection(), this.selectedTypes()];
    const found = this.allPages()?.filter(({ title, pageName, template, data }) => {
      if (types.size && !types.has(template)) return false;
      const tags = data.tags?.map((tag) => this.language.text(tagName(tag))) ?? [];
      return normaliseForSearch([title, pageName, ...tags].join(' ')).includes(term);
    });
    const byTitle = (one: SitePage, other: SitePage) => pageTitle(one).localeCompare(pageTitle(other));
    return (
      found &&
      [...found].sort(
        (one, other) =>
          // The page for missing addresses comes last, because nobody searches for it.
          Number(one.template === '404') - Number(other.template === '404') ||
          direction *
            (sort === 'pageTitleSort'
              ? byTitle(one, other)
              : (one.editedTimestamp || 0) - (other.editedTimestamp || 0)) ||
          byTitle(one, other),
      )
    );
  });
  protected readonly list = incrementalList(this.filteredPages, () =>
    [this.searchTerm, this.currentSort, this.sortDirection, this.selectedTypes].map((chosen) => chosen()),
  );
  protected readonly pageTitle = pageTitle;

  protected sortBy(sort: SortOrder): void {
    if (this.currentSort() === sort) {
      this.sortDirection.update((direction) => (direction === 1 ? -1 : 1));
    } else {
      this.currentSort.set(sort);
      this.sortDirection.set(sort === 'pageTitleSort' ? 1 : -1);
    }
  }

  protected toggleFilter(type: string): void {
    this.selectedTypes.update((types) => {
      const next = new Set(types);
      if (!next.delete(type)) {
        next.add(type);
      }
      return next;
    });
  }

  /** Creates an article. This list is closed before the editor opens. */
  protected async createArticle(): Promise<void> {
    const inputs = { clearPage: true, createNews: true, currentClub: this.pages.currentClub };
    const look = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    const webPage = await this.modals.open(createPage, inputs, look);
    if (!webPage) return;

    await this.close();
    await this.modals.open(pageEditor, { webPage }, { id: 'diy-page', cssClass: 'diy-page' });
  }

  protected isPermanentPage({ template }: SitePage): boolean {
    return template === '404' || template === 'home';
  }

  protected async deletePage(page: SitePage): Promise<void> {
    const question = this.language.text('website.finder.deleteSure');
    const sure = markup`${question} <strong>${pageTitle(page)}</strong>`;
    if (!(await this.alerts.confirm('website.finder.delete', sure, 'Delete'))) return;

    const isGone = await this.pages.deletePage(page);
    const wasInMenu = isGone && (await this.menu.follow(page.url));
    // Update the lists, so that no link leads to the deleted page.
    const isListed = isGone && this.republishOnDelete() && page.lastPublishedTimestamp;
    if (!isListed) return;

    await this.publishing.publishRelative(page, true, true, wasInMenu);
    const { eventFixtureId } = page.data;
    if (eventFixtureId) {
      await this.readers.publishEvent({ eventFixtureId });
    }
  }
}

const pageTitle = ({ title, pageName }: SitePage) => title || pageName;
