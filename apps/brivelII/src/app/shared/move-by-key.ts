import type { CdkDrag } from '@angular/cdk/drag-drop';

/** The number of places by which a key moves an entry in a list. */
export const steps: Partial<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1 };
/** The keys for entries that stand side by side. */
const sideways: typeof steps = { ...steps, ArrowLeft: -1, ArrowRight: 1 };

/**
 * Keeps the focus on the handle of an entry after it was moved, so that people can move it again. It waits until the
 * list is drawn again.
 */
export function stayWith(handle: () => HTMLElement | null | undefined): void {
  // If the key is held down, only the last movement matters.
  clearTimeout(staying);
  staying = setTimeout(() => handle()?.focus(), 50);
}
let staying: ReturnType<typeof setTimeout> | undefined;

/** Moves an entry with the arrow keys, as if it was dragged with the mouse. */
export function moveByKey(event: KeyboardEvent, drag: CdkDrag): void {
  const list = drag.dropContainer;
  const step = (list.orientation === 'vertical' ? steps : sideways)[event.key];
  if (!step) return;

  event.preventDefault();
  const entries = list.getSortedItems();
  const previousIndex = entries.indexOf(drag);
  const currentIndex = previousIndex + step;
  if (!entries[currentIndex]) return;

  const nowhere = { x: 0, y: 0 };
  const handles = (entry?: CdkDrag) => [
    ...(entry?.element.nativeElement.querySelectorAll<HTMLElement>('button') ?? []),
  ];
  const handle = event.currentTarget as HTMLElement;
  const [at, label] = [handles(drag).indexOf(handle), handle.ariaLabel];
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
  stayWith(() => {
    const there = handles(list.getSortedItems()[currentIndex])[at];
    // Some lists don't allow every position. Then the entry stays where it was.
    return there?.ariaLabel === label ? there : handle;
  });
}
