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
import { isLabelManager, labelsById } from '@common/members';
import { canManageAllEvents } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { countFilters } from '../data/calendar-filter';
import { CompetitionsService } from '../data/competitions.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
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
    const events = this.isClubFixtures()
      ? this.isMobile
        ? '/app/club/s/events'
        : '/app/events'
      : `/app/events/section/${this.contactLabelId()}`;
    return `${events}/open${this.isMobile ? '' : '-md'}`;
  });

  protected readonly showMatchFees = computed(() =>
    this.eventRights.showsMatchFeeStatus(this.section.viewEvents() ?? []),
  );
  private readonly calendarList = viewChild(CalendarListComponent);
  protected readonly startOfToday = this.dates.startOfToday;
  protected readonly currentDate = signal(Date.now());
  /** The time at which the list starts when it is drawn again. */
  protected readonly startsAt = computed(() => {
    this.layout();
    const date = untracked(this.currentDate);
    return this.dates.fromMillis(date).hasSame(this.dates.getLocal(), 'day') ? this.startOfToday() : date;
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
    this.hasFailed.set(!(await this.section.load(this.currentDate())));
  });

  constructor() {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // Handle the tap in the capture phase, before the link in the card does.
    host.addEventListener('click', (tap) => this.openModal(tap), { capture: true });
    this.section.usesFilter.set(!this.isMobile);
    effect(() => {
      this.section.contactLabelIds.set(
        this.isClubFixtures() ? this.contactLabelIds() : [this.contactLabelId()],
      );
      this.section.eventTypes.set(this.isClubFixtures() ? ['Fixture'] : []);
      if (!this.clubCode()) return;
      this.section.loadedRange.set(undefined);
      untracked(() => void this.loadNow.runLatest());
    });
    effect(() => {
      const [labels, currentUser] = [this.labels(), this.eventRights.currentUser()];
      if (!labels) return;
      const id = this.contactLabelId();
      const byId = labelsById(this.eventRights.allLabels() ?? labels);
      this.toolbar.emit({
        title: byId.get(id)?.name ?? '',
        viewIsManager: canManageAllEvents(currentUser) || isLabelManager(currentUser, [id], byId),
        clubSectionsIManage: clubSectionsIManage(currentUser, labels),
        contactLabels: labels,
        currentUser,
      });
    });
    // The month beside the list shows whole weeks, so load all their days.
    effect(() => {
      if (this.isMobile || this.isClubFixtures() || !this.section.loadedRange()) return;
      const days = weeksOfMonth(this.month(), this.dates).flat();
      const to = this.dates.fromMillis(days.at(-1)?.millis ?? 0).endOf('day');
      untracked(() => void this.section.loadRange({ from: days[0]?.millis ?? 0, to: to.toMillis() }));
    });
    this.eventUtils.currentDate.pipe(takeUntilDestroyed()).subscribe((mark) => {
      if (!mark || mark.from === 'section' || mark.timestamp === this.currentDate()) return;
      if (this.calendarList()?.isOnScreen()) {
        void this.updateCurrentDate('set', mark.timestamp);
      }
    });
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
    const month = this.dates.fromMillis(this.currentDate()).startOf('month');
    const steps = { plus: month.plus({ months: 1 }), minus: month.minus({ months: 1 }) };
    const target = action === 'set' ? date : steps[action].toMillis();
    const window = this.section.loadedRange();
    this.activeMoves++;
    try {
      if (window && target > window.to) {
        await this.loadFuture(target);
      } else if (window && target < window.from) {
        await this.loadEarlier(target);
      }
      const loaded = this.section.loadedRange();
      if (loaded && (target > loaded.to || target < loaded.from)) return;
      this.setCurrentDay(target);
      await this.waitForRendering();
      await this.calendarList()?.scrollToEventFrom(target);
    } finally {
      this.activeMoves--;
    }
  }

  /**
   * Takes over the day to which the person has scrolled. Ignores the days that the list passes during an automatic
   * movement.
   */
  protected followScroll(date: number): void {
    if (!this.activeMoves) {
      this.setCurrentDay(date);
    }
  }

  protected setCurrentDay(date: number): void {
    this.currentDate.set(date);
    this.eventUtils.currentDateSubject.next({ from: 'section', timestamp: date });
  }

  protected loadEarlier(until?: number): Promise<void> {
    return this.loadMoreEvents(
      () => this.section.loadEarlier(until),
      () => this.section.loadedRange()?.from,
    );
  }

  protected loadFuture(until?: number): Promise<void> {
    return this.loadMoreEvents(
      () => this.section.loadFuture(until),
      () => this.section.loadedRange()?.to,
    );
  }

  async filter(tap: Event): Promise<void> {
    await this.eventUtils.filterCalendar(this.section.viewEvents() ?? [], tap);
  }

  protected clearFilter(): void {
    this.eventUtils.filterEventsSubject.next(undefined);
  }

  protected readonly download = new Task(async () => {
    const competitions = new Map<number, { title: string }>(await this.competitions.allCompetitionsAsMap());
    competitions.set(-1, { title: this.language.text('events.friendly') });
    const labels = labelsById(this.eventRights.allLabels() ?? []);
    await this.messages.download(this.section.rows(), labels, competitions);
  });

  private openModal(tap: Event): void {
    const link = this.justDayCal() && (tap.target as Element).closest('a')?.getAttribute('href');
    const [, id] = (link && /\/open(?:-md)?\/(\d+)/.exec(link)) || [];
    if (!id) return;

    tap.preventDefault();
    tap.stopPropagation();
    void this.modals.open(eventModal, { eventFixtureId: Number(id), justDayCal: true }, bottomSheet);
  }

  /** Loads more events, and says how many were found. `boundary` returns the new start or end of the loaded time. */
  private async loadMoreEvents(
    load: () => Promise<number | false>,
    boundary: () => number | undefined,
  ): Promise<void> {
    const work = load().then((found) => {
      if (found === false) return;
      const month = this.dates.toFormat(boundary() ?? 0, 'LLLL');
      const text = found ? 'events.section.loaded' : 'events.section.noneIn';
      void this.toasts.presentToast(this.language.text(text, { count: found, month }));
    });
    try {
      await this.loader.withLoader(() => work, MAX_LOADER_MS, { spinner: 'bubbles', translucent: true });
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
    }
  }

  private waitForRendering(): Promise<void> {
    return new Promise((drawn) => afterNextRender({ read: () => drawn() }, { injector: this.injector }));
  }
}
