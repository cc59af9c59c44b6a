/*
 * Turns the search text and a page number into one debounced stream of requests, and shows the
 * found GIFs as a virtually scrolled list of two-column rows. Typing goes back to page 0,
 * scrolling near the end raises the page number, and a retry emits the same page again, so every
 * request passes through the pipeline in the constructor. Results are written to the search
 * service and read back from its observable, from which the rows are derived. Choosing a GIF
 * closes the modal with it.
 */
import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, inject, input, signal } from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { catchError, combineLatest, debounceTime, map, of, switchMap, tap } from 'rxjs';
import { type Gif, GifSearchService } from '../data/gif-search.service';

/**
 * Counted after trimming, both for the hint in the template and for the check before a request.
 */
const MIN_SEARCH_LENGTH = 3;

const SEARCH_DELAY_MS = 300;
/** More results are loaded when at most this many rows are left, counted from the first visible row. */
const MIN_ROWS_LEFT = 6;

/** Searches for a GIF to send in a message. */
@Component({
  selector: 'app-gif-search',
  imports: [
    ionic,
    ModalHeadComponent,
    NotLoadedComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    TranslatePipe,
  ],
  template: `
    <app-modal-head [title]="'gifSearch.title' | translate" />
    <ion-content [scrollY]="false">
      <div class="page">
        <ion-searchbar
          [placeholder]="'gifSearch.search' | translate"
          [value]="searchText()"
          (ionInput)="changeSearchText($event.detail.value ?? '')"
        />
        @if (isSearchTooShort()) {
          <p class="soft">{{ 'gifSearch.atLeast' | translate }}</p>
        } @else if (isSearching()) {
          <ion-spinner name="crescent" />
        } @else if (hasSearchFailed() && !resultPage().number) {
          <app-not-loaded role="alert" (retry)="retrySearch()" />
        } @else if (!rows().length) {
          <p class="soft">{{ 'gifSearch.nothing' | translate }}</p>
        } @else {
          <cdk-virtual-scroll-viewport
            class="ion-content-scroll-host"
            [itemSize]="rowHeight"
            (scrolledIndexChange)="loadMoreNearEnd($event)"
          >
            <div *cdkVirtualFor="let row of rows()" class="row">
              @for (gif of row; track $index) {
                <button type="button" [class]="$even ? 'left' : 'right'" (click)="selectImg(gif)">
                  <img [src]="gif.images.downsized_medium.url" [alt]="gif.title" />
                </button>
              }
            </div>
          </cdk-virtual-scroll-viewport>
          @if (hasSearchFailed()) {
            <app-not-loaded role="alert" (retry)="retrySearch()" />
          }
        }
      </div>
    </ion-content>
  `,
  styles: `
    .page {
      display: flex;
      flex-direction: column;
      gap: var(--space-3);
      block-size: 100%;
    }
    .soft {
      text-align: center;
    }
    ion-spinner {
      align-self: center;
    }
    cdk-virtual-scroll-viewport {
      flex: 1;
    }
    .row {
      display: grid;
      grid-template-columns: 1fr 1fr;
      gap: var(--space-2);
      block-size: 148px;
      padding: 0 0 var(--space-2);
    }
    button {
      min-inline-size: 0;
      border-radius: var(--radius-control);
      background: var(--sunk);
      overflow: hidden;
    }
    img {
      inline-size: 100%;
      block-size: 140px;
      object-fit: cover;
    }
  `,
})
export class GifSearchComponent extends ModalScreen<{ giphy: Gif }> {
  private readonly gifSearch = inject(GifSearchService);

  /** What the person has typed in the chat so far. If that is only one or two words, the search begins with them. */
  readonly currentUnsent = input('');

