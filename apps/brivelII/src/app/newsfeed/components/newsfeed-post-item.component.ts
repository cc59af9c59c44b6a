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

    const picture = `${Environment.mediaStorage}/${clubMedia.thumbsDirectory}/original.png`;
    const isVideo = clubMedia.mimeType.startsWith('video/');
    if (!isVideo) return { picture, video: '' };

    const videoPath = this.clubMedia.getPreviewPath(clubMedia);
    return { picture, video: `${Environment.mediaStorage}/${videoPath}` };
  });
  /** The address of a picture or video from social media, or an empty text. */
  protected readonly remoteUrl = computed(() => {
    const { remoteImage, sketchData } = this.postItem();
    const isRemote = !sketchData && isSocialMediaPost(this.cardData());
    return isRemote && remoteImage ? toMediaUrl(remoteImage) : '';
  });
  /** The picture or video, if a member uploaded it with the post. */
  protected readonly uploadedMedia = computed(() => {
    const { sketchData } = this.postItem();
    if (!sketchData) return undefined;

    const { videoThumbnail, imageSource = '', mimeType } = sketchData;
    const picture = videoThumbnail ? `${Environment.mediaHost}/${videoThumbnail}` : toMediaUrl(imageSource);
    return { picture, isVideo: mimeType.includes('video') };
  });
  /** How an item from social media is shown. */
  protected readonly remoteKind = computed(() => {
    const { mediaType, children } = this.postItem();
    if (!this.remoteUrl()) return this.isReel() ? 'reel' : '';
    if (this.link()) return 'linked';
    if (mediaType === 'VIDEO') return this.ios ? 'picture' : 'video';

    const canBeAlbum = !mediaType || mediaType === 'CAROUSEL_ALBUM';
    return canBeAlbum && children?.data.length ? 'album' : 'picture';
  });
  protected readonly albumItems = computed(() => {
    const items = this.postItem().children?.data ?? [];
    return items.map((item) => ({ ...item, media_url: toMediaUrl(item.media_url) }));
  });
  /** The index of the album picture that is currently visible. */
  protected readonly slideIndex = signal(0);
  protected readonly instagramReelsUrl = computed(() => {
    const { screenName = '' } = this.cardData().socialUser ?? {};
    return `https://www.instagram.com/${encodeURIComponent(screenName)}/reels`;
  });

  /** Finds out which picture of an album is visible: the one nearest to the left edge, or the last one at the end. */
  protected slideChange(slider: HTMLElement): void {
    const slides = [...slider.children];
    const distancesToEdge = slides.map((slide) => Math.abs(distanceBetween(slider, slide)));
    const nearestSlide = distancesToEdge.indexOf(Math.min(...distancesToEdge));
    const isAtEnd = slider.scrollLeft + slider.clientWidth >= slider.scrollWidth - 2;
    this.slideIndex.set(isAtEnd ? slides.length - 1 : nearestSlide);
  }

  /** Scrolls an album to the next picture, or with -1 to the previous one. */
  protected scrollAlbum(direction: 1 | -1, slider: HTMLElement, event: Event): void {
    event.stopPropagation();
    const slide = slider.children[this.slideIndex() + direction];
    if (!slide) return;

    const hasReducedMotion = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const behavior = hasReducedMotion ? 'auto' : 'smooth';
    slider.scrollBy({ left: distanceBetween(slider, slide), behavior });
  }

  protected async openPicture(imageSource: string, event: Event): Promise<void> {
    event.stopPropagation();
    await this.modals.open(imagePreview, { imageSource, description: this.postItem().caption });
  }

  protected async openUploadedMedia(event: Event): Promise<void> {
    event.stopPropagation();
    const { sketchData, caption, working: isBeingConverted } = this.postItem();
    const media = this.uploadedMedia();
    if (!media || !sketchData || isBeingConverted) return;

    if (media.isVideo) {
      const source = await this.videos.requestSources(sketchData);
      await this.modals.open(videoPlayer, { source, poster: media.picture, title: caption });
    } else {
      await this.modals.open(imagePreview, { imageSource: media.picture, description: caption });
    }
  }

  /** Instagram's reels come without an address. So the post links to the account's page with its reels. */
  private isReel(): boolean {
    const { mediaType, remoteImage, link } = this.postItem();
    const { isInstaFeed, socialUser } = this.cardData();
    const isVideoWithoutUrl = mediaType === 'VIDEO' && !remoteImage && !link;
    const hasAccount = !!isInstaFeed && !!socialUser?.screenName;
    return isVideoWithoutUrl && hasAccount && !this.ios;
  }
}

/** The horizontal distance between the left edges of two elements. */
const distanceBetween = (first: Element, second: Element) =>
  second.getBoundingClientRect().left - first.getBoundingClientRect().left;
