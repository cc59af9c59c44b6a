import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { MINUTE_MS } from '@common/time';
import type { EventFixture, EventUser, EventUserRequest } from '@common/wire/events';
import { replaceOrAddUser } from './invited';

/** How long this service remembers what the server has confirmed. No request is answered later than that. */
const KEPT_FOR_MS = MINUTE_MS;

/**
 * Remembers for a minute what the server has confirmed about a person at an event, such as a new answer. Without this,
 * a late reply to an older request would bring back the old answer.
 */
@Service()
export class ConfirmedPlacesService {
  private readonly places =
    inject(ClubService).createClubState<{ confirmedAt: number; eventUser: EventUser }[]>();

  addPlace(eventUser: EventUser): void {
    const confirmedAt = Date.now();
    const recentPlaces =
      this.places.value?.filter((place) => place.confirmedAt > confirmedAt - KEPT_FOR_MS) ?? [];
    this.places.next([...recentPlaces, { confirmedAt, eventUser }]);
  }

  /** Removes the entry of a person who isn't invited to the event any more. */
  removePlace({ eventFixtureId, targetUserAccountId }: EventUserRequest): void {
    const isOther = ({ eventUser }: { eventUser: EventUser }) =>
      eventUser.eventFixtureId !== eventFixtureId || eventUser.userAccountId !== targetUserAccountId;
    this.places.next(this.places.value?.filter(isOther));
  }

  /** Updates a list of invited people with what the server has confirmed since the list was requested. */
  applyToInvited(eventFixtureId: number, invited: EventUser[], requestedAt: number): EventUser[] {
    return this.placesConfirmedSince(eventFixtureId, requestedAt).reduce(replaceOrAddUser, invited);
  }

  /** Updates an event with what the server has confirmed about the signed-in person since the event was requested. */
  applyToEvent(event: EventFixture, requestedAt: number): EventFixture {
    const signedInId = event.eventUserStatus?.userAccountId;
    const confirmed = this.placesConfirmedSince(event.eventFixtureId, requestedAt);
    const latestPlace = confirmed.filter(({ userAccountId }) => userAccountId === signedInId).at(-1);
    return latestPlace ? { ...event, eventUserStatus: latestPlace } : event;
  }

  private placesConfirmedSince(eventFixtureId: number, time: number): EventUser[] {
    const places = this.places.value ?? [];
    return places
      .filter((place) => place.confirmedAt >= time && place.eventUser.eventFixtureId === eventFixtureId)
      .map(({ eventUser }) => eventUser);
  }
}
