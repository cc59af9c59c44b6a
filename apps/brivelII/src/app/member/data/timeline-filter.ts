import type { TimelineItem } from '@common/wire/manage-club';

/** What the reader can hide: emails, or everything else. */
export type TimelineKind = 'info' | 'email';

/** Removes the hidden kinds of items. Events that concern the whole club are always shown, unless they are emails. */
export function timelineFilter(
  items: readonly TimelineItem[],
  hidden: ReadonlySet<TimelineKind>,
): TimelineItem[] {
  return items.filter(({ eventType, eventTarget }) =>
    eventType === 'email' ? !hidden.has('email') : !hidden.has('info') || eventTarget === 'club',
  );
}
