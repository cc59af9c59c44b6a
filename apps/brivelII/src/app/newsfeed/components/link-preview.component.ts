/*
 * Shows a linked page's title, description and address, plus either a button for a YouTube video
 * or a picture, all derived from `linkData` through computed signals. A video id takes precedence,
 * and the picture is only used when no id is found. Clicks on the button and the address stop
 * there, so they don't also trigger a click handler on a surrounding element.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toExternalUrl, toSafeImageUrl } from '@app/platform/data/urls';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { videoPreview } from '@app/shared/shared.screens';
import { parseUrl } from '@common/parse-url';
import type { LinkData } from '@common/wire/newsfeed';
import { TranslatePipe } from '@ngx-translate/core';

/** The title and picture of the page that a post links to. */
@Component({
  selector: 'app-link-preview',
  imports: [ionic, TranslatePipe],
  template: `
    <b>{{ linkData().title }}</b>
    @if (videoId()) {
      <ion-button fill="outline" size="small" (click)="playVideo($event)">
        <ion-icon slot="start" name="play-circle" />
        {{ 'home.newsfeed.watch' | translate }}
      </ion-button>
    } @else if (pictureUrl(); as picture) {
      <img [src]="picture" alt="" loading="lazy" />
    }
    <p>{{ linkData().description }}</p>
    @if (pageUrl(); as address) {
      <a [href]="address" target="_system" rel="noopener noreferrer" (click)="$event.stopPropagation()">{{
        urlWithoutProtocol()
      }}</a>
    }
  `,
  styles: `
    :host {
      display: grid;
      justify-items: start;
      gap: var(--space-1);
      padding: var(--space-3);
      border-radius: var(--radius-control);
      background: var(--sunk);
    }
    p {
      font: var(--text-small);
    }
    img {
      inline-size: 100%;
      border-radius: var(--radius-control);
    }
    a {
      max-inline-size: 100%;
      overflow: hidden;
      text-overflow: ellipsis;
      white-space: nowrap;
      color: var(--first-text);
      font: var(--text-small);
      font-weight: 650;
    }
  `,
})
export class LinkPreviewComponent {
  private readonly modals = inject(ModalService);

  readonly linkData = input.required<LinkData>();

  protected readonly pageUrl = computed(() => toExternalUrl(this.linkData().requestedUrl));
  /**
   * The lazy `.*?` stops at the first `://`, so another one in a query string stays. Text without
   * `://` is returned unchanged.
   */
  protected readonly urlWithoutProtocol = computed(() =>
    this.linkData().requestedUrl.replace(/^.*?:\/\//, ''),
  );
  protected readonly pictureUrl = computed(() => {
    // The `?? {}` keeps the destructuring from throwing when there is no metadata or the list of
    // pictures is empty.
    const { url } = this.linkData().allMetaData?.ogImage?.[0] ?? {};
    // `toExternalUrl` serves only as a check here. The result comes from `toSafeImageUrl`.
    return url && toExternalUrl(url) ? toSafeImageUrl(url) : undefined;
  });
  protected readonly videoId = computed(() =>
    findYoutubeId(this.linkData().allMetaData?.ogVideo?.[0]?.url ?? ''),
  );

  /**
   * The template shows the button only for a non-empty `videoId()`, so the modal gets a usable id.
   */
  protected async playVideo(event: Event): Promise<void> {
    event.stopPropagation();
    await this.modals.open(videoPreview, { videoId: this.videoId(), type: 'youtube' });
  }
}

/** Returns the id of a YouTube video, or an empty text if the address belongs to another site. */
export function findYoutubeId(videoUrl: string): string {
  const url = parseUrl(videoUrl);
  if (!url) return '';

  const { hostname, pathname, searchParams } = url;
  // The pattern is anchored at both ends, so a host that merely contains the name doesn't match.
  const isYoutube = /^((www|m)\.)?youtube(-nocookie)?\.com$/.test(hostname) || hostname === 'youtu.be';
  // The `v` parameter wins. Without it, the last part of the path is taken, so
  // `/embed/abcdefghijk` gives `abcdefghijk`.
  const id = searchParams.get('v') ?? pathname.split('/').pop() ?? '';
  // The fallback can also pick up ordinary path words. `watch` has 5 characters instead of 11, so
  // it is rejected here.
  const isValidVideoId = /^[\w-]{11}$/.test(id);
  return isYoutube && isValidVideoId ? id : '';
}
