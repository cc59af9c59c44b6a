import { inject, signal } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';

/** A message can be dragged to the side by this many pixels. */
const MAX_TRANSLATE = 130;
const MIN_DRAG_PX = 64;
const PRESS_THRESHOLD = 700;
const SINGLE_CLICK_THRESHOLD = 300;
const DOUBLE_CLICK_THRESHOLD = 500;
/** So long ago that the next tap can't be the second one of a double tap. */
const NO_PREVIOUS_TAP = -DOUBLE_CLICK_THRESHOLD;
const FAT_FINGER_THRESHOLD = 5;

interface MessageTouchOptions {
  /** False if the message is only displayed, for example as a quote. */
  isEnabled: () => boolean;
  canQuote: () => boolean;
  canShowDetails: () => boolean;
  openMenu: (event: PointerEvent) => void;
  quote: () => void;
  showDetails: () => void;
}

/** Recognises what a finger does on a message. */
export class MessageTouch {
  private readonly isNative = inject(PlatformService).isNative;
  private lastTapTime = NO_PREVIOUS_TAP;
  readonly deltaX = signal(0);
  readonly isDragged = signal(false);

  constructor(private readonly options: MessageTouchOptions) {}

  /**
   * Handles touches: a long press opens the menu, and so does a double tap in a browser. Dragging the message to one
   * side quotes it, and to the other side shows who has received it.
   */
  onStart(start: PointerEvent): void {
    if (!this.options.isEnabled() || start.pointerType === 'mouse') return;

    const isOnControl = !!(start.target as Element).closest('a, button, label');
    const isDoubleTap = start.timeStamp - this.lastTapTime <= DOUBLE_CLICK_THRESHOLD;
    if (isDoubleTap && !isOnControl && !this.isNative) {
      this.options.openMenu(start);
    } else {
      this.followTouch(start, !isOnControl);
    }
  }

  /** Follows a finger on the message until it is lifted. */
  private followTouch(start: PointerEvent, canBeTap: boolean): void {
    const element = start.currentTarget as HTMLElement;
    let hasMoved = false;
    const longPressTimer = setTimeout(() => {
      stopFollowing();
      this.options.openMenu(start);
    }, PRESS_THRESHOLD);

    const handleMove = ({ clientX, clientY }: PointerEvent) => {
      const movedX = clientX - start.clientX;
      const movedY = clientY - start.clientY;
      if (Math.max(Math.abs(movedX), Math.abs(movedY)) > FAT_FINGER_THRESHOLD) {
        clearTimeout(longPressTimer);
        hasMoved = true;
      }
      this.dragTo(movedX);
    };
    const handleEnd = ({ type, timeStamp }: Event) => {
      stopFollowing();
      const isShortTouch = timeStamp - start.timeStamp <= SINGLE_CLICK_THRESHOLD;
      const isTap = canBeTap && !hasMoved && type === 'pointerup' && isShortTouch;
      this.lastTapTime = isTap ? timeStamp : NO_PREVIOUS_TAP;
      const isTakenOverForScrolling = type === 'pointercancel';
      if (isTakenOverForScrolling) {
        this.deltaX.set(0);
      }
      this.finishDrag();
    };
    const stopFollowing = () => {
      clearTimeout(longPressTimer);
      element.removeEventListener('pointermove', handleMove);
      element.removeEventListener('pointerup', handleEnd);
      element.removeEventListener('pointercancel', handleEnd);
    };
    element.addEventListener('pointermove', handleMove);
    element.addEventListener('pointerup', handleEnd);
    element.addEventListener('pointercancel', handleEnd);
  }

  /** Moves the message to the side with the finger. Dragging to the left is only possible for own messages. */
  private dragTo(distance: number): void {
    const isTooShort = Math.abs(distance) < 2 * FAT_FINGER_THRESHOLD;
    if (!this.isDragged() && isTooShort) return;

    this.isDragged.set(true);
    const maxToLeft = this.options.canShowDetails() ? MAX_TRANSLATE : 0;
    const maxToRight = this.options.canQuote() ? MAX_TRANSLATE : 0;
    this.deltaX.set(Math.min(maxToRight, Math.max(-maxToLeft, distance)));
  }

  private finishDrag(): void {
    const draggedDistance = this.deltaX();
    this.isDragged.set(false);
    this.deltaX.set(0);
    if (draggedDistance > MIN_DRAG_PX) {
      this.options.quote();
    }
    if (draggedDistance < -MIN_DRAG_PX) {
      this.options.showDetails();
    }
  }
}
