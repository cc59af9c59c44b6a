import {
  afterRenderEffect,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  type OnDestroy,
  signal,
  viewChild,
} from '@angular/core';
import { VideoRecorder } from '@app/platform/data/film-recorder';
import { PlatformService } from '@app/platform/data/platform.service';
import { VideoService } from '@app/platform/data/video.service';
import { CropSurfaceComponent } from '@app/shared/components/crop-surface.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyPendingUploadsComponent } from '../components/vimbly-pending-uploads.component';
import { cutVideo } from '../data/film-cutter';

interface VideoRange {
  lower: number;
  upper: number;
}

/** A test page that crops and cuts a video on the device. Nothing links to it. */
@Component({
  selector: 'app-resize-video',
  imports: [
    CropSurfaceComponent,
    ionic,
    StandardHeaderComponent,
    TranslatePipe,
    VimblyPendingUploadsComponent,
  ],
  templateUrl: './resize-video.page.html',
  styleUrl: './resize-video.page.css',
})
export class ResizeVideoComponent implements OnDestroy {
  private readonly clubMedia = inject(ClubMediaService);
  private readonly videos = inject(VideoService);
  private readonly cropSurface = viewChild(CropSurfaceComponent);
  private readonly videoElement = viewChild.required<ElementRef<HTMLVideoElement>>('film');
  private readonly cropPreview = viewChild.required<ElementRef<HTMLCanvasElement>>('cropPreview');
  private readonly trimCanvas = viewChild.required<ElementRef<HTMLCanvasElement>>('trimCanvas');
  private readonly canvasPreview = viewChild.required<ElementRef<HTMLCanvasElement>>('canvasPreview');

  protected readonly webDev = !inject(PlatformService).isNative;
  protected readonly imageUrl = signal('');
  protected readonly rangeMax = signal(1);
  protected readonly trim = signal<VideoRange>({ lower: 0, upper: 1 });
  protected readonly trimStart = computed(() => this.trim().lower);
  protected readonly newDuration = computed(() => this.trim().upper - this.trim().lower);
  /** True while only the selected part of the video is played. */
  protected readonly testing = signal(false);
  protected readonly recording = signal(false);
  protected readonly working = signal(false);
  protected readonly progress = signal(0);
  protected readonly failed = signal(false);
  protected readonly newVideoUrl = signal('');
  private readonly newVideo = signal<File | undefined>(undefined);
  private readonly originalFile = signal<File | undefined>(undefined);
  private readonly videoSize = signal({ width: 0, height: 0 });
  private recorder?: VideoRecorder;

  /** The selected area in pixels of the video. */
  protected readonly crop = computed(() => {
    const surface = this.cropSurface();
    if (!surface?.isPictureLoaded()) return { left: 0, top: 0, width: 0, height: 0 };

    const { left, top, width, height } = surface.croppedRegion();
    const film = this.videoSize();
    // The width and height of a video have to be even numbers.
    const even = (value: number) => Math.max(0, Math.floor(value / 2 + 0.01) * 2);
    return {
      left: even(left * film.width),
      top: even(top * film.height),
      width: even(width * film.width),
      height: even(height * film.height),
    };
  });

  constructor() {
    effect((cleanUp) => {
      const film = this.newVideo();
      const address = film ? URL.createObjectURL(film) : '';
      this.newVideoUrl.set(address);
      cleanUp(() => URL.revokeObjectURL(address));
    });
    afterRenderEffect(() => {
      this.crop();
      this.drawCroppedFrame();
    });
    afterRenderEffect((cleanUp) => {
      const file = this.originalFile();
      const canvas = this.trimCanvas().nativeElement;
      canvas.width = canvas.clientWidth * devicePixelRatio;
      canvas.height = canvas.clientHeight * devicePixelRatio;
      if (!file) return;

      const stop = new AbortController();
      cleanUp(() => stop.abort());
      this.videos.drawFrames(file, canvas, stop.signal).catch(() => this.failed.set(true));
    });
  }

  /** This page lists the uploads itself, so the indicator in the corner is hidden. */
  ionViewWillEnter(): void {
    document.documentElement.classList.add('pendingOpen');
  }

  ionViewWillLeave(): void {
    document.documentElement.classList.remove('pendingOpen');
    this.pauseVideo();
  }

  ngOnDestroy(): void {
    void this.recorder?.stop();
    for (const address of [this.imageUrl(), this.videoElement().nativeElement.src]) {
      URL.revokeObjectURL(address);
    }
  }

