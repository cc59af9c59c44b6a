/** The finger is on its way when a bar opens: what it meant is somewhere else by then. */
const reaction = 400;

/** A bar that opens or closes above the pages doesn't move what somebody reads, and no tap hits what came beneath it. */
export function keepPlace(pages: HTMLElement): ResizeObserver {
  let top: number | undefined;
  let held: ReturnType<typeof setTimeout>;
  // It tells at once, too, when the page has been laid out anyway.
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
  // At the top, the way to the menu and the search would go out of sight.
  if (by > 0 && !element.scrollTop) return;
  // What is written from below keeps its place by itself.
  if (getComputedStyle(element).flexDirection !== 'column-reverse') {
    element.scrollTop += by;
  }
}
