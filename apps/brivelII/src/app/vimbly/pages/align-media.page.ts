import { Component, computed, ElementRef, inject, input, linkedSignal, viewChild } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyMediaBase, VimblyMediaSettings } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { NudgeComponent } from '../components/nudge.component';
import { isVideoItem, mediaStorageUrl } from '../data/media-item';

/** The directions in which each handle enlarges the picture. */
const handles = {
  'top-left': [-1, -1],
  left: [-1, 0],
  'top-right': [1, -1],
  right: [1, -1],
} as const;
type Handle = keyof typeof handles;

/** The highest volume that the button can set. The slider goes further. */
const MAX_BUTTON_VOLUME = 10;

interface FingerPosition {
  /** The point in the middle between the fingers, in percent of the frame. */
  centreX: number;
  centreY: number;
  distance: number;
}

/** Moves and scales a picture or video in the frame of a post. */
@Component({
  selector: 'app-align-media',
  imports: [ionic, ModalHeadComponent, NudgeComponent, TranslatePipe],
  templateUrl: './align-media.page.html',
  styleUrl: './align-media.page.css',
})
export class AlignMediaComponent extends ModalScreen<{ updated: VimblyMediaSettings }> {
  private readonly media = inject(ClubMediaService);

  readonly clubMedia = input.required<ClubMedia>();
  readonly mediaSettings = input.required<VimblyMediaSettings>();
  readonly base = input<VimblyMediaBase>();

  private readonly frame = viewChild.required<ElementRef<HTMLElement>>('frame');
  /** A copy, so that cancelling changes nothing. */
  protected readonly settings = linkedSignal(() => ({ contrast: 0, ...this.mediaSettings() }));
  /** The fingers on the picture, by the ids of their pointers. */
  private readonly fingers = new Map<number, { x: number; y: number }>();
  /** The fingers and settings when a finger was last added or lifted. */
  private gestureStart?: FingerPosition & { settings: VimblyMediaSettings };
  protected readonly handles = Object.keys(handles) as Handle[];
  protected readonly maxButtonVolume = MAX_BUTTON_VOLUME;

  protected readonly isVideo = computed(() => isVideoItem(this.clubMedia()));
  protected readonly mediaUrl = computed(() => {
    const item = this.clubMedia();
    return mediaStorageUrl(
      this.isVideo() ? this.media.isSafariSwapper(true, item) : `${item.thumbsDirectory}/original.png`,
    );
  });
  protected readonly frameRatio = computed(() => {
    const { width, height } = this.base() ?? { width: 1080, height: 1920 };
    return `${width} / ${height}`;
  });
  protected readonly mediaStyle = computed(() => {
    const { positionX, positionY, mediaScale, brightness, contrast = 0 } = this.settings();
    return {
      left: `${positionX}%`,
      top: `${positionY}%`,
      scale: `${mediaScale / 100}`,
      filter: `brightness(${1 + brightness / 100}) contrast(${1 + contrast / 100})`,
    };
  });

  /** Moves the picture with one finger, and also scales it with two. */
  protected startGesture(start: PointerEvent): void {
    const { fingers } = this;
    const place = ({ clientX, clientY, pointerId }: PointerEvent, x = 0, y = 0) =>
      fingers.set(pointerId, { x: clientX + x, y: clientY + y });
    const begin = () => {
      this.gestureStart = { settings: this.settings(), ...this.getFingerPosition() };
    };
    place(start);
    begin();
    this.trackPointer(
      start,
      (x, y) => {
        place(start, x, y);
        this.moveWithFingers();
      },
      () => {
        fingers.delete(start.pointerId);
        begin();
      },
    );
  }

  /** Calculates the position and the scale, so that the picture stays under the fingers. */
  private moveWithFingers(): void {
    if (!this.gestureStart) return;
    const { settings, centreX, centreY, distance } = this.gestureStart;
    const now = this.getFingerPosition();
    const larger = now.distance / distance;
    this.changeSettings({
      positionX: now.centreX + (settings.positionX - centreX) * larger,
      positionY: now.centreY + (settings.positionY - centreY) * larger,
      mediaScale: Math.max(1, Math.round(settings.mediaScale * larger)),
    });
  }

  private getFingerPosition(): FingerPosition {
    const frame = this.frame().nativeElement.getBoundingClientRect();
    const [one = { x: 0, y: 0 }, other = one] = [...this.fingers.values()];
    return {
      centreX: (((one.x + other.x) / 2 - frame.x) / frame.width) * 100,
      centreY: (((one.y + other.y) / 2 - frame.y) / frame.height) * 100,
      distance: Math.hypot(one.x - other.x, one.y - other.y) || 1,
    };
  }

  protected startScaling(start: PointerEvent, handle: Handle): void {
    start.stopPropagation();
    const { mediaScale } = this.settings();
    const [right, down] = handles[handle];
    const { offsetWidth } = this.frame().nativeElement;
    this.trackPointer(start, (x, y) =>
      this.changeSettings({
        mediaScale: Math.max(1, Math.round(mediaScale + ((x * right + y * down) / offsetWidth) * 100)),
      }),
    );
  }

  /** Moves the picture with the arrow keys. */
  protected moveWithArrowKey(event: KeyboardEvent): void {
    const steps: Record<string, [number, number]> = {
      ArrowLeft: [-1, 0],
      ArrowRight: [1, 0],
      ArrowUp: [0, -1],
      ArrowDown: [0, 1],
    };
    const [x, y] = steps[event.key] ?? [0, 0];
    if (!x && !y) return;

    event.preventDefault();
    const { positionX, positionY } = this.settings();
    this.changeSettings({ positionX: positionX + x, positionY: positionY + y });
  }

  protected changeSettings(fields: Partial<VimblyMediaSettings>): void {
    this.settings.update((settings) => ({ ...settings, ...fields }));
  }

  protected confirmSettings(): void {
    const round = (value: number) => Math.round(value * 100) / 100;
    const { positionX, positionY, mediaScale, ...others } = this.settings();
    const updated = {
      ...others,
      positionX: round(positionX),
      positionY: round(positionY),
      mediaScale: round(mediaScale),
    };
    void this.close({ updated });
  }

  private trackPointer(start: PointerEvent, moved: (x: number, y: number) => void, ended?: () => void): void {
    const target = start.currentTarget as HTMLElement;
    target.setPointerCapture(start.pointerId);
    const move = (event: PointerEvent) => {
      if (event.pointerId === start.pointerId) {
        moved(event.clientX - start.clientX, event.clientY - start.clientY);
      }
    };
    const end = (event: PointerEvent) => {
      if (event.pointerId !== start.pointerId) return;
      target.removeEventListener('pointermove', move);
      target.removeEventListener('lostpointercapture', end);
      ended?.();
    };
    target.addEventListener('pointermove', move);
    target.addEventListener('lostpointercapture', end);
  }
}
