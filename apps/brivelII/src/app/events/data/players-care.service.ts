import { computed, effect, inject, Injectable, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { hasEnded, isCancelled, isExistingEvent } from '@common/events';
import { labelsById, managerLabelIds, managesAnyLabel } from '@common/members';
import { DAY_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';
import { MAX_PLAYERS_IN_CARE, playerIdsInCare } from './invitee-lists';

/**
 * The details are loaded for today's and tomorrow's events, because a phone may have no network from the evening on.
 */
const PRELOADED_PERIOD_MS = 2 * DAY_MS;

/**
 * Loads in advance what coaches have to know of their players beside the pitch, even if they haven't opened the event.
 */
@Injectable({ providedIn: 'root' })
export class PlayersCareService {
  private readonly dates = inject(DateTimeService);
  private readonly eventRights = inject(EventRightsService);
  private readonly questions = inject(ClubRegistrationOptionsService);
  private readonly events = toSignal(inject(EventFixtureService).comingEvents);

  private readonly joinedPlayerIds = computed(() => {
    const today = this.dates.startOfToday();
    const events = this.events()?.filter(
      (event) =>
        event.startDate < today + PRELOADED_PERIOD_MS &&
        !hasEnded(event, today, this.dates.now()) &&
        isExistingEvent(event) &&
        !isCancelled(event) &&
        this.managesTeamOf(event),
    );
    const players = new Set<number>();
    for (const event of events ?? []) {
      const more = playerIdsInCare(event);
      // Somebody with so many players manages a whole section, and is present at few of its events.
      if (players.size + more.length > MAX_PLAYERS_IN_CARE) break;
      for (const player of more) {
        players.add(player);
      }
    }
    return [...players].join();
  });

  constructor() {
    effect(() => {
      this.joinedPlayerIds();
      untracked(() => this.preloadAnswers());
    });
    inject(WebsocketService).reconnected.subscribe(() => this.preloadAnswers());
  }

  private preloadAnswers(): void {
    const players = this.joinedPlayerIds();
    if (players) {
      void this.questions.keepAtHand(players.split(',').map(Number));
    }
  }

  /**
   * Whether the person manages one of the event's teams. Managers of all the club's events are present at few of them.
   */
  private managesTeamOf({ contactLabelIds, eventUserStatus }: EventFixture): boolean {
    const managed = managerLabelIds(this.eventRights.currentUser().addressLabels);
    return (
      /manager/i.test(eventUserStatus?.userType ?? '') ||
      managesAnyLabel(managed, contactLabelIds, labelsById(this.eventRights.allLabels() ?? []))
    );
  }
}
