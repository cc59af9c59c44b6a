import { isUpcoming } from '@common/events';
import type { Member, World } from '../world';
import { returnManagerToEventChat } from './event-chats';
import {
  calendarOf,
  familyIdsOf,
  pushUpdatedInvitees,
  removeCreatorFromTeamEvents,
  sendableEvent,
} from './state';

/** Invites a member who has joined these teams, or was accepted by the club, to the teams’ future events. */
export function inviteToFutureEvents(world: World, member: Member, teamIds: readonly number[]): void {
  if (member.waiting) return;

  const { club } = member;
  for (const teamId of teamIds) {
    const calendar = calendarOf(world, club);
    const newEvents = calendar.addToFutureEvents(member, teamId);
    // The member may already be invited through another role, for example as the parent of a player. The new role may
    // change whether they have to answer.
    const eventsWithNewRole = calendar.changeRoleInFutureEvents(member, teamId);
    for (const event of [...newEvents, ...eventsWithNewRole]) {
      if (calendar.isVisibleToInvitees(event)) {
        world.push('saveEvent', club, { eventFixture: sendableEvent(event) }, familyIdsOf([member]));
      }
      returnManagerToEventChat(calendar, event, member.userAccountId);
    }
  }
}

/**
 * Invites members to an event of a team to which they don’t belong. Matches stay as they are, because everybody on their
 * list is asked to play.
 */
export function inviteGuests(
  world: World,
  club: string,
  eventFixtureId: number,
  userIds: readonly number[],
): void {
  const calendar = calendarOf(world, club);
  const event = calendar.events.get(eventFixtureId);
  if (!event || event.eventType === 'Fixture' || !isUpcoming(event)) return;

  const invitees = calendar.inviteesOf(event);
  for (const userId of new Set(userIds)) {
    const member = world.membership(club, userId);
    if (!member || member.waiting || invitees.has(userId)) continue;

    invitees.set(userId, { ...calendar.addInvitee(event, member), roleInTeam: 'Guest' });
    const changedEvent = calendar.markAsEdited(event);
    world.push('saveEvent', club, { eventFixture: sendableEvent(changedEvent) }, familyIdsOf([member]));
  }
}

/** Updates the team’s future events after a member’s role in it has changed. */
export function updateRoleInFutureEvents(world: World, member: Member, teamId: number): void {
  const calendar = calendarOf(world, member.club);
  removeCreatorFromTeamEvents(calendar, member, teamId);
  for (const event of calendar.changeRoleInFutureEvents(member, teamId)) {
    pushUpdatedInvitees(calendar, event, [member]);
  }
}