  protected async openFile({ target }: Event): Promise<void> {
    const file = (target as HTMLInputElement).files?.[0];
    if (!file) return;

    const film = this.videoElement().nativeElement;
    for (const address of [this.imageUrl(), film.src]) {
      URL.revokeObjectURL(address);
    }
    this.imageUrl.set('');
    this.rangeMax.set(1);
    this.trim.set({ lower: 0, upper: 1 });
    this.originalFile.set(undefined);
    this.newVideo.set(undefined);
    this.failed.set(false);
    try {
      const { width, height, duration } = await this.videos.getInfo(file, film);
      const picture = await this.videos.makeThumbnail(file, 720);
      const upper = Math.floor(duration * 10) / 10;
      this.videoSize.set({ width, height });
      this.rangeMax.set(upper);
      this.trim.set({ lower: 0, upper });
      this.originalFile.set(file);
      this.imageUrl.set(URL.createObjectURL(picture));
    } catch {
      this.failed.set(true);
    }
  }

  protected playVideo(): void {
    // `play()` fails if the video is paused before it starts.
    this.videoElement()
      .nativeElement.play()
      .catch(() => undefined);
  }

  protected pauseVideo(): void {
    this.videoElement().nativeElement.pause();
  }

  protected touchPlay(): void {
    this.playVideo();
  }

  protected touchPause(): void {
    // Don't pause during a recording.
    if (!this.recording()) {
      this.pauseVideo();
    }
  }

  protected rangeChange(trim: VideoRange): void {
    const { lower } = this.trim();
    this.trim.set(trim);
    this.videoElement().nativeElement.currentTime = trim.lower === lower ? trim.upper : trim.lower;
  }

  protected toggleTesting(): void {
    this.testing.update((testing) => !testing);
    if (this.testing()) {
      this.playVideo();
    }
  }

  protected async toggleRecording(): Promise<void> {
    const { recorder } = this;
    this.recorder = undefined;
    if (recorder) {
      this.recording.set(false);
      this.pauseVideo();
      const film = await recorder.stop();
      // On a busy device, the recording may contain no frames at all.
      this.failed.set(!film.size);
      if (film.size) {
        this.newVideo.set(film);
      }
      return;
    }

    const stream = this.canvasPreview().nativeElement.captureStream();
    this.recorder = VideoRecorder.start(stream, `film-${Date.now()}`);
    this.recording.set(!!this.recorder);
    if (this.recorder) {
      this.playVideo();
    }
  }

  /** Draws the selected area while the video plays. */
  protected drawWhilePlaying(): void {
    const film = this.videoElement().nativeElement;
    if (film.paused) return;

    const { lower, upper } = this.trim();
    const isOutside = film.currentTime < lower || film.currentTime >= upper;
    if (this.testing() && isOutside && !film.seeking) {
      film.currentTime = lower;
    }
    this.drawCroppedFrame();
    requestAnimationFrame(() => this.drawWhilePlaying());
  }

  protected drawCroppedFrame(): void {
    const film = this.videoElement().nativeElement;
    const { left, top, width, height } = this.crop();
    const preview = this.canvasPreview().nativeElement;
    // Setting the width also clears the previous video's picture.
    if (!width) {
      this.cropPreview().nativeElement.width = 400;
    }
    if (!width || film.readyState < film.HAVE_CURRENT_DATA) return;

    if (preview.width !== width) {
      preview.width = width;
    }
    if (preview.height !== height) {
      preview.height = height;
    }
    for (const canvas of [this.cropPreview().nativeElement, preview]) {
      const context = canvas.getContext('2d');
      context?.drawImage(film, left, top, width, height, 0, 0, canvas.width, canvas.height);
    }
  }

  protected async applyTrim(): Promise<void> {
    const file = this.originalFile();
    if (!file) return;

    const { lower: start, upper: end } = this.trim();
    this.working.set(true);
    this.failed.set(false);
    try {
      this.newVideo.set(
        await cutVideo(file, { start, end, ...this.crop() }, (share) => this.progress.set(share)),
      );
    } catch (error) {
      console.warn('The film was not cut', error);
      this.failed.set(true);
    } finally {
      this.working.set(false);
    }
  }

  protected async upload(): Promise<void> {
    const film = this.newVideo();
    if (film) {
      await this.clubMedia.uploadVideoSelected(film);
    }
  }
}
