import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { isExistingEvent } from '@common/events';
import { DAY_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { EventInviteesService } from './event-invitees.service';
import { StoredEventsService } from './stored-events.service';

/** The number of the family's next events whose answers are kept up to date. */
const NEXT_EVENTS_COUNT = 30;
/** The number of last week's matches whose invited people are loaded in advance. */
const RECENT_MATCHES_COUNT = 5;

/** Loads the invited people of some events before a screen needs them. */
@Service()
export class InviteePreloadingService {
  private readonly clubs = inject(ClubService);
  private readonly invitees = inject(EventInviteesService);
  private readonly storedEvents = inject(StoredEventsService);

  /** Loads the invited people of the next events in advance, because coaches need them at grounds without a network. */
  preloadInvited(club: string): void {
    const hasChangedClub = club !== this.clubs.getCurrentClub().club;
    if (hasChangedClub) return;

    for (const { eventFixtureId } of [...this.nextFamilyEvents(), ...this.recentMatchesWithoutInvited()]) {
      this.invitees.loadInviteesSoon(eventFixtureId, { isAhead: true });
    }
  }

  /**
   * Loads again who has answered for the next events. A sync doesn't do this, because it only loads events that have
   * changed.
   */
  reloadAnswers(): void {
    for (const { eventFixtureId } of this.nextFamilyEvents()) {
      this.invitees.loadInviteesSoon(eventFixtureId, { forceReload: true, isAhead: true });
    }
  }

  /** The next events to which somebody of the family is invited. */
  private nextFamilyEvents(): EventFixture[] {
    const yesterday = Date.now() - DAY_MS;
    const isFamilyInvited = ({ eventUsersData, eventUserStatus }: EventFixture) =>
      !!eventUsersData || !!eventUserStatus;
    return this.storedEvents.currentEvents
      .filter((event) => isFamilyInvited(event) && isExistingEvent(event) && event.startDate > yesterday)
      .slice(0, NEXT_EVENTS_COUNT);
  }

  /** Last week's matches whose invited people aren't loaded yet. Many results are entered days after the match. */
  private recentMatchesWithoutInvited(): EventFixture[] {
    const weekAgo = Date.now() - 7 * DAY_MS;
    const yesterday = Date.now() - DAY_MS;
    const isRecentMatch = ({ eventType, startDate }: EventFixture) =>
      eventType === 'Fixture' && startDate > weekAgo && startDate <= yesterday;
    const lacksInvited = ({ eventUserStatus, eventUsersData }: EventFixture) =>
      !!eventUserStatus && !eventUsersData;
    return this.storedEvents.currentEvents
      .filter((event) => isRecentMatch(event) && lacksInvited(event) && isExistingEvent(event))
      .slice(-RECENT_MATCHES_COUNT);
  }
}
