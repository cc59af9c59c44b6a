/*
 * Turns each item of a post into the address of a small picture and draws a button for it. The
 * index ties everything together: the buttons keep the order of `postItems`, so the emitted number
 * fits that list. A tap does not move the marking by itself; the parent has to pass the new
 * `selectedIndex`.
 */
import { Component, computed, input, output } from '@angular/core';
import { toMediaUrl } from '@app/platform/data/urls';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { NewsfeedPost, PostItem } from '@common/wire/newsfeed';
import { TranslatePipe } from '@ngx-translate/core';

/** A row of small pictures, to jump to one of a post's pictures. */
@Component({
  selector: 'app-gallery-overlay',
  imports: [ionic, TranslatePipe],
  template: `
    @for (picture of thumbnails(); track $index) {
      <button
        type="button"
        [attr.aria-current]="$index === selectedIndex() || null"
        [attr.aria-label]="'home.newsfeed.comment.picture' | translate: { place: $index + 1 }"
        (click)="selectedPostItem.emit($index)"
      >
        @if (picture) {
          <img [src]="picture" alt="" loading="lazy" />
        } @else {
          <ion-icon name="document-text-outline" />
        }
      </button>
    }
  `,
  styles: `
    :host {
      display: flex;
      gap: var(--space-2);
      padding: 3px;
      overflow-x: auto;
      scrollbar-width: none;
    }
    button {
      flex: none;
      display: grid;
      place-items: center;
      inline-size: 52px;
      block-size: 52px;
      overflow: hidden;
      border-radius: var(--radius-control);
      background: var(--sunk);
    }
    [aria-current] {
      box-shadow: 0 0 0 2.5px var(--first-text);
    }
    img {
      inline-size: 100%;
      block-size: 100%;
      object-fit: cover;
    }
  `,
  host: { role: 'group' },
})
export class GalleryOverlayComponent {
  readonly post = input.required<NewsfeedPost>();
  readonly selectedIndex = input(0);
  /** The index of the picture that was tapped. */
  readonly selectedPostItem = output<number>();

  /**
   * Items without a picture stay in the list as empty strings, for which the template shows a
   * document icon. Leaving them out would shift the indexes: with three items and no picture for
   * the second, a tap on the last must still emit 2.
   */
  protected readonly thumbnails = computed(() => this.post().postItems.map(thumbnailUrl));
}

/**
 * Club media takes precedence over sketch data, and within the latter a video's thumbnail over the
 * image source. An item with neither kind of data gives an empty string.
 */
function thumbnailUrl({ clubMedia, sketchData }: PostItem): string {
  if (clubMedia) return `${Environment.mediaStorage}/${clubMedia.thumbsDirectory}/d.png`;
  if (!sketchData) return '';
  const { videoThumbnail, imageSource = '' } = sketchData;
  return videoThumbnail ? `${Environment.mediaHost}/${videoThumbnail}` : toMediaUrl(imageSource);
}
