import { isCancelled, isExistingEvent, isSelected } from '@common/events';
import type { EventUser } from '@common/wire/events';
import { areaState } from '../area-state';
import { runLater } from '../background';
import type { Session } from '../handlers';
import { ledgerOf } from '../payments/invoices/ledger';
import { soldPlacesByEvent } from '../payments/invoices/places';
import type { Member, TeamRole, World } from '../world';
import { removeFromEventChat } from './event-chats';
import { dutyOf } from './letters';
import { notifyDroppedPlayers, notifyOfLostPeople, removeEventQuestions } from './reminders';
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
 * The next event of these teams to which a member probably wants to come. Many families never answer, but come to every
 * training. So unless `onlyIfAccepted` is set, this also counts if they haven’t said “No”.
 */
function findNextExpectedEvent(
  { world, club }: Session,
  { userAccountId }: Member,
  leftTeamIds: readonly number[],
  onlyIfAccepted = false,
): StoredEvent | undefined {
  const calendar = calendarOf(world, club);
  const soldPlaces = soldPlacesByEvent(calendar);
  const isExpectedAt = (event: StoredEvent) => {
    const invitee = calendar.inviteesOf(event).get(userAccountId);
    const staysInvited = !!soldPlaces.get(event.eventFixtureId)?.paymentTimes.get(userAccountId);
    if (!invitee || staysInvited || !calendar.isVisibleToInvitees(event) || isCancelled(event)) return false;

    const comesWithoutAnswer =
      event.eventType !== 'Social' &&
      invitee.responseType !== 'No' &&
      calendar.isAskedForAnswer(event, invitee);
    return invitee.responseType === 'Yes' || (comesWithoutAnswer && !onlyIfAccepted);
  };
  const [nextEvent] = leftTeamIds
    .flatMap((teamId) => calendar.futureEventsOfTeam(teamId))
    .filter(isExpectedAt)
    .sort((a, b) => a.startDate - b.startDate);
  return nextEvent;
}

/** How long a coach can put somebody back whom they have removed from a team by mistake, before the family is told. */
const LOST_TEAM_NEWS_DELAY_MS = 30_000;

/** The next event of members who have just left its team, as long as their families haven’t been told. */
const untoldEventsOf = areaState(() => new Map<Member, StoredEvent>());

/**
 * Returns a function that tells a member who has left a team if they are no longer invited to its next event. One message
 * is enough for the family to notice. If they were selected for the event, they get another message about it.
 */
export function prepareNewsOfLostTeam(
  session: Session,
  member: Member,
  { teamId }: TeamRole,
  onlyIfAccepted = false,
): () => void {
  const view = new EventView(session);
  const { userAccountId } = member;
  const nextEvent = findNextExpectedEvent(session, member, [teamId], onlyIfAccepted);
  const invitee = nextEvent && view.calendar.inviteesOf(nextEvent).get(userAccountId);
  const isInSquad = nextEvent?.eventType === 'Fixture' && isSelected(invitee);
  return () => {
    if (!nextEvent || isInSquad) return;

    const untoldEvents = untoldEventsOf(session.world);
    untoldEvents.set(member, nextEvent);
    runLater(LOST_TEAM_NEWS_DELAY_MS, () => {
      untoldEvents.delete(member);
      const event = view.calendar.events.get(nextEvent.eventFixtureId);
      const isStillInvited = !!event && view.calendar.inviteesOf(event).has(userAccountId);
      if (event && isExistingEvent(event) && !isStillInvited) {
        sendEventNews(view, session, event, 'withdrawn', { userIds: [userAccountId] });
      }
    });
  };
}

/**
 * Tells a member whom an administrator is about to remove from the club that they are no longer invited to their next
 * event. Their guardians would otherwise only notice that the child isn’t in the app any more. The member may have been
 * taken off the team a moment ago. The club can’t write to them later.
 */
export function reportLostClub(session: Session, member: Member): void {
  const teamIds = member.roles.map(({ teamId }) => teamId);
  const nextEvent =
    findNextExpectedEvent(session, member, teamIds) ?? untoldEventsOf(session.world).get(member);
  if (nextEvent) {
    const userIds = [member.userAccountId];
    sendEventNews(new EventView(session), session, nextEvent, 'withdrawn', { userIds });
  }
}

/** Whether the managers rely on somebody: a selected player, or a person with a task, such as the referee. */
const isNeeded = (invitee: EventUser | undefined): boolean =>
  isSelected(invitee) || !!dutyOf(invitee?.userType ?? '');

function removeFromEvent(calendar: Calendar, event: StoredEvent, members: readonly Member[]): void {
  const invitees = calendar.inviteesOf(event);
  const selectedPlayers = members.filter(({ userAccountId }) => isSelected(invitees.get(userAccountId)));
  const neededPeople = members.filter(({ userAccountId }) => isNeeded(invitees.get(userAccountId)));
  const userIds = members.map(({ userAccountId }) => userAccountId);
  calendar.uninvite(event, userIds);

  const editedEvent = calendar.markAsEdited(event);
  removeFromEventChat(calendar, editedEvent, userIds);
  removeEventQuestions(calendar, editedEvent, familyIdsOf(members));
  pushUpdatedInvitees(calendar, editedEvent, members);
  notifyOfLostPeople(calendar, editedEvent, neededPeople);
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
    if (formerMember && isNeeded(formerInvitee)) {
      notifyOfLostPeople(calendar, event, [formerMember]);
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
