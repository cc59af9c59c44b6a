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
    const count = this.appMasonary();
    const tiles = [...this.element.children].filter((child) => child.classList.contains('media'));
    for (const tile of tiles.slice(MAX_TILES)) {
      tile.remove();
    }
    this.element.classList.add(count > 1 ? `layout-${Math.min(count, MAX_TILES) - 1}` : 'default');
    if (count <= MAX_TILES) return;

    const button = this.viewContainer.createComponent(ViewMoreButtonComponent);
    button.setInput('mediaCount', count - MAX_TILES);
    outputToObservable(button.instance.showAllMedia)
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe(() => this.showAllMedia.emit());
    tiles[MAX_TILES - 1]?.append(button.location.nativeElement as HTMLElement);
    button.changeDetectorRef.detectChanges();
  }
}
