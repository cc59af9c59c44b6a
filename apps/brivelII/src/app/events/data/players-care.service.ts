import { computed, effect, inject, Service, untracked } from '@angular/core';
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

function playerIdsOfEvents(events: readonly EventFixture[]): number[] {
  const playerIds = new Set<number>();
  for (const event of events) {
    const idsOfEvent = playerIdsInCare(event);
    // Somebody with so many players manages a whole section, and is present at few of its events.
    if (playerIds.size + idsOfEvent.length > MAX_PLAYERS_IN_CARE) break;

    for (const id of idsOfEvent) {
      playerIds.add(id);
    }
  }
  return [...playerIds];
}

/**
 * Loads in advance what coaches have to know of their players beside the pitch, even if they haven't opened the event.
 */
@Service()
export class PlayersCareService {
  private readonly dates = inject(DateTimeService);
  private readonly eventRights = inject(EventRightsService);
  private readonly questions = inject(ClubRegistrationOptionsService);
  private readonly events = toSignal(inject(EventFixtureService).comingEvents);

  /** One text with all ids, because an equal text doesn't start the effect below again. */
  private readonly joinedPlayerIds = computed(() => {
    const today = this.dates.startOfToday();
    const nextEvents = this.events()?.filter((event) => this.isSoonAndManaged(event, today));
    return playerIdsOfEvents(nextEvents ?? []).join();
  });

  constructor() {
    effect(() => {
      this.joinedPlayerIds();
      untracked(() => this.preloadAnswers());
    });
    inject(WebsocketService).reconnected.subscribe(() => this.preloadAnswers());
  }

  private isSoonAndManaged(event: EventFixture, today: number): boolean {
    const isSoon = event.startDate < today + PRELOADED_PERIOD_MS;
    const takesPlace = isExistingEvent(event) && !isCancelled(event);
    const isOver = hasEnded(event, today, this.dates.now());
    return isSoon && takesPlace && !isOver && this.managesTeamOf(event);
  }

  private preloadAnswers(): void {
    const joinedPlayerIds = this.joinedPlayerIds();
    if (joinedPlayerIds) {
      const playerIds = joinedPlayerIds.split(',').map(Number);
      void this.questions.preloadAnswers(playerIds);
    }
  }

  /**
   * Whether the person manages one of the event's teams. Managers of all the club's events are present at few of them.
   */
  private managesTeamOf({ contactLabelIds, eventUserStatus }: EventFixture): boolean {
    const isManagerOfEvent = /manager/i.test(eventUserStatus?.userType ?? '');
    if (isManagerOfEvent) return true;

    const managedTeamIds = managerLabelIds(this.eventRights.currentUser().addressLabels);
    const labels = labelsById(this.eventRights.allLabels() ?? []);
    return managesAnyLabel(managedTeamIds, contactLabelIds, labels);
  }
}
