import { Component, computed, effect, inject, resource, signal, untracked } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import type { Loadable } from '@common/loadable';
import { labelsById, withDescendantLabels } from '@common/members';
import type { EventType } from '@common/wire/events';
import type { EventFeeSummary } from '@common/wire/payments/invoices';
import type { InfiniteScrollCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { type DateRange, DateRangeComponent, getRangeOfLastDays } from '../components/date-range.component';
import { leavePageWhenClubChanges } from '../data/centre-club';
import { createUnsavedChangesGuard } from '../data/centre-pages';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { EventFeeSummariesService } from '../data/event-fee-summaries.service';
import { feeTotals, owingMemberIds, placesSold } from '../data/fee-summary';
import { PaymentCenterService } from '../data/payment-center.service';
import { eventPaymentsReview, feeTools } from '../invoices.screens';

const EVENTS_PER_STEP = 40;
/** With this number of teams, the filter becomes a menu. With fewer, it is a row of buttons. */
const MIN_TEAMS_FOR_MENU = 6;

const feeReports = ['matchFee', 'training', 'social'] as const;
type FeeReport = (typeof feeReports)[number];

/** Lists the payments for matches, training sessions and social events. */
@Component({
  selector: 'app-match-fee-tickets',
  imports: [ionic, DateRangeComponent, EventCardComponent, MoneyPipe, NotLoadedComponent, TranslatePipe],
  templateUrl: './match-fee-tickets.page.html',
  styleUrl: './match-fee-tickets.page.css',
})
export class MatchFeeTicketsPage {
  private readonly alerts = inject(AlertsService);
  private readonly centre = inject(PaymentCenterService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly feeSummaries = inject(EventFeeSummariesService);
  private readonly dates = inject(DateTimeService);
  private readonly pane = inject(RightPaneService);
  private readonly products = inject(ClubProductsService);
  private readonly toasts = inject(ToastService);

  protected readonly feeReports = feeReports;
  protected readonly minTeamsForMenu = MIN_TEAMS_FOR_MENU;
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly currency = computed(() => this.club().currency || 'gbp');
  protected readonly placesSold = placesSold;
  protected readonly labels = toSignal(inject(ContactLabelService).allContactLabels, { initialValue: [] });
  protected readonly sections = toSignal(this.centre.getCurrentClubSection());

  /** The sections whose payments the user manages. If there is only one, the user can't choose. */
  protected readonly selectableSections = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: () => this.centre.getClubSectionsAsTreasurer(),
  });
  protected readonly sectionChoice = this.centre.sectionButtonText;

  protected readonly ticketType = signal<FeeReport>('matchFee');
  protected readonly dateRange = signal<DateRange>(getRangeOfLastDays(this.dates, 7));
  private hasChosenRange = false;
  protected readonly dateChanges = signal(false);
  private readonly searchResults = signal<Loadable<EventFeeSummary[]>>(undefined);
  protected readonly hasFailed = computed(() => this.searchResults() === false);
  /**
   * The results without the events of excluded sections. Events without a section, such as those of a committee, stay.
   */
  private readonly includedResults = computed(() => {
    const excludedSections = this.centre.excludedSections() ?? [];
    const excludedIds = excludedSections.map(({ contactLabelId }) => contactLabelId);
    const excludedLabelIds = withDescendantLabels(excludedIds, labelsById(this.labels() ?? []));
    const results = this.searchResults() || undefined;
    return results?.filter(({ contactLabel }) => !excludedLabelIds.has(contactLabel.contactLabelId));
  });
  private readonly selectedTeamId = signal(0);
  protected readonly openEventId = signal(0);
  protected readonly shownEventCount = signal(EVENTS_PER_STEP);

  protected readonly teams = computed(() => {
    const teams = (this.includedResults() ?? []).map(({ contactLabel }) => contactLabel);
    const teamsById = new Map(teams.map((team) => [team.contactLabelId, team]));
    return [...teamsById.values()];
  });
  /** The id of the team whose events are shown, or 0 for all teams. It is also 0 if the selected team has no events. */
  protected readonly shownTeamId = computed(() => {
    const selectedTeamId = this.selectedTeamId();
    const hasEvents = this.teams().some(({ contactLabelId }) => contactLabelId === selectedTeamId);
    return hasEvents ? selectedTeamId : 0;
  });
  /**
   * The id of the team if all results belong to the same one, or else 0. The page then shows its name instead of a
   * filter.
   */
  protected readonly onlyTeamId = computed(() => {
    const [firstTeam, ...otherTeams] = this.teams();
    return firstTeam && !otherTeams.length ? firstTeam.contactLabelId : 0;
  });
  protected readonly rows = computed(() => {
    const teamId = this.shownTeamId();
    return this.includedResults()?.filter(({ event }) => !teamId || event.contactLabelIds.includes(teamId));
  });
  /** The ids of events that are in the list several times, once for each team. */
  protected readonly sharedEventIds = computed(() => {
    const eventIds = (this.rows() ?? []).map(({ event }) => event.eventFixtureId);
    return new Set(eventIds.filter((id, index) => eventIds.indexOf(id) !== index));
  });
  protected readonly currentSeason = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: async () => (await this.products.getCurrentClubSeason()) || undefined,
  });
  protected readonly summary = computed(() => feeTotals(this.rows() ?? []));

  /** The number of searches so far. If it changes while a search is running, the results are outdated. */
  private searchCount = 0;
  /** The filter of the last search. The user may already have changed the fields for the next one. */
  private activeFilter = this.currentFilter();
  protected readonly runLookup = new Task(async () => {
    this.searchResults.set(undefined);
    let searchCount: number;
    let results: EventFeeSummary[] | false;
    // If the user starts another search meanwhile, load the results of that one.
    do {
      searchCount = this.searchCount;
      results = await this.loadEventFees();
    } while (searchCount !== this.searchCount);
    this.shownEventCount.set(EVENTS_PER_STEP);
    if (results && !this.hasChosenRange) {
      this.extendDateRange(results);
    }
    this.searchResults.set(results ? sortUnpaidFirst(results) : results);
  });
  private readonly clubCode = computed(() => this.club().club);

  constructor() {
    leavePageWhenClubChanges();
    void this.pane.setRootPage(feeTools, {});
    effect(() => {
      this.sections();
      if (this.clubCode()) {
        untracked(() => void this.search());
      }
    });
    // Update the totals when the user has recorded a payment in the pane beside the list.
    this.invoices.debouncedInvoiceChanges
      .pipe(takeUntilDestroyed())
      .subscribe(() => void this.refreshTotals());
    this.paneMessages.rightBarMessages.pipe(takeUntilDestroyed()).subscribe(({ action }) => {
      if (action === 'chaseUnpaid') {
        void this.chaseUnpaid();
      }
      if (action === 'clearSelection') {
        void this.closeDetail();
      }
    });
  }

  readonly canDeactivate = createUnsavedChangesGuard();

  protected setSearchType(type: FeeReport): void {
    if (type === this.ticketType()) return;
    this.ticketType.set(type);
    // Search at once, because the current results are for another type of event.
    void this.search();
  }

  /** Starts a search. If another one is still running, its results are ignored. */
  protected async search(): Promise<void> {
    this.searchCount++;
    this.dateChanges.set(false);
    this.activeFilter = this.currentFilter();
    if (this.openEventId()) {
      void this.closeDetail();
    }
    await this.runLookup.run();
  }

  /** Updates the totals, but keeps the order of the events. */
  private async refreshTotals(): Promise<void> {
    const { searchCount } = this;
    const previousRows = this.searchResults();
    if (!previousRows) return;

    const rows = await this.loadEventFees();
    const hasNewSearch = searchCount !== this.searchCount;
    if (!rows || hasNewSearch) return;

    const previousPlaces = new Map(previousRows.map((row, index) => [rowId(row), index]));
    const placeOf = (row: EventFeeSummary) => previousPlaces.get(rowId(row)) ?? previousRows.length;
    this.searchResults.set(rows.sort((one, other) => placeOf(one) - placeOf(other)));
  }

  /** Shows the date of the last event that was found. The first search has no end date. */
  private extendDateRange(results: EventFeeSummary[]): void {
    const lastStart = Math.max(Date.now(), ...results.map(({ event }) => event.startDate));
    const endDate = this.dates.fromMillis(lastStart).endOf('day').toMillis();
    this.dateRange.update((range) => ({ ...range, endDate }));
  }

  protected async searchWholeSeason(): Promise<void> {
    const season = this.currentSeason.value();
    if (!season) return;

    const inOneYear = this.dates.getLocal().plus({ years: 1 }).toMillis();
    // Some seasons have no end.
    const seasonEnd = season.endTimestamp > 0 ? season.endTimestamp : inOneYear;
    const endDate = this.dates.fromMillis(seasonEnd).endOf('day').toMillis();
    this.setDateRange({ startDate: season.startTimestamp, endDate });
    await this.search();
  }

  protected setDateRange(range: DateRange): void {
    this.hasChosenRange = true;
    this.dateRange.set(range);
    this.dateChanges.set(true);
  }

  protected chooseSections(): Promise<boolean> {
    return this.centre.clubSectionMenu({ isAboutMoney: true });
  }

  protected async changeTeam(contactLabelId: unknown): Promise<void> {
    this.selectedTeamId.set(Number(contactLabelId));
    await this.closeDetail();
  }

  private async closeDetail(): Promise<void> {
    this.openEventId.set(0);
    await this.pane.returnToFirstPage();
  }

  protected async openDetail({ event, contactLabel }: EventFeeSummary): Promise<void> {
    this.openEventId.set(event.eventFixtureId);
    await this.pane.openPage(eventPaymentsReview, {
      eventFixtureId: event.eventFixtureId,
      contactLabelId: contactLabel.contactLabelId,
      feeType: this.ticketType(),
      inPaymentsCenter: true,
    });
  }

  protected showMore({ target }: InfiniteScrollCustomEvent): void {
    this.shownEventCount.update((count) => count + EVENTS_PER_STEP);
    void target.complete();
  }

  private currentFilter() {
    const { startDate, endDate } = this.dateRange();
    const contactLabelIds = this.sections()?.map(({ contactLabelId }) => contactLabelId);
    return {
      type: this.ticketType(),
      startDate,
      // The first search has no end date, because tickets for future events are already being sold.
      endDate: this.hasChosenRange ? endDate : -1,
      clubSeasonId: -1,
      ...(contactLabelIds?.length && { contactLabelIds }),
    };
  }

  private loadEventFees(): Promise<EventFeeSummary[] | false> {
    const { type, ...filter } = this.activeFilter;
    if (type === 'matchFee') return this.feeSummaries.getMatchFeeTreasurerSummary(filter);
    return this.feeSummaries.getTreasurerTicketSummary({ ...filter, eventType: eventTypes[type] });
  }

  /** Opens a form to write to all members who still owe a fee. */
  private async chaseUnpaid(): Promise<void> {
    if (this.hasFailed()) {
      await this.toasts.presentToast('paymentCentre.notLoaded');
      return;
    }
    const userAccountsIds = owingMemberIds(this.rows() ?? []);
    if (!userAccountsIds.length) {
      const header = this.rows() ? 'paymentCentre.nobodyOwes' : 'paymentCentre.noResults';
      void this.alerts.showMessage(header, 'paymentCentre.onlyTheseEvents');
      return;
    }
    this.openEventId.set(0);
    const { broadcastPane } = await import('@app/chats/chats.screens');
    await this.pane.openPage(broadcastPane, {
      sendType: 'broadcast',
      showChoice: true,
      isModal: false,
      adminSource: 'paymentsCenter',
      userAccountsIds,
      callBack: () => this.pane.returnToFirstPage(),
    });
  }
}

const rowId = ({ event, contactLabel }: EventFeeSummary) =>
  `${event.eventFixtureId} ${contactLabel.contactLabelId}`;

/** Sorts events with unpaid fees before all others. */
function sortUnpaidFirst(rows: EventFeeSummary[]): EventFeeSummary[] {
  const hasUnpaidFees = (row: EventFeeSummary) => row.totalUnAuthed > 0;
  return rows.sort((one, other) => Number(hasUnpaidFees(other)) - Number(hasUnpaidFees(one)));
}

const eventTypes: Record<Exclude<FeeReport, 'matchFee'>, EventType> = {
  training: 'Training',
  social: 'Social',
};
