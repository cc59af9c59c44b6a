import { Component, computed, effect, inject, resource, signal, untracked } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { broadcastPane } from '@app/chats/chats.screens';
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
import { type DateRange, DateRangeComponent, lastDays } from '../components/date-range.component';
import { leavePageWhenClubChanges } from '../data/centre-club';
import { createUnsavedChangesGuard } from '../data/centre-pages';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { feeTotals, owingMemberIds, placesSold } from '../data/fee-summary';
import { PaymentCenterService } from '../data/payment-center.service';
import { eventPaymentsReview, feeTools } from '../invoices.screens';

const BLOCK = 40;
/** With more teams than this, the filter is a menu. */
const FEW = 6;

const reports = ['matchFee', 'training', 'social'] as const;
type Report = (typeof reports)[number];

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
  private readonly dates = inject(DateTimeService);
  private readonly pane = inject(RightPaneService);
  private readonly products = inject(ClubProductsService);
  private readonly toasts = inject(ToastService);

  protected readonly reports = reports;
  protected readonly few = FEW;
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly currency = computed(() => this.club().currency || 'gbp');
  protected readonly placesSold = placesSold;
  protected readonly labels = toSignal(inject(ContactLabelService).allContactLabels, { initialValue: [] });
  protected readonly sections = toSignal(this.centre.getCurrentClubSection());

  /** The sections that the user can choose from. With a single one, there is no choice. */
  protected readonly managed = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: () => this.centre.getClubSectionsAsTreasurer(),
  });
  protected readonly sectionChoice = this.centre.sectionButtonText;

  protected readonly ticketType = signal<Report>('matchFee');
  protected readonly range = signal<DateRange>(lastDays(this.dates, 7));
  private isRangeChosen = false;
  protected readonly dateChanges = signal(false);
  private readonly lastSearch = signal<Loadable<EventFeeSummary[]>>(undefined);
  protected readonly hasFailed = computed(() => this.lastSearch() === false);
  /**
   * The results without the excluded sections. Events that belong to no section, such as a committee's, are included.
   */
  private readonly found = computed(() => {
    const excluded = (this.centre.excludedSections() ?? []).map(({ contactLabelId }) => contactLabelId);
    const leftOut = withDescendantLabels(excluded, labelsById(this.labels() ?? []));
    return (this.lastSearch() || undefined)?.filter(
      ({ contactLabel }) => !leftOut.has(contactLabel.contactLabelId),
    );
  });
  private readonly chosenTeam = signal(0);
  protected readonly openEvent = signal(0);
  protected readonly limit = signal(BLOCK);

  protected readonly teams = computed(() => {
    const teams = (this.found() ?? []).map(({ contactLabel }) => contactLabel);
    return [...new Map(teams.map((team) => [team.contactLabelId, team])).values()];
  });
  /** The id of the selected team, or 0 for all. It is also 0 if the team has no events in the results. */
  protected readonly team = computed(() =>
    this.teams().some(({ contactLabelId }) => contactLabelId === this.chosenTeam()) ? this.chosenTeam() : 0,
  );
  /** The id of the only team in the results, to show its name instead of a filter. */
  protected readonly only = computed(() => {
    const [team, ...others] = this.teams();
    return team && !others.length ? team.contactLabelId : 0;
  });
  protected readonly rows = computed(() => {
    const team = this.team();
    return this.found()?.filter(({ event }) => !team || event.contactLabelIds.includes(team));
  });
  /** The ids of events with several teams. They have a row for each team. */
  protected readonly shared = computed(() => {
    const ids = (this.rows() ?? []).map(({ event }) => event.eventFixtureId);
    return new Set(ids.filter((id, at) => ids.indexOf(id) !== at));
  });
  protected readonly season = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: async () => (await this.products.getCurrentClubSeason()) || undefined,
  });
  protected readonly summary = computed(() => feeTotals(this.rows() ?? []));

  /** Counts the searches, to ignore the results of older ones. */
  private asked = 0;
  /** The filter whose results are shown, while the user is changing the fields for the next search. */
  private searched = this.filter();
  protected readonly runLookup = new Task(async () => {
    this.lastSearch.set(undefined);
    let asked: number;
    let found: EventFeeSummary[] | false;
    do {
      asked = this.asked;
      found = await this.look();
    } while (asked !== this.asked);
    this.limit.set(BLOCK);
    if (found && !this.isRangeChosen) {
      const last = Math.max(Date.now(), ...found.map(({ event }) => event.startDate));
      const endDate = this.dates.fromMillis(last).endOf('day').toMillis();
      this.range.update((range) => ({ ...range, endDate }));
    }
    // Events with unpaid fees come first.
    const owed = (row: EventFeeSummary) => Number(row.totalUnAuthed > 0);
    this.lastSearch.set(found && found.sort((a, b) => owed(b) - owed(a)));
  });
  private readonly code = computed(() => this.club().club);

  constructor() {
    leavePageWhenClubChanges();
    void this.pane.setRootPage(feeTools, {});
    effect(() => {
      this.sections();
      if (this.code()) {
        untracked(() => void this.search());
      }
    });
    // Payments that are recorded beside the list change its totals.
    this.invoices.debouncedInvoiceChanges.pipe(takeUntilDestroyed()).subscribe(() => void this.refresh());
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

  protected setSearchType(type: Report): void {
    if (type === this.ticketType()) return;
    this.ticketType.set(type);
    // The results are for the other type of event.
    void this.search();
  }

  /** Starts a search. If another one is still running, its results are ignored. */
  protected async search(): Promise<void> {
    this.asked++;
    this.dateChanges.set(false);
    this.searched = this.filter();
    if (this.openEvent()) {
      void this.closeDetail();
    }
    await this.runLookup.run();
  }

  /** Updates the totals, but keeps the order of the events. */
  private async refresh(): Promise<void> {
    const { asked } = this;
    const before = this.lastSearch();
    if (!before) return;

    const found = await this.look();
    if (!found || asked !== this.asked) return;

    const places = new Map(before.map((row, at) => [rowId(row), at]));
    const place = (row: EventFeeSummary) => places.get(rowId(row)) ?? before.length;
    this.lastSearch.set(found.sort((a, b) => place(a) - place(b)));
  }

  protected async showSeason(): Promise<void> {
    const season = this.season.value();
    if (!season) return;

    const { startTimestamp: startDate, endTimestamp: endDate } = season;
    const open = this.dates.getLocal().plus({ years: 1 }).toMillis();
    this.setRange({
      startDate,
      endDate: this.dates
        .fromMillis(endDate > 0 ? endDate : open)
        .endOf('day')
        .toMillis(),
    });
    await this.search();
  }

  protected setRange(range: DateRange): void {
    this.isRangeChosen = true;
    this.range.set(range);
    this.dateChanges.set(true);
  }

  protected chooseSections(): Promise<boolean> {
    return this.centre.clubSectionMenu(true);
  }

  protected async changeTeam(contactLabelId: unknown): Promise<void> {
    this.chosenTeam.set(Number(contactLabelId));
    await this.closeDetail();
  }

  private async closeDetail(): Promise<void> {
    this.openEvent.set(0);
    await this.pane.clear();
  }

  protected async openDetail({ event, contactLabel }: EventFeeSummary): Promise<void> {
    this.openEvent.set(event.eventFixtureId);
    await this.pane.show(eventPaymentsReview, {
      eventFixtureId: event.eventFixtureId,
      contactLabelId: contactLabel.contactLabelId,
      feeType: this.ticketType(),
      inPaymentsCenter: true,
    });
  }

  protected showMore(event: InfiniteScrollCustomEvent): void {
    this.limit.update((limit) => limit + BLOCK);
    void event.target.complete();
  }

  private filter() {
    const contactLabelIds = this.sections()?.map(({ contactLabelId }) => contactLabelId);
    return {
      type: this.ticketType(),
      ...this.range(),
      clubSeasonId: -1,
      // Tickets are sold before an event, so the first search includes all future events.
      ...(!this.isRangeChosen && { endDate: -1 }),
      ...(contactLabelIds?.length && { contactLabelIds }),
    };
  }

  private look(): Promise<EventFeeSummary[] | false> {
    const { type, ...filter } = this.searched;
    return type === 'matchFee'
      ? this.invoices.getMatchFeeTreasurerSummary(filter)
      : this.invoices.getTreasurerTicketSummary({ ...filter, eventType: eventTypes[type] });
  }

  /** Opens a message to all members who still owe a fee. */
  private async chaseUnpaid(): Promise<void> {
    if (this.hasFailed()) return this.toasts.presentToast('paymentCentre.notLoaded');
    const userAccountsIds = owingMemberIds(this.rows() ?? []);
    if (!userAccountsIds.length) {
      const header = this.rows() ? 'paymentCentre.nobodyOwes' : 'paymentCentre.noResults';
      return void this.alerts.showMessage(header);
    }
    this.openEvent.set(0);
    await this.pane.show(broadcastPane, {
      sendType: 'broadcast',
      showChoice: true,
      isModal: false,
      adminSource: 'paymentsCenter',
      userAccountsIds,
      callBack: () => this.pane.clear(),
    });
  }
}

const rowId = ({ event, contactLabel }: EventFeeSummary) =>
  `${event.eventFixtureId} ${contactLabel.contactLabelId}`;

const eventTypes: Record<Exclude<Report, 'matchFee'>, EventType> = { training: 'Training', social: 'Social' };
