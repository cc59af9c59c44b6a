/*
 * Renders an advert as a card with a picture or video, the club's title, an optional caption and a
 * button for the website. One computed value picks the advert, and a second one builds the media
 * addresses from it. Without an advert, the card stays empty. Without usable media, the text is
 * still shown.
 */
import { Component, computed, inject, input } from '@angular/core';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ionic } from '@app/shared/ionic';
import { liveAdvert } from '@common/adverts';
import { Environment } from '@common/environment';
import { parseUrl } from '@common/parse-url';
import type { ClubAdvert, ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/** An advert of the club in its newsfeed. Shows the current advert if none is passed. */
@Component({
  selector: 'app-club-advert-card',
  imports: [ionic, TranslatePipe],
  template: `
    @if (visibleAdvert(); as advert) {
      <article class="card list">
        @if (media(); as media) {
          @if (media.video) {
            <video controls playsinline preload="none" [poster]="media.picture" [src]="media.video"></video>
          } @else {
            <img alt="" [src]="media.picture" />
          }
        }
        <div>
          <small>{{ currentClub().title }} · {{ 'clubAdverts.advert' | translate }}</small>
          @if (advert.caption) {
            <p>{{ advert.caption }}</p>
          }
          @if (advert.targetUrl) {
            <ion-button expand="block" fill="outline" (click)="openWebsite(advert)">{{
              advert.cta || websiteName(advert)
            }}</ion-button>
          }
        </div>
      </article>
    }
  `,
  styles: `
    :host {
      display: block;
    }
    :is(img, video) {
      display: block;
      inline-size: 100%;
      max-block-size: 420px;
      object-fit: cover;
      background: var(--sunk);
    }
    div {
      display: grid;
      gap: var(--space-2);
      padding: var(--space-4);
    }
    p {
      white-space: pre-line;
      overflow-wrap: anywhere;
    }
    small {
      font: var(--text-note);
      color: var(--ink-soft);
    }
  `,
})
export class ClubAdvertCardComponent {
  private readonly browser = inject(SafariViewControllerService);

  readonly currentClub = input.required<ClubRecord>();
  readonly advert = input<ClubAdvert>();

  /**
   * A passed advert wins without a check whether it is the live one, so a caller can show any
   * advert of the club.
   */
  protected readonly visibleAdvert = computed(() => this.advert() ?? liveAdvert(this.currentClub()));
  /** The addresses of the advert's picture, and of its video if it has one. */
  protected readonly media = computed(() => {
    const clubMedia = this.visibleAdvert()?.clubMedia;
    // Both addresses depend on this directory check, so an advert without it shows no video
    // either.
    if (!clubMedia?.thumbsDirectory) return undefined;

    const isVideo = clubMedia.mimeType.includes('video');
    // Just the first preview file is used. If a video has none, the path is undefined, video
    // becomes an empty string, and the template shows the picture instead of a player without a
    // source.
    const videoPath = isVideo ? clubMedia.previewFileLocations[0]?.path : undefined;
    // The picture is also the poster of a video. The player has preload set to none, so the poster
    // is what people see before they press play.
    return {
      picture: `${Environment.mediaStorage}/${clubMedia.thumbsDirectory}/c.png`,
      video: videoPath ? `${Environment.mediaStorage}/${videoPath}` : '',
    };
  });

  /** The name of the website, for an advert without a button. */
  protected websiteName({ targetUrl }: ClubAdvert): string {
    return parseUrl(targetUrl)?.hostname.replace(/^www\./, '') ?? '';
  }

  protected openWebsite({ targetUrl }: ClubAdvert): void {
    // The click doesn't wait for the browser to open.
    void this.browser.openUrl(targetUrl);
  }
}
