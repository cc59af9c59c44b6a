import type { CdkDrag } from '@angular/cdk/drag-drop';

/** How many places an entry in a list moves when people press this key. */
export const STEP_BY_KEY: Partial<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1 };
/** Entries in a row also move with the left and right arrow keys. */
const STEP_BY_KEY_IN_ROW: typeof STEP_BY_KEY = { ...STEP_BY_KEY, ArrowLeft: -1, ArrowRight: 1 };

/**
 * Keeps the focus on the handle of an entry after it was moved, so that people can move it again. It waits until the
 * list is drawn again.
 */
export function focusAfterRedraw(handle: () => HTMLElement | null | undefined): void {
  // If the key is held down, only the last movement matters.
  clearTimeout(focusTimer);
  focusTimer = setTimeout(() => handle()?.focus(), 50);
}
let focusTimer: ReturnType<typeof setTimeout> | undefined;

/** Moves an entry with the arrow keys, as if it was dragged with the mouse. */
export function moveByKey(event: KeyboardEvent, drag: CdkDrag): void {
  const list = drag.dropContainer;
  const stepByKey = list.orientation === 'vertical' ? STEP_BY_KEY : STEP_BY_KEY_IN_ROW;
  const step = stepByKey[event.key];
  if (!step) return;

  event.preventDefault();
  const entries = list.getSortedItems();
  const previousIndex = entries.indexOf(drag);
  const currentIndex = previousIndex + step;
  if (!entries[currentIndex]) return;

  const handle = event.currentTarget as HTMLElement;
  const handleIndex = buttonsOf(drag).indexOf(handle);
  const handleLabel = handle.ariaLabel;
  const nowhere = { x: 0, y: 0 };
  list.dropped.emit({
    previousIndex,
    currentIndex,
    item: drag,
    container: list,
    previousContainer: list,
    isPointerOverContainer: true,
    distance: nowhere,
    dropPoint: nowhere,
    event: event as unknown as MouseEvent,
  });
  focusAfterRedraw(() => {
    const handleAtNewPlace = buttonsOf(list.getSortedItems()[currentIndex])[handleIndex];
    // Some lists don't allow every position. Then the entry stays where it was.
    const isMoved = handleAtNewPlace?.ariaLabel === handleLabel;
    return isMoved ? handleAtNewPlace : handle;
  });
}

const buttonsOf = (entry?: CdkDrag): HTMLElement[] => [
  ...(entry?.element.nativeElement.querySelectorAll<HTMLElement>('button') ?? []),
];
