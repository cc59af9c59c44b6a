/**
 * The time in milliseconds for which taps are ignored after a banner has opened. People may have wanted to tap on
 * something else.
 */
const reaction = 400;

/** Keeps the content of all pages in place when a banner above them opens or closes. */
export function keepPlace(pages: HTMLElement): ResizeObserver {
  let top: number | undefined;
  let held: ReturnType<typeof setTimeout>;
  // A `ResizeObserver` also notices changes before the page is drawn.
  const observer = new ResizeObserver(() => {
    const moved = pages.offsetTop - (top ?? pages.offsetTop);
    top = pages.offsetTop;
    if (!moved) return;

    for (const list of pages.querySelectorAll<HTMLElement>('.ion-content-scroll-host')) {
      scroll(list, moved);
    }
    for (const content of pages.querySelectorAll('ion-content')) {
      void content.getScrollElement().then((element) => scroll(element, moved));
    }
    pages.style.pointerEvents = 'none';
    clearTimeout(held);
    held = setTimeout(() => (pages.style.pointerEvents = ''), reaction);
  });
  observer.observe(pages);
  return observer;
}

function scroll(element: HTMLElement, by: number): void {
  // Don't scroll if the page is at its top, because the menu and the search would disappear.
  if (by > 0 && !element.scrollTop) return;
  // Lists that start at the bottom, such as chats, keep their position on their own.
  if (getComputedStyle(element).flexDirection !== 'column-reverse') {
    element.scrollTop += by;
  }
}
