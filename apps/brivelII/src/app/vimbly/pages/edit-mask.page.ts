/*
 * Lets the user paint strokes over a picture or a video frame and uploads the result as a PNG
 * mask. Loading starts after the first render: it fetches the media and the previous mask, sizes
 * the canvases to the media and only then accepts strokes. The stroke list is the state that
 * painting changes; each gesture replaces it and calls draw, which rebuilds the mask canvas first
 * and the visible picture from it. Saving exports that same mask canvas and closes the screen with
 * the uploaded address, while deleting closes it with the word "delete".
 */
import {
  afterNextRender,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl, toProxyUrl } from '@app/platform/data/urls';
import { seekTo } from '@app/platform/data/video.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { drawBackground, drawMask, type Stroke } from '../data/mask-painting';
import { mediaStorageUrl } from '../data/media-item';

/** The size of the small preview of the mask, relative to the picture. */
const THUMBNAIL_SCALE = 0.2;
/** The number of frames in the overview of a video. */
const OVERVIEW_FRAMES = 10;
/**
 * In CSS pixels. drawOverview multiplies it by the device pixel ratio, so a ratio of 3 gives a
 * canvas 120 pixels high.
 */
const OVERVIEW_HEIGHT = 40;

/** Hides parts of a picture or video by painting over them. Returns the address of the mask. */
@Component({
  selector: 'app-club-media-edit-mask',
  imports: [ionic, ModalHeadComponent, NotLoadedComponent, TranslatePipe],
  templateUrl: './edit-mask.page.html',
  styleUrl: './edit-mask.page.css',
})
export class ClubMediaEditMaskComponent extends FormScreen<string> {
  private readonly loader = inject(LoaderService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly toasts = inject(ToastService);

  /** The path of the file in the media storage. */
  readonly clubMediaUrl = input.required<string>();
  /** The address of the previous mask. */
  readonly mask = input<string>();
  readonly mimeType = input.required<string>();
  readonly socialPost = input.required<VimblyPost>();
  readonly currentClub = input.required<ClubRecord>();

  private readonly canvas = viewChild.required<ElementRef<HTMLCanvasElement>>('canvas');
  private readonly maskThumbnail = viewChild.required<ElementRef<HTMLCanvasElement>>('thumb');
  /**
   * Not required, unlike the other two canvases: drawOverview skips the frames when it is absent.
   */
  private readonly overview = viewChild<ElementRef<HTMLCanvasElement>>('strip');

  protected readonly sizes = [15, 30, 45, 90];
  /**
   * In screen pixels. startStroke converts it to picture pixels.
   */
  protected readonly penSize = signal(30);
  protected readonly isGreen = signal(true);
  /** True if the picture also shows the painted strokes in colour. */
  protected readonly showBlend = signal(false);
  /**
   * Replaced by a new array on a change, not mutated, because the signal would not notify
   * hasChanges otherwise.
   */
  protected readonly strokes = signal<readonly Stroke[]>([]);
  protected readonly isReady = signal(false);
  protected readonly hasLoadFailed = signal(false);
  /**
   * Counts new strokes only, so a previous mask alone is not a change.
   */
  protected readonly hasChanges = computed(() => this.strokes().length > 0);
  protected readonly isVideo = computed(() => this.mimeType().includes('video'));
  /** The duration of the video in seconds. */
  protected readonly rangeMax = signal(1);
  protected readonly time = signal(0);

  /**
   * Undefined until the media has loaded; draw does nothing until then.
   */
  private front?: HTMLImageElement | HTMLVideoElement;
  private previousMask?: HTMLImageElement;
  private readonly maskCanvas = document.createElement('canvas');
  /**
   * A separate canvas, because cutting the background to the shape of the mask would also erase
   * the picture if both shared one canvas.
   */
  private readonly coveredAreaCanvas = document.createElement('canvas');

  constructor() {
    super();
    // The canvases and required inputs can't be read in the constructor. The promise can be
    // dropped because loadWithSpinner catches load errors itself.
    afterNextRender(() => void this.loadWithSpinner());
  }

  protected async loadWithSpinner(): Promise<void> {
    this.hasLoadFailed.set(false);
    try {
      await this.loader.withLoader(() => this.loadMediaAndMask());
    } catch (error) {
      console.warn(`video load error on ${this.clubMediaUrl()}`, error);
      this.hasLoadFailed.set(true);
    }
  }

  protected startStroke(event: PointerEvent): void {
    // Ignore other fingers and the hand that holds the phone.
    if (!this.isReady() || !event.isPrimary) return;

    const canvas = this.canvas().nativeElement;
    // The capture marks the stroke as active: continueStroke ignores pointers without it. The
    // browser releases it when the pointer is lifted or cancelled, so no handler is needed to end
    // a stroke.
    canvas.setPointerCapture(event.pointerId);
    // Fixes the width in picture pixels: a pen of 30 on a canvas 1200 pixels wide, shown at 400,
    // gives 90.
    const width = this.penSize() * this.getPixelRatio();
    this.strokes.update((strokes) => [...strokes, { width, points: [this.getPointInPicture(event)] }]);
    this.draw();
  }

  protected continueStroke(event: PointerEvent): void {
    if (!this.canvas().nativeElement.hasPointerCapture(event.pointerId)) return;

    const point = this.getPointInPicture(event);
    this.strokes.update((strokes) => {
      const lastStroke = strokes.at(-1);
      if (!lastStroke) return strokes;
      return [...strokes.slice(0, -1), { ...lastStroke, points: [...lastStroke.points, point] }];
    });
    this.draw();
  }

  protected undoStroke(): void {
    // Removes only strokes from this session, not areas of the previous mask. An empty list stays
    // empty.
    this.strokes.update((strokes) => strokes.slice(0, -1));
    this.draw();
  }

  protected setBackground(isGreen: boolean): void {
    this.isGreen.set(isGreen);
    this.draw();
  }

  protected toggleBlend(): void {
    this.showBlend.update((isShown) => !isShown);
    this.draw();
  }

  protected async showVideoAt(time: number): Promise<void> {
    if (!(this.front instanceof HTMLVideoElement)) return;
    this.time.set(time);
    // Wait for the seek before drawing, since drawImage paints whichever frame the video currently
    // holds.
    await seekTo(this.front, time);
    this.draw();
  }

  protected async saveMask(): Promise<void> {
    try {
      const maskUrl = await this.loader.withLoader(() => this.uploadMask());
      // Reached only after a successful upload. If that fails, the screen stays open with its
      // strokes, and the user can save again.
      await this.close(maskUrl);
    } catch (error) {
      console.warn('The mask was not saved', error);
      await this.toasts.presentToast('editMask.notSaved');
    }
  }

  protected async deleteMask(): Promise<void> {
    const texts = 'Vimbly.builder.components';
    const isConfirmed = await this.alerts.confirm(
      `${texts}.editMask.deleteMask`,
      `${texts}.editMask.areYouSure`,
      `${texts}.editMedia.delete`,
    );
    if (isConfirmed) {
      // Nothing is removed here. The opener receives "delete" in place of an address and has to
      // tell the two apart.
      await this.close('delete');
    }
  }

  /** Uploads the new mask, and returns its address. */
  private async uploadMask(): Promise<string> {
    const { userAccountId, vimblyPostId } = this.socialPost();
    // Keeps the part after the last slash: "masks/a1.png" becomes "a1.png".
    const previousFileName = this.mask()?.split('/').at(-1) ?? '';
    const answer = await this.clubMedia.uploadMaskFile(
      userAccountId,
      this.currentClub().addressBookId,
      vimblyPostId,
      `${crypto.randomUUID()}.png`,
      this.maskCanvas.toDataURL('image/png'),
      previousFileName,
    );
    // The answer may arrive as JSON text or as an object that is already parsed.
    const uploadedFile: unknown = typeof answer === 'string' ? JSON.parse(answer) : answer;
    const { fullUrl } = uploadedFile as { fullUrl: string };
    // Make sure that the storage really has the file.
    await loadImage(toMediaUrl(fullUrl));
    return fullUrl;
  }

  private async loadMediaAndMask(): Promise<void> {
    const mediaUrl = mediaStorageUrl(this.clubMediaUrl());
    const media = this.isVideo() ? await loadVideo(mediaUrl) : await loadImage(toProxyUrl(mediaUrl));
    this.front = media;
    const maskUrl = this.mask();
    // Load the previous mask, too. Otherwise saving would delete the areas that were painted earlier.
    if (maskUrl) {
      this.previousMask = await loadImage(toMediaUrl(maskUrl));
    }
    // Must come before draw, because setting the size of a canvas erases it, and getPixelRatio
    // relies on the new width.
    this.resizeCanvases(media);
    if (media instanceof HTMLVideoElement) {
      await this.drawOverview(media);
    }
    // Set after drawOverview, which moves the same video element that draw paints from.
    this.isReady.set(true);
    this.hasLoadFailed.set(false);
    this.draw();
  }

  private resizeCanvases(media: HTMLImageElement | HTMLVideoElement): void {
    const isVideo = media instanceof HTMLVideoElement;
    const width = isVideo ? media.videoWidth : media.naturalWidth;
    const height = isVideo ? media.videoHeight : media.naturalHeight;
    for (const canvas of [this.canvas().nativeElement, this.maskCanvas, this.coveredAreaCanvas]) {
      Object.assign(canvas, { width, height });
    }
    const thumbnail = this.maskThumbnail().nativeElement;
    // A picture of 1920 by 1080 gets a preview of 384 by 216.
    Object.assign(thumbnail, { width: width * THUMBNAIL_SCALE, height: height * THUMBNAIL_SCALE });
  }

  /** Draws some frames of the video side by side, which helps to find the right moment. */
  private async drawOverview(video: HTMLVideoElement): Promise<void> {
    // Set before the early return, so the time range is right even without the strip.
    this.rangeMax.set(video.duration);
    const canvas = this.overview()?.nativeElement;
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return;

    canvas.height = OVERVIEW_HEIGHT * devicePixelRatio;
    canvas.width = canvas.clientWidth * devicePixelRatio;
    const frameWidth = canvas.width / OVERVIEW_FRAMES;
    for (let index = 0; index < OVERVIEW_FRAMES; index++) {
      // Seeks one by one, as there is a single video element. In a video of 20 seconds, index 3
      // shows second 6 and the last frame shows second 18, not the end.
      await seekTo(video, (video.duration * index) / OVERVIEW_FRAMES);
      context.drawImage(video, index * frameWidth, 0, frameWidth, canvas.height);
    }
    // Back to the start, to match the initial value of the time signal.
    await seekTo(video, 0);
  }

  /** Draws the mask, the picture with its covered areas, and the small preview of the mask. */
  private draw(): void {
    const context = this.canvas().nativeElement.getContext('2d');
    const maskContext = this.maskCanvas.getContext('2d');
    const coveredAreaContext = this.coveredAreaCanvas.getContext('2d');
    if (!context || !maskContext || !coveredAreaContext || !this.front) return;

    // The mask comes first, because the covered area, the blend and the preview all copy it.
    drawMask(maskContext, this.strokes(), this.previousMask);
    this.drawCoveredArea(coveredAreaContext);
    const { width, height } = this.maskCanvas;
    // Without clearing, earlier strokes would show through transparent parts of a picture.
    context.clearRect(0, 0, width, height);
    context.drawImage(this.front, 0, 0, width, height);
    context.drawImage(this.coveredAreaCanvas, 0, 0);
    if (this.showBlend()) {
      context.drawImage(this.maskCanvas, 0, 0);
    }
    this.drawThumbnail();
  }

  /** Draws the background, but only where the mask is painted. */
  private drawCoveredArea(context: CanvasRenderingContext2D): void {
    // The previous call left "destination-in" set, which would limit the new background to the old
    // covered area.
    context.globalCompositeOperation = 'source-over';
    drawBackground(context, this.isGreen());
    // Keeps the background only where the mask is opaque. The alpha of the mask decides, not its
    // colour.
    context.globalCompositeOperation = 'destination-in';
    context.drawImage(this.maskCanvas, 0, 0);
  }

  private drawThumbnail(): void {
    const thumbnail = this.maskThumbnail().nativeElement;
    const context = thumbnail.getContext('2d');
    context?.clearRect(0, 0, thumbnail.width, thumbnail.height);
    context?.drawImage(this.maskCanvas, 0, 0, thumbnail.width, thumbnail.height);
  }

  /** How many pixels of the picture there are for each pixel on the screen. */
  private getPixelRatio(): number {
    // A canvas 1200 pixels wide, shown at 400, gives 3. The same ratio serves both axes, so the
    // styles must keep the proportions of the picture.
    const { width, clientWidth } = this.canvas().nativeElement;
    return width / clientWidth;
  }

  private getPointInPicture({ clientX, clientY }: PointerEvent): [x: number, y: number] {
    const { left, top } = this.canvas().nativeElement.getBoundingClientRect();
    const pixelRatio = this.getPixelRatio();
    // With the canvas at left 20 and top 100 and a ratio of 3, a pointer at (120, 150) becomes
    // [300, 150].
    return [(clientX - left) * pixelRatio, (clientY - top) * pixelRatio];
  }
}

async function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  // Without CORS, an image from another origin would taint the canvas it is drawn on, and
  // toDataURL would then throw. Set before the address so that the request already uses it.
  image.crossOrigin = 'anonymous';
  image.src = address;
  // Rejects if the image can't be loaded or decoded, which the callers rely on to report a
  // failure.
  await image.decode();
  return image;
}

function loadVideo(address: string): Promise<HTMLVideoElement> {
  const video = document.createElement('video');
  Object.assign(video, { crossOrigin: 'anonymous', muted: true, playsInline: true, preload: 'auto' });
  return new Promise((resolve, reject) => {
    // At this event the first frame and the dimensions are available, which resizeCanvases and
    // drawImage need.
    video.addEventListener('loadeddata', () => resolve(video), { once: true });
    video.addEventListener('error', () => reject(new Error('This video can’t be played')), { once: true });
    video.src = address;
  });
}
