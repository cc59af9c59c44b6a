/*
 * Cuts the host's `media` children down to five after the view is initialised, sets a layout class
 * for the number shown, and puts a button on the last tile if `appMasonary` is larger than five.
 * This runs once, so later changes to the input don't rearrange the grid. Clicks on the button are
 * passed on through `showAllMedia`.
 */
import {
  type AfterViewInit,
  DestroyRef,
  Directive,
  ElementRef,
  inject,
  input,
  output,
  ViewContainerRef,
} from '@angular/core';
import { outputToObservable, takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ViewMoreButtonComponent } from './view-more-button.component';

const MAX_TILES = 5;

/** Arranges up to five pictures in a grid. A button on the last one shows how many more there are. */
@Directive({ selector: '[appMasonary]' })
export class MasonaryDirective implements AfterViewInit {
  private readonly destroyRef = inject(DestroyRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly viewContainer = inject(ViewContainerRef);

  readonly appMasonary = input(1);
  readonly showAllMedia = output<void>();

  ngAfterViewInit(): void {
    const mediaCount = this.appMasonary();
    const tiles = [...this.element.children].filter((child) => child.classList.contains('media'));
    const [shownTiles, hiddenTiles] = [tiles.slice(0, MAX_TILES), tiles.slice(MAX_TILES)];
    for (const tile of hiddenTiles) {
      tile.remove();
    }
    // The counts come from the input, not from the tiles found. With 8, five are shown, the class
    // is `layout-4` and the button gets 3.
    const shownCount = Math.min(mediaCount, MAX_TILES);
    // Two tiles have the class "layout-1", three tiles "layout-2", and so on.
    this.element.classList.add(shownCount > 1 ? `layout-${shownCount - 1}` : 'default');
    const hiddenCount = mediaCount - shownCount;
    if (hiddenCount > 0) {
      this.addViewMoreButton(shownTiles.at(-1), hiddenCount);
    }
  }

  private addViewMoreButton(tile: Element | undefined, hiddenCount: number): void {
    const button = this.viewContainer.createComponent(ViewMoreButtonComponent);
    button.setInput('mediaCount', hiddenCount);
    outputToObservable(button.instance.showAllMedia)
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe(() => this.showAllMedia.emit());
    // This only moves the button's element into the tile. The view container still owns the
    // component and destroys it.
    tile?.append(button.location.nativeElement as HTMLElement);
    // The button is created after the view was checked, so it is rendered here at once.
    button.changeDetectorRef.detectChanges();
  }
}
