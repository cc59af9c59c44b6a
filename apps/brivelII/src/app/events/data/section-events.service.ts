import { computed, inject, Service, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ClubService } from '@app/session/data/club.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import { isExistingEvent } from '@common/events';
import { labelsById, withDescendantLabels } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { EventFixture, EventType } from '@common/wire/events';
import { filterEvents } from './calendar-filter';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';
import { inCalendarOrder } from './event-order';
import { EventRightsService } from './event-rights.service';
import { EventUserMapService } from './event-user-map.service';
import { PendingAnswersService } from './pending-answers.service';
import {
  earlierRangeStart,
  type EventRange,
  initialRange,
  joinRanges,
  laterRangeEnd,
  missingPart,
} from './section-window';

/** After this time, the events are loaded again. */
const EVENTS_VALID_MS = 30 * MINUTE_MS;

/**
 * All events of some teams and the teams below them between two dates, no matter who is invited. Each list provides its
 * own instance.
 */
@Service({ autoProvided: false })
export class SectionEventsService {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly loader = inject(LoaderService);

  /** The ids of the teams. Empty for the whole club. */
  readonly contactLabelIds = signal<readonly number[]>([]);
  /** The types of events to show. Empty for all types. */
  readonly eventTypes = signal<readonly EventType[]>([]);

  /** The dates between which events are loaded. Undefined until then. */
  readonly loadedRange = signal<EventRange | undefined>(undefined);
  private loadedAt = 0;
  /**
   * Whether only the events on this device are shown, because there is no network. Most of them are the person's own.
   */
  readonly hasOnlyStoredEvents = signal(false);

  private readonly clubEvents = toSignal(inject(EventUserMapService).getClubCalendarEvents(), {
    requireSync: true,
  });
  private readonly pendingAnswers = inject(PendingAnswersService);
  private readonly pendingChanges = toSignal(this.pendingAnswers.changesByEvent);
  private readonly calendarFilter = toSignal(this.eventUtils.filterEvents);
  /** Whether the person's filter applies. Phones have no room to say what is hidden, so they show everything. */
  readonly usesFilter = signal(true);
  readonly filter = computed(() => (this.usesFilter() ? this.calendarFilter() : undefined));
  /** The chosen teams and all teams below them, from every season. */
  private readonly visibleTeamIds = computed(() =>
    withDescendantLabels(this.contactLabelIds(), labelsById(this.eventRights.allLabels() ?? [])),
  );
  /** The events to show. Undefined until the events and the teams are loaded. */
  readonly viewEvents = computed(() => {
    const range = this.loadedRange();
    if (!range || !this.eventRights.allLabels()) return undefined;

    const teamIds = this.visibleTeamIds();
    const types = this.eventTypes();
    const isVisible = (event: EventFixture) => {
      const isInRange = event.startDate >= range.from && event.startDate <= range.to;
      const hasType = !types.length || types.includes(event.eventType);
      const hasTeam = !teamIds.size || event.contactLabelIds.some((id) => teamIds.has(id));
      return isExistingEvent(event) && isInRange && hasType && hasTeam;
    };
    const visibleEvents = [...this.clubEvents().values()].filter(isVisible);
    // `applyToEvent` doesn't read a signal, so compute this again when the unconfirmed answers change.
    this.pendingChanges();
    const withAnswers = visibleEvents.map((event) => this.pendingAnswers.applyToEvent(event));
    return inCalendarOrder(this.eventUtils.filterDraftEvents(withAnswers, this.eventRights.currentUser()));
  });
  /** The events that the person's filter doesn't hide. */
  readonly rows = computed(() => filterEvents(this.viewEvents(), this.filter()));

  /** Loads the events around today and the given date again. Returns false if that fails. */
  async reloadEvents(date = Date.now()): Promise<boolean> {
    const month = this.dates.fromMillis(date);
    const monthRange = { from: month.startOf('month').toMillis(), to: month.endOf('month').toMillis() };
    const range = joinRanges(monthRange, initialRange(Date.now(), this.dates));
    return this.fetchRange(range, range, { replacesLoadedRange: true });
  }

  isStale(): boolean {
    return !!this.loadedRange() && Date.now() - this.loadedAt > EVENTS_VALID_MS;
  }

  /**
   * Loads another month in the past, or all months back to `until`. Returns how many more events are shown, or false if
   * that fails.
   */
  async loadEarlier(until = Infinity): Promise<number | false> {
    const loadedRange = this.loadedRange();
    if (!loadedRange) return false;

    const from = Math.min(earlierRangeStart(loadedRange.from, this.dates), this.startOfMonth(until));
    return this.loadMoreRows({ from, to: loadedRange.from }, { ...loadedRange, from });
  }

  /** Loads another month in the future, or all months up to `until`. */
  async loadFuture(until = 0): Promise<number | false> {
    const loadedRange = this.loadedRange();
    if (!loadedRange) return false;

    const endOfMonth = this.dates.fromMillis(until).endOf('month').toMillis();
    const to = Math.max(laterRangeEnd(loadedRange.to, this.dates), endOfMonth);
    return this.loadMoreRows({ from: loadedRange.to, to }, { ...loadedRange, to });
  }

  /**
   * Loads the events of these days, unless they are already loaded. Returns how many more events are shown, or false if
   * that fails.
   */
  async loadRange(range: EventRange): Promise<number | false> {
    const loadedRange = this.loadedRange();
    const isLoaded = !!loadedRange && range.from >= loadedRange.from && range.to <= loadedRange.to;
    if (isLoaded) return 0;

    const previousCount = this.viewEvents()?.length ?? 0;
    const isFetched = await this.fetchRange(missingPart(range, loadedRange), joinRanges(range, loadedRange));
    if (!isFetched) return false;

    const currentCount = this.viewEvents()?.length ?? 0;
    return currentCount - previousCount;
  }

  private startOfMonth(time: number): number {
    return Number.isFinite(time) ? this.dates.fromMillis(time).startOf('month').toMillis() : time;
  }

  /** Loads the missing part of a range. Returns how many more rows are shown, or false if that fails. */
  private async loadMoreRows(missingRange: EventRange, wholeRange: EventRange): Promise<number | false> {
    const previousCount = this.rows().length;
    const isFetched = await this.fetchRange(missingRange, wholeRange);
    if (!isFetched) return false;
    return this.rows().length - previousCount;
  }

  private async fetchRange(
    missingRange: EventRange,
    wholeRange: EventRange,
    { replacesLoadedRange = false } = {},
  ): Promise<boolean> {
    const { club } = this.clubs.getCurrentClub();
    const teamIds = this.contactLabelIds();
    const isStillShown = () =>
      club === this.clubs.getCurrentClub().club && teamIds === this.contactLabelIds();
    const { from, to } = missingRange;
    const loading = this.events.getClubEvents(from, to, [...this.eventTypes()], [...teamIds]);
    const result = await resultUnlessOffline(loading, () => this.loader.isConnected());
    if (!result || !isStillShown()) return false;

    const isOffline = result === 'waits';
    this.hasOnlyStoredEvents.set(isOffline);
    if (isOffline) {
      // Without a network, the request waits on the device. Once it is answered, the list is complete.
      void loading.then((isLoaded) => {
        if (isLoaded && isStillShown()) {
          this.hasOnlyStoredEvents.set(false);
        }
      });
    }
    // Another call may have loaded more in the meantime.
    const otherRange = replacesLoadedRange ? undefined : this.loadedRange();
    this.loadedRange.set(joinRanges(wholeRange, otherRange));
    this.loadedAt = Date.now();
    return true;
  }
}
