/** How long taps are ignored after a banner has opened. People may have wanted to tap on something else. */
const IGNORE_TAPS_MS = 400;

/** Keeps the content of all pages in place when a banner above them opens or closes. */
export function keepPagesInPlace(pages: HTMLElement): ResizeObserver {
  let previousTop: number | undefined;
  let tapTimer: ReturnType<typeof setTimeout>;
  // A `ResizeObserver` also notices changes before the page is drawn.
  const observer = new ResizeObserver(() => {
    const movedBy = pages.offsetTop - (previousTop ?? pages.offsetTop);
    previousTop = pages.offsetTop;
    if (!movedBy) return;

    scrollAllPages(pages, movedBy);
    pages.style.pointerEvents = 'none';
    clearTimeout(tapTimer);
    tapTimer = setTimeout(() => (pages.style.pointerEvents = ''), IGNORE_TAPS_MS);
  });
  observer.observe(pages);
  return observer;
}

function scrollAllPages(pages: HTMLElement, distance: number): void {
  for (const list of pages.querySelectorAll<HTMLElement>('.ion-content-scroll-host')) {
    scrollToKeepPlace(list, distance);
  }
  for (const content of pages.querySelectorAll('ion-content')) {
    void content.getScrollElement().then((element) => scrollToKeepPlace(element, distance));
  }
}

function scrollToKeepPlace(element: HTMLElement, distance: number): void {
  // Don't scroll down if the page is at its top, because the menu and the search would disappear.
  const isAtTop = element.scrollTop === 0;
  if (isAtTop && distance > 0) return;

  // Lists that start at the bottom, such as chats, keep their position on their own.
  const startsAtBottom = getComputedStyle(element).flexDirection === 'column-reverse';
  if (!startsAtBottom) {
    element.scrollTop += distance;
  }
}
