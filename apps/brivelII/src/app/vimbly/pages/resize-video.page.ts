/*
 * Loads a video file, lets the user choose an area and a time range, and makes a new video from
 * them in one of two ways. `applyTrim` cuts the file itself, while recording captures the
 * full-size preview canvas as the video plays. Both put their result in `newVideo`, from which the
 * preview URL and the upload are taken. `openFile` has to succeed first, as it sets the size, the
 * range and the original file that the other steps read. Effects redraw the previews and the strip
 * of frames when these signals change.
 */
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
import { hideUploadIndicator, showUploadIndicator } from './upload-indicator';

const THUMBNAIL_WIDTH = 720;

/** The selected part of a video, in seconds. */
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
  /**
   * Set only while a recording runs; `toggleRecording` uses it to decide between starting and
   * finishing.
   */
  private recorder?: VideoRecorder;

  /** The selected area in pixels of the video. */
  protected readonly crop = computed(() => {
    const surface = this.cropSurface();
    // A width of 0 means that there is no selection yet, which `drawCroppedFrame` checks for.
    if (!surface?.isPictureLoaded()) return { left: 0, top: 0, width: 0, height: 0 };

    const region = surface.croppedRegion();
    const video = this.videoSize();
    // The region holds fractions of the picture, so they are multiplied by the video's size. A
    // `left` of 0.333 in a video 1280 pixels wide gives 426.24, which becomes 426.
    return {
      left: roundToEven(region.left * video.width),
      top: roundToEven(region.top * video.height),
      width: roundToEven(region.width * video.width),
      height: roundToEven(region.height * video.height),
    };
  });

  constructor() {
    effect((onCleanup) => {
      const video = this.newVideo();
      const url = video ? URL.createObjectURL(video) : '';
      this.newVideoUrl.set(url);
      // Runs before the next video gets its URL and when the page is destroyed, so that the
      // browser can free the old video.
      onCleanup(() => URL.revokeObjectURL(url));
    });
    afterRenderEffect(() => {
      this.crop();
      this.drawCroppedFrame();
    });
    afterRenderEffect((onCleanup) => {
      const file = this.originalFile();
      const canvas = this.trimCanvas().nativeElement;
      // Matches the canvas to the screen's real pixels: 300 CSS pixels at a ratio of 2 become 600.
      // Setting the size also clears the canvas, so this comes before the check for a file: the
      // old frames vanish when `openFile` resets the file.
      canvas.width = canvas.clientWidth * devicePixelRatio;
      canvas.height = canvas.clientHeight * devicePixelRatio;
      if (!file) return;

      const abortController = new AbortController();
      // Stops drawing the frames of a file that has been replaced, which would otherwise mix with
      // those of the next one.
      onCleanup(() => abortController.abort());
      this.videos.drawFrames(file, canvas, abortController.signal).catch(() => this.failed.set(true));
    });
  }

  /** Ionic calls this when the page opens. The page lists the uploads, so the indicator isn't needed. */
  ionViewWillEnter(): void {
    hideUploadIndicator();
  }

  ionViewWillLeave(): void {
    showUploadIndicator();
    // Pausing also ends the drawing loop, since `drawWhilePlaying` returns once the video is
    // paused.
    this.pauseVideo();
  }

  ngOnDestroy(): void {
    void this.recorder?.stop();
    this.releaseOriginalVideo();
  }

  /**
   * Reads the URLs from the signal and the element, so it has to run before they are replaced.
   * Revoking an empty URL does nothing.
   */
  private releaseOriginalVideo(): void {
    URL.revokeObjectURL(this.imageUrl());
    URL.revokeObjectURL(this.videoElement().nativeElement.src);
  }

  protected async openFile({ target }: Event): Promise<void> {
    const file = (target as HTMLInputElement).files?.[0];
    if (!file) return;

    this.releaseOriginalVideo();
    this.imageUrl.set('');
    this.rangeMax.set(1);
    this.trim.set({ lower: 0, upper: 1 });
    // Without an original file, `applyTrim` does nothing while the new file is loading, or after
    // loading has failed.
    this.originalFile.set(undefined);
    this.newVideo.set(undefined);
    this.failed.set(false);
    try {
      const { width, height, duration } = await this.videos.getInfo(file, this.videoElement().nativeElement);
      const thumbnail = await this.videos.makeThumbnail(file, THUMBNAIL_WIDTH);
      // Rounds down to tenths of a second, so that the range can't end after the video does: 12.37
      // becomes 12.3.
      const roundedDuration = Math.floor(duration * 10) / 10;
      this.videoSize.set({ width, height });
      this.rangeMax.set(roundedDuration);
      this.trim.set({ lower: 0, upper: roundedDuration });
      this.originalFile.set(file);
      this.imageUrl.set(URL.createObjectURL(thumbnail));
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
    // A recording continues until the user stops it.
    if (!this.recording()) {
      this.pauseVideo();
    }
  }

  /** Changes the selected part, and shows the frame at the end that was moved. */
  protected rangeChange(newRange: VideoRange): void {
    const previousRange = this.trim();
    this.trim.set(newRange);
    const isStartUnchanged = newRange.lower === previousRange.lower;
    const video = this.videoElement().nativeElement;
    // If the range goes from 0–10 to 2–10, the video jumps to 2; from 0–10 to 0–8, it jumps to 8.
    // If both ends change at once, the start is shown.
    video.currentTime = isStartUnchanged ? newRange.upper : newRange.lower;
  }

  protected toggleTesting(): void {
    this.testing.update((testing) => !testing);
    if (this.testing()) {
      this.playVideo();
    }
  }

  protected async toggleRecording(): Promise<void> {
    const { recorder } = this;
    if (recorder) {
      // Cleared before the wait, so that another tap in the meantime doesn't finish the same
      // recorder twice.
      this.recorder = undefined;
      await this.finishRecording(recorder);
    } else {
      this.startRecording();
    }
  }

  private startRecording(): void {
    // The stream shows what is drawn on the canvas, so the recording contains just the selected
    // area. The video has to play for new frames to be drawn.
    const stream = this.canvasPreview().nativeElement.captureStream();
    this.recorder = VideoRecorder.start(stream, `film-${Date.now()}`);
    // `start` may return nothing; the page then stays out of the recording state and the video
    // isn't played.
    this.recording.set(!!this.recorder);
    if (this.recorder) {
      this.playVideo();
    }
  }

  private async finishRecording(recorder: VideoRecorder): Promise<void> {
    this.recording.set(false);
    this.pauseVideo();
    const video = await recorder.stop();
    // On a busy device, the recording may contain no frames at all.
    const isEmpty = !video.size;
    this.failed.set(isEmpty);
    if (!isEmpty) {
      this.newVideo.set(video);
    }
  }

  /** Draws the selected area of each frame while the video plays. During a test, only the selected part is played. */
  protected drawWhilePlaying(): void {
    const video = this.videoElement().nativeElement;
    if (video.paused) return;

    const { lower, upper } = this.trim();
    const isOutsideSelection = video.currentTime < lower || video.currentTime >= upper;
    // With a selection from 2 to 5, reaching second 5 sends the video back to 2, so the part
    // repeats. The check of `seeking` avoids starting another jump while one is still under way.
    if (this.testing() && isOutsideSelection && !video.seeking) {
      video.currentTime = lower;
    }
    this.drawCroppedFrame();
    // Continues with the next screen refresh until the video is paused.
    requestAnimationFrame(() => this.drawWhilePlaying());
  }

  /** Draws the selected area of the current frame on both previews. */
  protected drawCroppedFrame(): void {
    const video = this.videoElement().nativeElement;
    const { left, top, width, height } = this.crop();
    const smallPreview = this.cropPreview().nativeElement;
    const fullSizePreview = this.canvasPreview().nativeElement;
    if (!width) {
      smallPreview.getContext('2d')?.clearRect(0, 0, smallPreview.width, smallPreview.height);
      return;
    }
    // Without a decoded frame there is nothing to draw. Returning before the resize keeps the last
    // picture, which a new canvas size would erase.
    if (video.readyState < video.HAVE_CURRENT_DATA) return;

    // Assigning a canvas size clears the canvas even if the value is the same, so it is only set
    // when it differs. Otherwise each frame would blank the picture that is being recorded.
    if (fullSizePreview.width !== width) {
      fullSizePreview.width = width;
    }
    if (fullSizePreview.height !== height) {
      fullSizePreview.height = height;
    }
    for (const canvas of [smallPreview, fullSizePreview]) {
      const context = canvas.getContext('2d');
      // Scales the same source area to each canvas: at its own size on the full-size preview, and
      // to fit on the small one.
      context?.drawImage(video, left, top, width, height, 0, 0, canvas.width, canvas.height);
    }
  }

  /** Creates a new video from the selected part and area. */
  protected async applyTrim(): Promise<void> {
    const file = this.originalFile();
    if (!file) return;

    const { lower, upper } = this.trim();
    // Combines the times in seconds with the area in pixels of the original video.
    const selection = { start: lower, end: upper, ...this.crop() };
    this.working.set(true);
    this.failed.set(false);
    try {
      const newVideo = await cutVideo(file, selection, (progress) => this.progress.set(progress));
      // Replaces an earlier result, whose URL is then revoked by the effect in the constructor.
      this.newVideo.set(newVideo);
    } catch (error) {
      console.warn('The film was not cut', error);
      this.failed.set(true);
    } finally {
      this.working.set(false);
    }
  }

  protected async upload(): Promise<void> {
    const video = this.newVideo();
    if (video) {
      await this.clubMedia.uploadVideoSelected(video);
    }
  }
}

/** The width and height of a video have to be even numbers. */
function roundToEven(value: number): number {
  const roundingTolerance = 0.01;
  // Rounds down to an even number that isn't negative, so 427 becomes 426. The tolerance absorbs
  // small calculation errors: 1079.999 halves to 539.9995, and with 0.01 added it still gives 1080
  // instead of 1078.
  return Math.max(0, Math.floor(value / 2 + roundingTolerance) * 2);
}
