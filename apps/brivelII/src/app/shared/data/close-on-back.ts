import { effect, ElementRef, inject } from '@angular/core';

/** The elements that cover their page now. The one that was opened last is at the end. */
let coveringElements: (HTMLElement & { close: () => void })[] = [];

/**
 * Lets the back button close something that covers the page, such as search results, instead of leaving the page. Call
 * this function in the component's constructor.
 */
export function closeOnBack(isCovered: () => boolean, close: () => void): void {
  const host = Object.assign(inject<ElementRef<HTMLElement>>(ElementRef).nativeElement, { close });
  let wasCovered = false;
  effect(() => {
    const isNowCovered = isCovered();
    if (isNowCovered === wasCovered) return;

    wasCovered = isNowCovered;
    coveringElements = coveringElements.filter((element) => element !== host && element.isConnected);
    if (isNowCovered) {
      coveringElements.push(host);
    }
    const eventName = isNowCovered ? 'pageCovered' : 'pageUncovered';
    host.dispatchEvent(new CustomEvent(eventName, { bubbles: true }));
  });
}

/** Closes the element that was opened last, if its page is visible. Returns false if there is none. */
export function closeTopCover(): boolean {
  const isVisible = (element: HTMLElement) => element.isConnected && element.offsetWidth > 0;
  const topElement = coveringElements.filter(isVisible).at(-1);
  topElement?.close();
  return !!topElement;
}
