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
import { type Reel, ReelsService, sortReels, videoKinds } from '../data/media/reels.service';
import { DragScrollDirective } from '../directives/drag-scroll.directive';
import { StoreImageDirective } from '../directives/store-image.directive';
import { SafePipe } from '../pipes/safe.pipe';

const checkInterval = 500;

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

  protected getPosterUrl({ imageSource }: Reel, size: 'b' | 'c' = 'b'): string {
    const larger = toMediaUrl(largerThumbnail(imageSource));
    return size === 'b' ? larger : larger.replace('b.png', 'c.png');
  }

  protected getVideoSources({ videoData = {} }: Reel) {
    return videoKinds.flatMap(([kind, type]) =>
      videoData[kind] ? [{ type, src: toMediaUrl(videoData[kind]) }] : [],
    );
  }

  /** Updates the selected video when the row on the page is scrolled. */
  protected updateSelectedIndex(track: HTMLElement): void {
    this.selectedIndex.set(findCentredSlide(track));
  }

  protected slideClicked(index: number, from: 'coverflow' | 'inline' | 'other', track?: HTMLElement): void {
    if (from === 'coverflow' && index !== this.selectedIndex()) {
      scrollToSlide(track?.children[index]);
      return;
    }
    this.initialSlide = index;
    this.isModalRendered.set(true);
    this.isModalOpen.set(true);
  }

  protected onDidEnter(): void {
    const track = this.modalTrack()?.nativeElement;
    track?.children[this.initialSlide]?.scrollIntoView({
      inline: 'center',
      block: 'nearest',
      behavior: 'instant',
    });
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
    const track = this.isModalOpen() && this.modalTrack()?.nativeElement;
    if (track) {
      scrollToSlide(track.children[findCentredSlide(track) + direction]);
    }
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

  protected scrollToNextReel(reel: Reel): void {
    this.recordOnce(reel);
    if (this.resolution.isMobileResolution) {
      this.muted.set(true);
    }
    scrollToSlide(this.modalTrack()?.nativeElement.children[this.active() + 1]);
  }

  private async loadReels(): Promise<void> {
    try {
      this.loadedReels.set(await this.reels.load(this.advert()));
    } catch (error) {
      console.warn('No reels', error);
    }
    this.ready.set(true);
    if (this.autoPlay() && this.data().length) {
      this.startTimer('auto', 3000, () => this.slideClicked(0, 'other'));
    }
  }

  private async showReel(index: number): Promise<void> {
    const reel = this.data()[index];
    if (!reel || !this.isModalOpen()) return;

    const isFirst = !this.lastPlaying;
    this.lastPlaying?.pause();
    this.fadeText.set(false);
    this.bufferingDetected.set(true);
    this.active.set(index);
    if (isFirst && !this.desktopModal() && this.data().length > 1) {
      this.bounce.set(true);
      this.startTimer('bounce', 3000, () => this.bounce.set(false));
    }
    if (!(await this.loadVideoSources(reel))) return this.bufferingDetected.set(false);
    if (this.active() === index && this.isModalOpen()) {
      this.startTimer('play', isFirst ? 400 : 0, () => this.playVideo(index));
    }
  }

  private async loadVideoSources(reel: Reel): Promise<boolean> {
    try {
      const found = await this.reels.playable(reel);
      this.loadedReels.update((reels) => reels.map((one) => (one === reel ? found : one)));
      return true;
    } catch (error) {
      console.warn('No video for the reel', reel.customPracticeId, error);
      return false;
    }
  }

  private playVideo(index: number): void {
    const video = this.modalTrack()?.nativeElement.querySelector<HTMLVideoElement>(
      `video[data-index="${index}"]`,
    );
    if (!video) return this.startTimer('play', checkInterval, () => this.playVideo(index));

    this.lastPlaying = video;
    video.muted = this.muted();
    // Load the video again if its sources were added after the video element.
    if (video.networkState !== HTMLMediaElement.NETWORK_LOADING && !video.readyState) {
      video.load();
    }
    void video.play().catch(() => undefined);
    this.startTimer('fade', 3000, () => this.fadeText.set(true));
    this.checkBuffering(video, video.currentTime);
  }

  private checkBuffering(video: HTMLVideoElement, lastPlayPos: number): void {
    this.startTimer('buffering', checkInterval, () => {
      const margin = (checkInterval - 20) / 1000;
      this.bufferingDetected.set(
        !video.paused && !video.ended && video.currentTime < lastPlayPos + margin / 2,
      );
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
  const middle = track.scrollLeft + track.clientWidth / 2;
  const apart = [...track.children].map((slide) => {
    const { offsetLeft, offsetWidth } = slide as HTMLElement;
    return Math.abs(offsetLeft - track.offsetLeft + offsetWidth / 2 - middle);
  });
  return apart.indexOf(Math.min(...apart));
}
