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
 * new events aren't added, but returned as `aside`.
 */
export function mergeEvents(
  known: readonly EventFixture[],
  incoming: readonly EventFixture[],
  knownOnly = false,
): { merged: EventFixture[]; changed: EventFixture[]; aside: EventFixture[] } {
  const arriving = new Map(incoming.map((event) => [event.eventFixtureId, event]));
  const changed: EventFixture[] = [];
  const merged = known.map((event) => {
    const fresh = arriving.get(event.eventFixtureId);
    // This event has left the person's calendar. It stays out of it, even if they view it in a team's calendar.
    if (knownOnly && isWithheld(event)) return event;

    arriving.delete(event.eventFixtureId);
    const replacing = fresh ? mergeNewerEvent(event, fresh) : event;
    if (replacing !== event) {
      changed.push(replacing);
    }
    return replacing;
  });
  const others = [...arriving.values()];
  if (knownOnly) return { merged, changed, aside: others };
  return { merged: [...merged, ...others], changed: [...changed, ...others], aside: [] };
}

/**
 * Replaces an event by the one that the server has sent, unless that is older, which happens if an answer is slow. The
 * server leaves out the list of invited people, so this is kept.
 */
export function mergeNewerEvent(event: Stored<EventFixture>, fresh: Stored<EventFixture>): EventFixture {
  if (fresh === event || fresh.editedDate < event.editedDate) return event;

  // An event that was pushed to all members has no `eventUserStatus`.
  const { eventUserStatus = event.eventUserStatus } = fresh;
  const merged: Stored<EventFixture> = { ...fresh, eventUserStatus };
  // The forecast is only stored on this device. It is kept unless the event has another time or place.
  if (event.weatherNearGame && !fresh.weatherNearGame && hasSameTimeAndVenue(event, fresh)) {
    merged.weatherNearGame = event.weatherNearGame;
  }
  if (event.rowId !== undefined) {
    merged.rowId = event.rowId;
  }
  if (event.meta !== undefined) {
    merged.meta = event.meta;
  }
  const { eventUsersData } = event;
  if (!eventUsersData || fresh.eventUsersData) return merged;

  const data = withUpdatedUser(eventUsersData.data, eventUserStatus);
  return { ...merged, eventUsersData: { ...eventUsersData, data } };
}

const hasSameTimeAndVenue = (event: EventFixture, fresh: EventFixture) =>
  event.matchTime === fresh.matchTime &&
  event.locationAddress?.addressId === fresh.locationAddress?.addressId;

/** Updates one person in the list, and keeps what only the app knows of them. */
export function withUpdatedUser(users: EventUser[], user: EventUser | null | undefined): EventUser[] {
  if (!user) return users;
  return users.map((other) => (other.userAccountId === user.userAccountId ? { ...other, ...user } : other));
}
