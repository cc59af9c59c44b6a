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

/** The longest side of a loaded picture in pixels. Larger pictures would be slow to move on a phone. */
const largestSide = 2400;
const smallestSide = 720;

const keys: Record<string, [x: number, y: number]> = {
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
      (pointerdown)="press($event)"
      (pointermove)="drag($event)"
      (pointerup)="release($event)"
      (pointercancel)="release($event)"
      (wheel)="wheel($event)"
      (keydown)="key($event)"
    >
      <canvas #picture [style.transform]="transform()" [hidden]="!size()"></canvas>
      <div
        class="frame"
        [class.round]="round()"
        [style.inline-size.px]="width() * shown()"
        [style.block-size.px]="height() * shown()"
      ></div>
    </div>
  `,
  styleUrl: './crop-surface.component.css',
})
export class CropSurfaceComponent {
  readonly image = input.required<string>();
  /** The size that the cropped picture is for. The frame has the same aspect ratio. */
  readonly width = input.required<number>();
  readonly height = input.required<number>();
  readonly round = input(false);
  /** Allows people to make the picture smaller than the frame. */
  readonly loose = input(false);
  /** Shows the whole picture at first. */
  readonly whole = input(false);
  readonly ready = output();
  readonly failed = output();

  private readonly area = viewChild.required<ElementRef<HTMLElement>>('area');
  private readonly canvas = viewChild.required<ElementRef<HTMLCanvasElement>>('picture');

  protected readonly size = signal<Size | undefined>(undefined);
  /** The size of the visible area in pixels. */
  private readonly room = signal<Size>({ width: 0, height: 0 });
  /** The scale at which the frame is drawn on the screen. */
  protected readonly shown = computed(() => {
    const { width, height } = this.room();
    return Math.max(0, Math.min((width - 32) / this.width(), (height - 32) / this.height()));
  });
  private readonly crop = computed(
    () =>
      new Crop(
        this.size() ?? { width: 1, height: 1 },
        { width: this.width(), height: this.height() },
        this.loose(),
        this.whole(),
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
  readonly isReady = computed(() => !!this.size());

  /**
   * The part of the picture under the frame, as fractions from 0 to 1. It is only right while the picture isn't
   * rotated.
   */
  readonly region = computed(() => {
    const { width, height } = this.size() ?? { width: 1, height: 1 };
    const scale = this.crop().scale(this.view());
    const { x, y } = this.view();
    const [across, down] = [this.width() / scale, this.height() / scale];
    return {
      left: 0.5 - (x / scale + across / 2) / width,
      top: 0.5 - (y / scale + down / 2) / height,
      width: across / width,
      height: down / height,
    };
  });

  protected readonly transform = computed(() => {
    const { x, y, turns, flipX, flipY } = this.view();
    const shown = this.shown();
    const scale = this.crop().scale(this.view()) * shown;
    return `translate(-50%, -50%) translate(${x * shown}px, ${y * shown}px) scale(${flipX}, ${flipY}) rotate(${turns * 90}deg) scale(${scale})`;
  });

  /** The last position of each finger or of the mouse, by its pointer id. */
  private readonly pointers = new Map<number, { x: number; y: number }>();

  constructor() {
    effect((cleanUp) => {
      const address = this.image();
      let isCurrent = true;
      cleanUp(() => (isCurrent = false));
      void this.load(address, () => isCurrent);
    });
    let observer: ResizeObserver | undefined;
    afterRenderEffect(() => {
      const area = this.area().nativeElement;
      observer ??= new ResizeObserver(() =>
        this.room.set({ width: area.clientWidth, height: area.clientHeight }),
      );
      observer.observe(area);
    });
    inject(DestroyRef).onDestroy(() => observer?.disconnect());
  }

  move(x: number, y: number): void {
    this.view.update((view) => this.crop().move(view, x, y));
  }

  zoomTo(zoom: number): void {
    this.view.update((view) => this.crop().zoomTo(view, zoom));
  }

  rotate(way: 1 | -1): void {
    this.view.update((view) => this.crop().rotate(view, way));
  }

  flip(axis: 'X' | 'Y'): void {
    this.view.update((view) => this.crop().flip(view, axis));
  }

  reset(): void {
    this.view.set(this.crop().start());
  }

  /**
   * Draws the part of the picture in the frame. With `exact`, the result has this size. Otherwise its longer side has
   * at most `most` pixels, and the picture isn't enlarged. `fill` is the colour for areas that the picture doesn't
   * cover.
   */
  cropped({ exact, most, fill }: { exact?: Size; most?: number; fill?: string }): HTMLCanvasElement {
    const [width, height, view] = [this.width(), this.height(), this.view()];
    const scale = this.crop().scale(view);
    const longest = Math.max(width, height);
    const factor = exact
      ? exact.width / width
      : Math.min((most ?? longest) / longest, Math.max(1 / scale, 1 / longest));
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(width * factor));
    canvas.height = Math.max(1, Math.round(height * factor));
    const context = contextOf(canvas);
    if (fill) {
      context.fillStyle = fill;
      context.fillRect(0, 0, canvas.width, canvas.height);
    }
    const source = this.canvas().nativeElement;
    context.translate(canvas.width / 2 + view.x * factor, canvas.height / 2 + view.y * factor);
    context.scale(view.flipX, view.flipY);
    context.rotate((view.turns * Math.PI) / 2);
    context.scale(scale * factor, scale * factor);
    context.drawImage(source, -source.width / 2, -source.height / 2);
    return canvas;
  }

  protected press(event: PointerEvent): void {
    this.area().nativeElement.setPointerCapture(event.pointerId);
    this.pointers.set(event.pointerId, this.place(event));
  }

  protected drag(event: PointerEvent): void {
    const before = this.pointers.get(event.pointerId);
    if (!before) return;

    const now = this.place(event);
    const [other] = [...this.pointers].filter(([id]) => id !== event.pointerId).map(([, place]) => place);
    this.pointers.set(event.pointerId, now);
    const share = other ? 0.5 : 1;
    this.move((now.x - before.x) * share, (now.y - before.y) * share);
    if (!other) return;

    const apart = (place: { x: number; y: number }) => Math.hypot(place.x - other.x, place.y - other.y);
    const grown = apart(now) / Math.max(1, apart(before));
    const [x, y] = [(now.x + other.x) / 2, (now.y + other.y) / 2];
    this.view.update((view) => this.crop().zoomTo(view, view.zoom * grown, x, y));
  }

  protected release({ pointerId }: PointerEvent): void {
    this.pointers.delete(pointerId);
  }

  protected wheel(event: WheelEvent): void {
    event.preventDefault();
    const { x, y } = this.place(event);
    const grown = Math.exp(-event.deltaY / 400);
    this.view.update((view) => this.crop().zoomTo(view, view.zoom * grown, x, y));
  }

  protected key(event: KeyboardEvent): void {
    const step = event.shiftKey ? 50 : 10;
    const way = keys[event.key];
    if (way) {
      this.move(way[0] * step, way[1] * step);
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
  private place({ clientX, clientY }: MouseEvent): { x: number; y: number } {
    const { left, top, width, height } = this.area().nativeElement.getBoundingClientRect();
    const shown = this.shown() || 1;
    return { x: (clientX - left - width / 2) / shown, y: (clientY - top - height / 2) / shown };
  }

  private async load(address: string, isCurrent: () => boolean): Promise<void> {
    const image = new Image();
    image.crossOrigin = 'anonymous';
    image.src = address;
    try {
      await image.decode();
    } catch {
      if (isCurrent()) {
        this.failed.emit();
      }
      return;
    }
    if (!isCurrent()) return;

    // An SVG may have no size of its own.
    const [width, height] = [
      image.naturalWidth || this.width() * 2,
      image.naturalHeight || this.height() * 2,
    ];
    const longest = Math.max(width, height);
    // Shrink huge pictures. Enlarge small ones, because this makes an SVG sharper.
    const less = Math.min(largestSide, Math.max(longest, smallestSide)) / longest;
    const canvas = this.canvas().nativeElement;
    canvas.width = Math.round(width * less);
    canvas.height = Math.round(height * less);
    contextOf(canvas).drawImage(image, 0, 0, canvas.width, canvas.height);
    this.size.set({ width: canvas.width, height: canvas.height });
    this.ready.emit();
  }
}

export function contextOf(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  const context = canvas.getContext('2d');
  if (!context) throw new Error('!context');
  context.imageSmoothingQuality = 'high';
  return context;
}
