import { receivesMessages } from '@app/contacts/data/receives-messages';
import { isLive, labelsById, withDescendantLabels } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

/**
 * Counts the invited people whom the club can't reach, apart from the person who invites them. `isNobody` is true if
 * nobody else is invited, for example to an event of a new team.
 */
export function countUnreachable(
  event: EventFixture,
  members: readonly Contact[],
  labels: readonly ContactLabel[],
  ownId: number,
): { count: number; isAll: boolean; isNobody: boolean } {
  const teamIds = invitedTeamIds(event, labels);
  const invitedIds = new Set(event.eventUsersData?.data.map(({ userAccountId }) => userAccountId));
  const isInvited = ({ userAccountId, addressLabels }: Contact) =>
    invitedIds.has(userAccountId) ||
    addressLabels.some((teamRole) => isLive(teamRole) && teamIds.has(teamRole.contactLabelId));
  const invited = members.filter((member) => member.userAccountId !== ownId && isInvited(member));

  const membersById = new Map(members.map((member) => [member.userAccountId, member]));
  const unreachable = invited.filter((member) => !receivesMessages(member, (id) => membersById.get(id)));
  const isNobody = !invited.length;
  const isAll = !isNobody && unreachable.length === invited.length;
  return { count: unreachable.length, isAll, isNobody };
}

/** Only a social of a section is also for the teams below it. */
function invitedTeamIds(
  { contactLabelIds, eventType }: EventFixture,
  labels: readonly ContactLabel[],
): ReadonlySet<number> {
  if (eventType !== 'Social') return new Set(contactLabelIds);
  return withDescendantLabels(contactLabelIds, labelsById(labels.filter(isLive)));
}
