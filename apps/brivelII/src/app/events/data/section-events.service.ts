import { computed, inject, Injectable, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ClubService } from '@app/session/data/club.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import { isExistingEvent } from '@common/events';
import { labelsById, withDescendantLabels } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { EventType } from '@common/wire/events';
import { filterEvents } from './calendar-filter';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';
import { inCalendarOrder } from './event-order';
import { EventRightsService } from './event-rights.service';
import { EventUserMapService } from './event-user-map.service';
import { PendingAnswersService } from './pending-answers.service';
import { earlierRangeStart, type EventRange, initialRange, laterRangeEnd } from './section-window';

/** After this time, the events are loaded again. */
const EVENTS_VALID_MS = 30 * MINUTE_MS;

/**
 * All events of some teams and the teams below them between two dates, no matter who is invited. Each list provides its
 * own instance.
 */
@Injectable()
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
    const window = this.loadedRange();
    if (!window || !this.eventRights.allLabels()) return undefined;

    const [teams, types] = [this.visibleTeamIds(), this.eventTypes()];
    const { from, to } = window;
    const shown = [...this.clubEvents().values()].filter(
      (event) =>
        isExistingEvent(event) &&
        event.startDate >= from &&
        event.startDate <= to &&
        (!types.length || types.includes(event.eventType)) &&
        (!teams.size || event.contactLabelIds.some((id) => teams.has(id))),
    );
    this.pendingChanges();
    const withAnswers = shown.map((event) => this.pendingAnswers.applyToEvent(event));
    return inCalendarOrder(this.eventUtils.filterDraftEvents(withAnswers, this.eventRights.currentUser()));
  });
  /** The events that the person's filter doesn't hide. */
  readonly rows = computed(() => filterEvents(this.viewEvents(), this.filter()));

  /** Loads the events around today and the given date again. Returns false if that fails. */
  async load(date = Date.now()): Promise<boolean> {
    const { from, to } = initialRange(Date.now(), this.dates);
    const month = this.dates.fromMillis(date);
    const window = {
      from: Math.min(from, month.startOf('month').toMillis()),
      to: Math.max(to, month.endOf('month').toMillis()),
    };
    return this.fetchRange(window, window, true);
  }

  isStale(): boolean {
    return !!this.loadedRange() && Date.now() - this.loadedAt > EVENTS_VALID_MS;
  }

  /**
   * Loads another month in the past, or all months back to `until`. Returns how many more events are shown, or false if
   * that fails.
   */
  async loadEarlier(until = Infinity): Promise<number | false> {
    const window = this.loadedRange();
    if (!window) return false;
    const from = Math.min(earlierRangeStart(window.from, this.dates), this.startOfMonth(until));
    return this.loadMoreRows({ from, to: window.from }, { ...window, from });
  }

  async loadFuture(until = 0): Promise<number | false> {
    const window = this.loadedRange();
    if (!window) return false;
    const month = this.dates.fromMillis(until).endOf('month').toMillis();
    const to = Math.max(laterRangeEnd(window.to, this.dates), month);
    return this.loadMoreRows({ from: window.to, to }, { ...window, to });
  }

  /**
   * Loads the events of these days, unless they are already loaded. Returns how many more events are shown, or false if
   * that fails.
   */
  async loadRange({ from, to }: EventRange): Promise<number | false> {
    const window = this.loadedRange();
    if (window && from >= window.from && to <= window.to) return 0;

    const before = this.viewEvents()?.length ?? 0;
    const missing = !window
      ? { from, to }
      : { from: from < window.from ? from : window.to, to: to > window.to ? to : window.from };
    const whole = window ? { from: Math.min(from, window.from), to: Math.max(to, window.to) } : { from, to };
    return (await this.fetchRange(missing, whole)) && (this.viewEvents()?.length ?? 0) - before;
  }

  private startOfMonth(time: number): number {
    return Number.isFinite(time) ? this.dates.fromMillis(time).startOf('month').toMillis() : time;
  }

  private async loadMoreRows(missing: EventRange, whole: EventRange): Promise<number | false> {
    const before = this.rows().length;
    return (await this.fetchRange(missing, whole)) && this.rows().length - before;
  }

  private async fetchRange({ from, to }: EventRange, whole: EventRange, anew = false): Promise<boolean> {
    const { club } = this.clubs.getCurrentClub();
    const [types, teams] = [this.eventTypes(), this.contactLabelIds()];
    const isHere = () => club === this.clubs.getCurrentClub().club && teams === this.contactLabelIds();
    const asked = this.events.getClubEvents(from, to, [...types], [...teams]);
    const found = await resultUnlessOffline(asked, () => this.loader.isConnected());
    if (!found || !isHere()) return false;

    this.hasOnlyStoredEvents.set(found === 'waits');
    // The request is sent when the network is back.
    if (found === 'waits') {
      void asked.then((all) => all && isHere() && this.hasOnlyStoredEvents.set(false));
    }
    // Another call may have loaded more in the meantime.
    const others = anew ? undefined : this.loadedRange();
    this.loadedRange.set({
      from: Math.min(whole.from, others?.from ?? whole.from),
      to: Math.max(whole.to, others?.to ?? whole.to),
    });
    this.loadedAt = Date.now();
    return true;
  }
}
