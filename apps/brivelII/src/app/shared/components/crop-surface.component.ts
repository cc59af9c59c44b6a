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
import { Crop, type CropView, type Size } from '../data/images/crop-view';

/** Larger pictures are reduced to this size, because they would be slow to move on a phone. */
const MAX_PICTURE_SIDE_PX = 2400;
const MIN_PICTURE_SIDE_PX = 720;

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
    return Math.max(0, Math.min((width - 32) / this.targetWidth(), (height - 32) / this.targetHeight()));
  });
  private readonly crop = computed(
    () =>
      new Crop(
        this.pictureSize() ?? { width: 1, height: 1 },
        { width: this.targetWidth(), height: this.targetHeight() },
        this.canShrinkBelowFrame(),
        this.startsWithWholePicture(),
      ),
  );
  private readonly view = linkedSignal<Crop, CropView>({
    source: this.crop,
    // Keep the position of the picture if only the shape of the frame changes.
    computation: (crop, before) =>
      crop.start(before?.source.picture === crop.picture ? before.value : undefined),
  });
  readonly zoom = computed(() => this.view().zoom);
  readonly smallestZoom = computed(() => this.crop().smallestZoom);
  readonly isPictureLoaded = computed(() => !!this.pictureSize());

  /**
   * The part of the picture under the frame, as fractions of the picture's width and height. The values are only right
   * while the picture isn't rotated.
   */
  readonly croppedRegion = computed(() => {
    const { width, height } = this.pictureSize() ?? { width: 1, height: 1 };
    const scale = this.crop().scale(this.view());
    const { x, y } = this.view();
    const [across, down] = [this.targetWidth() / scale, this.targetHeight() / scale];
    return {
      left: 0.5 - (x / scale + across / 2) / width,
      top: 0.5 - (y / scale + down / 2) / height,
      width: across / width,
      height: down / height,
    };
  });

  protected readonly pictureTransform = computed(() => {
    const { x, y, turns, flipX, flipY } = this.view();
    const shown = this.displayScale();
    const scale = this.crop().scale(this.view()) * shown;
    return `translate(-50%, -50%) translate(${x * shown}px, ${y * shown}px) scale(${flipX}, ${flipY}) rotate(${turns * 90}deg) scale(${scale})`;
  });

  /** The last position of each finger on the screen, or of the mouse, by the pointer id of its events. */
  private readonly pointerPositions = new Map<number, { x: number; y: number }>();

  constructor() {
    effect((cleanUp) => {
      const address = this.imageUrl();
      let isCurrent = true;
      cleanUp(() => (isCurrent = false));
      void this.loadPicture(address, () => isCurrent);
    });
    let observer: ResizeObserver | undefined;
    afterRenderEffect(() => {
      const area = this.area().nativeElement;
      observer ??= new ResizeObserver(() =>
        this.areaSize.set({ width: area.clientWidth, height: area.clientHeight }),
      );
      observer.observe(area);
    });
    inject(DestroyRef).onDestroy(() => observer?.disconnect());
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
    this.view.set(this.crop().start());
  }

  /**
   * Draws the part of the picture that is in the frame. With `exact`, the canvas has this size. Otherwise its longer
   * side has at most `most` pixels, and the picture isn't enlarged. `fill` is the colour of areas that the picture
   * doesn't cover.
   */
  createCroppedCanvas({
    exact,
    most,
    fill,
  }: {
    exact?: Size;
    most?: number;
    fill?: string;
  }): HTMLCanvasElement {
    const [width, height, view] = [this.targetWidth(), this.targetHeight(), this.view()];
    const scale = this.crop().scale(view);
    const longest = Math.max(width, height);
    const factor = exact
      ? exact.width / width
      : Math.min((most ?? longest) / longest, Math.max(1 / scale, 1 / longest));
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(width * factor));
    canvas.height = Math.max(1, Math.round(height * factor));
    const context = createDrawingContext(canvas);
    if (fill) {
      context.fillStyle = fill;
      context.fillRect(0, 0, canvas.width, canvas.height);
    }
    const source = this.pictureCanvas().nativeElement;
    context.translate(canvas.width / 2 + view.x * factor, canvas.height / 2 + view.y * factor);
    context.scale(view.flipX, view.flipY);
    context.rotate((view.turns * Math.PI) / 2);
    context.scale(scale * factor, scale * factor);
    context.drawImage(source, -source.width / 2, -source.height / 2);
    return canvas;
  }

  protected startDragging(event: PointerEvent): void {
    this.area().nativeElement.setPointerCapture(event.pointerId);
    this.pointerPositions.set(event.pointerId, this.positionInFrame(event));
  }

  protected dragOrPinch(event: PointerEvent): void {
    const before = this.pointerPositions.get(event.pointerId);
    if (!before) return;

    const now = this.positionInFrame(event);
    const [other] = [...this.pointerPositions]
      .filter(([id]) => id !== event.pointerId)
      .map(([, place]) => place);
    this.pointerPositions.set(event.pointerId, now);
    const share = other ? 0.5 : 1;
    this.movePicture((now.x - before.x) * share, (now.y - before.y) * share);
    if (!other) return;

    const apart = (place: { x: number; y: number }) => Math.hypot(place.x - other.x, place.y - other.y);
    const grown = apart(now) / Math.max(1, apart(before));
    const [x, y] = [(now.x + other.x) / 2, (now.y + other.y) / 2];
    this.view.update((view) => this.crop().zoomTo(view, view.zoom * grown, x, y));
  }

  protected stopDragging({ pointerId }: PointerEvent): void {
    this.pointerPositions.delete(pointerId);
  }

  protected zoomWithWheel(event: WheelEvent): void {
    event.preventDefault();
    const { x, y } = this.positionInFrame(event);
    const grown = Math.exp(-event.deltaY / 400);
    this.view.update((view) => this.crop().zoomTo(view, view.zoom * grown, x, y));
  }

  protected moveOrZoomWithKey(event: KeyboardEvent): void {
    const step = event.shiftKey ? 50 : 10;
    const way = arrowDirections[event.key];
    if (way) {
      this.movePicture(way[0] * step, way[1] * step);
    } else if (event.key === '+' || event.key === '=') {
      this.zoomTo(this.zoom() + 0.2);
    } else if (event.key === '-') {
      this.zoomTo(this.zoom() - 0.2);
    } else {
      return;
    }
    event.preventDefault();
  }

  /** The position of the pointer, measured from the centre of the frame. */
  private positionInFrame({ clientX, clientY }: MouseEvent): { x: number; y: number } {
    const { left, top, width, height } = this.area().nativeElement.getBoundingClientRect();
    const shown = this.displayScale() || 1;
    return { x: (clientX - left - width / 2) / shown, y: (clientY - top - height / 2) / shown };
  }

  private async loadPicture(address: string, isCurrent: () => boolean): Promise<void> {
    const image = new Image();
    image.crossOrigin = 'anonymous';
    image.src = address;
    try {
      await image.decode();
    } catch {
      if (isCurrent()) {
        this.loadingFailed.emit();
      }
      return;
    }
    if (!isCurrent()) return;

    // An SVG may have no size. Then use twice the size of the result.
    const [width, height] = [
      image.naturalWidth || this.targetWidth() * 2,
      image.naturalHeight || this.targetHeight() * 2,
    ];
    const longest = Math.max(width, height);
    // Reduce huge pictures, and enlarge small ones, because an SVG gets sharper that way.
    const less = Math.min(MAX_PICTURE_SIDE_PX, Math.max(longest, MIN_PICTURE_SIDE_PX)) / longest;
    const canvas = this.pictureCanvas().nativeElement;
    canvas.width = Math.round(width * less);
    canvas.height = Math.round(height * less);
    createDrawingContext(canvas).drawImage(image, 0, 0, canvas.width, canvas.height);
    this.pictureSize.set({ width: canvas.width, height: canvas.height });
    this.pictureLoaded.emit();
  }
}

export function createDrawingContext(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  const context = canvas.getContext('2d');
  if (!context) throw new Error('!context');
  context.imageSmoothingQuality = 'high';
  return context;
}
