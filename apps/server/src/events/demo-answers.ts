import { fullName } from '@common/members';
import { DAY_MS, HOUR_MS } from '@common/time';
import type { EventType, EventUser, ResponseType } from '@common/wire/events';
import { Dice } from '../demo/tools';
import type { Member, World } from '../world';
import { createInvitee, invitedRoleOf } from './invitees';
import type { Calendar, StoredEvent } from './state';

const declineReasons = ['Working', 'Away that weekend', 'Still injured', 'A wedding. Not mine!'];
const positions = ['Goalkeeper', 'Defender', 'Midfielder', 'Forward'];
const MAX_SELECTED_PLAYERS = 14;

/** Whether the demo’s players are selected for a match: for all past matches, and for some within the next week. */
export function hasDemoSelection({ eventType, startDate, contactLabelIds }: StoredEvent): boolean {
  if (eventType !== 'Fixture') return false;

  const timeUntilMatch = startDate - Date.now();
  const isPast = timeUntilMatch < 0;
  const isWithinWeek = timeUntilMatch < 7 * DAY_MS;
  const [teamId = 0] = contactLabelIds;
  const isTeamSelectedEarly = teamId % 3 === 0;
  return isPast || (isWithinWeek && isTeamSelectedEarly);
}

/** When the players of a match were selected: two days before it, but at least an hour ago. */
export const demoSelectionTime = ({ startDate }: StoredEvent) =>
  Math.min(startDate - 2 * DAY_MS, Date.now() - HOUR_MS);

/**
 * Makes up who is invited to an event of the demo and what they answered, the same at every start. People who joined
 * the team after the demo data was created haven’t answered.
 */
export function createDemoInvitees(
  { world, lastDemoRoleId }: Calendar,
  event: StoredEvent,
  members: Member[],
): EventUser[] {
  const dice = new Dice(event.eventFixtureId * 31);
  const isPast = event.startDate < Date.now();
  const invitees = members.flatMap((member) => {
    const invitee = createInvitee(event, member);
    const roleId = invitedRoleOf(event, member)?.addressLabelId ?? 0;
    const isFromDemoData = world.isDemoMember(member) && roleId <= lastDemoRoleId;
    if (isFromDemoData) return withDemoAnswer(world, event, invitee, dice);

    return isPast ? [] : invitee;
  });
  if (hasDemoSelection(event)) {
    selectPlayers(event, invitees);
  }
  return invitees;
}

function withDemoAnswer(world: World, event: StoredEvent, invitee: EventUser, dice: Dice): EventUser {
  const answeredInvitee = withLastView(withRandomAnswer(event, invitee, dice));
  const fixedAnswer = invitee.player ? fixedAnswerOf(world, event, invitee) : undefined;
  return { ...answeredInvitee, ...fixedAnswer };
}

/** The share of invited people who have answered this many days before an event, from 0 to 1. */
function shareOfAnswers(daysBefore: number): number {
  if (daysBefore < 0) return 0.92;
  if (daysBefore < 8) return 0.6;
  return daysBefore < 15 ? 0.25 : 0.03;
}

/** Makes up an answer. The closer the event, the more people have answered. */
function withRandomAnswer(event: StoredEvent, invitee: EventUser, dice: Dice): EventUser {
  const daysBefore = (event.startDate - Date.now()) / DAY_MS;
  const hasLimitedPlaces = !!event.responseOptions?.spaces || !!event.stripeProductIds?.length;
  const answerProbability = hasLimitedPlaces ? 0.25 : shareOfAnswers(daysBefore);
  const hasAnswered = invitee.roleInTeam !== 'Guardian' && dice.chance(answerProbability);
  if (!hasAnswered) return invitee;

  const responseType = dice.pick<ResponseType>(['Yes', 'Yes', 'Yes', 'Yes', 'Yes', 'No', 'Maybe']);
  const hasAttendanceList = event.eventType !== 'Fixture' && daysBefore < 0;
  const wasPresent = hasAttendanceList && responseType === 'Yes' && dice.chance(0.9);
  const givesReason = responseType === 'No' && dice.chance(0.4);
  return {
    ...invitee,
    responseType,
    responseMessage: givesReason ? dice.pick(declineReasons) : '',
    respondedDate: Math.min(event.startDate, Date.now()) - dice.between(5, 90) * HOUR_MS,
    selected: wasPresent ? event.startDate : -1,
  };
}

/** Makes up when somebody last looked at the event. Everybody who has answered has looked, and some others, too. */
function withLastView(invitee: EventUser): EventUser {
  const { respondedDate = -1, eventFixtureId, userAccountId } = invitee;
  const hasAnswered = respondedDate > 0;
  const isOneInThree = (eventFixtureId + userAccountId) % 3 === 0;
  if (!hasAnswered && !isOneInThree) return invitee;

  return { ...invitee, lastViewedDate: Math.max(respondedDate, Date.now() - 40 * HOUR_MS) };
}

/** The answers of certain people in the demo to future events. Tests and screenshots rely on them. */
const fixedAnswers: Record<string, Record<EventType, ResponseType | null>> = {
  'Noor Haddad': { Fixture: null, Training: 'Maybe', Social: 'Yes' },
  'Sami Haddad': { Fixture: 'Yes', Training: null, Social: null },
};

function fixedAnswerOf(
  world: World,
  { eventType, startDate }: StoredEvent,
  { userAccountId }: EventUser,
): Partial<EventUser> | undefined {
  const { firstName, lastName } = world.accounts.get(userAccountId) ?? {};
  const answers = fixedAnswers[fullName({ firstName, lastName })];
  const isPast = startDate < Date.now();
  if (isPast || !answers) return undefined;

  const responseType = answers[eventType];
  const respondedDate = responseType ? Date.now() - 30 * HOUR_MS : -1;
  return { responseType, responseMessage: '', respondedDate };
}

/** Selects the first players who have accepted. The first of them is the captain. */
function selectPlayers(event: StoredEvent, invitees: EventUser[]) {
  const isPast = event.startDate < Date.now();
  const selectedPlayers = invitees
    .filter(({ player, responseType }) => player && responseType === 'Yes')
    .slice(0, MAX_SELECTED_PLAYERS);
  for (const [index, player] of selectedPlayers.entries()) {
    player.selected = demoSelectionTime(event);
    player.position = positions[index % positions.length] ?? '';
    const hasConfirmed = isPast || index % 2 === 1;
    if (hasConfirmed) {
      player.acknowledgedSelection = player.selected + HOUR_MS / 2;
    }
    const isCaptain = index === 0;
    if (isCaptain) {
      player.userType = 'captain';
    }
  }
}
