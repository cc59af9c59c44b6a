/** From this share on, an element counts as fully visible. It is less than 1, because browsers round positions. */
const FULLY_VISIBLE_RATIO = 0.95;

/**
 * Reports the first and last child of a row that are fully visible, at the start and after each change. It needs no
 * `scrollend` event, which older phones don't have. Returns a function to stop it.
 */
export function watchFullyVisible(row: Element, report: (first: number, last: number) => void): () => void {
  const visibleChildren = new Set<Element>();
  const updateVisibleChildren = (entries: IntersectionObserverEntry[]) => {
    for (const { target, intersectionRatio } of entries) {
      if (intersectionRatio >= FULLY_VISIBLE_RATIO) {
        visibleChildren.add(target);
      } else {
        visibleChildren.delete(target);
      }
    }
    const visibleIndexes = [...row.children].flatMap((child, index) =>
      visibleChildren.has(child) ? index : [],
    );
    const [first] = visibleIndexes;
    const last = visibleIndexes.at(-1);
    // While people scroll between two elements, none is fully visible, so report nothing.
    if (first !== undefined && last !== undefined) {
      report(first, last);
    }
  };
  const observer = new IntersectionObserver(updateVisibleChildren, {
    root: row,
    threshold: FULLY_VISIBLE_RATIO,
  });
  for (const child of row.children) {
    observer.observe(child);
  }
  return () => observer.disconnect();
}
