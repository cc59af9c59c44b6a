import { isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

/** The events to which a member is or will be invited, as far as the reader can see that. */
export function eventsOfMember(
  events: readonly EventFixture[],
  { userAccountId, addressLabels }: Pick<Contact, 'userAccountId' | 'addressLabels'>,
  labels: ReadonlyMap<number, ContactLabel>,
): EventFixture[] {
  const teamIds = addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
  // An event of a section is also for its teams.
  const teamAndSectionIds = withParentIds(teamIds, labels);
  return events.filter(({ contactLabelIds, eventUsersData }) => {
    const invited = eventUsersData?.data ?? [];
    // People who aren't part of an event only see how many people are invited, but not their names.
    const hasNames = !!eventUsersData && !invited.some((user) => user.userAccountId < 0);
    if (hasNames) return invited.some((user) => user.userAccountId === userAccountId);
    return contactLabelIds.some((id) => teamAndSectionIds.has(id));
  });
}

/** The ids of these teams, and of all sections to which they belong. */
function withParentIds(
  contactLabelIds: readonly number[],
  labels: ReadonlyMap<number, ContactLabel>,
): ReadonlySet<number> {
  const ids = new Set<number>();
  for (const contactLabelId of contactLabelIds) {
    let id = contactLabelId;
    while (id && !ids.has(id)) {
      ids.add(id);
      id = labels.get(id)?.parentContactLabelId ?? 0;
    }
  }
  return ids;
}
