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
  private readonly media = inject(ClubMediaService);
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
  private readonly overview = viewChild<ElementRef<HTMLCanvasElement>>('strip');

  protected readonly sizes = [15, 30, 45, 90];
  protected readonly penSize = signal(30);
  protected readonly isGreen = signal(true);
  /** True if the painted area is shown in colour on the picture. */
  protected readonly showBlend = signal(false);
  protected readonly strokes = signal<readonly Stroke[]>([]);
  protected readonly isReady = signal(false);
  protected readonly hasLoadFailed = signal(false);
  protected readonly hasChanges = computed(() => this.strokes().length > 0);
  protected readonly isVideo = computed(() => this.mimeType().includes('video'));
  /** The duration of the video in seconds. */
  protected readonly rangeMax = signal(1);
  protected readonly time = signal(0);

  private front?: HTMLImageElement | HTMLVideoElement;
  private previousMask?: HTMLImageElement;
  private readonly maskCanvas = document.createElement('canvas');
  private readonly coveredAreaCanvas = document.createElement('canvas');

  constructor() {
    super();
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
    canvas.setPointerCapture(event.pointerId);
    const width = this.penSize() * this.getPixelRatio();
    this.strokes.update((strokes) => [...strokes, { width, points: [this.getPointInPicture(event)] }]);
    this.draw();
  }

  protected continueStroke(event: PointerEvent): void {
    if (!this.canvas().nativeElement.hasPointerCapture(event.pointerId)) return;
    this.strokes.update((strokes) => {
      const last = strokes.at(-1);
      if (!last) return strokes;
      return [...strokes.slice(0, -1), { ...last, points: [...last.points, this.getPointInPicture(event)] }];
    });
    this.draw();
  }

  protected undoStroke(): void {
    this.strokes.update((strokes) => strokes.slice(0, -1));
    this.draw();
  }

  protected setBackground(isGreen: boolean): void {
    this.isGreen.set(isGreen);
    this.draw();
  }

  protected toggleBlend(): void {
    this.showBlend.update((shown) => !shown);
    this.draw();
  }

  protected async showVideoAt(time: number): Promise<void> {
    if (!(this.front instanceof HTMLVideoElement)) return;
    this.time.set(time);
    await seekTo(this.front, time);
    this.draw();
  }

  protected async saveMask(): Promise<void> {
    try {
      await this.close(await this.loader.withLoader(() => this.uploadMask()));
    } catch (error) {
      console.warn('The mask was not saved', error);
      await this.toasts.presentToast('editMask.notSaved');
    }
  }

  protected async deleteMask(): Promise<void> {
    const texts = 'Vimbly.builder.components';
    const isMeant = await this.alerts.confirm(
      `${texts}.editMask.deleteMask`,
      `${texts}.editMask.areYouSure`,
      `${texts}.editMedia.delete`,
    );
    if (isMeant) {
      await this.close('delete');
    }
  }

  private async uploadMask(): Promise<string> {
    const { userAccountId, vimblyPostId } = this.socialPost();
    const answer = await this.media.uploadMaskFile(
      userAccountId,
      this.currentClub().addressBookId,
      vimblyPostId,
      `${crypto.randomUUID()}.png`,
      this.maskCanvas.toDataURL('image/png'),
      this.mask()?.split('/').at(-1) ?? '',
    );
    const { fullUrl } = (typeof answer === 'string' ? JSON.parse(answer) : answer) as { fullUrl: string };
    // The file exists once it can be loaded.
    await loadImage(toMediaUrl(fullUrl));
    return fullUrl;
  }

  private async loadMediaAndMask(): Promise<void> {
    const address = mediaStorageUrl(this.clubMediaUrl());
    this.front = this.isVideo() ? await loadVideo(address) : await loadImage(toProxyUrl(address));
    const mask = this.mask();
    // Load the previous mask. Without it, saving would delete what was painted before.
    if (mask) {
      this.previousMask = await loadImage(toMediaUrl(mask));
    }
    const { front } = this;
    const [width, height] =
      front instanceof HTMLVideoElement
        ? [front.videoWidth, front.videoHeight]
        : [front.naturalWidth, front.naturalHeight];
    for (const canvas of [this.canvas().nativeElement, this.maskCanvas, this.coveredAreaCanvas]) {
      Object.assign(canvas, { width, height });
    }
    Object.assign(this.maskThumbnail().nativeElement, {
      width: width * THUMBNAIL_SCALE,
      height: height * THUMBNAIL_SCALE,
    });
    if (front instanceof HTMLVideoElement) {
      await this.drawOverview(front);
    }
    this.isReady.set(true);
    this.hasLoadFailed.set(false);
    this.draw();
  }

  /** Draws an overview of the video, which helps to find the right frame. */
  private async drawOverview(video: HTMLVideoElement): Promise<void> {
    this.rangeMax.set(video.duration);
    const canvas = this.overview()?.nativeElement;
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return;

    canvas.height = OVERVIEW_HEIGHT * devicePixelRatio;
    canvas.width = canvas.clientWidth * devicePixelRatio;
    const width = canvas.width / OVERVIEW_FRAMES;
    for (let at = 0; at < OVERVIEW_FRAMES; at++) {
      await seekTo(video, (video.duration * at) / OVERVIEW_FRAMES);
      context.drawImage(video, at * width, 0, width, canvas.height);
    }
    await seekTo(video, 0);
  }

  private draw(): void {
    const contexts = [this.canvas().nativeElement, this.maskCanvas, this.coveredAreaCanvas].map((canvas) =>
      canvas.getContext('2d'),
    );
    const [shown, painted, covered] = contexts;
    if (!shown || !painted || !covered || !this.front) return;

    const { width, height } = this.maskCanvas;
    drawMask(painted, this.strokes(), this.previousMask);
    covered.globalCompositeOperation = 'source-over';
    drawBackground(covered, this.isGreen());
    covered.globalCompositeOperation = 'destination-in';
    covered.drawImage(this.maskCanvas, 0, 0);
    shown.clearRect(0, 0, width, height);
    shown.drawImage(this.front, 0, 0, width, height);
    shown.drawImage(this.coveredAreaCanvas, 0, 0);
    if (this.showBlend()) {
      shown.drawImage(this.maskCanvas, 0, 0);
    }
    const small = this.maskThumbnail().nativeElement;
    const thumb = small.getContext('2d');
    thumb?.clearRect(0, 0, small.width, small.height);
    thumb?.drawImage(this.maskCanvas, 0, 0, small.width, small.height);
  }

  /** The number of the picture's pixels per pixel on the screen. */
  private getPixelRatio(): number {
    const { width, clientWidth } = this.canvas().nativeElement;
    return width / clientWidth;
  }

  private getPointInPicture({ clientX, clientY }: PointerEvent): [number, number] {
    const { left, top } = this.canvas().nativeElement.getBoundingClientRect();
    return [(clientX - left) * this.getPixelRatio(), (clientY - top) * this.getPixelRatio()];
  }
}

async function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.crossOrigin = 'anonymous';
  image.src = address;
  await image.decode();
  return image;
}

function loadVideo(address: string): Promise<HTMLVideoElement> {
  const video = document.createElement('video');
  Object.assign(video, { crossOrigin: 'anonymous', muted: true, playsInline: true, preload: 'auto' });
  return new Promise((resolve, reject) => {
    video.addEventListener('loadeddata', () => resolve(video), { once: true });
    video.addEventListener('error', () => reject(new Error('This video can’t be played')), { once: true });
    video.src = address;
  });
}

function seekTo(video: HTMLVideoElement, time: number): Promise<void> {
  return new Promise((shown) => {
    video.addEventListener('seeked', () => shown(), { once: true });
    video.currentTime = time;
  });
}
