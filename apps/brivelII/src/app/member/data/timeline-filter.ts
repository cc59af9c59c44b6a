import type { TimelineItem } from '@common/wire/manage-club';

/** What a reader wants to leave out: e-mails, or all that isn't one. */
export type TimelineKind = 'info' | 'email';

/** What concerns the whole club stays, unless it is an e-mail. */
export function timelineFilter(
  items: readonly TimelineItem[],
  hidden: ReadonlySet<TimelineKind>,
): TimelineItem[] {
  return items.filter(({ eventType, eventTarget }) =>
    eventType === 'email' ? !hidden.has('email') : !hidden.has('info') || eventTarget === 'club',
  );
}
