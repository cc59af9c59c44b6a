import {
  afterNextRender,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { WidgetTypeService } from '@app/platform/data/widget-type.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { EventDateIconComponent } from '@app/shared/components/event-date-icon.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isLabelManager, isWaiting, labelsById } from '@common/members';
import { canManageAllEvents } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { countFilters } from '../data/calendar-filter';
import { CompetitionsService } from '../data/competitions.service';
import { type CalendarPosition, EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventMessagesService } from '../data/event-messages.service';
import { EventRightsService } from '../data/event-rights.service';
import { weeksOfMonth } from '../data/month-weeks';
import { clubSectionsIManage } from '../data/section-calendars';
import { SectionEventsService } from '../data/section-events.service';
import { eventModal } from '../events.screens';
import { CalendarListComponent } from './calendar-list.component';
import { MonthBarComponent } from './month-bar.component';

/** What the page around this list needs for its toolbar. */
export interface SectionToolbar {
  title: string;
  /** Whether the person manages this calendar. */
  viewIsManager: boolean;
  clubSectionsIManage: ContactLabel[];
  contactLabels: ContactLabel[];
  currentUser: CurrentUser;
}

/**
 * How long the loading screen is shown at most while more events are loaded. After that, loading goes on in the
 * background.
 */
const MAX_LOADER_MS = 5000;

/** The competition id of matches that belong to no competition. */
const FRIENDLY_ID = -1;

