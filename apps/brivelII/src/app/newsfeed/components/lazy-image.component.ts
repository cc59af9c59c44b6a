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
import { thumbnailFor } from '@app/shared/data/files/thumbnails';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { SketchData } from '@common/wire/chats';
import type { ClubMedia } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { VideoUtilsService } from '../data/video-utils.service';

/** So much of a film has to be in sight for it to start, and to go on. */
const SEEN = 0.5;
/** Neither the size that fits nor the picture without one could be had. */
const GIVEN_UP = 2;

/**
 * One photo or film of a post. Nothing is loaded before it comes into sight. A film that is alone in its post starts by
 * itself, without its sound, and rests when it is scrolled away.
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
  private readonly media = inject(ClubMediaService);
  private readonly network = inject(NetworkService);
  private readonly videos = inject(VideoUtilsService);

  readonly clubMedia = input<ClubMedia>();
  readonly sketchData = input<SketchData>();
  readonly caption = input('');
  /** How many photos and films the post has. */
  readonly attachmentLength = input(1);
  /** The film starts also among others. */
  readonly ifVideoLoad = input(false);
  /** A tap on a photo, or on a film that doesn't start here. */
  readonly tapped = output<void>();

  private readonly film = viewChild<ElementRef<HTMLVideoElement>>('film');
  private readonly width = signal(0);
  protected readonly inView = signal(false);
  protected readonly wasInViewport = signal(false);
  /** How often it came into sight. */
  private readonly looks = signal(0);
  /** What a weak network didn't bring is tried again once it is back, and when somebody scrolls here again. */
  private readonly failures = linkedSignal<string, number>({
    source: () => `${this.looks()} ${this.network.reconnectCount()}`,
    computation: (_, before) => (before && before.value < GIVEN_UP ? before.value : 0),
  });
  protected readonly errorOccurred = computed(() => this.failures() === GIVEN_UP);
  protected readonly sources = signal<readonly string[]>([]);
  protected readonly paused = signal(true);
  protected readonly muted = signal(true);
  protected readonly buffering = signal(false);
  protected readonly isPortrait = signal(false);
  private isNear = false;

  protected readonly isVideo = computed(
    () => !!(this.clubMedia() ?? this.sketchData())?.mimeType.includes('video'),
  );
  private readonly startsHere = computed(
    () => this.isVideo() && (this.ifVideoLoad() || this.attachmentLength() === 1),
  );
  /** As large as its place needs it. */
  protected readonly picture = computed(() => {
    const [club, sketch] = [this.clubMedia(), this.sketchData()];
    if (!this.wasInViewport()) return '';
    const stored = club
      ? `${Environment.mediaStorage}/${club.thumbsDirectory}/b.png`
      : sketch?.videoThumbnail
        ? `${Environment.mediaHost}/${sketch.videoThumbnail}`
        : toMediaUrl(sketch?.imageSource ?? '');
    // Older pictures have a single thumbnail.
    return this.failures() ? stored : thumbnailFor(stored, this.width() * devicePixelRatio);
  });

  constructor() {
    const destroyed = inject(DestroyRef);
    afterNextRender(() => {
      const observer = new IntersectionObserver((entries) => entries.forEach((entry) => this.seen(entry)), {
        threshold: [0, SEEN],
      });
      observer.observe(this.element);
      destroyed.onDestroy(() => observer.disconnect());
    });
  }

  /** A film's first picture tells its shape before it plays. */
  protected measure({ target }: Event): void {
    const { naturalHeight, naturalWidth } = target as HTMLImageElement;
    this.isPortrait.set(this.startsHere() && naturalHeight > naturalWidth);
  }

  protected failed(): void {
    const asked = this.picture();
    this.failures.set(1);
    if (this.picture() === asked) {
      this.failures.set(GIVEN_UP);
    }
  }

  protected togglePlay(event: Event): void {
    event.stopPropagation();
    const video = this.film()?.nativeElement;
    if (!video) return void this.loadVideo();
    if (video.paused) {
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

  protected started({ target }: Event): void {
    const video = target as HTMLVideoElement;
    this.isPortrait.set(video.videoHeight > video.videoWidth);
    this.paused.set(false);
    this.videos.started(video);
  }

  protected rested({ target }: Event): void {
    // Whoever starts another film gives this one the browser's buttons.
    (target as HTMLVideoElement).controls = false;
    this.paused.set(true);
  }

  private seen({ isIntersecting, intersectionRatio, boundingClientRect }: IntersectionObserverEntry): void {
    const isFirst = isIntersecting && !this.wasInViewport();
    if (isIntersecting && !this.isNear) {
      this.looks.update((looks) => looks + 1);
    }
    this.isNear = isIntersecting;
    if (isIntersecting) {
      this.width.set(boundingClientRect.width);
      this.wasInViewport.set(true);
    }
    const isSeen = intersectionRatio >= SEEN;
    this.inView.set(isSeen);
    if (!isSeen && !isFirst) {
      this.film()?.nativeElement.pause();
    }
    if (isSeen && this.startsHere() && !this.sources().length) {
      void this.loadVideo();
    }
  }

  private async loadVideo(): Promise<void> {
    const [club, sketch] = [this.clubMedia(), this.sketchData()];
    try {
      const sources = club
        ? [`${Environment.mediaStorage}/${this.media.isSafariSwapper(true, club)}`]
        : sketch
          ? await this.videos.sources(sketch)
          : [];
      // It was scrolled away meanwhile: another film may be in sight.
      if (!this.inView()) return;
      this.muted.set(this.videos.getAutoPlayMuted());
      this.sources.set(sources);
    } catch (error) {
      // Its picture stays.
      if (!(error instanceof RequestError)) throw error;
    }
  }
}
