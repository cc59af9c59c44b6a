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

const MIN_SEARCH_LENGTH = 3;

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

  protected readonly rowHeight = 148;
  private readonly typedText = signal<string | undefined>(undefined);
  protected readonly searchText = computed(() => {
    const unsent = this.currentUnsent().trim();
    return this.typedText() ?? (/^[\p{L}\d]+( [\p{L}\d]+)?$/u.test(unsent) ? unsent : '');
  });
  protected readonly isSearchTooShort = computed(() => this.searchText().trim().length < MIN_SEARCH_LENGTH);
  /** The current page of results. Setting a new object with the same number loads the page again. */
  protected readonly resultPage = signal({ number: 0 });
  protected readonly isSearching = signal(false);
  protected readonly hasSearchFailed = signal(false);
  private readonly searchResults = toSignal(this.gifSearch.resultsObs);
  protected readonly rows = computed(() => {
    const gifs = this.searchResults()?.data ?? [];
    return gifs.flatMap((gif, at) => (at % 2 ? [] : [gifs.slice(at, at + 2)]));
  });

  constructor() {
    super();
    this.gifSearch.setResults([]);
    combineLatest([toObservable(this.searchText), toObservable(this.resultPage)])
      .pipe(
        tap(([, { number }]) => this.isSearching.set(!number)),
        debounceTime(300),
        switchMap(([text, { number }]) => this.search(text.trim(), number)),
        takeUntilDestroyed(),
      )
      .subscribe();
  }

  protected changeSearchText(text: string): void {
    this.resultPage.set({ number: 0 });
    this.typedText.set(text);
  }

  /** Loads the next results before the person reaches the last row. */
  protected loadMoreNearEnd(firstRow: number): void {
    const count = this.searchResults()?.data.length ?? 0;
    const next = this.resultPage().number + 1;
    const isFull = count === next * this.gifSearch.searchLimit;
    if (isFull && firstRow + 6 >= this.rows().length) {
      this.resultPage.set({ number: next });
    }
  }

  protected retrySearch(): void {
    this.resultPage.update((page) => ({ ...page }));
  }

  protected selectImg(giphy: Gif): void {
    void this.close({ giphy });
  }

  private search(text: string, page: number) {
    this.hasSearchFailed.set(false);
    if (text.length < MIN_SEARCH_LENGTH) return of(undefined);
    return this.gifSearch.getGifs(text, page * this.gifSearch.searchLimit).pipe(
      map(({ data }) => {
        this.gifSearch.setResults(page ? [...(this.searchResults()?.data ?? []), ...data] : data);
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
