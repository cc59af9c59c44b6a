import { isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

/** The events to which a member is or will be invited, as far as the reader can see that. */
export function eventsOfMember(
  events: readonly EventFixture[],
  { userAccountId, addressLabels }: Pick<Contact, 'userAccountId' | 'addressLabels'>,
  labels: ReadonlyMap<number, ContactLabel>,
): EventFixture[] {
  // An event of a section is also for its teams.
  const places = new Set<number>();
  for (const place of addressLabels.filter(isLive)) {
    for (let id = place.contactLabelId; id && !places.has(id);) {
      places.add(id);
      id = labels.get(id)?.parentContactLabelId ?? 0;
    }
  }
  return events.filter(({ contactLabelIds, eventUsersData }) => {
    const invited = eventUsersData?.data ?? [];
    // People who aren't part of an event only see how many people are invited, but not their names.
    const isNamed = !!eventUsersData && !invited.some((user) => user.userAccountId < 0);
    return isNamed
      ? invited.some((user) => user.userAccountId === userAccountId)
      : contactLabelIds.some((id) => places.has(id));
  });
}
