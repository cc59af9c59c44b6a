import { isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

/** The events to which a member is invited, or will be, as far as that is known here. */
export function eventsOfMember(
  events: readonly EventFixture[],
  { userAccountId, addressLabels }: Pick<Contact, 'userAccountId' | 'addressLabels'>,
  labels: ReadonlyMap<number, ContactLabel>,
): EventFixture[] {
  // A section's event is for the teams below it.
  const places = new Set<number>();
  for (const place of addressLabels.filter(isLive)) {
    for (let id = place.contactLabelId; id && !places.has(id);) {
      places.add(id);
      id = labels.get(id)?.parentContactLabelId ?? 0;
    }
  }
  return events.filter(({ contactLabelIds, eventUsersData }) => {
    const invited = eventUsersData?.data ?? [];
    // People with no part in an event are told how many are invited, but not who.
    const isNamed = !!eventUsersData && !invited.some((user) => user.userAccountId < 0);
    return isNamed
      ? invited.some((user) => user.userAccountId === userAccountId)
      : contactLabelIds.some((id) => places.has(id));
  });
}
