import { effect, ElementRef, inject } from '@angular/core';

/** The elements that cover a page. The one that was opened last is at the end. */
let covers: (HTMLElement & { close: () => void })[] = [];

/**
 * Lets the back button close something that covers the page, such as search results, instead of leaving the page. Call
 * it in the component's constructor. The back button of browsers listens to the events `pageCovered` and
 * `pageUncovered`, while the one of phones calls `uncoverPage()`.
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

/** Closes the element that was opened last, if its page is visible. Returns false if there is none. */
export function uncoverPage(): boolean {
  const top = covers.filter((cover) => cover.isConnected && cover.offsetWidth > 0).at(-1);
  top?.close();
  return !!top;
}
