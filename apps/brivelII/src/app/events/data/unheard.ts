import { receivesMessages } from '@app/contacts/data/hears';
import { isLive, labelsById, withDescendantLabels } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

/**
 * Counts the invited people whom the club can't reach, apart from the person who invites them. `isNobody` is true if
 * nobody else is invited, for example to an event of a new team.
 */
export function countUnreachable(
  { contactLabelIds, eventType, eventUsersData }: EventFixture,
  members: readonly Contact[],
  labels: readonly ContactLabel[],
  ownId: number,
): { count: number; isAll: boolean; isNobody: boolean } {
  const asked =
    eventType === 'Social'
      ? withDescendantLabels(contactLabelIds, labelsById(labels.filter(isLive)))
      : new Set(contactLabelIds);
  const known = new Set(eventUsersData?.data.map(({ userAccountId }) => userAccountId));
  const invited = members.filter(
    ({ userAccountId, addressLabels }) =>
      userAccountId !== ownId &&
      (known.has(userAccountId) ||
        addressLabels.some((place) => isLive(place) && asked.has(place.contactLabelId))),
  );
  const byId = new Map(members.map((member) => [member.userAccountId, member]));
  const unheard = invited.filter((member) => !receivesMessages(member, (id) => byId.get(id)));
  const isNobody = !invited.length;
  return { count: unheard.length, isAll: !isNobody && unheard.length === invited.length, isNobody };
}
