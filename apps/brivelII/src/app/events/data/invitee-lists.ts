import { currentResponse, isDraftSelected, isSelected } from '@common/events';
import type { EventFixture, EventUser } from '@common/wire/events';
import { fromUserType } from './event-roles';
import type { InviteSummary } from './invite-summary';
import type { InviteeRow } from './invitee-order';

export interface InviteeLists {
  /** The team with its draft, or who came to what is no match. */
  selectedTeam: InviteeRow[];
  /** Everybody else who is invited. */
  viewListData: InviteeRow[];
}

const groups = { Yes: 'available', Maybe: 'unknown', No: 'zAvailable' } as const;

/** An event's invited people as rows: those who are picked, and the others. */
export function inviteeLists({ invited }: Pick<InviteSummary, 'invited'>): InviteeLists {
  const isPicked = (user: EventUser) => isSelected(user) || isDraftSelected(user);
  return {
    selectedTeam: invited.filter(isPicked).map((eventUser) => ({
      eventStatus: 'selected',
      availableStatus: groupOf(eventUser),
      eventUser,
    })),
    viewListData: invited
      .filter((user) => !isPicked(user))
      .map((eventUser) => ({ eventStatus: groupOf(eventUser), eventUser })),
  };
}

function groupOf(user: EventUser): string {
  return groups[currentResponse(user) ?? 'Maybe'];
}

/** Whether somebody counts as a player of the team. */
export function isPlayer({ player, roleInTeam, userType }: EventUser): boolean {
  const plays = (role = '') => /player/i.test(role) && !/non-?player/i.test(role);
  // The role is in the reader's language when it is one for this event.
  const part = fromUserType(userType);
  if (part) return part.player;
  // Players of other teams come as guests.
  const isPlayingAs = !roleInTeam || ['Captain', 'Guest'].includes(roleInTeam);
  return (!!player && isPlayingAs) || plays(roleInTeam) || plays(userType ?? '');
}

/** Nobody looks after more people at once. */
export const MOST_IN_CARE = 60;

/** Whom coaches look after there: nobody, where a whole section is invited. */
export function playersInCare({ eventUsersData }: Pick<EventFixture, 'eventUsersData'>): number[] {
  const mayCome = (user: EventUser) => isSelected(user) || user.responseType !== 'No';
  const players = (eventUsersData?.data ?? []).filter(
    (user) => user.userAccountId > 0 && isPlayer(user) && mayCome(user),
  );
  return players.length > MOST_IN_CARE ? [] : players.map(({ userAccountId }) => userAccountId);
}
