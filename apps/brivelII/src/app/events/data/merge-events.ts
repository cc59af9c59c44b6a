import type { Stored } from '@app/session/data/store/schema';
import { isExistingEvent } from '@common/events';
import type { EventFixture, EventUser } from '@common/wire/events';

/**
 * Whether the event has left the person's calendar, for example because it belongs to another team now. The server
 * sends no details of it.
 */
export const isWithheld = (event: EventFixture) => !isExistingEvent(event) && event.creatorId === -1;

/**
 * Merges new events into a list. Returns the list, and the events that are new or different in it. With `knownOnly`,
 * events that aren't in the list yet are only returned as `notAdded`.
 */
export function mergeEvents(
  knownEvents: readonly EventFixture[],
  receivedEvents: readonly EventFixture[],
  { knownOnly = false } = {},
): { merged: EventFixture[]; changed: EventFixture[]; notAdded: EventFixture[] } {
  const remainingById = new Map(receivedEvents.map((event) => [event.eventFixtureId, event]));
  const changed: EventFixture[] = [];
  const merged = knownEvents.map((knownEvent) => {
    // This event has left the person's calendar. It stays out of it, even if they view it in a team's calendar.
    if (knownOnly && isWithheld(knownEvent)) return knownEvent;

    const receivedEvent = remainingById.get(knownEvent.eventFixtureId);
    remainingById.delete(knownEvent.eventFixtureId);
    const mergedEvent = receivedEvent ? mergeNewerEvent(knownEvent, receivedEvent) : knownEvent;
    if (mergedEvent !== knownEvent) {
      changed.push(mergedEvent);
    }
    return mergedEvent;
  });
  const newEvents = [...remainingById.values()];
  if (knownOnly) return { merged, changed, notAdded: newEvents };
  return { merged: [...merged, ...newEvents], changed: [...changed, ...newEvents], notAdded: [] };
}

/**
 * Replaces an event by the one that the server has sent, unless that is older, which happens if an answer is slow. The
 * server leaves out the list of invited people, so this is kept.
 */
export function mergeNewerEvent(
  knownEvent: Stored<EventFixture>,
  receivedEvent: Stored<EventFixture>,
): EventFixture {
  const isOlder = receivedEvent.editedDate < knownEvent.editedDate;
  if (receivedEvent === knownEvent || isOlder) return knownEvent;

  // An event that was pushed to all members has no `eventUserStatus`.
  const { eventUserStatus = knownEvent.eventUserStatus } = receivedEvent;
  const mergedEvent: Stored<EventFixture> = { ...receivedEvent, eventUserStatus };
  const { weatherNearGame, rowId, meta, eventUsersData } = knownEvent;
  // The forecast is only stored on this device. It is kept unless the event has another time or place.
  if (weatherNearGame && !receivedEvent.weatherNearGame && hasSameTimeAndVenue(knownEvent, receivedEvent)) {
    mergedEvent.weatherNearGame = weatherNearGame;
  }
  if (rowId !== undefined) {
    mergedEvent.rowId = rowId;
  }
  if (meta !== undefined) {
    mergedEvent.meta = meta;
  }
  if (eventUsersData && !receivedEvent.eventUsersData) {
    const data = withUpdatedUser(eventUsersData.data, eventUserStatus);
    mergedEvent.eventUsersData = { ...eventUsersData, data };
  }
  return mergedEvent;
}

const hasSameTimeAndVenue = (event: EventFixture, otherEvent: EventFixture) =>
  event.matchTime === otherEvent.matchTime &&
  event.locationAddress?.addressId === otherEvent.locationAddress?.addressId;

/** Updates one person in the list, and keeps what only the app knows of them. */
export function withUpdatedUser(users: EventUser[], updatedUser: EventUser | null | undefined): EventUser[] {
  if (!updatedUser) return users;
  return users.map((user) =>
    user.userAccountId === updatedUser.userAccountId ? { ...user, ...updatedUser } : user,
  );
}
