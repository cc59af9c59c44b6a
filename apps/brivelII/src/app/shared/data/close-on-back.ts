import { effect, ElementRef, inject } from '@angular/core';

/** The last one came last. */
let covers: (HTMLElement & { close: () => void })[] = [];

/**
 * For what covers the page it stands in, while it is made: the way back calls `close` then, before it leaves the page.
 * A browser's hears of it by the events, a phone's own button asks for the one on top.
 */
export function closeOnBack(isCovered: () => boolean, close: () => void): void {
  const host = Object.assign(inject<ElementRef<HTMLElement>>(ElementRef).nativeElement, { close });
  let before = false;
  effect(() => {
    if (isCovered() === before) return;
    before = !before;
    covers = covers.filter((cover) => cover !== host && cover.isConnected);
    if (before) {
      covers.push(host);
    }
    host.dispatchEvent(new CustomEvent(before ? 'pageCovered' : 'pageUncovered', { bubbles: true }));
  });
}

/** Closes the one on top, unless it lies on a page that is hidden itself. False when there is none. */
export function uncoverPage(): boolean {
  const top = covers.filter((cover) => cover.isConnected && cover.offsetWidth > 0).at(-1);
  top?.close();
  return !!top;
}
