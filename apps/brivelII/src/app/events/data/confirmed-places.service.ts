import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { MINUTE_MS } from '@common/time';
import type { EventFixture, EventUser, EventUserRequest } from '@common/wire/events';
import { putUser } from './invited';

/** No question is answered later than that. */
const HOLDS = MINUTE_MS;

/**
 * The places at events that the server confirmed a moment ago. What it was asked before then is often read only
 * afterwards, since several screens share an answer, and would take them back.
 */
@Injectable({ providedIn: 'root' })
export class ConfirmedPlacesService {
  private readonly places = inject(ClubService).createClubState<{ since: number; place: EventUser }[]>();

  add(place: EventUser): void {
    const since = Date.now();
    const recent = this.places.value?.filter((other) => other.since > since - HOLDS) ?? [];
    this.places.next([...recent, { since, place }]);
  }

  /** They were taken out again. */
  forget({ eventFixtureId, targetUserAccountId }: EventUserRequest): void {
    const isOther = ({ place }: { place: EventUser }) =>
      place.eventFixtureId !== eventFixtureId || place.userAccountId !== targetUserAccountId;
    this.places.next(this.places.value?.filter(isOther));
  }

  /** The invited people as they were told, with what was confirmed since somebody asked. */
  inUsers(eventFixtureId: number, users: EventUser[], asked: number): EventUser[] {
    return this.since(eventFixtureId, asked).reduce(putUser, users);
  }

  /** The same for the place of who is signed in, which comes with the event. */
  inEvent(event: EventFixture, asked: number): EventFixture {
    const own = event.eventUserStatus?.userAccountId;
    const places = this.since(event.eventFixtureId, asked).filter((one) => one.userAccountId === own);
    const place = places.at(-1);
    return place ? { ...event, eventUserStatus: place } : event;
  }

  private since(eventFixtureId: number, asked: number): EventUser[] {
    return (this.places.value ?? []).flatMap(({ since, place }) =>
      since >= asked && place.eventFixtureId === eventFixtureId ? place : [],
    );
  }
}
