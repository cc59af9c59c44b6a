/** Rounding leaves a slide a little short of whole. */
const WHOLE = 0.95;

/**
 * Tells the first and the last child of a row that stand whole in sight, now and whenever others do. Older phones tell
 * no end of scrolling. Gives what ends it.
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
    // Between two of them the last report holds.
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
