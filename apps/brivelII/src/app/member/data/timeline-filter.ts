import type { TimelineItem } from '@common/wire/manage-club';

/** What the reader can hide: emails, or everything else. */
export type TimelineKind = 'info' | 'email';

/** Removes the hidden kinds of items. Events that concern the whole club are always shown, unless they are emails. */
export function timelineFilter(
  items: readonly TimelineItem[],
  hiddenKinds: ReadonlySet<TimelineKind>,
): TimelineItem[] {
  return items.filter(({ eventType, eventTarget }) => {
    if (eventType === 'email') return !hiddenKinds.has('email');
    return eventTarget === 'club' || !hiddenKinds.has('info');
  });
}
