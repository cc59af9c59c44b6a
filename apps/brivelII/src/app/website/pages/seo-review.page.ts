/*
 * Combines the club, the menu and the pages into rows that show how each page looks in search
 * results, and draws a card for each with a verdict on its title and its description. The rows are
 * a computed value, so they follow when one of these three signals changes. `incrementalList`
 * hands them to the template in portions, and the infinite scroll asks for more. The edit button
 * of a card opens the page form as a second modal, and closing the list returns no value.
 */
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { incrementalList } from '@app/shared/incremental-list';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import type { SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { reviewPagesForSearch } from '../data/seo-review';
import { WebMenuService } from '../data/web-menu.service';
import { WebPagesService } from '../data/web-pages.service';
import { createPage } from '../website.screens';

/** Lists how the pages appear in search engines, with possible problems. */
@Component({
  selector: 'app-seo-review',
  imports: [ionic, LoadingStateComponent, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'website.seo.title' | translate" />
    <ion-content>
      @if (!pages()) {
        <app-loading-state [value]="webPages.loadingState()" (retry)="webPages.retryLoading()" />
      }
      @for (row of reviewList.drawn(); track row.pageObj.uuid) {
        <article class="card">
          <div class="head">
            <h2>{{ 'website.seo.page' | translate: { name: row.pageName } }}</h2>
            <ion-button
              fill="clear"
              [attr.aria-label]="'website.editNamed' | translate: { name: row.pageName }"
              (click)="editPage(row.pageObj)"
            >
              <ion-icon slot="icon-only" name="create-outline" />
            </ion-button>
          </div>
          <dl>
            <dt>{{ 'website.seo.published' | translate }}</dt>
            <dd>{{ row.title }}</dd>
            <dd class="verdict">
              @if (row.titleError) {
                <span class="wrong">{{ row.titleError | translate }}</span>
              } @else {
                <ion-icon size="small" name="checkmark-circle" />
              }
            </dd>
            <dt>H1</dt>
            <dd>{{ row.h1 }}</dd>
            <dt>{{ 'website.create.description' | translate }}</dt>
            <dd>{{ row.description }}</dd>
            <dd class="verdict">
              @if (row.descriptionError) {
                <span class="wrong">{{
                  row.descriptionError | translate: { length: row.description.length }
                }}</span>
              } @else {
                <ion-icon size="small" name="checkmark-circle" />
              }
            </dd>
          </dl>
        </article>
      }
      <ion-infinite-scroll [disabled]="reviewList.isWhole()" (ionInfinite)="reviewList.more($event)">
        <ion-infinite-scroll-content />
      </ion-infinite-scroll>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close()">{{ 'Done' | translate }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    dl {
      display: grid;
      gap: var(--space-1);
      overflow-wrap: anywhere;
    }
    dt {
      margin-block-start: var(--space-2);
      color: var(--ink-soft);
      font: var(--text-note);
    }
    .verdict ion-icon {
      color: var(--yes);
    }
    .wrong {
      color: var(--no);
      font: var(--text-small);
    }
  `,
})
export class SeoReviewComponent extends ModalScreen<void> {
  private readonly modals = inject(ModalService);
  private readonly menus = inject(WebMenuService);
  protected readonly webPages = inject(WebPagesService);

  /**
   * With `requireSync`, the club is there from the start, or else `toSignal` throws an error.
   * That's why `club()` can be read without a check for undefined.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly siteMenu = toSignal(this.menus.getViewMenu());
  /**
   * Undefined until the pages arrive, which is when the template shows the loading state. An empty
   * array is truthy, so a website without pages shows neither the loading state nor a card.
   */
  protected readonly pages = toSignal(this.webPages.getViewAllPages());
  private readonly reviewRows = computed(() => {
    // `||` also skips an empty header, not only a missing one. While the menu is loading, the
    // club's title is used, and the rows are computed again when the menu arrives.
    const siteTitle = this.siteMenu()?.header.header || this.club().title;
    // The arrow function keeps `this` for the call in the menu service. Without pages, the list is
    // empty instead of undefined, as `incrementalList` works on a list from the start.
    return reviewPagesForSearch(this.pages() ?? [], siteTitle, (title) => this.menus.pageTitle(title));
  });
  /** Show the rows bit by bit, because older clubs have hundreds of reports. */
  protected readonly reviewList = incrementalList(this.reviewRows, () => 0);

  protected async editPage(pageData: SitePage): Promise<void> {
    // The result of the modal isn't used. An edited page appears in the list when `pages` gets a
    // new value, so nothing has to be updated by hand here.
    const inputs = { pageData, noContent: true, currentClub: this.club() };
    const modalStyle = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    await this.modals.open(createPage, inputs, modalStyle);
  }
}
