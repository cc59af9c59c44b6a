export interface RoadMapItem {
  heading: string;
  description: string;
  complete: boolean;
  milestone: boolean;
}

/** The page that lists them is laid out for people who edit it. */
export function withoutBlanks(text: string): string {
  return text.trim().replaceAll('\n', '').replace(/\s\s/g, '');
}

/** Where reading begins: at what comes next, or near the end when all is done. */
export function firstOpen(items: RoadMapItem[]): number {
  const next = items.findIndex(({ complete }) => !complete);
  return next < 0 ? items.length - 2 : next;
}
