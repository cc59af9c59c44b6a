/*
 * Turns the figures of the current club into the data for a ring chart, a bar chart with three
 * dates and a total. A change of club loads its overview, and the computed values below follow
 * from it. Until figures arrive they work with empty lists, so the template can read them at any
 * time. Links and rights decide which pages the person can open from here.
 */
import { Component, computed, inject } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { canUseTool, clubTools, type ToolName } from '@app/home/data/club-tools';
import { GotoPageService, type PageLink } from '@app/home/data/goto-page.service';
import { ManageService } from '@app/home/data/manage.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { RingChartComponent } from '@app/shared/components/ring-chart.component';
import { ionic } from '@app/shared/ionic';
import { sumAmounts } from '@common/money';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';

/**
 * The height of the highest bar. The other bars are scaled to it.
 */
const CHART_HEIGHT = 40;

/** Shows how many members use the app, and the club's income on each of the last 90 days. */
@Component({
  selector: 'app-club-overview',
  imports: [ionic, DateTimePipe, MoneyPipe, NotLoadedComponent, RingChartComponent, TranslatePipe],
  templateUrl: './club-overview.component.html',
  styleUrl: './club-overview.component.css',
})
export class ClubOverviewComponent {
  private readonly dates = inject(DateTimeService);
  private readonly manage = inject(ManageService);
  private readonly pageOpener = inject(GotoPageService);
  protected readonly rights = inject(RightsService).rights;

  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * When the club changes, switchMap lets go of the former club's figures, so that a late answer
   * can't replace those of the new club. The value is undefined until the first figures arrive.
   */
  protected readonly overview = toSignal(
    toObservable(this.club).pipe(switchMap((club) => this.manage.loadClubOverview(club))),
  );
  /**
   * Turns every empty result into undefined, so that the values below need one kind of check. The
   * template can still tell the results apart through overview.
   */
  private readonly loadedOverview = computed(() => this.overview() || undefined);

  /**
   * The empty object stands in if no tool has this name or the tool has no link.
   */
  protected readonly membersPage = clubTools.find(({ name }) => name === 'membersCenter')?.link ?? {};
  protected readonly paymentsPage = clubTools.find(({ name }) => name === 'paymentCenter')?.link ?? {};

  /** How many members use the app, for the ring chart. Empty if nobody does. */
  protected readonly slices = computed(() => {
    const slices = this.loadedOverview()?.userOverview ?? [];
    // If all slices are 0, there is nothing to draw, so the chart gets an empty list instead of
    // slices without a size.
    const hasMembers = slices.some(({ value }) => value > 0);
    if (!hasMembers) return [];
    // The name becomes the key of a translation, so each slice name needs a text under
    // clubTools.overview.
    return slices.map((slice) => ({ ...slice, name: `clubTools.overview.${slice.name}` }));
  });

  private readonly dailyIncome = computed(() => this.loadedOverview()?.invoiceOverview ?? []);
  /**
   * Also true before the figures are loaded, because an empty list has no day with income.
   */
  protected readonly hasNoIncome = computed(() => !this.dailyIncome().some(({ income }) => income > 0));
  protected readonly totalIncome = computed(() => sumAmounts(this.dailyIncome().map(({ income }) => income)));
  protected readonly bars = computed(() => {
    const days = this.dailyIncome();
    // The 1 avoids a division by 0 if no day has income, and a maximum of -Infinity if there are
    // no days. Incomes of 50, 200 and 0 give heights of 10, 40 and 0.
    const highestIncome = Math.max(...days.map(({ income }) => income), 1);
    return days.map(({ income }, index) => ({ x: index, height: (income / highestIncome) * CHART_HEIGHT }));
  });
  /** The first, middle and last day of the chart. It ends on the day on which the figures were counted. */
  protected readonly chartDates = computed(() => {
    const dayCount = this.dailyIncome().length;
    const lastDay = this.dates.fromMillis(this.loadedOverview()?.cached ?? 0);
    // Counted back from the last day. With 90 days these are 89, 45 and 0, so the dates come out
    // from the earliest to the latest.
    const daysBeforeLast = [dayCount - 1, Math.floor(dayCount / 2), 0];
    return daysBeforeLast.map((days) => lastDay.minus({ days }).toMillis());
  });

  /** Whether the person can open this tool. For example, treasurers see how many people use the app, but not who. */
  protected canUseTool(name: ToolName): boolean {
    // Inside the method, the bare name means the imported function, so this doesn't call itself.
    // Reading the signal here makes the template check again when the rights change.
    return canUseTool(name, this.rights());
  }

  protected loadAgain(): void {
    this.manage.loadClubOverview(this.club());
  }

  protected async openPage(link: PageLink): Promise<void> {
    await this.pageOpener.open(link);
  }
}
