import type { EventUser } from '@common/wire/events';
import type { Member, TeamRole } from '../world';
import type { StoredEvent } from './state';

/**
 * Whether somebody is only invited as the guardian of a child, and doesn’t have to answer for themselves. At social
 * events, guardians are invited like everybody else.
 */
export const isInvitedAsGuardian = (
  { eventType }: Pick<StoredEvent, 'eventType'>,
  { roleInTeam, userType }: EventUser,
): boolean => eventType !== 'Social' && roleInTeam === 'Guardian' && !userType;

/**
 * The role for which a member is invited. Somebody who plays in one invited team, and has a child in another, is
 * invited as a player.
 */
export function invitedRoleOf(
  { contactLabelIds }: Pick<StoredEvent, 'contactLabelIds'>,
  { roles }: Pick<Member, 'roles'>,
): TeamRole | undefined {
  const invitedRoles = roles.filter(({ teamId }) => contactLabelIds.includes(teamId));
  const ownRole =
    invitedRoles.find(({ isPlayer }) => isPlayer) ?? invitedRoles.find(({ name }) => name !== 'Guardian');
  return ownRole ?? invitedRoles[0] ?? roles[0];
}

/** Creates a member’s entry in the list of an event, without an answer. */
export function createInvitee(
  event: Pick<StoredEvent, 'eventFixtureId' | 'contactLabelIds'>,
  member: Pick<Member, 'userAccountId' | 'roles'>,
): EventUser {
  const { eventFixtureId } = event;
  const { userAccountId } = member;
  const role = invitedRoleOf(event, member);
  return {
    eventUserId: eventFixtureId * 10_000 + (userAccountId % 10_000),
    eventFixtureId,
    userAccountId,
    responseType: null,
    responseMessage: '',
    respondedDate: -1,
    selected: -1,
    draftSelection: -1,
    acknowledgedSelection: -1,
    userType: null,
    roleInTeam: role?.name ?? 'Guest',
    player: !!role?.isPlayer,
    position: '',
    lastViewedDate: -1,
  };
}

/**
 * Updates an invitation after a member’s role in the invited teams has changed. A special role that the member has only
 * at this event stays.
 */
export function withTeamRole(event: StoredEvent, member: Member, invitee: EventUser): EventUser {
  const { roleInTeam, player } = createInvitee(event, member);
  if (roleInTeam === invitee.roleInTeam) return invitee;

  return { ...invitee, roleInTeam, player: invitee.userType ? invitee.player : player };
}
