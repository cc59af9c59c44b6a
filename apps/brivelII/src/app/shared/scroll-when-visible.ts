/** Scrolls to an element as soon as it has a size. A modal often loads its content before it becomes visible. */
export function scrollWhenVisible(element: Element, options?: ScrollIntoViewOptions): void {
  const sizeObserver = new ResizeObserver(() => {
    if (!element.clientHeight) return;
    element.scrollIntoView(options);
    sizeObserver.disconnect();
  });
  sizeObserver.observe(element);
}
