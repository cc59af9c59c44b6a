import { Component, computed, inject, input, signal } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { toExternalUrl, toMediaUrl } from '@app/platform/data/urls';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { imagePreview, videoPlayer } from '@app/shared/shared.screens';
import { Environment } from '@common/environment';
import type { NewsfeedPost, PostItem } from '@common/wire/newsfeed';
import { TranslatePipe } from '@ngx-translate/core';
import { isSocialMediaPost } from '../data/newsfeed-posts';
import { VideoUtilsService } from '../data/video-utils.service';
import { ExpiryStoreDirective } from './expiry-store.directive';

@Component({
  selector: 'app-newsfeed-post-item',
  imports: [ionic, ExpiryStoreDirective, TranslatePipe],
  templateUrl: './newsfeed-post-item.component.html',
  styleUrl: './newsfeed-post-item.component.css',
})
export class NewsfeedPostItemComponent {
  private readonly clubMedia = inject(ClubMediaService);
  private readonly modals = inject(ModalService);
  private readonly videos = inject(VideoUtilsService);
  protected readonly ios = inject(PlatformService).name === 'ios';

  readonly postItem = input.required<PostItem>();
  readonly cardData = input.required<NewsfeedPost>();

  protected readonly link = computed(
    () => toExternalUrl(this.postItem().link || ' ') && this.postItem().link,
  );
  /** The picture or video, if it comes from the club's media library. */
  protected readonly libraryMedia = computed(() => {
    const { clubMedia } = this.postItem();
    if (!clubMedia) return undefined;
    const mediaStub = `${Environment.mediaStorage}/`;
    const isVideo = clubMedia.mimeType.startsWith('video/');
    return {
      picture: `${mediaStub}${clubMedia.thumbsDirectory}/original.png`,
      video: isVideo ? mediaStub + this.clubMedia.isSafariSwapper(true, clubMedia) : '',
    };
  });
  protected readonly remoteUrl = computed(() => {
    const { remoteImage, sketchData } = this.postItem();
    return remoteImage && !sketchData && isSocialMediaPost(this.cardData()) ? toMediaUrl(remoteImage) : '';
  });
  protected readonly uploadedMedia = computed(() => {
    const { sketchData } = this.postItem();
    if (!sketchData) return undefined;
    const { videoThumbnail, imageSource = '', mimeType } = sketchData;
    const picture = videoThumbnail ? `${Environment.mediaHost}/${videoThumbnail}` : toMediaUrl(imageSource);
    return { picture, isVideo: mimeType.includes('video') };
  });
  protected readonly remoteKind = computed(() => {
    const { mediaType, children } = this.postItem();
    if (!this.remoteUrl()) return this.isReel() ? 'reel' : '';
    if (this.link()) return 'linked';
    if (mediaType === 'VIDEO') return this.ios ? 'picture' : 'video';
    return children?.data.length && (!mediaType || mediaType === 'CAROUSEL_ALBUM') ? 'album' : 'picture';
  });
  protected readonly albumItems = computed(
    () =>
      this.postItem().children?.data.map((member) => ({
        ...member,
        media_url: toMediaUrl(member.media_url),
      })) ?? [],
  );
  /** The index of the album picture that is currently visible. */
  protected readonly slideIndex = signal(0);
  protected readonly instagramReelsUrl = computed(() => {
    const { screenName = '' } = this.cardData().socialUser ?? {};
    return `https://www.instagram.com/${encodeURIComponent(screenName)}/reels`;
  });

  protected slideChange(slider: HTMLElement): void {
    const edge = slider.getBoundingClientRect().left;
    const far = [...slider.children].map((one) => Math.abs(one.getBoundingClientRect().left - edge));
    const atEnd = slider.scrollLeft + slider.clientWidth >= slider.scrollWidth - 2;
    this.slideIndex.set(atEnd ? far.length - 1 : far.indexOf(Math.min(...far)));
  }

  protected scrollToNextSlide(by: 1 | -1, slider: HTMLElement, event: Event): void {
    event.stopPropagation();
    const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth';
    const target = slider.children[this.slideIndex() + by];
    const left = target && target.getBoundingClientRect().left - slider.getBoundingClientRect().left;
    if (left) {
      slider.scrollBy({ left, behavior });
    }
  }

  protected async openPicture(imageSource: string, event: Event): Promise<void> {
    event.stopPropagation();
    await this.modals.open(imagePreview, { imageSource, description: this.postItem().caption });
  }

  protected async openUploadedMedia(event: Event): Promise<void> {
    event.stopPropagation();
    const { sketchData, caption: title } = this.postItem();
    const sketch = this.uploadedMedia();
    if (!sketch || !sketchData || this.postItem().working) return;

    const { picture } = sketch;
    if (sketch.isVideo) {
      const source = await this.videos.requestSources(sketchData);
      await this.modals.open(videoPlayer, { source, poster: picture, title });
    } else {
      await this.modals.open(imagePreview, { imageSource: picture, description: title });
    }
  }

  private isReel(): boolean {
    const { mediaType, remoteImage, link } = this.postItem();
    const { isInstaFeed, socialUser } = this.cardData();
    return (
      !this.ios && !!isInstaFeed && mediaType === 'VIDEO' && !remoteImage && !link && !!socialUser?.screenName
    );
  }
}
