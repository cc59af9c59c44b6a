/*
 * Shows one member's activity by week and by day, and the member's position in a team's league.
 * Three sets of data are loaded separately: the records of the shown week, a list of days that
 * grows on scrolling, and the team's activity in two weeks. The week object supplies the start
 * date to the first and the third, so moving to another week loads both again. For the user's own
 * account, the sync tasks read from the phone and write the result straight into the week or the
 * list of days. Failed loads are thrown as errors that the user has already been told about.
 */
import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { fullName, isInCurrentSeason, isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { FitnessActivity } from '@common/wire/team';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { StrivoHeaderComponent } from '../components/strivo-header.component';
import { StrivoWeekBarComponent } from '../components/strivo-week-bar.component';
import {
  type ChartType,
  consecutiveDays,
  dailyGoals,
  formatDay,
  hasMixOfPlayers,
  isLeagueRunning,
  type LeagueFilter,
  leagueMembers,
  rankMembers,
  startOfDay,
  startOfWeek,
  summariseActivity,
} from '../data/fitness-league';
import { FitnessWeek, type PeriodType } from '../data/fitness-week';
import { HealthService } from '../data/health.service';
import { LeagueChoicesService } from '../data/league-choices.service';
import { rolesInTeam } from '../data/team-people';

/**
 * How many days are listed at first. When the person scrolls to the end of the list, `ADDED_DAY_COUNT` more days
 * appear.
 */
const INITIAL_DAY_COUNT = 14;
const ADDED_DAY_COUNT = 7;

/**
 * The amounts are stored under the names of the chart types, so a row can be read with a ChartType
 * as its key.
 */
interface DayRow extends Record<ChartType, number> {
  day: number;
}

/** A member's activity during a week and on each day, and their positions in the leagues of their teams. */
@Component({
  selector: 'app-strivo-personal',
  imports: [
    ionic,
    ContactLabelIconComponent,
    LoadingStateComponent,
    StrivoHeaderComponent,
    StrivoWeekBarComponent,
    TranslatePipe,
  ],
  templateUrl: './strivo-personal.page.html',
  styleUrl: './strivo.css',
})
export class StrivoPersonalPage {
  private readonly leagueChoices = inject(LeagueChoicesService);
  private readonly health = inject(HealthService);
  private readonly language = inject(LanguageService);
  /**
   * Optional, because the page can also be shown without an ion-nav around it. In that case
   * openTeamStats pushes nothing.
   */
  private readonly stack = inject(IonNav, { optional: true });
  private readonly toasts = inject(ToastService);
  private readonly contacts = toSignal(inject(AddressBookService).watchViewAddressBook());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });

  readonly userAccountId = input.required<number>();
  /** The start of the week that the previous page has shown. */
  readonly startOfWeek = input<number>();
  readonly shownFilter = input<LeagueFilter>('');
  readonly shownTeam = input<ContactLabel>();

  protected readonly contact = computed(() =>
    this.contacts()?.find(({ userAccountId }) => userAccountId === this.userAccountId()),
  );
  protected readonly name = computed(() => {
    const { firstName, lastName } = this.contact() ?? this.currentUser();
    return fullName({ firstName, lastName });
  });
  /**
   * The phone holds the health data of its own user, so syncing makes sense only on the user's own
   * page.
   */
  protected readonly canSync = computed(() => this.userAccountId() === this.currentUser().userAccountId);
  /**
   * Passes the signal itself and not its value, because inputs aren't set yet while the fields are
   * being initialised.
   */
  protected readonly week = new FitnessWeek(this.startOfWeek);
  protected readonly currentTab = signal<PeriodType>('weeks');
  protected readonly chartType = signal<ChartType>('steps');
  protected readonly types: ChartType[] = ['steps', 'minutes'];

  protected readonly weekResource = resource({
    params: shallowEqualComputed(() => ({ id: this.userAccountId(), start: this.week.start() })),
    loader: ({ params: { id, start } }) => this.loadRecords(id, consecutiveDays(start)),
  });
  protected readonly personalResults = computed(() => {
    // Also covers the time while the week is loading and a failed load, when value() must not be
    // read.
    if (!this.weekResource.hasValue()) return [];

    const records = this.weekResource.value();
    const days = consecutiveDays(this.week.start());
    // Both types are calculated from the same records, so no further request is needed for the
    // second one.
    return this.types.map((type) => ({
      type,
      ...summariseActivity(records, type),
      daysOfWeek: days.map((day) => this.describeDay(day, type, records)),
    }));
  });

  /** The bar of one day in the chart of a week. */
  private describeDay(day: number, type: ChartType, records: readonly FitnessActivity[]) {
    // Compares timestamps for equality, so activityDate has to be exactly the value that
    // consecutiveDays gives for that day. A day without a record counts as 0.
    const record = records.find(({ activityDate }) => activityDate === day);
    const amount = record?.[type] ?? 0;
    return {
      day,
      initial: formatDay(day, this.language.current(), { weekday: 'narrow' }),
      text: `${this.formatNumber(amount)} ${this.language.text(`strivo.${type}`)}`,
      share: this.share(type, amount),
    };
  }

  /**
   * Undefined until the first days are loaded, which changeSection uses to load them once they are
   * needed. After that, the rows run from the newest day to the oldest without gaps.
   */
  protected readonly dayData = signal<readonly DayRow[] | undefined>(undefined);
  protected readonly loadDays = new Task(async () => {
    const previousRows = this.dayData() ?? [];
    const addedCount = previousRows.length ? ADDED_DAY_COUNT : INITIAL_DAY_COUNT;
    // The offset counts from today. The first run has no rows and adds 14, so it starts at 1 - 0 -
    // 14 = -13 and ends today. The next one starts at 1 - 14 - 7 = -20 and ends at -14, right
    // before the days already listed.
    const firstDay = startOfDay(Date.now(), 1 - previousRows.length - addedCount);
    const newestFirst = consecutiveDays(firstDay, addedCount).reverse();
    const records = await this.loadRecords(this.userAccountId(), newestFirst);
    const addedRows = newestFirst.map((day) => {
      // A day without a record still gets a row with zeros. The number of rows must equal the
      // number of days covered, because the next run calculates its first day from it.
      const { steps = 0, minutes = 0 } = records.find(({ activityDate }) => activityDate === day) ?? {};
      return { day, steps, minutes };
    });
    // Set only after the records have arrived. If loading fails, the rows stay as they were, and
    // the next run asks for the same days.
    this.dayData.set([...previousRows, ...addedRows]);
  });

  /** The member's teams in which a league is running. */
  protected readonly usersTeamWithStrivo = computed(() => {
    const contact = this.contact();
    const labels = this.labels() ?? [];
    if (!contact) return [];

    const hasActiveLeague = (label: ContactLabel) =>
      isLive(label) && isInCurrentSeason(label) && isLeagueRunning(label);
    return labels.filter((label) => hasActiveLeague(label) && rolesInTeam(contact, label).length > 0);
  });
  /**
   * Starts with the team that the previous page passed in and can be overwritten by changeTeam.
   * Keeping the id instead of the label means that team picks up the latest label object.
   */
  private readonly chosenTeamId = linkedSignal(() => this.shownTeam()?.contactLabelId);
  protected readonly team = computed(() => {
    const teams = this.usersTeamWithStrivo();
    const chosenTeam = teams.find(({ contactLabelId }) => contactLabelId === this.chosenTeamId());
    // Falls back to the first team with a running league if none is chosen or the chosen one isn't
    // in the list. Undefined if there is no such team.
    return chosenTeam ?? teams[0];
  });
  protected readonly filter = linkedSignal(() => this.shownFilter());
  protected readonly hasMixOfPlayers = computed(() => {
    const team = this.team();
    return !!team && hasMixOfPlayers(this.contacts() ?? [], team);
  });
  /** The team's activity in the shown week and in the previous one. */
  protected readonly positionsResource = resource({
    params: shallowEqualComputed(() => {
      const team = this.team();
      const contacts = this.contacts();
      // Undefined params keep the resource idle until both the team and the contacts are known.
      if (!team || !contacts) return undefined;

      return { members: leagueMembers(contacts, team, this.filter()), start: this.week.start() };
    }),
    loader: ({ params: { members, start } }) => {
      const previousWeek = startOfWeek(start, -1);
      // Both weeks load at the same time, and the shown week stays first in the result. If one of
      // them fails, the whole resource fails.
      return Promise.all([this.loadTeamWeek(members, start), this.loadTeamWeek(members, previousWeek)]);
    },
  });

  private async loadTeamWeek(members: Contact[], start: number) {
    const memberIds = members.map(({ userAccountId }) => userAccountId);
    const activity = await this.health.findFitnessActivity(memberIds, consecutiveDays(start));
    // The service has already shown an error message.
    if (!activity) throw new UserFacingError();
    // The members travel with their activity, so the ranking uses the same people that the request
    // was made for, even if the filter has changed since.
    return { members, activity, start };
  }
  protected readonly teamPositionData = computed(() => {
    if (!this.positionsResource.hasValue()) return [];

    const type = this.chartType();
    // The ranking is done here and not in the loader, so a change of the chart type ranks the
    // loaded data again without a request.
    return this.positionsResource.value().map(({ members, activity, start }) => {
      const rows = rankMembers(members, activity, type);
      const ownRow = rows.find(({ contact }) => contact.userAccountId === this.userAccountId());
      // A member with 0 steps or minutes gets no position, even if the ranking contains a row for
      // them.
      const hasActivity = !!ownRow && ownRow[type] > 0;
      // weekInComplete is true as long as the day after the week's seventh day still lies ahead,
      // so it is also true for the running week.
      return {
        start,
        position: hasActivity ? ownRow.position : undefined,
        ...this.week.describePeriod(start),
        weekInComplete: startOfDay(start, 7) > Date.now(),
      };
    });
  });

  /** Reads the activity of the shown week from the phone again. */
  protected readonly syncWeek = new Task(async () => {
    if (!this.health.canReadHealthData) return this.explainOnlyInApp();

    const start = this.week.start();
    const days = await this.readDaysFromPhone(start);
    // The person may have moved to another week while the phone was being read. Without this
    // comparison, the days of the old week would appear under the new one.
    const isStillShown = start === this.week.start();
    if (days?.length && isStillShown) {
      // Replaces the value locally, without running the loader. An empty result doesn't get here,
      // so it can't wipe the records on screen.
      this.weekResource.set(days);
    }
  });

  /** Reads the seven days from `start` on from the phone. Days in the future are left out. */
  private readDaysFromPhone(start: number): Promise<FitnessActivity[] | undefined> {
    // One millisecond before the eighth day begins, so the range ends within the seventh day.
    const endOfWeek = startOfDay(start, 7) - 1;
    return this.health.getHealth(start, Math.min(Date.now(), endOfWeek));
  }

  /** The first of the seven days that are being read from the phone again, or 0 if none are. */
  protected readonly syncing = signal(0);
  protected readonly syncDay = new Task(async (day: number) => {
    if (!this.health.canReadHealthData) return this.explainOnlyInApp();

    this.syncing.set(day);
    const records = await this.readDaysFromPhone(day);
    // Reset before the result is checked, so the mark also disappears when the phone returns
    // nothing.
    this.syncing.set(0);
    if (!records?.length) return;

    // Works on the rows as they are now, not on a copy from before the wait, so days that were
    // added in the meantime are kept. Rows without a new record stay unchanged.
    this.dayData.update((rows) =>
      rows?.map((row) => {
        const record = records.find(({ activityDate }) => activityDate === row.day);
        return record ? { ...row, steps: record.steps, minutes: record.minutes } : row;
      }),
    );
  });

  protected formatNumber(value: number): string {
    return Math.round(value).toLocaleString(this.language.current());
  }

  protected dayName(day: number): string {
    return formatDay(day, this.language.current(), { weekday: 'short', day: 'numeric', month: 'short' });
  }

  protected share(type: ChartType, done: number): number {
    // The percentage of the daily goal, capped at 100 so that a bar can't outgrow the chart. With
    // a goal of 8,000, an amount of 2,000 would give 25 and 12,000 would give 100.
    return Math.min(100, Math.round((done / dailyGoals[type]) * 100));
  }

  protected changeSection(section: unknown): void {
    this.currentTab.set(section as PeriodType);
    // The days are loaded on the first visit to their tab. Later visits keep the rows, and
    // scrolling adds more.
    if (section === 'days' && !this.dayData()) {
      void this.loadDays.run();
    }
  }

  protected async loadMorePersonalDay({ target }: { target: HTMLIonInfiniteScrollElement }): Promise<void> {
    await this.loadDays.run();
    // Tells the infinite scroll that loading is over, so that it can fire again. This has to wait
    // for the new rows.
    await target.complete();
  }

  protected setTeamSegment(type: unknown): void {
    this.chartType.set(type as ChartType);
  }

  protected async changeTeam(): Promise<void> {
    const team = await this.leagueChoices.chooseTeam(this.usersTeamWithStrivo(), this.team());
    // Without an answer, the team that was chosen before stays.
    if (team) {
      this.chosenTeamId.set(team.contactLabelId);
    }
  }

  protected async filterTeam(): Promise<void> {
    const filter = await this.leagueChoices.chooseFilter(this.filter());
    // Only undefined counts as no choice. Testing for a truthy value would also discard a falsy
    // filter.
    if (filter !== undefined) {
      this.filter.set(filter);
    }
  }

  protected async openTeamStats(contactLabel: ContactLabel, startOfWeek: number): Promise<void> {
    // Imported on demand, so the code of the league page is fetched only when somebody opens it.
    const { StrivoTeamLeaguePage } = await import('./strivo-team-league.page');
    await this.stack?.push(StrivoTeamLeaguePage, {
      contactLabel,
      startOfWeek,
      shownFilter: this.filter(),
      contact: this.contact(),
    });
  }

  private async loadRecords(userAccountId: number, days: number[]): Promise<FitnessActivity[]> {
    const activity = await this.health.findFitnessActivity([userAccountId], days);
    // The service has already shown an error message.
    if (!activity) throw new UserFacingError();
    // Only one account was requested, so the first entry is the member's. No entry means no
    // recorded activity, which is not an error.
    return activity[0]?.fitnessActivity ?? [];
  }

  private explainOnlyInApp(): Promise<void> {
    return this.toasts.presentToast('strivo.onlyApp');
  }
}
