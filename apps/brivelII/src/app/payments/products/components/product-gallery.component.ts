/*
 * Shows pictures side by side in a strip that snaps to one picture at a time, with buttons to go
 * back and on. The scroll position is what counts: the buttons merely scroll the strip, and its
 * scroll event works out the current index, which in turn shows or hides the buttons. Swiping and
 * clicking therefore take the same path. The arithmetic relies on the styles making each picture
 * exactly as wide as the strip.
 */
import { Component, computed, type ElementRef, input, signal, viewChild } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { ClubMedia } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { sortPictures } from '../data/product-picture';

/** The pictures of a product, to swipe through. */
@Component({
  selector: 'app-product-gallery',
  imports: [ionic, TranslatePipe],
  template: `
    <div #strip class="strip" tabindex="0" role="group" [attr.aria-label]="name()" (scroll)="onSlideChange()">
      @for (item of pictures(); track item.clubMediaId) {
        <img [src]="getPictureUrl(item)" [alt]="name()" />
      }
    </div>
    @if (currentIndex() > 0) {
      <ion-button
        class="back"
        color="light"
        [attr.aria-label]="'productPurchase.previous' | translate"
        (click)="scrollPictures(-1)"
      >
        <ion-icon slot="icon-only" name="chevron-back" />
      </ion-button>
    }
    @if (currentIndex() < pictures().length - 1) {
      <ion-button
        class="on"
        color="light"
        [attr.aria-label]="'productPurchase.next' | translate"
        (click)="scrollPictures(1)"
      >
        <ion-icon slot="icon-only" name="chevron-forward" />
      </ion-button>
    }
  `,
  styles: `
    :host {
      position: relative;
      display: block;
      overflow: hidden;
      border-radius: var(--radius-card);
      background: var(--sunk);
    }
    .strip {
      display: flex;
      overflow-x: auto;
      scroll-snap-type: x mandatory;
      scrollbar-width: none;
    }
    img {
      flex: none;
      inline-size: 100%;
      aspect-ratio: 3 / 2;
      /* Leaves room for the options below the picture. */
      max-block-size: 32dvh;
      object-fit: cover;
      scroll-snap-align: start;
    }
    ion-button {
      position: absolute;
      inset-block-start: calc(50% - 22px);
      margin: 0;
    }
    .back {
      inset-inline-start: var(--space-2);
    }
    .on {
      inset-inline-end: var(--space-2);
    }
  `,
})
export class ProductGalleryComponent {
  readonly clubMedias = input.required<ClubMedia[]>();
  readonly name = input.required<string>();

  /**
   * Can be required because the strip stands outside the conditional parts of the template. It is
   * read in handlers of template events, when the view already exists.
   */
  private readonly strip = viewChild.required<ElementRef<HTMLElement>>('strip');
  protected readonly currentIndex = signal(0);
  protected readonly pictures = computed(() => sortPictures(this.clubMedias()));

  /**
   * Vector graphics, such as 'image/svg+xml', are shown from their original file, and other
   * pictures from the PNG in their thumbnail directory.
   */
  protected getPictureUrl({ thumbsDirectory, originalFileLocation, mimeType }: ClubMedia): string {
    const isVectorGraphic = mimeType.includes('svg');
    const path = isVectorGraphic ? originalFileLocation : `${thumbsDirectory}/original.png`;
    return `${Environment.mediaStorage}/${path}`;
  }

  /**
   * Leaves currentIndex alone, as onSlideChange follows the movement. From index 1 in a strip 400
   * pixels wide, one step on scrolls to 800. There is no check of the range here, because the
   * template hides the button at either end.
   */
  protected scrollPictures(steps: number): void {
    const { nativeElement: strip } = this.strip();
    const newIndex = this.currentIndex() + steps;
    strip.scrollTo({ left: newIndex * strip.clientWidth, behavior: 'smooth' });
  }

  protected onSlideChange(): void {
    const { scrollLeft, clientWidth } = this.strip().nativeElement;
    // A hidden strip has a width of 0, and 0 / 0 would make the index NaN.
    const pictureWidth = Math.max(clientWidth, 1);
    // Rounding switches the index halfway between two pictures: at a width of 400, a position of
    // 500 still gives 1, while 620 gives 2.
    this.currentIndex.set(Math.round(scrollLeft / pictureWidth));
  }
}
