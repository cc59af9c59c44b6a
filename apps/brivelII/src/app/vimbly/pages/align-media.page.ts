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

/** For each handle, the direction (right, down) in which dragging it enlarges the picture. */
const handleDirections = {
  'top-left': [-1, -1],
  left: [-1, 0],
  'top-right': [1, -1],
  right: [1, -1],
} as const;
type Handle = keyof typeof handleDirections;

/** The highest volume that the button can set. The slider goes further. */
const MAX_BUTTON_VOLUME = 10;

interface FingerPosition {
  /** The point in the middle between the fingers, in percent of the frame. */
  centreX: number;
  centreY: number;
  /** The distance between the fingers, in pixels. */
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
  /** The position of the fingers and the settings, at the moment when a finger last touched or left the picture. */
  private gestureStart?: FingerPosition & { settings: VimblyMediaSettings };
  protected readonly handles = Object.keys(handleDirections) as Handle[];
  protected readonly maxButtonVolume = MAX_BUTTON_VOLUME;

  protected readonly isVideo = computed(() => isVideoItem(this.clubMedia()));
  protected readonly mediaUrl = computed(() => {
    const item = this.clubMedia();
    return mediaStorageUrl(
      this.isVideo() ? this.media.getPreviewPath(item) : `${item.thumbsDirectory}/original.png`,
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

  /** Moves the picture with one finger. A second finger also scales it. */
  protected startGesture(start: PointerEvent): void {
    const { pointerId, clientX, clientY } = start;
    const followFinger = (movedX: number, movedY: number) => {
      this.fingers.set(pointerId, { x: clientX + movedX, y: clientY + movedY });
      this.moveWithFingers();
    };
    const liftFinger = () => {
      this.fingers.delete(pointerId);
      this.rememberGestureStart();
    };
    this.fingers.set(pointerId, { x: clientX, y: clientY });
    this.rememberGestureStart();
    this.trackPointer(start, followFinger, liftFinger);
  }

  private rememberGestureStart(): void {
    this.gestureStart = { settings: this.settings(), ...this.getFingerPosition() };
  }

  /** Calculates the position and the scale, so that the picture stays under the fingers. */
  private moveWithFingers(): void {
    if (!this.gestureStart) return;
    const { settings, centreX, centreY, distance } = this.gestureStart;
    const fingers = this.getFingerPosition();
    const zoom = fingers.distance / distance;
    this.changeSettings({
      positionX: fingers.centreX + (settings.positionX - centreX) * zoom,
      positionY: fingers.centreY + (settings.positionY - centreY) * zoom,
      mediaScale: Math.max(1, Math.round(settings.mediaScale * zoom)),
    });
  }

  private getFingerPosition(): FingerPosition {
    const frame = this.frame().nativeElement.getBoundingClientRect();
    const [firstFinger = { x: 0, y: 0 }, secondFinger = firstFinger] = [...this.fingers.values()];
    const centreX = (firstFinger.x + secondFinger.x) / 2;
    const centreY = (firstFinger.y + secondFinger.y) / 2;
    const distance = Math.hypot(firstFinger.x - secondFinger.x, firstFinger.y - secondFinger.y);
    return {
      centreX: ((centreX - frame.x) / frame.width) * 100,
      centreY: ((centreY - frame.y) / frame.height) * 100,
      // A single finger has no distance. Use 1, because the scale is divided by the distance.
      distance: distance || 1,
    };
  }

  /** Scales the picture while the user drags one of its handles. */
  protected startScaling(start: PointerEvent, handle: Handle): void {
    start.stopPropagation();
    const { mediaScale } = this.settings();
    const [directionX, directionY] = handleDirections[handle];
    const frameWidth = this.frame().nativeElement.offsetWidth;
    this.trackPointer(start, (movedX, movedY) => {
      const growth = (movedX * directionX + movedY * directionY) / frameWidth;
      this.changeSettings({ mediaScale: Math.max(1, Math.round(mediaScale + growth * 100)) });
    });
  }

  protected moveWithArrowKey(event: KeyboardEvent): void {
    const stepsByKey: Record<string, [x: number, y: number]> = {
      ArrowLeft: [-1, 0],
      ArrowRight: [1, 0],
      ArrowUp: [0, -1],
      ArrowDown: [0, 1],
    };
    const step = stepsByKey[event.key];
    if (!step) return;

    event.preventDefault();
    const [stepX, stepY] = step;
    const { positionX, positionY } = this.settings();
    this.changeSettings({ positionX: positionX + stepX, positionY: positionY + stepY });
  }

  protected changeSettings(fields: Partial<VimblyMediaSettings>): void {
    this.settings.update((settings) => ({ ...settings, ...fields }));
  }

  protected confirmSettings(): void {
    const roundToHundredths = (value: number) => Math.round(value * 100) / 100;
    const settings = this.settings();
    const updated = {
      ...settings,
      positionX: roundToHundredths(settings.positionX),
      positionY: roundToHundredths(settings.positionY),
      mediaScale: roundToHundredths(settings.mediaScale),
    };
    void this.close({ updated });
  }

  /** Reports how far a finger or the mouse has moved since `start`, until it is lifted. */
  private trackPointer(
    start: PointerEvent,
    onMove: (movedX: number, movedY: number) => void,
    onEnd?: () => void,
  ): void {
    const element = start.currentTarget as HTMLElement;
    element.setPointerCapture(start.pointerId);
    const handleMove = (event: PointerEvent) => {
      if (event.pointerId === start.pointerId) {
        onMove(event.clientX - start.clientX, event.clientY - start.clientY);
      }
    };
    const handleEnd = (event: PointerEvent) => {
      if (event.pointerId !== start.pointerId) return;
      element.removeEventListener('pointermove', handleMove);
      element.removeEventListener('lostpointercapture', handleEnd);
      onEnd?.();
    };
    element.addEventListener('pointermove', handleMove);
    element.addEventListener('lostpointercapture', handleEnd);
  }
}
