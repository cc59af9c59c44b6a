import { fullName } from '@common/members';
import { DAY_MS, HOUR_MS } from '@common/time';
import type { EventUser, ResponseType } from '@common/wire/events';
import { Dice } from '../demo/tools';
import type { Member, World } from '../world';
import { createInvitee, invitedRoleOf, type Calendar, type StoredEvent } from './state';

const reasons = ['Working', 'Away that weekend', 'Still injured', 'A wedding. Not mine!'];
const positions = ['Goalkeeper', 'Defender', 'Midfielder', 'Forward'];

/** Whether the demo’s players are selected for a match: for all past matches, and for some within the next week. */
export function hasDemoSelection({ eventType, startDate, contactLabelIds }: StoredEvent): boolean {
  const ahead = startDate - Date.now();
  return (
    eventType === 'Fixture' && (ahead < 0 || (ahead < 7 * DAY_MS && (contactLabelIds[0] ?? 0) % 3 === 0))
  );
}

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
  const places = members.flatMap((member) => {
    const place = createInvitee(event, member);
    const isNew = (invitedRoleOf(event, member)?.addressLabelId ?? 0) > lastDemoRoleId;
    if (isNew || !world.isDemoMember(member)) return event.startDate < Date.now() ? [] : place;
    return { ...seen(answered(event, place, dice)), ...(place.player && castAnswer(world, event, place)) };
  });
  if (hasDemoSelection(event)) {
    pick(event, places);
  }
  return places;
}

/** The share of the invited people who have answered so many days before an event. */
function shareOfAnswers(daysBefore: number): number {
  if (daysBefore < 0) return 0.92;
  if (daysBefore < 8) return 0.6;
  return daysBefore < 15 ? 0.25 : 0.03;
}

/** Makes up an answer. The closer the event, the more people have answered. */
function answered(event: StoredEvent, place: EventUser, dice: Dice): EventUser {
  const daysBefore = (event.startDate - Date.now()) / DAY_MS;
  const eager = shareOfAnswers(daysBefore);
  const isLimited = !!event.responseOptions?.spaces || !!event.stripeProductIds?.length;
  if (place.roleInTeam === 'Guardian' || !dice.chance(isLimited ? 0.25 : eager)) return place;

  const responseType = dice.pick<ResponseType>(['Yes', 'Yes', 'Yes', 'Yes', 'Yes', 'No', 'Maybe']);
  const came = event.eventType !== 'Fixture' && daysBefore < 0 && responseType === 'Yes' && dice.chance(0.9);
  return {
    ...place,
    responseType,
    responseMessage: responseType === 'No' && dice.chance(0.4) ? dice.pick(reasons) : '',
    respondedDate: Math.min(event.startDate, Date.now()) - dice.between(5, 90) * HOUR_MS,
    selected: came ? event.startDate : -1,
  };
}

/** Makes up when somebody last looked at the event. Everybody who has answered has looked, and some others, too. */
function seen(place: EventUser): EventUser {
  const { respondedDate = -1, eventFixtureId, userAccountId } = place;
  const hasLooked = respondedDate > 0 || (eventFixtureId + userAccountId) % 3 === 0;
  return hasLooked ? { ...place, lastViewedDate: Math.max(respondedDate, Date.now() - 40 * HOUR_MS) } : place;
}

/** The answers of certain people in the demo, on which tests and screenshots rely. */
function castAnswer(world: World, { eventType, startDate }: StoredEvent, { userAccountId }: EventUser) {
  const { firstName, lastName } = world.accounts.get(userAccountId) ?? {};
  if (startDate < Date.now()) return {};

  const answer = (responseType: ResponseType | null) => ({
    responseType,
    responseMessage: '',
    respondedDate: responseType ? Date.now() - 30 * HOUR_MS : -1,
  });
  const name = fullName({ firstName, lastName });
  if (name === 'Noor Haddad') {
    const answerToOthers = eventType === 'Social' ? 'Yes' : null;
    return answer(eventType === 'Training' ? 'Maybe' : answerToOthers);
  }
  return name === 'Sami Haddad' ? answer(eventType === 'Fixture' ? 'Yes' : null) : {};
}

function pick(event: StoredEvent, places: EventUser[]) {
  const isOver = event.startDate < Date.now();
  const willing = places.filter(({ player, responseType }) => player && responseType === 'Yes').slice(0, 14);
  for (const [index, place] of willing.entries()) {
    place.selected = demoSelectionTime(event);
    if (isOver || index % 2) {
      place.acknowledgedSelection = place.selected + HOUR_MS / 2;
    }
    place.position = positions[index % positions.length] ?? '';
    if (!index) {
      place.userType = 'captain';
    }
  }
}
