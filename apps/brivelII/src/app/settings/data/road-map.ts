export interface RoadMapItem {
  heading: string;
  description: string;
  complete: boolean;
  milestone: boolean;
}

/** Removes the line breaks and indentation of the page with the roadmap. */
export function withoutBlanks(text: string): string {
  return text.trim().replaceAll('\n', '').replace(/\s\s/g, '');
}

/** Returns the index of the first feature that isn't complete. If all are complete, returns one near the end. */
export function nextFeatureIndex(items: RoadMapItem[]): number {
  const next = items.findIndex(({ complete }) => !complete);
  return next < 0 ? items.length - 2 : next;
}
