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

const SHORTEST = 3;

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
          [value]="text()"
          (ionInput)="type($event.detail.value ?? '')"
        />
        @if (isShort()) {
          <p class="soft">{{ 'gifSearch.atLeast' | translate }}</p>
        } @else if (searching()) {
          <ion-spinner name="crescent" />
        } @else if (failed() && !page().number) {
          <app-not-loaded role="alert" (retry)="again()" />
        } @else if (!rows().length) {
          <p class="soft">{{ 'gifSearch.nothing' | translate }}</p>
        } @else {
          <cdk-virtual-scroll-viewport
            class="ion-content-scroll-host"
            [itemSize]="rowHeight"
            (scrolledIndexChange)="more($event)"
          >
            <div *cdkVirtualFor="let row of rows()" class="row">
              @for (gif of row; track $index) {
                <button type="button" [class]="$even ? 'left' : 'right'" (click)="selectImg(gif)">
                  <img [src]="gif.images.downsized_medium.url" [alt]="gif.title" />
                </button>
              }
            </div>
          </cdk-virtual-scroll-viewport>
          @if (failed()) {
            <app-not-loaded role="alert" (retry)="again()" />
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
  private readonly service = inject(GifSearchService);

  /** The text in the message field. The search begins with it if it is only one or two words. */
  readonly currentUnsent = input('');

  protected readonly rowHeight = 148;
  private readonly typed = signal<string | undefined>(undefined);
  protected readonly text = computed(() => {
    const unsent = this.currentUnsent().trim();
    return this.typed() ?? (/^[\p{L}\d]+( [\p{L}\d]+)?$/u.test(unsent) ? unsent : '');
  });
  protected readonly isShort = computed(() => this.text().trim().length < SHORTEST);
  /** The current page of results. Setting a new object with the same number loads the page again. */
  protected readonly page = signal({ number: 0 });
  protected readonly searching = signal(false);
  protected readonly failed = signal(false);
  private readonly found = toSignal(this.service.resultsObs);
  protected readonly rows = computed(() => {
    const gifs = this.found()?.data ?? [];
    return gifs.flatMap((gif, at) => (at % 2 ? [] : [gifs.slice(at, at + 2)]));
  });

  constructor() {
    super();
    this.service.setResults([]);
    combineLatest([toObservable(this.text), toObservable(this.page)])
      .pipe(
        tap(([, { number }]) => this.searching.set(!number)),
        debounceTime(300),
        switchMap(([text, { number }]) => this.search(text.trim(), number)),
        takeUntilDestroyed(),
      )
      .subscribe();
  }

  protected type(text: string): void {
    this.page.set({ number: 0 });
    this.typed.set(text);
  }

  /** Loads the next results before the person reaches the last row. */
  protected more(firstRow: number): void {
    const count = this.found()?.data.length ?? 0;
    const next = this.page().number + 1;
    const isFull = count === next * this.service.searchLimit;
    if (isFull && firstRow + 6 >= this.rows().length) {
      this.page.set({ number: next });
    }
  }

  protected again(): void {
    this.page.update((page) => ({ ...page }));
  }

  protected selectImg(giphy: Gif): void {
    void this.close({ giphy });
  }

  private search(text: string, page: number) {
    this.failed.set(false);
    if (text.length < SHORTEST) return of(undefined);
    return this.service.getGifs(text, page * this.service.searchLimit).pipe(
      map(({ data }) => {
        this.service.setResults(page ? [...(this.found()?.data ?? []), ...data] : data);
        this.searching.set(false);
      }),
      catchError(() => {
        this.searching.set(false);
        this.failed.set(true);
        return of(undefined);
      }),
    );
  }
}
