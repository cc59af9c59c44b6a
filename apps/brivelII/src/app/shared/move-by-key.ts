import type { CdkDrag } from '@angular/cdk/drag-drop';

/** How far a key moves an entry of a list. */
export const steps: Partial<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1 };
/** Of what stands side by side, too. */
const sideways: typeof steps = { ...steps, ArrowLeft: -1, ArrowRight: 1 };

/** The list is drawn anew, and whoever moves an entry may want to move it on. */
export function stayWith(handle: () => HTMLElement | null | undefined): void {
  // A key that is held moves it on before that.
  clearTimeout(staying);
  staying = setTimeout(() => handle()?.focus(), 50);
}
let staying: ReturnType<typeof setTimeout> | undefined;

/** What a mouse does by dragging, an arrow key does at the handle that has the focus. */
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
    // Not every list lets an entry go everywhere.
    return there?.ariaLabel === label ? there : handle;
  });
}
