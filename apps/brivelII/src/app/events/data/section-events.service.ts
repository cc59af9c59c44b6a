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
import { earlierStart, type EventWindow, firstWindow, laterEnd } from './section-window';

/** After this time what was loaded is worth a new look. */
const FRESH = 30 * MINUTE_MS;

/**
 * The events of some teams and those below them, whoever is invited, from one date to another. Each list has its own.
 */
@Injectable()
export class SectionEventsService {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly loader = inject(LoaderService);

  /** Empty for the whole club. */
  readonly contactLabelIds = signal<readonly number[]>([]);
  /** Empty for all kinds. */
  readonly eventTypes = signal<readonly EventType[]>([]);

  /** What was loaded; undefined before. */
  readonly window = signal<EventWindow | undefined>(undefined);
  private loadedAt = 0;
  /** Without a network: only what the device knows is shown, mostly the person's own events. */
  readonly isPartial = signal(false);

  private readonly known = toSignal(inject(EventUserMapService).getClubCalendarEvents(), {
    requireSync: true,
  });
  private readonly pending = inject(PendingAnswersService);
  private readonly pendingAnswers = toSignal(this.pending.answers);
  private readonly evFilters = toSignal(this.eventUtils.filterEvents);
  /** A phone has no room to say what was left out, so nothing is. */
  readonly usesFilter = signal(true);
  readonly filter = computed(() => (this.usesFilter() ? this.evFilters() : undefined));
  /** Those labels and all below them, of every season. */
  private readonly teams = computed(() =>
    withDescendantLabels(this.contactLabelIds(), labelsById(this.eventRights.allLabels() ?? [])),
  );
  /** Undefined until they were loaded, and the teams are known. */
  readonly viewEvents = computed(() => {
    const window = this.window();
    if (!window || !this.eventRights.allLabels()) return undefined;

    const [teams, types] = [this.teams(), this.eventTypes()];
    const { from, to } = window;
    const shown = [...this.known().values()].filter(
      (event) =>
        isExistingEvent(event) &&
        event.startDate >= from &&
        event.startDate <= to &&
        (!types.length || types.includes(event.eventType)) &&
        (!teams.size || event.contactLabelIds.some((id) => teams.has(id))),
    );
    this.pendingAnswers();
    const withAnswers = shown.map((event) => this.pending.inEvent(event));
    return inCalendarOrder(this.eventUtils.filterDraftEvents(withAnswers, this.eventRights.currentUser()));
  });
  /** Without what the person's filter leaves out. */
  readonly rows = computed(() => filterEvents(this.viewEvents(), this.filter()));

  /** The part around today and that date, anew. False when the server couldn't be asked. */
  async load(date = Date.now()): Promise<boolean> {
    const { from, to } = firstWindow(Date.now(), this.dates);
    const month = this.dates.fromMillis(date);
    const window = {
      from: Math.min(from, month.startOf('month').toMillis()),
      to: Math.max(to, month.endOf('month').toMillis()),
    };
    return this.fetch(window, window, true);
  }

  isStale(): boolean {
    return !!this.window() && Date.now() - this.loadedAt > FRESH;
  }

  /** Goes back a month, or to the month of `until`. Answers with how many more are shown, or false when it failed. */
  async loadEarlier(until = Infinity): Promise<number | false> {
    const window = this.window();
    if (!window) return false;
    const from = Math.min(earlierStart(window.from, this.dates), this.startOfMonth(until));
    return this.extend({ from, to: window.from }, { ...window, from });
  }

  async loadFuture(until = 0): Promise<number | false> {
    const window = this.window();
    if (!window) return false;
    const month = this.dates.fromMillis(until).endOf('month').toMillis();
    const to = Math.max(laterEnd(window.to, this.dates), month);
    return this.extend({ from: window.to, to }, { ...window, to });
  }

  /** Shows these days, too. Answers with how many more events that brings, or false when it failed. */
  async reach({ from, to }: EventWindow): Promise<number | false> {
    const window = this.window();
    if (window && from >= window.from && to <= window.to) return 0;

    const before = this.viewEvents()?.length ?? 0;
    const missing = !window
      ? { from, to }
      : { from: from < window.from ? from : window.to, to: to > window.to ? to : window.from };
    const whole = window ? { from: Math.min(from, window.from), to: Math.max(to, window.to) } : { from, to };
    return (await this.fetch(missing, whole)) && (this.viewEvents()?.length ?? 0) - before;
  }

  private startOfMonth(time: number): number {
    return Number.isFinite(time) ? this.dates.fromMillis(time).startOf('month').toMillis() : time;
  }

  private async extend(missing: EventWindow, whole: EventWindow): Promise<number | false> {
    const before = this.rows().length;
    return (await this.fetch(missing, whole)) && this.rows().length - before;
  }

  private async fetch({ from, to }: EventWindow, whole: EventWindow, anew = false): Promise<boolean> {
    const { club } = this.clubs.getCurrentClub();
    const [types, teams] = [this.eventTypes(), this.contactLabelIds()];
    const isHere = () => club === this.clubs.getCurrentClub().club && teams === this.contactLabelIds();
    const asked = this.events.getClubEvents(from, to, [...types], [...teams]);
    const found = await resultUnlessOffline(asked, () => this.loader.isConnected());
    if (!found || !isHere()) return false;

    this.isPartial.set(found === 'waits');
    // They come by themselves once there is a network.
    if (found === 'waits') {
      void asked.then((all) => all && isHere() && this.isPartial.set(false));
    }
    // Something else may have been loaded meanwhile.
    const others = anew ? undefined : this.window();
    this.window.set({
      from: Math.min(whole.from, others?.from ?? whole.from),
      to: Math.max(whole.to, others?.to ?? whole.to),
    });
    this.loadedAt = Date.now();
    return true;
  }
}
