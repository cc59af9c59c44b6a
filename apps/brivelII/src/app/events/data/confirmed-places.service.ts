import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { MINUTE_MS } from '@common/time';
import type { EventFixture, EventUser, EventUserRequest } from '@common/wire/events';
import { putUser } from './invited';

/** How long confirmed places are kept. No request is answered later than that. */
const KEPT_FOR_MS = MINUTE_MS;

/**
 * Keeps the places at events that the server has just confirmed. An answer to an older request, which several screens
 * may share, would otherwise overwrite them.
 */
@Injectable({ providedIn: 'root' })
export class ConfirmedPlacesService {
  private readonly places = inject(ClubService).createClubState<{ since: number; place: EventUser }[]>();

  addPlace(place: EventUser): void {
    const since = Date.now();
    const recent = this.places.value?.filter((other) => other.since > since - KEPT_FOR_MS) ?? [];
    this.places.next([...recent, { since, place }]);
  }

  /** Drops the place of somebody who was removed from an event. */
  removePlace({ eventFixtureId, targetUserAccountId }: EventUserRequest): void {
    const isOther = ({ place }: { place: EventUser }) =>
      place.eventFixtureId !== eventFixtureId || place.userAccountId !== targetUserAccountId;
    this.places.next(this.places.value?.filter(isOther));
  }

  /** Updates a list of invited people with the places that were confirmed after it was requested (`asked`). */
  applyToInvited(eventFixtureId: number, users: EventUser[], asked: number): EventUser[] {
    return this.placesConfirmedSince(eventFixtureId, asked).reduce(putUser, users);
  }

  /** Updates the signed-in person's own place, which is part of the event, in the same way as the list. */
  applyToEvent(event: EventFixture, asked: number): EventFixture {
    const own = event.eventUserStatus?.userAccountId;
    const places = this.placesConfirmedSince(event.eventFixtureId, asked).filter(
      (one) => one.userAccountId === own,
    );
    const place = places.at(-1);
    return place ? { ...event, eventUserStatus: place } : event;
  }

  private placesConfirmedSince(eventFixtureId: number, asked: number): EventUser[] {
    return (this.places.value ?? []).flatMap(({ since, place }) =>
      since >= asked && place.eventFixtureId === eventFixtureId ? place : [],
    );
  }
}
