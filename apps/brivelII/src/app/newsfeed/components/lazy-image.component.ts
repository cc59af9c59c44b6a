import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { NetworkService } from '@app/platform/data/network.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { RequestError } from '@app/session/data/websocket.service';
import { thumbnailForWidth } from '@app/shared/data/files/thumbnails';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { SketchData } from '@common/wire/chats';
import type { ClubMedia } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { VideoUtilsService } from '../data/video-utils.service';

/** The share of a video that has to be visible for it to play. */
const MIN_VISIBLE_SHARE = 0.5;
/**
 * Which thumbnails of a picture couldn't be loaded. If the one for its width is missing, the standard thumbnail is used
 * instead. If all are missing, an error is shown.
 */
type MissingThumbnails = 'none' | 'forWidth' | 'all';

/**
 * One photo or video of a post. It loads only when it scrolls into view. A video that is alone in its post plays by
 * itself, without sound, and pauses when it is scrolled away.
 */
@Component({
  selector: 'lazy-image',
  imports: [ionic, TranslatePipe],
  templateUrl: './lazy-image.component.html',
  styleUrl: './lazy-image.component.css',
  host: {
    '[class.portrait]': 'isPortrait()',
    '[class.alone]': 'attachmentLength() === 1 && !isVideo()',
  },
})
export class LazyImageComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly clubMediaService = inject(ClubMediaService);
  private readonly network = inject(NetworkService);
  private readonly videos = inject(VideoUtilsService);

  readonly clubMedia = input<ClubMedia>();
  readonly sketchData = input<SketchData>();
  readonly caption = input('');
  /** The number of photos and videos in the post. */
  readonly attachmentLength = input(1);
  /** Plays the video in place, even if the post has several photos or videos. */
  readonly ifVideoLoad = input(false);
  /** Emits when the person taps a photo, or a video that doesn't play in place. */
  readonly tapped = output<void>();

  private readonly videoElement = viewChild<ElementRef<HTMLVideoElement>>('film');
  private readonly width = signal(0);
  protected readonly inView = signal(false);
  protected readonly wasInViewport = signal(false);
  /** How often the picture has scrolled into view. */
  private readonly timesScrolledIntoView = signal(0);
  /**
   * A picture that failed to load gets another try when the device is online again, or when it scrolls into view again.
   */
  private readonly missingThumbnails = linkedSignal<string, MissingThumbnails>({
    source: () => `${this.timesScrolledIntoView()} ${this.network.reconnectCount()}`,
    computation: (_, previous) => (previous?.value === 'forWidth' ? 'forWidth' : 'none'),
  });
  protected readonly errorOccurred = computed(() => this.missingThumbnails() === 'all');
  protected readonly sources = signal<readonly string[]>([]);
  protected readonly paused = signal(true);
  protected readonly muted = signal(true);
  protected readonly buffering = signal(false);
  protected readonly isPortrait = signal(false);
  private isPartlyVisible = false;

  protected readonly isVideo = computed(
    () => !!(this.clubMedia() ?? this.sketchData())?.mimeType.includes('video'),
  );
  private readonly playsInPlace = computed(
    () => this.isVideo() && (this.ifVideoLoad() || this.attachmentLength() === 1),
  );
  private readonly standardThumbnailUrl = computed(() => {
    const clubMedia = this.clubMedia();
    const sketchData = this.sketchData();
    if (clubMedia) return `${Environment.mediaStorage}/${clubMedia.thumbsDirectory}/b.png`;
    if (sketchData?.videoThumbnail) return `${Environment.mediaHost}/${sketchData.videoThumbnail}`;
    return toMediaUrl(sketchData?.imageSource ?? '');
  });
  /** The address of the thumbnail that fits the width on the screen. */
  protected readonly thumbnailUrl = computed(() => {
    if (!this.wasInViewport()) return '';
    // Older pictures have only the standard thumbnail.
    if (this.missingThumbnails() !== 'none') return this.standardThumbnailUrl();
    return thumbnailForWidth(this.standardThumbnailUrl(), this.width() * devicePixelRatio);
  });

  constructor() {
    const destroyRef = inject(DestroyRef);
    afterNextRender(() => {
      const observer = new IntersectionObserver(
        (entries) => entries.forEach((entry) => this.updateVisibility(entry)),
        { threshold: [0, MIN_VISIBLE_SHARE] },
      );
      observer.observe(this.element);
      destroyRef.onDestroy(() => observer.disconnect());
    });
  }

  /** Finds out from the preview picture whether the video is in portrait format. */
  protected updateOrientation({ target }: Event): void {
    const { naturalHeight, naturalWidth } = target as HTMLImageElement;
    this.isPortrait.set(this.playsInPlace() && naturalHeight > naturalWidth);
  }

  /** Called when the thumbnail can't be loaded. */
  protected markThumbnailAsMissing(): void {
    const isStandardMissing = this.thumbnailUrl() === this.standardThumbnailUrl();
    this.missingThumbnails.set(isStandardMissing ? 'all' : 'forWidth');
  }

  protected togglePlay(event: Event): void {
    event.stopPropagation();
    const video = this.videoElement()?.nativeElement;
    if (!video) {
      void this.loadVideo();
    } else if (video.paused) {
      void video.play().catch(() => undefined);
    } else {
      video.pause();
    }
  }

  protected toggleMuted(event: Event): void {
    event.stopPropagation();
    this.muted.update((muted) => !muted);
    this.videos.setMuted(this.muted());
  }

  protected onPlay({ target }: Event): void {
    const video = target as HTMLVideoElement;
    this.isPortrait.set(video.videoHeight > video.videoWidth);
    this.paused.set(false);
    this.videos.pausePreviousVideo(video);
  }

  protected onPause({ target }: Event): void {
    // Hide the browser's controls, because a paused video shows a play button instead.
    (target as HTMLVideoElement).controls = false;
    this.paused.set(true);
  }

  /** Plays a video while most of it is visible. `entry` says how much of it is in the window. */
  private updateVisibility(entry: IntersectionObserverEntry): void {
    const isPartlyVisible = entry.isIntersecting;
    if (isPartlyVisible && !this.isPartlyVisible) {
      this.timesScrolledIntoView.update((times) => times + 1);
    }
    this.isPartlyVisible = isPartlyVisible;
    if (isPartlyVisible) {
      this.width.set(entry.boundingClientRect.width);
      this.wasInViewport.set(true);
    }

    const isMostlyVisible = entry.intersectionRatio >= MIN_VISIBLE_SHARE;
    this.inView.set(isMostlyVisible);
    if (!isMostlyVisible) {
      this.videoElement()?.nativeElement.pause();
    } else if (this.playsInPlace() && !this.sources().length) {
      void this.loadVideo();
    }
  }

  private async findVideoSources(): Promise<string[]> {
    const clubMedia = this.clubMedia();
    if (clubMedia) {
      const path = this.clubMediaService.getPreviewPath(clubMedia);
      return [`${Environment.mediaStorage}/${path}`];
    }
    const sketchData = this.sketchData();
    return sketchData ? this.videos.requestSources(sketchData) : [];
  }

  private async loadVideo(): Promise<void> {
    try {
      const sources = await this.findVideoSources();
      // The person has scrolled on while the video's URLs were loading, so another video may be in view.
      if (!this.inView()) return;
      this.muted.set(this.videos.getAutoPlayMuted());
      this.sources.set(sources);
    } catch (error) {
      // The request failed, so the preview picture stays.
      if (!(error instanceof RequestError)) throw error;
    }
  }
}
