import {
  afterRenderEffect,
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { CropCalculator, type CropView, type Size } from '../data/images/crop-view';

/** Larger pictures are reduced to this size, because they would be slow to move on a phone. */
const MAX_PICTURE_SIDE_PX = 2400;
const MIN_PICTURE_SIDE_PX = 720;
/** The space around the frame, on both sides together. */
const FRAME_MARGIN_PX = 32;
const ZOOM_STEP = 0.2;
/** If people scroll the wheel by this distance, the picture gets almost three times as large. */
const WHEEL_ZOOM_DISTANCE_PX = 400;

interface Position {
  x: number;
  y: number;
}

const arrowDirections: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/**
 * Lets people choose a part of a picture under a frame. They move it with a finger, the mouse or the arrow keys, and
 * zoom with two fingers, the wheel, "+" and "-".
 */
@Component({
  selector: 'app-crop-surface',
  imports: [TranslatePipe],
  template: `
    <div
      #area
      class="area"
      role="application"
      tabindex="0"
      [attr.aria-label]="'crop.surface' | translate"
      (pointerdown)="startDragging($event)"
      (pointermove)="dragOrPinch($event)"
      (pointerup)="stopDragging($event)"
      (pointercancel)="stopDragging($event)"
      (wheel)="zoomWithWheel($event)"
      (keydown)="moveOrZoomWithKey($event)"
    >
      <canvas #picture [style.transform]="pictureTransform()" [hidden]="!pictureSize()"></canvas>
      <div
        class="frame"
        [class.round]="isRound()"
        [style.inline-size.px]="targetWidth() * displayScale()"
        [style.block-size.px]="targetHeight() * displayScale()"
      ></div>
    </div>
  `,
  styleUrl: './crop-surface.component.css',
})
export class CropSurfaceComponent {
  readonly imageUrl = input.required<string>();
  /** The size in pixels of the cropped picture. The frame on the screen has the same aspect ratio. */
  readonly targetWidth = input.required<number>();
  readonly targetHeight = input.required<number>();
  readonly isRound = input(false);
  readonly canShrinkBelowFrame = input(false);
  readonly startsWithWholePicture = input(false);
  readonly pictureLoaded = output();
  readonly loadingFailed = output();

  private readonly area = viewChild.required<ElementRef<HTMLElement>>('area');
  private readonly pictureCanvas = viewChild.required<ElementRef<HTMLCanvasElement>>('picture');

  protected readonly pictureSize = signal<Size | undefined>(undefined);
  private readonly areaSize = signal<Size>({ width: 0, height: 0 });
  /** The size of the frame on the screen, divided by the size of the cropped picture. */
  protected readonly displayScale = computed(() => {
    const { width, height } = this.areaSize();
    const scaleForWidth = (width - FRAME_MARGIN_PX) / this.targetWidth();
    const scaleForHeight = (height - FRAME_MARGIN_PX) / this.targetHeight();
    return Math.max(0, Math.min(scaleForWidth, scaleForHeight));
  });
  private readonly crop = computed(() => {
    const pictureSize = this.pictureSize() ?? { width: 1, height: 1 };
    const frameSize = { width: this.targetWidth(), height: this.targetHeight() };
    return new CropCalculator(
      pictureSize,
      frameSize,
      this.canShrinkBelowFrame(),
      this.startsWithWholePicture(),
    );
  });
  private readonly view = linkedSignal<CropCalculator, CropView>({
    source: this.crop,
    // Keep the position of the picture if only the shape of the frame changes.
    computation: (crop, before) =>
      crop.initialView(before?.source.picture === crop.picture ? before.value : undefined),
  });
  readonly zoom = computed(() => this.view().zoom);
  readonly smallestZoom = computed(() => this.crop().minZoom);
  readonly isPictureLoaded = computed(() => !!this.pictureSize());

  /**
   * The part of the picture under the frame, as fractions of the picture's width and height. The values are only right
   * while the picture isn't rotated.
   */
  readonly croppedRegion = computed(() => {
    const picture = this.pictureSize() ?? { width: 1, height: 1 };
    const { x, y } = this.view();
    const scale = this.crop().scale(this.view());
    const regionWidth = this.targetWidth() / scale;
    const regionHeight = this.targetHeight() / scale;
    return {
      left: 0.5 - (x / scale + regionWidth / 2) / picture.width,
      top: 0.5 - (y / scale + regionHeight / 2) / picture.height,
      width: regionWidth / picture.width,
      height: regionHeight / picture.height,
    };
  });

  protected readonly pictureTransform = computed(() => {
    const { x, y, turns, flipX, flipY } = this.view();
    const displayScale = this.displayScale();
    const pictureScale = this.crop().scale(this.view()) * displayScale;
    return [
      'translate(-50%, -50%)',
      `translate(${x * displayScale}px, ${y * displayScale}px)`,
      `scale(${flipX}, ${flipY})`,
      `rotate(${turns * 90}deg)`,
      `scale(${pictureScale})`,
    ].join(' ');
  });

  /** The last position of each finger on the screen, or of the mouse, by the pointer id of its events. */
  private readonly pointerPositions = new Map<number, Position>();

  constructor() {
    effect((onCleanup) => {
      const imageUrl = this.imageUrl();
      let isCurrent = true;
      onCleanup(() => {
        isCurrent = false;
      });
      void this.loadPicture(imageUrl, () => isCurrent);
    });

    let areaObserver: ResizeObserver | undefined;
    afterRenderEffect(() => {
      const area = this.area().nativeElement;
      areaObserver ??= new ResizeObserver(() =>
        this.areaSize.set({ width: area.clientWidth, height: area.clientHeight }),
      );
      areaObserver.observe(area);
    });
    inject(DestroyRef).onDestroy(() => areaObserver?.disconnect());
  }

  movePicture(x: number, y: number): void {
    this.view.update((view) => this.crop().move(view, x, y));
  }

  zoomTo(zoom: number): void {
    this.view.update((view) => this.crop().zoomTo(view, zoom));
  }

  rotatePicture(direction: 1 | -1): void {
    this.view.update((view) => this.crop().rotate(view, direction));
  }

  flipPicture(axis: 'X' | 'Y'): void {
    this.view.update((view) => this.crop().flip(view, axis));
  }

  resetPicture(): void {
    this.view.set(this.crop().initialView());
  }

  /**
   * Draws the part of the picture that is in the frame. With `exact`, the canvas has this size. Otherwise its longer
   * side has at most `most` pixels, and the picture isn't enlarged. `fill` is the colour of areas that the picture
   * doesn't cover.
   */
  createCroppedCanvas(options: { exact?: Size; most?: number; fill?: string }): HTMLCanvasElement {
    const resultScale = options.exact
      ? options.exact.width / this.targetWidth()
      : this.getResultScale(options.most);
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(this.targetWidth() * resultScale));
    canvas.height = Math.max(1, Math.round(this.targetHeight() * resultScale));

    const context = createDrawingContext(canvas);
    if (options.fill) {
      context.fillStyle = options.fill;
      context.fillRect(0, 0, canvas.width, canvas.height);
    }
    this.drawPicture(context, resultScale);
    return canvas;
  }

  /** Returns the size of the result, divided by the target size. The picture is never enlarged. */
  private getResultScale(maxSide?: number): number {
    const longestSide = Math.max(this.targetWidth(), this.targetHeight());
    const scaleForMaxSide = (maxSide ?? longestSide) / longestSide;
    const scaleOfOriginal = 1 / this.crop().scale(this.view());
    const scaleOfOnePixel = 1 / longestSide;
    return Math.min(scaleForMaxSide, Math.max(scaleOfOriginal, scaleOfOnePixel));
  }

  private drawPicture(context: CanvasRenderingContext2D, resultScale: number): void {
    const { x, y, turns, flipX, flipY } = this.view();
    const picture = this.pictureCanvas().nativeElement;
    const pictureScale = this.crop().scale(this.view()) * resultScale;
    const { width, height } = context.canvas;
    context.translate(width / 2 + x * resultScale, height / 2 + y * resultScale);
    context.scale(flipX, flipY);
    context.rotate((turns * Math.PI) / 2);
    context.scale(pictureScale, pictureScale);
    context.drawImage(picture, -picture.width / 2, -picture.height / 2);
  }

  protected startDragging(event: PointerEvent): void {
    this.area().nativeElement.setPointerCapture(event.pointerId);
    this.pointerPositions.set(event.pointerId, this.positionInFrame(event));
  }

  protected dragOrPinch(event: PointerEvent): void {
    const previousPosition = this.pointerPositions.get(event.pointerId);
    if (!previousPosition) return;

    const position = this.positionInFrame(event);
    const otherFinger = this.findOtherFinger(event.pointerId);
    this.pointerPositions.set(event.pointerId, position);
    // With two fingers, each finger moves the picture by half of its own movement.
    const share = otherFinger ? 0.5 : 1;
    this.movePicture((position.x - previousPosition.x) * share, (position.y - previousPosition.y) * share);
    if (otherFinger) {
      this.zoomByPinching(previousPosition, position, otherFinger);
    }
  }

  private findOtherFinger(ownPointerId: number): Position | undefined {
    for (const [pointerId, position] of this.pointerPositions) {
      if (pointerId !== ownPointerId) return position;
    }
    return undefined;
  }

  private zoomByPinching(previousPosition: Position, position: Position, otherFinger: Position): void {
    const previousDistance = Math.max(1, distanceBetween(previousPosition, otherFinger));
    const zoomFactor = distanceBetween(position, otherFinger) / previousDistance;
    const centreX = (position.x + otherFinger.x) / 2;
    const centreY = (position.y + otherFinger.y) / 2;
    this.view.update((view) => this.crop().zoomTo(view, view.zoom * zoomFactor, centreX, centreY));
  }

  protected stopDragging({ pointerId }: PointerEvent): void {
    this.pointerPositions.delete(pointerId);
  }

  protected zoomWithWheel(event: WheelEvent): void {
    event.preventDefault();
    const { x, y } = this.positionInFrame(event);
    const zoomFactor = Math.exp(-event.deltaY / WHEEL_ZOOM_DISTANCE_PX);
    this.view.update((view) => this.crop().zoomTo(view, view.zoom * zoomFactor, x, y));
  }

  protected moveOrZoomWithKey(event: KeyboardEvent): void {
    const arrowDirection = arrowDirections[event.key];
    const isZoomInKey = event.key === '+' || event.key === '=';
    const isZoomOutKey = event.key === '-';
    if (arrowDirection) {
      const [x, y] = arrowDirection;
      const stepPx = event.shiftKey ? 50 : 10;
      this.movePicture(x * stepPx, y * stepPx);
    } else if (isZoomInKey) {
      this.zoomTo(this.zoom() + ZOOM_STEP);
    } else if (isZoomOutKey) {
      this.zoomTo(this.zoom() - ZOOM_STEP);
    } else {
      return;
    }
    event.preventDefault();
  }

  /** The position of the pointer, measured from the centre of the frame. */
  private positionInFrame({ clientX, clientY }: MouseEvent): Position {
    const area = this.area().nativeElement.getBoundingClientRect();
    const displayScale = this.displayScale() || 1;
    const centreX = area.left + area.width / 2;
    const centreY = area.top + area.height / 2;
    return { x: (clientX - centreX) / displayScale, y: (clientY - centreY) / displayScale };
  }

  private async loadPicture(imageUrl: string, isCurrent: () => boolean): Promise<void> {
    const image = new Image();
    image.crossOrigin = 'anonymous';
    image.src = imageUrl;
    try {
      await image.decode();
    } catch {
      if (isCurrent()) {
        this.loadingFailed.emit();
      }
      return;
    }
    if (!isCurrent()) return;

    this.drawLoadedPicture(image);
    this.pictureLoaded.emit();
  }

  private drawLoadedPicture(image: HTMLImageElement): void {
    // An SVG may have no size. Then use twice the size of the result.
    const width = image.naturalWidth || this.targetWidth() * 2;
    const height = image.naturalHeight || this.targetHeight() * 2;
    const longestSide = Math.max(width, height);
    // Reduce huge pictures, and enlarge small ones, because an SVG gets sharper that way.
    const newLongestSide = Math.min(MAX_PICTURE_SIDE_PX, Math.max(longestSide, MIN_PICTURE_SIDE_PX));
    const scale = newLongestSide / longestSide;

    const canvas = this.pictureCanvas().nativeElement;
    canvas.width = Math.round(width * scale);
    canvas.height = Math.round(height * scale);
    createDrawingContext(canvas).drawImage(image, 0, 0, canvas.width, canvas.height);
    this.pictureSize.set({ width: canvas.width, height: canvas.height });
  }
}

export function createDrawingContext(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  const context = canvas.getContext('2d');
  if (!context) throw new Error('!context');
  context.imageSmoothingQuality = 'high';
  return context;
}

function distanceBetween(first: Position, second: Position): number {
  return Math.hypot(first.x - second.x, first.y - second.y);
}
