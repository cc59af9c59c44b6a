/** The visible part from which an element counts as fully visible. It is less than 1 because of rounding. */
const WHOLE = 0.95;

/**
 * Reports the first and last child of a row that are fully visible, at the start and after each change. It needs no
 * `scrollend` event, which older phones don't have. Returns a function to stop it.
 */
export function watchFullyVisible(row: Element, report: (first: number, last: number) => void): () => void {
  const whole = new Set<Element>();
  const watch = (entries: IntersectionObserverEntry[]) => {
    for (const { target, intersectionRatio } of entries) {
      if (intersectionRatio >= WHOLE) {
        whole.add(target);
      } else {
        whole.delete(target);
      }
    }
    const places = [...row.children].flatMap((child, place) => (whole.has(child) ? place : []));
    // While people scroll between two elements, none is fully visible, so report nothing.
    if (places.length) {
      report(places[0]!, places.at(-1)!);
    }
  };
  const observer = new IntersectionObserver(watch, { root: row, threshold: WHOLE });
  for (const child of row.children) {
    observer.observe(child);
  }
  return () => observer.disconnect();
}
