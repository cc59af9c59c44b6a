import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  input,
  linkedSignal,
  type OnInit,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { toMediaUrl } from '@app/platform/data/urls';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { largerThumbnail } from '../data/files/thumbnails';
import { type Reel, ReelsService, sortReels, videoFormats } from '../data/media/reels.service';
import { DragScrollDirective } from '../directives/drag-scroll.directive';
import { StoreImageDirective } from '../directives/store-image.directive';
import { SafePipe } from '../pipes/safe.pipe';

const checkInterval = 500;
const AUTO_PLAY_DELAY_MS = 3000;
const FIRST_VIDEO_DELAY_MS = 400;
const BOUNCE_DURATION_MS = 3000;
const TEXT_DURATION_MS = 3000;
/** A video that advances less than this between two checks is waiting for data. */
const MIN_PROGRESS_SECONDS = (checkInterval - 20) / 2000;

type WatchedIds = readonly string[] | undefined;

/** A row of short videos. A tap opens them in full screen, where they play one after another. */
@Component({
  selector: 'lib-reel-player',
  imports: [ionic, DragScrollDirective, NgTemplateOutlet, SafePipe, StoreImageDirective, TranslatePipe],
  templateUrl: './reels-player.component.html',
  styleUrl: './reels-player.component.css',
  host: {
    '(document:keydown.arrowLeft)': 'scrollToNeighbour(-1)',
    '(document:keydown.arrowRight)': 'scrollToNeighbour(1)',
  },
})
export class ReelsPlayerComponent implements OnInit {
  private readonly reels = inject(ReelsService);
  private readonly resolution = inject(ResolutionService);

  /** Hides the videos that are only for signed-in users. */
  readonly advert = input(false);
  readonly noHeader = input(false);
  /** The ids of the videos that the member has already watched. These videos come last. */
  readonly watchedBrivelReels = input<readonly string[]>();
  readonly format = input<'advert' | 'inline'>('inline');
  readonly modalFormat = input<'inline' | 'coverflow'>('inline');
  readonly desktopModal = input(false);
  readonly autoPlay = input(false);
  /** Emits each video once, when it counts as watched. */
  readonly watched = output<Reel>();
  readonly shareThis = output<Reel>();

  private readonly modalTrack = viewChild<ElementRef<HTMLElement>>('modalTrack');

  protected readonly currentFormat = linkedSignal(() => this.format());
  private readonly loadedReels = signal<readonly Reel[]>([]);
  /** The first value of `watchedBrivelReels`. Later values are ignored, so that no video moves while it plays. */
  private readonly initiallyWatchedIds = linkedSignal<WatchedIds, WatchedIds>({
    source: this.watchedBrivelReels,
    computation: (watched, before) => before?.value ?? watched,
  });
  protected readonly data = computed(() => sortReels(this.loadedReels(), this.initiallyWatchedIds()));
  protected readonly ready = signal(false);
  protected readonly muted = signal(true);
  protected readonly isModalOpen = signal(false);
  /** True from the tap on a video until the modal's closing animation is over. */
  protected readonly isModalRendered = signal(false);
  /** True while the first video moves a little, to show that there are more videos beside it. */
  protected readonly bounce = signal(false);
  protected readonly fadeText = signal(false);
  protected readonly bufferingDetected = signal(false);
  /** The index of the video in the middle of the row on the page. */
  protected readonly selectedIndex = signal(0);
  /** The index of the video that plays in full screen, or -1. */
  protected readonly active = signal(-1);
  protected readonly isBrivel = Environment.appName === 'brivel';
  protected readonly isModalCoverflow = computed(
    () => this.desktopModal() || this.currentFormat() === 'advert' || this.modalFormat() !== 'inline',
  );

