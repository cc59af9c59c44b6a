import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { fullName, isCurrent, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { StrivoHeaderComponent } from '../components/strivo-header.component';
import { StrivoWeekBarComponent } from '../components/strivo-week-bar.component';
import {
  type ChartType,
  dayText,
  daysFrom,
  goals,
  isRunning,
  type LeagueFilter,
  leagueMembers,
  ranking,
  startOfDay,
  startOfWeek,
  summaryOf,
} from '../data/fitness-league';
import { FitnessWeek, type Section } from '../data/fitness-week';
import { HealthService } from '../data/health.service';
import { placesOn } from '../data/team-people';

const PAGE = 14;

/** What one member did in a week and day by day, and their place in their teams. */
@Component({
  selector: 'app-strivo-personal',
  imports: [ionic, StrivoHeaderComponent, StrivoWeekBarComponent, TranslatePipe],
  templateUrl: './strivo-personal.page.html',
  styleUrl: './strivo.css',
})
export class StrivoPersonalPage {
  private readonly health = inject(HealthService);
  private readonly language = inject(LanguageService);
  private readonly stack = inject(IonNav, { optional: true });
  private readonly contacts = toSignal(inject(AddressBookService).watchViewAddressBook());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly me = toSignal(inject(UserAccountService).currentUser, { requireSync: true });

  readonly userAccountId = input.required<number>();
  /** What the team's page showed, for the way back to it. */
  readonly startOfWeek = input<number>();
  readonly shownFilter = input<LeagueFilter>('');

  protected readonly contact = computed(() =>
    this.contacts()?.find(({ userAccountId }) => userAccountId === this.userAccountId()),
  );
  protected readonly name = computed(() => {
    const { firstName, lastName } = this.contact() ?? this.me();
    return fullName({ firstName, lastName });
  });
  protected readonly canSync = computed(
    () => this.health.canRead && this.userAccountId() === this.me().userAccountId,
  );
  protected readonly week = new FitnessWeek(this.startOfWeek);
  protected readonly currentTab = signal<Section>('weeks');
  protected readonly chartType = signal<ChartType>('steps');
  protected readonly types: ChartType[] = ['steps', 'minutes'];

  private readonly found = resource({
    params: () => ({ id: this.userAccountId(), start: this.week.start() }),
    loader: async ({ params: { id, start } }) => {
      const found = await this.health.findFitnessActivity([id], daysFrom(start));
      return (found && found[0]?.fitnessActivity) || [];
    },
  });
  protected readonly personalResults = computed(() => {
    if (this.found.isLoading() || !this.found.hasValue()) return undefined;
    const records = this.found.value();
    const type = this.chartType();
    return {
      ...summaryOf(records, type),
      daysOfWeek: daysFrom(this.week.start()).map((day) => {
        const done = records.find(({ activityDate }) => activityDate === day)?.[type] ?? 0;
        return {
          day,
          initial: dayText(day, this.language.current(), { weekday: 'narrow' }),
          share: Math.min(100, Math.round((done / goals[type]) * 100)),
        };
      }),
    };
  });

  private readonly shownDays = signal(PAGE);
  private readonly history = resource({
    params: () =>
      this.currentTab() === 'days' ? { id: this.userAccountId(), count: this.shownDays() } : undefined,
    loader: async ({ params: { id, count } }) => {
      const days = daysFrom(startOfDay(Date.now(), 1 - count), count).reverse();
      const found = await this.health.findFitnessActivity([id], days);
      const records = (found && found[0]?.fitnessActivity) || [];
      return days.map((day) => {
        const { steps = 0, minutes = 0 } = records.find(({ activityDate }) => activityDate === day) ?? {};
        return { day, steps, minutes };
      });
    },
  });
  protected readonly dayData = computed(() => (this.history.hasValue() ? this.history.value() : undefined));

  /** The member's teams whose league runs, with their place there this week and in the one before. */
  private readonly usersTeamWithStrivo = computed(() => {
    const contact = this.contact();
    const labels = this.labels()?.filter((label) => isLive(label) && isCurrent(label) && isRunning(label));
    return contact ? (labels ?? []).filter((label) => placesOn(contact, label).length) : [];
  });
  private readonly positions = resource({
    params: () => ({
      teams: this.usersTeamWithStrivo(),
      contacts: this.contacts() ?? [],
      start: this.week.start(),
      type: this.chartType(),
      id: this.userAccountId(),
    }),
    loader: ({ params: { teams, contacts, start, type, id } }) =>
      Promise.all(
        teams.map(async (team) => {
          const members = leagueMembers(contacts, team, '');
          const ids = members.map(({ userAccountId }) => userAccountId);
          const placeIn = async (monday: number) => {
            const found = (await this.health.findFitnessActivity(ids, daysFrom(monday))) || [];
            const rows = ranking(members, found, type);
            return rows.find((row) => row.contact.userAccountId === id && row[type] > 0)?.position;
          };
          const [now, before] = await Promise.all([placeIn(start), placeIn(startOfWeek(start, -1))]);
          return { team, now, before };
        }),
      ),
  });
  protected readonly teamPositionData = computed(() =>
    this.positions.hasValue() ? this.positions.value() : [],
  );

  /** Reads the shown week from the phone again. */
  protected readonly syncWeek = new Task(async () => {
    const start = this.week.start();
    const days = await this.health.getHealth(start, Math.min(Date.now(), startOfDay(start, 7) - 1));
    if (days?.length) this.found.set(days);
  });

  /** The same for one day of the list, and the six after it. */
  protected readonly syncDay = new Task(async (day: number) => {
    const read = await this.health.getHealth(day, Math.min(Date.now(), startOfDay(day, 7) - 1));
    if (!read?.length) return;
    const byDay = new Map(read.map(({ activityDate, steps, minutes }) => [activityDate, { steps, minutes }]));
    this.history.update((rows) => rows?.map((row) => ({ ...row, ...byDay.get(row.day) })));
  });

  protected number(value: number): string {
    return Math.round(value).toLocaleString(this.language.current());
  }

  protected dayName(day: number): string {
    return dayText(day, this.language.current(), { weekday: 'short', day: 'numeric', month: 'short' });
  }

  protected share(type: ChartType, done: number): number {
    return Math.min(100, Math.round((done / goals[type]) * 100));
  }

  protected changeSection(section: unknown): void {
    this.currentTab.set(section as Section);
  }

  protected loadMorePersonalDay(): void {
    this.shownDays.update((count) => count + 7);
  }

  protected async openTeamStats(contactLabel: ContactLabel): Promise<void> {
    const { StrivoTeamLeaguePage } = await import('./strivo-team-league.page');
    const inputs = { startOfWeek: this.week.start(), shownFilter: this.shownFilter() };
    await this.stack?.push(StrivoTeamLeaguePage, { contactLabel, ...inputs });
  }
}