  /**
   * Must equal the block-size of .row in the styles, because the fixed-size virtual scroll works
   * out row positions from this number.
   */
  protected readonly rowHeight = 148;
  /**
   * Undefined until the first input. An emptied search box gives an empty string, which the ??
   * below keeps, so the suggestion doesn't come back.
   */
  private readonly typedText = signal<string | undefined>(undefined);
  protected readonly searchText = computed(() => {
    const unsentText = this.currentUnsent().trim();
    // Accepts letters of any script and digits, with a single space between two words. "good
    // morning" passes, while "what's up" and "see you soon" give no suggestion.
    const isOneOrTwoWords = /^[\p{L}\d]+( [\p{L}\d]+)?$/u.test(unsentText);
    const suggestedSearch = isOneOrTwoWords ? unsentText : '';
    return this.typedText() ?? suggestedSearch;
  });
  protected readonly isSearchTooShort = computed(() => this.searchText().trim().length < MIN_SEARCH_LENGTH);
  /** The current page of results. Setting a new object with the same number loads the page again. */
  protected readonly resultPage = signal({ number: 0 });
  protected readonly isSearching = signal(false);
  protected readonly hasSearchFailed = signal(false);
  private readonly searchResults = toSignal(this.gifSearch.resultsObs);
  /** The found GIFs, in rows of two. */
  protected readonly rows = computed(() => {
    // An odd count leaves one GIF in the last row: 5 GIFs give 3 rows of 2, 2 and 1.
    const gifs = this.searchResults()?.data ?? [];
    const rowCount = Math.ceil(gifs.length / 2);
    return Array.from({ length: rowCount }, (_, row) => gifs.slice(row * 2, row * 2 + 2));
  });

  constructor() {
    super();
    this.gifSearch.setResults([]);
    // The spinner flag is set before the debounce so that page 0 shows it at once, while later
    // pages leave the list in view. The debounce also merges the text and page changes of one
    // input into one search, and switchMap drops a request still running when the next search
    // starts.
    combineLatest([toObservable(this.searchText), toObservable(this.resultPage)])
      .pipe(
        tap(([, page]) => this.isSearching.set(page.number === 0)),
        debounceTime(SEARCH_DELAY_MS),
        switchMap(([text, page]) => this.search(text.trim(), page.number)),
        takeUntilDestroyed(),
      )
      .subscribe();
  }

  protected changeSearchText(text: string): void {
    this.resultPage.set({ number: 0 });
    this.typedText.set(text);
  }

  /** Loads the next results before the person reaches the last row. */
  protected loadMoreNearEnd(firstVisibleRow: number): void {
    const resultCount = this.searchResults()?.data.length ?? 0;
    const nextPage = this.resultPage().number + 1;
    // True only if every page so far came back full. With a limit of 20, page 1 needs 40 results.
    // While page 1 is still loading there are only 20, so further scroll events can't skip ahead
    // to page 2.
    const areAllPagesFull = resultCount === nextPage * this.gifSearch.searchLimit;
    const isNearEnd = firstVisibleRow + MIN_ROWS_LEFT >= this.rows().length;
    if (areAllPagesFull && isNearEnd) {
      this.resultPage.set({ number: nextPage });
    }
  }

  protected retrySearch(): void {
    // The copy is a new object, so the signal emits although the number is unchanged. The GIFs
    // already loaded stay.
    this.resultPage.update((page) => ({ ...page }));
  }

  protected selectImg(giphy: Gif): void {
    void this.close({ giphy });
  }

  private search(text: string, pageNumber: number) {
    this.hasSearchFailed.set(false);
    if (text.length < MIN_SEARCH_LENGTH) return of(undefined);

    const offset = pageNumber * this.gifSearch.searchLimit;
    return this.gifSearch.getGifs(text, offset).pipe(
      map(({ data: foundGifs }) => {
        // Page 0 replaces the list, and later pages are appended to it.
        const previousGifs = pageNumber ? (this.searchResults()?.data ?? []) : [];
        this.gifSearch.setResults([...previousGifs, ...foundGifs]);
        this.isSearching.set(false);
      }),
      catchError(() => {
        this.isSearching.set(false);
        this.hasSearchFailed.set(true);
        return of(undefined);
      }),
    );
  }
}
