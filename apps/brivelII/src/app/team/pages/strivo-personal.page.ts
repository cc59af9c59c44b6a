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
import type { ContactLabel } from '@common/wire/contacts';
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

/** The number of days that are shown at first, and that are added when the person scrolls to the end. */
const INITIAL_DAY_COUNT = 14;
const ADDED_DAY_COUNT = 7;

interface DayRow extends Record<ChartType, number> {
  day: number;
}

/** A member's activity in a week and on each day, and their place in their teams. */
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
  private readonly stack = inject(IonNav, { optional: true });
  private readonly toasts = inject(ToastService);
  private readonly contacts = toSignal(inject(AddressBookService).watchViewAddressBook());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly me = toSignal(inject(UserAccountService).currentUser, { requireSync: true });

  readonly userAccountId = input.required<number>();
  /** The week that the previous page has shown. */
  readonly startOfWeek = input<number>();
  readonly shownFilter = input<LeagueFilter>('');
  readonly shownTeam = input<ContactLabel>();

  protected readonly contact = computed(() =>
    this.contacts()?.find(({ userAccountId }) => userAccountId === this.userAccountId()),
  );
  protected readonly name = computed(() => {
    const { firstName, lastName } = this.contact() ?? this.me();
    return fullName({ firstName, lastName });
  });
  protected readonly canSync = computed(() => this.userAccountId() === this.me().userAccountId);
  protected readonly week = new FitnessWeek(this.startOfWeek);
  protected readonly currentTab = signal<PeriodType>('weeks');
  protected readonly chartType = signal<ChartType>('steps');
  protected readonly types: ChartType[] = ['steps', 'minutes'];

  protected readonly weekResource = resource({
    params: shallowEqualComputed(() => ({ id: this.userAccountId(), start: this.week.start() })),
    loader: ({ params: { id, start } }) => this.loadRecords(id, consecutiveDays(start)),
  });
  protected readonly personalResults = computed(() => {
    if (!this.weekResource.hasValue()) return [];
    const records = this.weekResource.value();
    return this.types.map((type) => ({
      type,
      ...summariseActivity(records, type),
      daysOfWeek: consecutiveDays(this.week.start()).map((day) => {
        const done = records.find(({ activityDate }) => activityDate === day)?.[type] ?? 0;
        return {
          day,
          initial: formatDay(day, this.language.current(), { weekday: 'narrow' }),
          text: `${this.formatNumber(done)} ${this.language.text(`strivo.${type}`)}`,
          share: this.share(type, done),
        };
      }),
    }));
  });

  protected readonly dayData = signal<readonly DayRow[] | undefined>(undefined);
  protected readonly loadDays = new Task(async () => {
    const rows = this.dayData() ?? [];
    const count = rows.length ? ADDED_DAY_COUNT : INITIAL_DAY_COUNT;
    const days = consecutiveDays(startOfDay(Date.now(), 1 - rows.length - count), count).reverse();
    const records = await this.loadRecords(this.userAccountId(), days);
    const more = days.map((day) => {
      const { steps = 0, minutes = 0 } = records.find(({ activityDate }) => activityDate === day) ?? {};
      return { day, steps, minutes };
    });
    this.dayData.set([...rows, ...more]);
  });

  /** The member's teams with an active league. */
  protected readonly usersTeamWithStrivo = computed(() => {
    const contact = this.contact();
    const labels = this.labels()?.filter(
      (label) => isLive(label) && isInCurrentSeason(label) && isLeagueRunning(label),
    );
    return contact ? (labels ?? []).filter((label) => rolesInTeam(contact, label).length) : [];
  });
  private readonly chosenTeam = linkedSignal(() => this.shownTeam()?.contactLabelId);
  protected readonly team = computed(() => {
    const [teams, chosen] = [this.usersTeamWithStrivo(), this.chosenTeam()];
    return teams.find(({ contactLabelId }) => contactLabelId === chosen) ?? teams[0];
  });
  protected readonly filter = linkedSignal(() => this.shownFilter());
  protected readonly hasMixOfPlayers = computed(() => {
    const team = this.team();
    return !!team && hasMixOfPlayers(this.contacts() ?? [], team);
  });
  /** The team's activity in the shown week and in the previous one. */
  protected readonly positionsResource = resource({
    params: shallowEqualComputed(() => {
      const [team, contacts] = [this.team(), this.contacts()];
      return team && contacts
        ? { members: leagueMembers(contacts, team, this.filter()), start: this.week.start() }
        : undefined;
    }),
    loader: async ({ params: { members, start } }) => {
      const ids = members.map(({ userAccountId }) => userAccountId);
      const weeks = [start, startOfWeek(start, -1)];
      const found = await Promise.all(
        weeks.map((monday) => this.health.findFitnessActivity(ids, consecutiveDays(monday))),
      );
      return found.map((activity, at) => {
        if (!activity) throw new UserFacingError();
        return { members, activity, start: weeks[at] ?? start };
      });
    },
  });
  protected readonly teamPositionData = computed(() => {
    if (!this.positionsResource.hasValue()) return [];
    const type = this.chartType();
    return this.positionsResource.value().map(({ members, activity, start }) => {
      const own = rankMembers(members, activity, type).find(
        (row) => row.contact.userAccountId === this.userAccountId() && row[type] > 0,
      );
      return {
        start,
        position: own?.position,
        ...this.week.describePeriod(start),
        weekInComplete: startOfDay(start, 7) > Date.now(),
      };
    });
  });

  /** Reads the shown week from the phone again. */
  protected readonly syncWeek = new Task(async () => {
    if (!this.health.canRead) return this.explainOnlyInApp();
    const start = this.week.start();
    const days = await this.health.getHealth(start, Math.min(Date.now(), startOfDay(start, 7) - 1));
    if (days?.length && start === this.week.start()) {
      this.weekResource.set(days);
    }
  });

  /** The first day that is being read from the phone again, or 0. The next six days are read, too. */
  protected readonly syncing = signal(0);
  protected readonly syncDay = new Task(async (day: number) => {
    if (!this.health.canRead) return this.explainOnlyInApp();

    this.syncing.set(day);
    const read = await this.health.getHealth(day, Math.min(Date.now(), startOfDay(day, 7) - 1));
    this.syncing.set(0);
    if (!read?.length) return;

    const byDay = new Map(read.map(({ activityDate, steps, minutes }) => [activityDate, { steps, minutes }]));
    this.dayData.update((rows) => rows?.map((row) => ({ ...row, ...byDay.get(row.day) })));
  });

  protected formatNumber(value: number): string {
    return Math.round(value).toLocaleString(this.language.current());
  }

  protected dayName(day: number): string {
    return formatDay(day, this.language.current(), { weekday: 'short', day: 'numeric', month: 'short' });
  }

  protected share(type: ChartType, done: number): number {
    return Math.min(100, Math.round((done / dailyGoals[type]) * 100));
  }

  protected changeSection(section: unknown): void {
    this.currentTab.set(section as PeriodType);
    if (section === 'days' && !this.dayData()) {
      void this.loadDays.run();
    }
  }

  protected async loadMorePersonalDay({ target }: { target: HTMLIonInfiniteScrollElement }): Promise<void> {
    await this.loadDays.run();
    await target.complete();
  }

  protected setTeamSegment(type: unknown): void {
    this.chartType.set(type as ChartType);
  }

  protected async changeTeam(): Promise<void> {
    const team = await this.leagueChoices.chooseTeam(this.usersTeamWithStrivo(), this.team());
    if (team) {
      this.chosenTeam.set(team.contactLabelId);
    }
  }

  protected async filterTeam(): Promise<void> {
    const filter = await this.leagueChoices.chooseFilter(this.filter());
    if (filter !== undefined) {
      this.filter.set(filter);
    }
  }

  protected async openTeamStats(contactLabel: ContactLabel, start: number): Promise<void> {
    const { StrivoTeamLeaguePage } = await import('./strivo-team-league.page');
    const inputs = { startOfWeek: start, shownFilter: this.filter(), contact: this.contact() };
    await this.stack?.push(StrivoTeamLeaguePage, { contactLabel, ...inputs });
  }

  private async loadRecords(userAccountId: number, days: number[]) {
    const found = await this.health.findFitnessActivity([userAccountId], days);
    // The service has already shown an error message.
    if (!found) throw new UserFacingError();
    return found[0]?.fitnessActivity ?? [];
  }

  private explainOnlyInApp(): Promise<void> {
    return this.toasts.presentToast('strivo.onlyApp');
  }
}
