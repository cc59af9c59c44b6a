import type { Stored } from '@app/session/data/store/schema';
import { isExistingEvent } from '@common/events';
import type { EventFixture, EventUser } from '@common/wire/events';

/** The server says only that it is in the person's calendar no more, such as a draft, or another team's. */
export const isWithheld = (event: EventFixture) => !isExistingEvent(event) && event.creatorId === -1;

/** The merged list, what is new or different in it, and with `knownOnly` what was left out of it. */
export function mergeEvents(
  known: readonly EventFixture[],
  incoming: readonly EventFixture[],
  knownOnly = false,
): { merged: EventFixture[]; changed: EventFixture[]; aside: EventFixture[] } {
  const arriving = new Map(incoming.map((event) => [event.eventFixtureId, event]));
  const changed: EventFixture[] = [];
  const merged = known.map((event) => {
    const fresh = arriving.get(event.eventFixtureId);
    // Whoever looks at it in a team's calendar hasn't got it back in their own.
    if (knownOnly && isWithheld(event)) return event;

    arriving.delete(event.eventFixtureId);
    const replacing = fresh ? inPlaceOf(event, fresh) : event;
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
 * The newer of two records of an event. An answer that was long under way may be the older one. The server sends an
 * event with the place of who asks but without the other invited people, so those stay.
 */
export function inPlaceOf(event: Stored<EventFixture>, fresh: Stored<EventFixture>): EventFixture {
  if (fresh === event || fresh.editedDate < event.editedDate) return event;

  // What is pushed to everybody names nobody's place.
  const { eventUserStatus = event.eventUserStatus } = fresh;
  const merged: Stored<EventFixture> = { ...fresh, eventUserStatus };
  // The forecast is the device's own, and holds as long as the event takes place there and then.
  if (event.weatherNearGame && !fresh.weatherNearGame && isThereAndThen(event, fresh)) {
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

  const data = withUser(eventUsersData.data, eventUserStatus);
  return { ...merged, eventUsersData: { ...eventUsersData, data } };
}

const isThereAndThen = (event: EventFixture, fresh: EventFixture) =>
  event.matchTime === fresh.matchTime &&
  event.locationAddress?.addressId === fresh.locationAddress?.addressId;

/** The list with a newer record of one person. What only the app knows of them stays. */
export function withUser(users: EventUser[], user: EventUser | null | undefined): EventUser[] {
  if (!user) return users;
  return users.map((other) => (other.userAccountId === user.userAccountId ? { ...other, ...user } : other));
}
