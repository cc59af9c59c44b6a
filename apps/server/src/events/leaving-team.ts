import { isSelected } from '@common/events';
import { areaState } from '../area-state';
import type { Session } from '../handlers';
import { ledgerOf } from '../payments/invoices/ledger';
import { soldPlacesByEvent } from '../payments/invoices/places';
import type { Member, World } from '../world';
import { removeFromEventChat } from './event-chats';
import { notifyDroppedPlayers, notifyOfLostPlayers, removeEventQuestions } from './reminders';
import {
  type Calendar,
  calendarOf,
  eventManagerIdsOf,
  familyIdsOf,
  notifyCalendarListeners,
  openedCalendars,
  pushUpdatedInvitees,
  removeCreatorFromTeamEvents,
  sendableEvent,
  type StoredEvent,
} from './state';
import { sendEventNews } from './tell';
import { EventView } from './view';

/**
 * Removes members from a team’s future events, because they have left the team or the club has to accept them again.
 * Guests stay, and so do people who have paid or are on another invited team.
 */
export function removeFromFutureEvents(
  world: World,
  club: string,
  formerMembers: readonly Member[],
  teamId: number,
): void {
  const calendar = calendarOf(world, club);
  for (const member of formerMembers) {
    removeCreatorFromTeamEvents(calendar, member, teamId);
  }
  const soldPlaces = soldPlacesByEvent(calendar);
  for (const event of calendar.futureEventsOfTeam(teamId)) {
    const paymentTimes = soldPlaces.get(event.eventFixtureId)?.paymentTimes;
    const removedMembers = formerMembers.filter((member) => {
      const hasPaid = !!paymentTimes?.get(member.userAccountId);
      return calendar.hasLostInvitation(event, member) && !hasPaid;
    });
    if (removedMembers.length) {
      removeFromEvent(calendar, event, removedMembers);
    }
  }
}

/**
 * The team’s next event for which a member has said “Yes”. Undefined if this is a match for which they are selected,
 * because they get another message about it.
 */
export function findNextAcceptedEvent(
  { world, club }: Session,
  { userAccountId }: Member,
  teamId: number,
): StoredEvent | undefined {
  const calendar = calendarOf(world, club);
  const inviteeOf = (event: StoredEvent) => calendar.inviteesOf(event).get(userAccountId);
  const [nextEvent] = calendar
    .futureEventsOfTeam(teamId)
    .filter((event) => inviteeOf(event)?.responseType === 'Yes')
    .sort((a, b) => a.startDate - b.startDate);
  const isInSquad = nextEvent?.eventType === 'Fixture' && isSelected(inviteeOf(nextEvent));
  return isInSquad ? undefined : nextEvent;
}

/** Tells a member who has just left a team if they are no longer invited to this event. */
export function reportLostInvitation(
  session: Session,
  { userAccountId }: Member,
  event: StoredEvent | undefined,
): void {
  const view = new EventView(session);
  const isStillInvited = !!event && view.calendar.inviteesOf(event).has(userAccountId);
  if (event && !isStillInvited) {
    sendEventNews(view, session, event, 'withdrawn', { userIds: [userAccountId] });
  }
}

function removeFromEvent(calendar: Calendar, event: StoredEvent, members: readonly Member[]): void {
  const invitees = calendar.inviteesOf(event);
  const selectedPlayers = members.filter(({ userAccountId }) => isSelected(invitees.get(userAccountId)));
  const userIds = members.map(({ userAccountId }) => userAccountId);
  calendar.uninvite(event, userIds);

  const editedEvent = calendar.markAsEdited(event);
  removeFromEventChat(calendar, editedEvent, userIds);
  removeEventQuestions(calendar, editedEvent, familyIdsOf(members));
  pushUpdatedInvitees(calendar, editedEvent, members);
  notifyOfLostPlayers(calendar, editedEvent, selectedPlayers);
  notifyDroppedPlayers(calendar, editedEvent, selectedPlayers);
}

/**
 * After the first call, members who leave the club are also removed from its future events. Further calls change
 * nothing.
 */
export const startRemovingFormerMembers = areaState((world) => {
  world.memberLeftListeners.push((club, userAccountId, formerMember) => {
    const calendar = openedCalendars(world).find((openedCalendar) => openedCalendar.club === club);
    if (calendar) {
      removeFormerClubMember(calendar, userAccountId, formerMember);
    }
  });
  return {};
});

/** Removes somebody who has left the club from all future events, unless they have paid. */
function removeFormerClubMember(calendar: Calendar, userAccountId: number, formerMember?: Member): void {
  const soldPlaces = soldPlacesByEvent(calendar);
  for (const event of calendar.futureEvents) {
    if (event.creatorId === userAccountId) {
      calendar.removeCreator(event);
    }
    const hasPaid = !!soldPlaces.get(event.eventFixtureId)?.paymentTimes.get(userAccountId);
    if (hasPaid) continue;

    const formerInvitee = calendar.deleteInvitee(event, userAccountId);
    if (formerMember && isSelected(formerInvitee)) {
      notifyOfLostPlayers(calendar, event, [formerMember]);
    }
  }
}

/** Deletes the future events of a team to which no other team is invited, and cancels payments for them. */
export function deleteFutureEventsOnlyForTeam(world: World, club: string, teamId: number): void {
  const calendar = calendarOf(world, club);
  const eventsOnlyForTeam = calendar.futureEvents.filter(
    ({ contactLabelIds }) => contactLabelIds.length === 1 && contactLabelIds.includes(teamId),
  );
  const deletedDate = Date.now();
  for (const event of eventsOnlyForTeam) {
    deleteEventOfTeam(calendar, event, deletedDate);
  }
  const deletedIds = new Set(eventsOnlyForTeam.map(({ eventFixtureId }) => eventFixtureId));
  ledgerOf(world)(club).cancelPayments(({ eventFixtureId }) => deletedIds.has(eventFixtureId));
}

/** Removes a deleted team from future events that are also for other teams. Past events stay as they are. */
export function removeTeamFromFutureEvents(world: World, club: string, teamId: number): void {
  const calendar = calendarOf(world, club);
  const teamEvents = calendar.futureEvents.filter(({ contactLabelIds }) => contactLabelIds.includes(teamId));
  for (const event of teamEvents) {
    const contactLabelIds = event.contactLabelIds.filter((id) => id !== teamId);
    calendar.events.set(event.eventFixtureId, { ...event, contactLabelIds, editedDate: Date.now() });
  }
  notifyCalendarListeners(calendar);
}

function deleteEventOfTeam(calendar: Calendar, event: StoredEvent, deletedDate: number): void {
  const { world, club, events } = calendar;
  const deletedEvent = { ...event, deletedDate, editedDate: deletedDate };
  events.set(event.eventFixtureId, deletedEvent);
  removeEventQuestions(calendar, deletedEvent);

  const inviteeIds = calendar.isVisibleToInvitees(event) ? [...calendar.inviteesOf(event).keys()] : [];
  const guardianIds = inviteeIds.flatMap((id) => world.membership(club, id)?.guardianIds ?? []);
  const receiverIds = [...inviteeIds, ...guardianIds, ...eventManagerIdsOf(world, club, event)];
  world.push('saveEvent', club, { eventFixture: sendableEvent(deletedEvent) }, receiverIds);
}
