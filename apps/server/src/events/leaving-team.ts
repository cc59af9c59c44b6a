import { ledgerOf } from '../payments/invoices/ledger';
import type { Member, World } from '../world';
import { removeFromEventChat } from './event-chats';
import { notifyOfLostPlayers, removeEventQuestions } from './reminders';
import {
  Calendar,
  calendarOf,
  eventManagerIdsOf,
  familyIdsOf,
  notifyCalendarListeners,
  sendableEvent,
  StoredEvent,
} from './state';

/**
 * Removes members from a team’s future events, because they have left the team or the club has to accept them again.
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
  const removedInvitees = calendar.uninviteFromFutureEvents(formerMembers, teamId);
  for (const { event, members, selectedPlayers } of removedInvitees) {
    const userIds = members.map(({ userAccountId }) => userAccountId);
    removeFromEventChat(calendar, event, userIds);
    removeEventQuestions(calendar, event, familyIdsOf(members));
    pushUpdatedInvitees(calendar, event, members);
    notifyOfLostPlayers(calendar, event, selectedPlayers);
  }
}

/**
 * Makes open apps load the list of invited people again. This concerns the event’s managers, and the families of these
 * members.
 */
export function pushUpdatedInvitees(
  calendar: Calendar,
  event: StoredEvent,
  members: readonly Member[],
): void {
  const { world, club } = calendar;
  const familyIds = calendar.isVisibleToInvitees(event) ? familyIdsOf(members) : [];
  const receiverIds = [...familyIds, ...eventManagerIdsOf(world, club, event)];
  world.push('pushEventUpdate', club, { eventFixture: sendableEvent(event) }, receiverIds);
}

/** Removes a member who no longer manages a team from the events that they have created for this team. */
export function removeCreatorFromTeamEvents(
  calendar: Calendar,
  { userAccountId }: Member,
  teamId: number,
): void {
  const { world, club } = calendar;
  for (const event of calendar.futureEvents) {
    const { creatorId, contactLabelIds } = event;
    const isOwnEventOfTeam = creatorId === userAccountId && contactLabelIds.includes(teamId);
    const managesEventTeam = () => contactLabelIds.some((id) => world.canManageTeam(club, userAccountId, id));
    if (isOwnEventOfTeam && !managesEventTeam()) {
      calendar.removeCreator(event);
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
