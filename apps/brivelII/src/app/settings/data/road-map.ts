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
export function nextFeatureIndex(features: RoadMapItem[]): number {
  const firstIncomplete = features.findIndex(({ complete }) => !complete);
  const isAllComplete = firstIncomplete === -1;
  const indexNearEnd = features.length - 2;
  return isAllComplete ? indexNearEnd : firstIncomplete;
}