/** All events of a section or team, month by month. Without `contactLabelId`, the matches of the whole club. */
@Component({
  selector: 'app-section-events-list',
  imports: [
    ionic,
    CalendarListComponent,
    DateTimePipe,
    EventDateIconComponent,
    MonthBarComponent,
    TranslatePipe,
  ],
  providers: [SectionEventsService],
  templateUrl: './section-events-list.component.html',
  styleUrl: './section-events-list.component.css',
  host: { '[class.column]': 'isClubFixtures()' },
})
export class SectionEventsListComponent {
  protected readonly section = inject(SectionEventsService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly messages = inject(EventMessagesService);
  private readonly eventRights = inject(EventRightsService);
  private readonly competitions = inject(CompetitionsService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly injector = inject(Injector);
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;

  readonly contactLabelId = input(0);
  /** For the club's matches: shows only those of these teams. Empty for all teams. */
  readonly contactLabelIds = input<readonly number[]>([]);
  readonly layout = input<'standard' | 'grid'>('standard');
  /** The id of the event that is open beside the list. */
  readonly openEventId = input(0);
  /** Whether this is the club's calendar on another website, where events open within the calendar. */
  readonly justDayCal = input(inject(WidgetTypeService).getWidgetType() === 'day-cal-brivel-widget');
  readonly toolbar = output<SectionToolbar>();

  protected readonly isClubFixtures = computed(() => !this.contactLabelId());
  readonly path = computed(() => {
    const openPage = this.isMobile ? 'open' : 'open-md';
    if (!this.isClubFixtures()) return `/app/events/section/${this.contactLabelId()}/${openPage}`;

    const eventsPage = this.isMobile ? '/app/club/s/events' : '/app/events';
    return `${eventsPage}/${openPage}`;
  });

  protected readonly isAwaitingAcceptance = computed(() => isWaiting(this.eventRights.currentUser()));
  protected readonly showMatchFees = computed(() =>
    this.eventRights.showsMatchFeeStatus(this.section.viewEvents() ?? []),
  );
  private readonly calendarList = viewChild(CalendarListComponent);
  protected readonly startOfToday = this.dates.startOfToday;
  protected readonly currentDate = signal(Date.now());
  /** The time at which the list starts when it is drawn again. */
  protected readonly startsAt = computed(() => {
    // Reading this signal updates the time when the layout changes, because the list is then drawn again.
    this.layout();
    const currentDate = untracked(this.currentDate);
    const isToday = this.dates.fromMillis(currentDate).hasSame(this.dates.getLocal(), 'day');
    return isToday ? this.startOfToday() : currentDate;
  });
  private readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly clubCode = computed(() => this.currentClub().club);
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  readonly filtersApplied = computed(() => countFilters(this.section.filter()));
  readonly rows = this.section.rows;
  private readonly month = computed(() =>
    this.dates.fromMillis(this.currentDate()).startOf('month').toMillis(),
  );

  protected readonly hasFailed = signal(false);
  readonly loading = computed(() => !this.section.viewEvents() && !this.hasFailed());
  protected readonly loadNow = new Task(async () => {
    // Hide an earlier error, because it may belong to other teams.
    this.hasFailed.set(false);
    const isLoaded = await this.section.reloadEvents(this.currentDate());
    this.hasFailed.set(!isLoaded);
  });

  constructor() {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // Handle the tap in the capture phase, before the link in the card does.
    host.addEventListener('click', (tap) => this.openModal(tap), { capture: true });
    this.section.usesFilter.set(!this.isMobile);
    effect(() => this.loadChosenTeams());
    effect(() => this.updateToolbar());
    effect(() => this.loadVisibleMonth());
    this.eventUtils.currentDate
      .pipe(takeUntilDestroyed())
      .subscribe((selectedDate) => this.followSelectedDate(selectedDate));
  }

  /** Loads the events again when another team or club was chosen. */
  private loadChosenTeams(): void {
    const isClubFixtures = this.isClubFixtures();
    this.section.contactLabelIds.set(isClubFixtures ? this.contactLabelIds() : [this.contactLabelId()]);
    this.section.eventTypes.set(isClubFixtures ? ['Fixture'] : []);
    if (!this.clubCode()) return;

    this.section.loadedRange.set(undefined);
    untracked(() => void this.loadNow.runLatest());
  }

  private updateToolbar(): void {
    const labels = this.labels();
    const currentUser = this.eventRights.currentUser();
    if (!labels) return;

    const teamId = this.contactLabelId();
    const allLabelsById = labelsById(this.eventRights.allLabels() ?? labels);
    const isTeamManager = isLabelManager(currentUser, [teamId], allLabelsById);
    this.toolbar.emit({
      title: allLabelsById.get(teamId)?.name ?? '',
      viewIsManager: canManageAllEvents(currentUser) || isTeamManager,
      clubSectionsIManage: clubSectionsIManage(currentUser, labels),
      contactLabels: labels,
      currentUser,
    });
  }

  /** The month beside the list shows whole weeks, so load all their days. */
  private loadVisibleMonth(): void {
    const hasMonthBeside = !this.isMobile && !this.isClubFixtures();
    if (!hasMonthBeside || !this.section.loadedRange()) return;

    const days = weeksOfMonth(this.month(), this.dates).flat();
    const from = days[0]?.millis ?? 0;
    const to = this.dates
      .fromMillis(days.at(-1)?.millis ?? 0)
      .endOf('day')
      .toMillis();
    untracked(() => void this.section.loadRange({ from, to }));
  }

  /** Scrolls to the day that was selected in the month beside the list. */
  private followSelectedDate(selectedDate: CalendarPosition | undefined): void {
    const isNewDate =
      !!selectedDate && selectedDate.from !== 'section' && selectedDate.timestamp !== this.currentDate();
    if (isNewDate && this.calendarList()?.isOnScreen()) {
      void this.updateCurrentDate('set', selectedDate.timestamp);
    }
  }

  /**
   * Call this when the page is shown again. It shows the same day in the month beside the list, and reloads the events
   * if they are old.
   */
  checkDates(): void {
    this.setCurrentDay(this.currentDate());
    if (this.section.isStale()) {
      void this.loadNow.run();
    }
  }

  async refresh(): Promise<void> {
    await this.loadNow.run();
  }

  private activeMoves = 0;

  /** Moves to the previous or next month, or to a day. If necessary, loads its events first. */
  async updateCurrentDate(action: 'plus' | 'minus' | 'set', date = this.currentDate()): Promise<void> {
    const targetDate = action === 'set' ? date : this.startOfNeighbouringMonth(action);
    this.activeMoves++;
    try {
      if (!this.isLoaded(targetDate)) {
        await this.loadEventsUntil(targetDate);
      }
      // Loading may have failed.
      if (!this.isLoaded(targetDate)) return;

      this.setCurrentDay(targetDate);
      await this.waitForRendering();
      await this.calendarList()?.scrollToEventFrom(targetDate);
    } finally {
      this.activeMoves--;
    }
  }

  private startOfNeighbouringMonth(direction: 'plus' | 'minus'): number {
    const months = direction === 'plus' ? 1 : -1;
    const currentMonth = this.dates.fromMillis(this.currentDate()).startOf('month');
    return currentMonth.plus({ months }).toMillis();
  }

  private isLoaded(date: number): boolean {
    const loadedRange = this.section.loadedRange();
    return !loadedRange || (date >= loadedRange.from && date <= loadedRange.to);
  }

  private async loadEventsUntil(date: number): Promise<void> {
    const loadedRange = this.section.loadedRange();
    if (loadedRange && date > loadedRange.to) {
      await this.loadFuture(date);
    } else {
      await this.loadEarlier(date);
    }
  }

  private waitForRendering(): Promise<void> {
    return new Promise((resolve) => {
      afterNextRender({ read: () => resolve() }, { injector: this.injector });
    });
  }

  /**
   * Updates the current day while the person scrolls. Ignores the days that the list passes during an automatic
   * movement.
   */
  protected followScroll(date: number): void {
    const isScrolledByPerson = this.activeMoves === 0;
    if (isScrolledByPerson) {
      this.setCurrentDay(date);
    }
  }

  protected setCurrentDay(date: number): void {
    this.currentDate.set(date);
    this.eventUtils.currentDateSubject.next({ from: 'section', timestamp: date });
  }

  protected loadEarlier(until?: number): Promise<void> {
    const loading = this.section.loadEarlier(until).then((eventCount) => {
      const firstLoadedDate = this.section.loadedRange()?.from;
      this.announceLoadedEvents(eventCount, firstLoadedDate);
    });
    return this.showLoaderDuring(loading);
  }

  protected loadFuture(until?: number): Promise<void> {
    const loading = this.section.loadFuture(until).then((eventCount) => {
      const lastLoadedDate = this.section.loadedRange()?.to;
      this.announceLoadedEvents(eventCount, lastLoadedDate);
    });
    return this.showLoaderDuring(loading);
  }

  async filter(tap: Event): Promise<void> {
    await this.eventUtils.filterCalendar(this.section.viewEvents() ?? [], tap);
  }

  protected clearFilter(): void {
    this.eventUtils.filterEventsSubject.next(undefined);
  }

  protected readonly download = new Task(async () => {
    const loadedCompetitions = await this.competitions.allCompetitionsAsMap();
    const competitions = new Map<number, { title: string }>(loadedCompetitions);
    competitions.set(FRIENDLY_ID, { title: this.language.text('events.friendly') });
    const labels = labelsById(this.eventRights.allLabels() ?? []);
    await this.messages.download(this.section.rows(), labels, competitions);
  });

  /** If the calendar is on another website, opens an event in a modal instead of following its link. */
  private openModal(tap: Event): void {
    if (!this.justDayCal()) return;

    const link = (tap.target as Element).closest('a')?.getAttribute('href') ?? '';
    const eventFixtureId = Number(/\/open(?:-md)?\/(\d+)/.exec(link)?.[1]);
    if (!eventFixtureId) return;

    tap.preventDefault();
    tap.stopPropagation();
    void this.modals.open(eventModal, { eventFixtureId, justDayCal: true }, bottomSheet);
  }

  /** Shows a spinner while events are loaded, but only for a few seconds. Then loading goes on without it. */
  private async showLoaderDuring(loading: Promise<void>): Promise<void> {
    const loaderStyle = { spinner: 'bubbles', translucent: true } as const;
    try {
      await this.loader.withLoader(() => loading, MAX_LOADER_MS, loaderStyle);
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
    }
  }

  /** Says how many events were found up to the month of `date`. `count` is false if loading has failed. */
  private announceLoadedEvents(count: number | false, date = 0): void {
    if (count === false) return;

    const month = this.dates.toFormat(date, 'LLLL');
    const textKey = count ? 'events.section.loaded' : 'events.section.noneIn';
    void this.toasts.presentToast(this.language.text(textKey, { count, month }));
  }
}
