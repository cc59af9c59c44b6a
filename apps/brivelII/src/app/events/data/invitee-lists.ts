import { isDraftSelected, isSelected } from '@common/events';
import type { EventFixture, EventUser } from '@common/wire/events';
import { roleOfUserType } from './event-roles';
import type { InviteSummary } from './invite-summary';
import { answerOrTicket } from './invited';
import type { InviteeRow } from './invitee-order';

export interface InviteeLists {
  /** The players who are selected or drafted for a match, or the people who came to another event. */
  selectedTeam: InviteeRow[];
  /** The invited people who aren't in `selectedTeam`. */
  viewListData: InviteeRow[];
}

const answerGroups = { Yes: 'available', Maybe: 'unknown', No: 'zAvailable' } as const;

/** Divides the invited people into those who are selected or drafted, and all others. */
export function inviteeLists(
  event: Pick<EventFixture, 'eventType'>,
  { invited }: Pick<InviteSummary, 'invited'>,
): InviteeLists {
  const isInTeam = (user: EventUser) => isSelected(user) || isDraftSelected(user);
  const answerGroupOf = (user: EventUser) => answerGroups[answerOrTicket(event, user) ?? 'Maybe'];
  const selectedTeam = invited.filter(isInTeam).map((eventUser) => ({
    eventStatus: 'selected',
    availableStatus: answerGroupOf(eventUser),
    eventUser,
  }));
  const viewListData = invited
    .filter((user) => !isInTeam(user))
    .map((eventUser) => ({ eventStatus: answerGroupOf(eventUser), eventUser }));
  return { selectedTeam, viewListData };
}

export function isPlayer({ player, roleInTeam, userType }: EventUser): boolean {
  // If somebody has a role for this event only, `roleInTeam` contains its translation, so read `userType`.
  const roleInEvent = roleOfUserType(userType);
  if (roleInEvent) return roleInEvent.player;

  // Captains play, too. Somebody who plays for another team has the role "Guest".
  const canBePlayer = !roleInTeam || ['Captain', 'Guest'].includes(roleInTeam);
  return (!!player && canBePlayer) || isPlayerRole(roleInTeam) || isPlayerRole(userType);
}

function isPlayerRole(role: string | null | undefined): boolean {
  return /player/i.test(role ?? '') && !/non-?player/i.test(role ?? '');
}

/** If there are more players than this, nobody can look after all of them. */
export const MAX_PLAYERS_IN_CARE = 60;

/** The players whom coaches look after at an event. Empty if a whole section is invited. */
export function playerIdsInCare({ eventUsersData }: Pick<EventFixture, 'eventUsersData'>): number[] {
  const invited = eventUsersData?.data ?? [];
  const mayCome = (user: EventUser) => isSelected(user) || user.responseType !== 'No';
  const players = invited.filter((user) => user.userAccountId > 0 && isPlayer(user) && mayCome(user));
  if (players.length > MAX_PLAYERS_IN_CARE) return [];
  return players.map(({ userAccountId }) => userAccountId);
}