  private readonly recordedToday = new Set<number>();
  private readonly timers = new Map<string, ReturnType<typeof setTimeout>>();
  private lastPlaying?: HTMLVideoElement;
  private initialSlide = 0;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.stopPlayback());
  }

  ngOnInit(): void {
    void this.loadReels();
  }

  toggleFormat(): void {
    this.currentFormat.update((format) => (format === 'inline' ? 'advert' : 'inline'));
  }

  /** Returns the address of the large thumbnail "b" or the smaller thumbnail "c". */
  protected getPosterUrl({ imageSource }: Reel, thumbnailSize: 'b' | 'c' = 'b'): string {
    const largeThumbnailUrl = toMediaUrl(largerThumbnail(imageSource));
    return thumbnailSize === 'b' ? largeThumbnailUrl : largeThumbnailUrl.replace('b.png', 'c.png');
  }

  protected getVideoSources({ videoData = {} }: Reel) {
    return videoFormats.flatMap(([kind, type]) => {
      const path = videoData[kind];
      return path ? [{ type, src: toMediaUrl(path) }] : [];
    });
  }

  /** Updates the selected video when the row on the page is scrolled. */
  protected updateSelectedIndex(track: HTMLElement): void {
    this.selectedIndex.set(findCentredSlide(track));
  }

  protected slideClicked(index: number, from: 'coverflow' | 'inline' | 'other', track?: HTMLElement): void {
    // In the coverflow, the first tap on a video beside the middle only moves this video to the middle.
    const isBesideMiddle = from === 'coverflow' && index !== this.selectedIndex();
    if (isBesideMiddle) {
      scrollToSlide(track?.children[index]);
      return;
    }

    this.initialSlide = index;
    this.isModalRendered.set(true);
    this.isModalOpen.set(true);
  }

  protected onDidEnter(): void {
    const initialSlide = this.modalTrack()?.nativeElement.children[this.initialSlide];
    initialSlide?.scrollIntoView({ inline: 'center', block: 'nearest', behavior: 'instant' });
    void this.showReel(this.initialSlide);
  }

  protected slideChangeTransitionStart(track: HTMLElement): void {
    // Wait a moment, because people who swipe may return to the current video immediately.
    this.startTimer('slide', checkInterval, () => {
      const index = findCentredSlide(track);
      if (index !== this.active()) {
        void this.showReel(index);
      }
    });
  }

  /** Shows the next or previous video. The arrow buttons and the arrow keys call this method. */
  protected scrollToNeighbour(direction: 1 | -1): void {
    const track = this.modalTrack()?.nativeElement;
    if (!this.isModalOpen() || !track) return;

    const neighbourIndex = findCentredSlide(track) + direction;
    scrollToSlide(track.children[neighbourIndex]);
  }

  protected toggleMuted(): void {
    this.muted.update((muted) => !muted);
    if (this.lastPlaying) {
      this.lastPlaying.muted = this.muted();
    }
  }

  protected close(event?: Event): void {
    event?.stopPropagation();
    this.stopPlayback();
    this.isModalOpen.set(false);
  }

  protected share(reel: Reel): void {
    this.close();
    this.shareThis.emit(reel);
  }

  /** Counts a video as watched once half of it has been played. */
  protected recordIfHalfPlayed(reel: Reel, { currentTime, duration }: HTMLVideoElement): void {
    if (currentTime > duration / 2) {
      this.recordOnce(reel);
    }
  }

  protected scrollToNextReel(endedReel: Reel): void {
    this.recordOnce(endedReel);
    if (this.resolution.isMobileResolution) {
      this.muted.set(true);
    }
    const nextIndex = this.active() + 1;
    scrollToSlide(this.modalTrack()?.nativeElement.children[nextIndex]);
  }

  private async loadReels(): Promise<void> {
    try {
      const reels = await this.reels.loadReels(this.advert());
      this.loadedReels.set(reels);
    } catch (error) {
      console.warn('No reels', error);
    }
    this.ready.set(true);
    if (this.autoPlay() && this.data().length) {
      this.startTimer('auto', AUTO_PLAY_DELAY_MS, () => this.slideClicked(0, 'other'));
    }
  }

  private async showReel(index: number): Promise<void> {
    const reel = this.data()[index];
    if (!reel || !this.isModalOpen()) return;

    const isFirstVideo = !this.lastPlaying;
    this.lastPlaying?.pause();
    this.fadeText.set(false);
    this.bufferingDetected.set(true);
    this.active.set(index);
    if (isFirstVideo) {
      this.showThatThereAreMoreReels();
    }

    const isVideoAvailable = await this.loadVideoSources(reel);
    if (!isVideoAvailable) {
      this.bufferingDetected.set(false);
      return;
    }
    const isStillSelected = this.active() === index && this.isModalOpen();
    if (isStillSelected) {
      const delay = isFirstVideo ? FIRST_VIDEO_DELAY_MS : 0;
      this.startTimer('play', delay, () => this.playVideo(index));
    }
  }

  private showThatThereAreMoreReels(): void {
    const hasMoreReels = this.data().length > 1;
    if (this.desktopModal() || !hasMoreReels) return;

    this.bounce.set(true);
    this.startTimer('bounce', BOUNCE_DURATION_MS, () => this.bounce.set(false));
  }

  /** Adds the addresses of the video to a reel. Returns false if they can't be loaded. */
  private async loadVideoSources(reel: Reel): Promise<boolean> {
    try {
      const playableReel = await this.reels.withValidAddresses(reel);
      this.loadedReels.update((reels) => reels.map((other) => (other === reel ? playableReel : other)));
      return true;
    } catch (error) {
      console.warn('No video for the reel', reel.customPracticeId, error);
      return false;
    }
  }

  private playVideo(index: number): void {
    const track = this.modalTrack()?.nativeElement;
    const video = track?.querySelector<HTMLVideoElement>(`video[data-index="${index}"]`);
    if (!video) {
      // The video isn't in the page yet, so try again.
      this.startTimer('play', checkInterval, () => this.playVideo(index));
      return;
    }

    this.lastPlaying = video;
    video.muted = this.muted();
    // Load the video again if its sources were added after the video element.
    const isLoading = video.networkState === HTMLMediaElement.NETWORK_LOADING;
    const hasData = video.readyState !== HTMLMediaElement.HAVE_NOTHING;
    if (!isLoading && !hasData) {
      video.load();
    }
    void video.play().catch(() => undefined);
    this.startTimer('fade', TEXT_DURATION_MS, () => this.fadeText.set(true));
    this.checkBuffering(video, video.currentTime);
  }

  /** Checks regularly whether the video advances, and shows a spinner if it doesn't. */
  private checkBuffering(video: HTMLVideoElement, previousTime: number): void {
    this.startTimer('buffering', checkInterval, () => {
      const isPlaying = !video.paused && !video.ended;
      const hasAdvanced = video.currentTime >= previousTime + MIN_PROGRESS_SECONDS;
      this.bufferingDetected.set(isPlaying && !hasAdvanced);
      this.checkBuffering(video, video.currentTime);
    });
  }

  private recordOnce(reel: Reel): void {
    if (this.recordedToday.has(reel.customPracticeId)) return;
    this.recordedToday.add(reel.customPracticeId);
    this.watched.emit(reel);
  }

  /** Starts a timer. If there is already a timer with this name, it is stopped. */
  private startTimer(timerName: string, milliseconds: number, callback: () => void): void {
    clearTimeout(this.timers.get(timerName));
    this.timers.set(timerName, setTimeout(callback, milliseconds));
  }

  private stopPlayback(): void {
    for (const timer of this.timers.values()) {
      clearTimeout(timer);
    }
    this.timers.clear();
    this.lastPlaying?.pause();
    this.lastPlaying = undefined;
    this.active.set(-1);
    this.bounce.set(false);
    this.fadeText.set(false);
    this.bufferingDetected.set(false);
  }
}

const scrollToSlide = (slide?: Element) =>
  slide?.scrollIntoView({ inline: 'center', block: 'nearest', behavior: 'smooth' });

/** Returns the index of the slide in the middle of a row. */
function findCentredSlide(track: HTMLElement): number {
  const trackCentre = track.scrollLeft + track.clientWidth / 2;
  const distances = [...track.children].map((slide) => {
    const { offsetLeft, offsetWidth } = slide as HTMLElement;
    const slideCentre = offsetLeft - track.offsetLeft + offsetWidth / 2;
    return Math.abs(slideCentre - trackCentre);
  });
  return distances.indexOf(Math.min(...distances));
}
