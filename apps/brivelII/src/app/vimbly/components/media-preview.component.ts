/*
 * Shows one upload item as a picture, or as an icon while there is no picture to show. Everything
 * is derived from the `item` input: whether the upload has finished decides both where the picture
 * comes from and whether the pale veil lies over it. The progress goes into the CSS variable
 * `--done`, which lifts the lower edge of the veil.
 */
import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { isUploaded, isVideo, type TempPostItem } from '../data/post-upload';

/**
 * A preview of a photo or video that is being uploaded. It is pale at first, and its colours fill in from below with
 * the progress.
 */
@Component({
  selector: 'app-media-preview',
  imports: [ionic],
  template: `
    @if (source(); as source) {
      <img [src]="source" alt="" decoding="async" />
    } @else {
      <ion-icon class="kind" [name]="isVideo() ? 'videocam-outline' : 'image-outline'" aria-hidden="true" />
    }
    @if (isVideo() && source()) {
      <ion-icon class="sign" name="play" aria-hidden="true" />
    }
  `,
  styles: `
    :host {
      position: relative;
      display: grid;
      place-items: center;
      inline-size: 100%;
      block-size: 100%;
      overflow: hidden;
      background: var(--sunk);
    }
    img {
      position: absolute;
      inline-size: 100%;
      block-size: 100%;
      object-fit: cover;
    }
    :host(.coming)::after {
      content: '';
      position: absolute;
      inset: 0 0 var(--done);
      border-block-end: 3px solid var(--first-text);
      background: color-mix(in srgb, var(--page) 72%, transparent);
    }
    .sign {
      position: absolute;
      inset: 8px auto auto 8px;
      padding: 5px;
      border-radius: 50%;
      background: var(--card);
      font-size: 18px;
    }
    .kind {
      color: var(--ink-soft);
    }
  `,
  host: { '[class.coming]': '!hasArrived()', '[style.--done.%]': 'item().progress' },
})
export class MediaPreviewComponent {
  /**
   * With a `progress` of 30, `--done` is 30%, so the veil covers the upper 70% and the lowest 30%
   * shows full colours.
   */
  readonly item = input.required<TempPostItem>();

  /**
   * Inside the arrow function, `isVideo` is the imported function and not this field.
   */
  protected readonly isVideo = computed(() => isVideo(this.item()));
  protected readonly hasArrived = computed(() => isUploaded(this.item()));
  /**
   * Before the upload has finished, this may be empty, and the template then shows the icon for
   * the kind of file.
   */
  protected readonly source = computed(() => {
    const { imageSrc, thumbsDirectory } = this.item();
    return this.hasArrived() ? `${Environment.mediaStorage}/${thumbsDirectory}/b.png` : imageSrc;
  });
}
