/*
 * Looks up a club's invoices for a period and shows them as a table with filters, sorting, totals,
 * payout subtotals and a spreadsheet download. A lookup stores the raw invoices in one signal, and
 * computed signals derive the rest from it: invoices with their members, then the filtered ones,
 * then rows, totals and visible columns. Changing a filter or the sort therefore needs no new
 * request, while a new period or search type waits for the next lookup. The first lookup starts
 * once both the club and its members are there. Later changes of invoices repeat the shown search,
 * and messages from the side pane choose columns, download the view or switch subtotals.
 */
import { Component, computed, effect, inject, signal, untracked } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { CentreCellDirective, CentreTableComponent } from '@app/shared/components/centre-table.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import type { RightBarMessage } from '@app/shared/data/pane-messages';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { cashCollectorId, invoiceTitle, isPaymentExpected } from '@common/invoices';
import type { Loadable } from '@common/loadable';
import { DAY_MS } from '@common/time';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product, ProductTypeRecord } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { DeferredService } from '../../accounts/data/deferred.service';
import { GoCardlessService } from '../../accounts/data/go-cardless.service';
import { StripeAccountService } from '../../accounts/data/stripe-account.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import { getSellableIds } from '../../products/data/ordered-options';
import { type DateRange, DateRangeComponent, getRangeOfLastDays } from '../components/date-range.component';
import { leavePageWhenClubChanges } from '../data/centre-club';
import { createColumns, type TableColumns, withStoredVisibility } from '../data/centre-columns';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { InvoiceMenuService } from '../data/invoice-menu.service';
import { PaymentCenterService } from '../data/payment-center.service';
import { amountColumns, ReportCells } from '../data/report-cells';
import {
  dailySubTotals,
  filteredInvoices,
  isForHiddenMember,
  isSubTotal,
  type PaymentFilter,
  paymentFilters,
  type PayoutDays,
  type ReportInvoice,
  type ReportRow,
  type ReportSort,
  reportTotals,
  sortedReport,
  totalsByProductType,
} from '../data/report-rows';
import { invoiceDetail, kindTotals, type ReportChoice, reportFilter, reportTools } from '../invoices.screens';

/**
 * The key under which the choice of columns is both read and stored. The two calls must use the
 * same name, or a stored choice is not found again.
 */
const TABLE_NAME = 'paymentsReports';
/** The smallest width of the column with the products, in pixels. Most names fit on two lines in it. */
const MIN_PRODUCT_COLUMN_WIDTH = 180;
const PRODUCT_COLUMN_WIDTH_ON_TABLETS = 220;
/** Stands for all seasons, in place of a season's id. */
const ALL_SEASONS = -1;

/**
 * Builds a new set on each call, so the stored visibility is merged into fresh defaults and not
 * into an object that a signal already holds. The number is the column's width in pixels.
 */
const defaultColumns = (): TableColumns =>
  createColumns({
    created: ['optional', 'visible', 84],
    dueDate: ['optional', 'hidden', 96],
    paidDate: ['optional', 'visible', 84],
    refundedDate: ['optional', 'hidden', 96],
    reference: ['optional', 'visible', 84],
    memberId: ['optional', 'hidden', 104],
    memberName: ['optional', 'visible', 148],
    age: ['optional', 'hidden', 82],
    guardians: ['optional', 'hidden', 200],
    teams: ['optional', 'hidden', 200],
    sections: ['optional', 'hidden', 200],
    productDetail: ['optional', 'visible', 290],
    productDescription: ['optional', 'hidden', 300],
    accRef: ['optional', 'hidden', 200],
    notes: ['optional', 'hidden', 300],
    method: ['optional', 'visible', 122],
    amount: ['optional', 'visible', 86],
    transFee: ['optional', 'visible', 70],
    brivelFee: ['optional', 'visible', 74],
    vatAmount: ['optional', 'visible', 58],
    netAmount: ['optional', 'visible', 82],
  });

/** Hides the column with the date of creation and makes the products narrower, so that the amounts fit on a tablet. */
const columnsForTablets = (columns: TableColumns): TableColumns => {
  // The argument is the value held by a signal, so it is copied, and the two changed columns are
  // replaced by new objects rather than edited.
  const tabletColumns = { ...columns };
  const { created, productDetail } = columns;
  if (created) {
    tabletColumns['created'] = { ...created, visible: false };
  }
  if (productDetail) {
    tabletColumns['productDetail'] = { ...productDetail, width: PRODUCT_COLUMN_WIDTH_ON_TABLETS };
  }
  return tabletColumns;
};

/**
 * Translates the key of a column into the sort key that the report functions expect, for example
 * `created` into `createdDate`. Columns without an entry have no sort key.
 */
const sortKeysByColumn: Partial<Record<string, ReportSort>> = {
  created: 'createdDate',
  dueDate: 'dueDate',
  paidDate: 'paidDate',
  refundedDate: 'refundedDate',
  memberName: 'fullName',
  productDetail: 'productTitle',
};
/** The columns whose text can wrap to a second line. */
const wrappingColumns = ['productDetail', 'productDescription', 'method', 'notes', 'failNotes'];

const searchTypes = ['paidDate', 'createdDate', 'dueDate', 'deferred'] as const;
type SearchType = (typeof searchTypes)[number];
/**
 * The field of the invoice to which the dates of a request apply. The record type makes the
 * compiler demand an entry for each search type. Deferred payments need one too, although their
 * request replaces the dates.
 */
const searchFields: Record<SearchType, string> = {
  paidDate: 'PAID',
  createdDate: 'CREATED',
  dueDate: 'DUE',
  deferred: 'CREATED',
};

/** An account to which members have paid, by card or by direct debit. */
interface PaymentAccount {
  /**
   * Taken from the id field of whichever provider the account belongs to, so it has to be read
   * together with `provider`. The provider's name is also compared with the current payment filter
   * and must be spelled the same.
   */
  accountId: number;
  displayName: string;
  provider: 'stripe' | 'goCardless';
}

/** Lists the club's invoices and payments in a period, and adds up what the club receives. */
@Component({
  selector: 'app-centre-reports',
  imports: [
    ionic,
    CentreCellDirective,
    CentreTableComponent,
    DateRangeComponent,
    MoneyPipe,
    NotLoadedComponent,
    TranslatePipe,
  ],
  templateUrl: './centre-reports.page.html',
  styleUrl: '../../../shared/components/centre-table.css',
  styles: `
    /* Limits the product and the name of the collector to two lines. */
    .two {
      display: -webkit-box;
      overflow: hidden;
      -webkit-box-orient: vertical;
      -webkit-line-clamp: 2;
      font: var(--text-note);
      white-space: normal;
    }
  `,
})
export class PaymentCentreReportsPage {
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly centre = inject(PaymentCenterService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly products = inject(ClubProductsService);
  private readonly clubInvoices = inject(ClubInvoicesService);
  private readonly dates = inject(DateTimeService);
  private readonly debits = inject(GoCardlessService);
  private readonly deferred = inject(DeferredService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly language = inject(LanguageService);
  private readonly menu = inject(InvoiceMenuService);
  private readonly modals = inject(ModalService);
  private readonly pane = inject(RightPaneService);
  private readonly toasts = inject(ToastService);

  protected readonly searchTypes = searchTypes;
  protected readonly paymentFilters = paymentFilters;
  protected readonly sortKeysByColumn = sortKeysByColumn;
  protected readonly amountColumns = amountColumns;
  protected readonly wrappingColumns = wrappingColumns;
  protected readonly pinnedColumns = ['amount'];
  protected readonly isSubTotal = isSubTotal;

  /**
   * With `requireSync`, the club must be emitted on subscription, or creating the page throws. In
   * return, the signal is never undefined before a first value.
   */
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly currency = computed(() => this.club().currency || 'gbp');
  /**
   * Undefined until the first list of members arrives. The first lookup waits for that.
   */
  private readonly members = toSignal(this.centre.getMembers());

  protected readonly searchType = signal<SearchType>('paidDate');
  /**
   * Field initialisers run from top to bottom, so `dates` has to be injected above this line, and
   * `shownSearch` below can copy these first values.
   */
  protected readonly dateRange = signal<DateRange>(getRangeOfLastDays(this.dates, 7));
  /** The search whose results are in the table. The user may already have changed the fields for the next search. */
  private readonly shownSearch = signal({ type: this.searchType(), range: this.dateRange() });
  /**
   * True from the moment the user changes the type or the dates until the next lookup starts, so
   * it tells that the table no longer matches the fields.
   */
  protected readonly dateChanges = signal(false);
  /**
   * Undefined while a lookup runs, false if it failed, and otherwise the invoices. An empty array
   * is truthy, so a search without results still counts as loaded.
   */
  private readonly foundInvoices = signal<Loadable<Invoice[]>>(undefined);
  protected readonly hasFailed = computed(
    () => this.foundInvoices() === false || (!this.members() && this.centre.membersFailed()),
  );

  protected readonly currentFilter = signal<PaymentFilter>('all');
  /**
   * Zero means that no single account is chosen.
   */
  protected readonly accountId = signal(0);
  private readonly paymentAccounts = signal<PaymentAccount[]>([]);
  /** The accounts to choose from in the filter. The filter is hidden if there is only one account. */
  protected readonly accountsFilter = computed(() => {
    // The payment filter doubles as the name of a provider here. With a filter such as `all`, no
    // account matches and the list is empty.
    const accounts = this.paymentAccounts().filter(({ provider }) => provider === this.currentFilter());
    return accounts.length > 1 ? accounts : [];
  });
  private readonly productChoice = signal<ReportChoice>({ types: [], products: [] });
  /**
   * Describes the choice in words, with the types first and then the products. If nothing is
   * chosen, or no name is known for the chosen ids, the text for all invoices appears instead.
   */
  protected readonly productChoiceNames = computed(() => {
    const { types, products } = this.productChoice();
    const typeNames = this.productTypes()
      .filter(({ stripeProductTypeId }) => types.includes(stripeProductTypeId))
      .map(({ key }) => this.centreText(`kinds.${key}`));
    const productNames = this.allProducts()
      .filter(({ stripeProductId }) => products.includes(stripeProductId))
      .map(({ title }) => title);
    return [...typeNames, ...productNames].join(', ') || this.centreText('allInvoices');
  });
  protected readonly productTypes = signal<ProductTypeRecord[]>([]);
  private readonly allProducts = signal<Product[]>([]);
  /** The products to choose from in the filter: only those that were sold in the invoices found. */
  protected readonly productsFilter = computed(() => {
    // Both a running and a failed lookup count as no invoices here, so the list of products is
    // then empty.
    const invoiceLines = (this.foundInvoices() || []).flatMap(({ invoiceProducts }) => invoiceProducts);
    const invoicedIds = new Set(invoiceLines.map(({ stripeProductId }) => stripeProductId));
    // A product can have several ids under which it is sold. It is offered as soon as one of them
    // occurs in an invoice line.
    return this.allProducts().filter((product) => getSellableIds(product).some((id) => invoicedIds.has(id)));
  });

  protected readonly currentSort = signal<ReportSort>('createdDate');
  protected readonly sortDirection = signal<1 | -1>(1);
  /**
   * Undefined means that subtotals are off. Otherwise it holds the payout delay chosen in
   * `showSubTotals`, and the rows are then ordered by date of payment.
   */
  protected readonly payoutDays = signal<PayoutDays | undefined>(undefined);
  private readonly allColumns = signal<TableColumns>(defaultColumns());
  /**
   * Whether the user has chosen the columns. If so, they are all shown on a tablet as well, and the table scrolls
   * sideways.
   */
  private readonly hasChosenColumns = signal(false);
  private readonly isNarrowScreen = toSignal(inject(ResolutionService).isTooNarrowForLargeText, {
    requireSync: true,
  });
  /**
   * `allColumns` keeps the full widths and visibility. The tablet variant is derived from it on
   * each change, so it disappears by itself when the screen gets wider or the user chooses
   * columns.
   */
  protected readonly columns = computed(() => {
    const usesTabletColumns = this.isNarrowScreen() && !this.hasChosenColumns();
    return usesTabletColumns ? columnsForTablets(this.allColumns()) : this.allColumns();
  });
  private readonly membersById = computed(
    () => new Map((this.members() ?? []).map((member) => [member.userAccountId, member])),
  );
  /**
   * Adds to each invoice what the table needs, in new objects, so the loaded invoices stay as they
   * came. A member who isn't in the list leaves the contact undefined. If the members change
   * later, the contacts are looked up again without a request.
   */
  private readonly invoices = computed<ReportInvoice[] | undefined>(() => {
    const membersById = this.membersById();
    const club = this.club();
    const invoices = this.foundInvoices() || undefined;
    return invoices?.map((invoice) => ({
      ...invoice,
      failNotes: this.deferralProblem(invoice, club),
      contact: membersById.get(invoice.userAccountId),
      productTitle: invoiceTitle(invoice),
      collectedByContact: membersById.get(cashCollectorId(invoice)),
    }));
  });
  /**
   * The chosen account counts only while its filter is offered. Otherwise zero is passed, so a
   * choice that the user can't see doesn't hide invoices. The choice of products holds ids, which
   * are turned back into products here.
   */
  protected readonly shownInvoices = computed(() => {
    const { types, products } = this.productChoice();
    return filteredInvoices(this.invoices() ?? [], {
      payment: this.currentFilter(),
      accountId: this.accountsFilter().length ? this.accountId() : 0,
      products: this.allProducts().filter(({ stripeProductId }) => products.includes(stripeProductId)),
      productTypeIds: types,
    });
  });
  /**
   * The totals cover the filtered invoices, not all that were found. They are undefined during a
   * lookup and after a failure, which leaves the footer empty rather than showing zeros. The check
   * for deferral gets a copy because it writes into the invoice.
   */
  protected readonly totals = computed(() => {
    if (!this.foundInvoices()) return undefined;

    const isDeferred = (invoice: Invoice) => this.deferred.isDeferred({ ...invoice }, this.club());
    return reportTotals(this.shownInvoices(), isDeferred);
  });
  protected readonly incomeByKind = computed(() => totalsByProductType(this.shownInvoices()));
  protected readonly rows = computed<ReportRow[]>(() => {
    const invoices = this.shownInvoices();
    const payoutDays = this.payoutDays();
    // Without subtotals, the rows are just the invoices in the chosen order.
    if (!payoutDays) return sortedReport(invoices, this.effectiveSort(), this.sortDirection());

    const sortedInvoices = sortedReport(invoices, 'paidDate', 1);
    // Uses the period of the shown search, not the one in the fields, because the user may have
    // changed that since the lookup.
    const subTotals = dailySubTotals(invoices, this.shownSearch().range, payoutDays, this.dates);
    const rows: ReportRow[] = [...sortedInvoices, ...subTotals];
    // The sort is stable, so rows with the same timestamp keep the order in which they were
    // joined: invoices come before a subtotal of the same moment.
    return rows.sort((one, other) => one.paidTimestamp - other.paidTimestamp);
  });
  /**
   * Shows the columns the user wants plus hidden date columns that the search or filter relies on.
   * With the default widths, a search by due date adds 96 pixels, so the products shrink from 290
   * to 194. If refunds are filtered as well, 192 pixels are added, and 98 would remain, so the
   * minimum of 180 applies.
   */
  protected readonly visibleColumns = computed(() => {
    const columns = Object.entries(this.columns()).map(([key, column]) => ({ key, ...column }));
    const additionalColumns = columns.filter(({ key, visible }) => !visible && this.isDateInUse(key));
    // Make the products narrower for an additional date column, so that the amounts stay visible.
    const additionalWidth = additionalColumns.reduce((sum, { width }) => sum + width, 0);
    const visibleColumns = columns
      .filter((column) => column.visible || additionalColumns.includes(column))
      .map(({ key, width }) => {
        const narrowWidth = Math.max(MIN_PRODUCT_COLUMN_WIDTH, width - additionalWidth);
        return { key, width: key === 'productDetail' ? narrowWidth : width };
      });
    // This column isn't among those to choose from. It is appended at the end while at least one
    // of the filtered invoices has a note about a failed deferral.
    if (this.hasFailNotes()) {
      visibleColumns.push({ key: 'failNotes', width: 260 });
    }
    return visibleColumns;
  });

  /**
   * Receives the signals themselves rather than their values, so the cells can read the current
   * state. The fields passed here must be initialised above this one.
   */
  protected readonly cells = new ReportCells({
    club: this.club,
    currency: this.currency,
    products: this.allProducts,
    membersById: this.membersById,
    visibleColumns: this.visibleColumns,
  });

  /** Whether a column contains the date by which the invoices were searched or filtered. */
  private isDateInUse(key: string): boolean {
    // The result matters only for columns that are hidden, because `visibleColumns` asks only
    // about those. A search by date of payment or for deferred payments adds no column.
    if (key === 'created') return this.searchType() === 'createdDate';
    if (key === 'dueDate') return this.searchType() === 'dueDate';
    return key === 'refundedDate' && this.currentFilter() === 'refunded';
  }
  /** The column by which the table is sorted. It is never a date column that is hidden. */
  protected readonly effectiveSort = computed<ReportSort>(() => {
    // The default sort is by date of creation. On a tablet that column is hidden unless it was
    // searched by or the user chose columns, so the table falls back to the date of payment.
    // Subtotals force the same order.
    const hidesCreationDate = !this.visibleColumns().some(({ key }) => key === 'created');
    const sortsByHiddenDate = hidesCreationDate && this.currentSort() === 'createdDate';
    return this.payoutDays() || sortsByHiddenDate ? 'paidDate' : this.currentSort();
  });
  /**
   * Used by `visibleColumns` further up. That works because a computed signal runs only when it is
   * first read, after the fields have been initialised.
   */
  private readonly hasFailNotes = computed(() => this.shownInvoices().some(({ failNotes }) => failNotes));
  /**
   * A single text that changes when the payment filter or the names of the chosen products change.
   */
  protected readonly filterKey = computed(() => [this.currentFilter(), this.productChoiceNames()].join('\n'));

  readonly runLookup = new Task(async () => {
    // Clearing the old result first empties the table and removes an earlier failure.
    this.foundInvoices.set(undefined);
    this.dateChanges.set(false);
    // Must happen before `loadReport`, which reads the search from this signal. The object is new
    // in each lookup, even with equal dates, and `refreshResults` uses that to notice that a newer
    // lookup has begun.
    this.shownSearch.set({ type: this.searchType(), range: this.dateRange() });
    const foundInvoices = await this.loadReport();
    this.foundInvoices.set(foundInvoices);
    if (!foundInvoices) return;

    // The computed invoices already include the new result and the members, so a deleted member
    // can be recognised at this point.
    if (this.invoices()?.some(isForHiddenMember)) {
      void this.toasts.presentToast('paymentCentre.deletedMembers');
    }
    // The invoices are in the table by now. The options for the filters follow, so a slow request
    // for them doesn't delay the results.
    await this.loadFilterOptions();
  });

  constructor() {
    leavePageWhenClubChanges();
    // Reduces club and members to a boolean, so the effect runs again only when this changes, not
    // with each new value of either.
    const isReady = computed(() => !!this.club().club && !!this.members());
    effect(() => {
      if (isReady()) {
        // A lookup reads signals such as the search type and the dates. Without `untracked`, the
        // effect could come to depend on them and start a search with each change of a field.
        untracked(() => void this.runLookup.run());
      }
    });
    // Runs beside the first lookup. The table uses the default columns until the stored choice has
    // arrived.
    void this.prepareTable();
    // Load the results again after each change of a payment, even if the request failed: somebody else may have
    // recorded the payment.
    this.clubInvoices.debouncedInvoiceChanges
      .pipe(takeUntilDestroyed())
      .subscribe(() => void this.refreshResults());
    this.paneMessages.rightBarMessages
      .pipe(takeUntilDestroyed())
      .subscribe((message) => void this.handlePaneMessage(message));
  }

  protected async search(): Promise<void> {
    const hasLoadedMembers = !!this.members();
    if (hasLoadedMembers) {
      await this.runLookup.run();
    } else {
      // As soon as the members have loaded, the search starts by itself.
      await this.centre.loadMembers();
    }
  }

  /** Totals get negative ids, which can't be the same as the id of an invoice. */
  protected readonly rowId = (row: ReportRow) => (isSubTotal(row) ? -row.paidTimestamp : row.stripeInvoiceId);
  protected readonly rowName = (row: ReportRow) => (isSubTotal(row) ? '' : row.reference);

  protected setSearchType(type: SearchType): void {
    // Choosing the same type again must not mark the shown results as outdated.
    if (type === this.searchType()) return;
    this.searchType.set(type);
    this.dateChanges.set(true);
  }

  protected setDateRange(range: DateRange): void {
    this.dateRange.set(range);
    this.dateChanges.set(true);
  }

  protected filterInvoices(filter: PaymentFilter): void {
    // Both old values must be read before the new filter is set, because the last branch depends
    // on the filter that is being left.
    const hasShownRefunds = this.currentFilter() === 'refunded';
    const isSortedByRefund = this.currentSort() === 'refundedDate';
    this.currentFilter.set(filter);
    // The accounts offered depend on the filter, so a choice made for one provider can't be kept
    // for the next.
    this.accountId.set(0);
    if (filter === 'refunded') {
      this.currentSort.set('refundedDate');
    } else if (hasShownRefunds && isSortedByRefund) {
      // The column with the refund date is hidden again, so the table can't be sorted by it.
      this.currentSort.set('createdDate');
    }
  }

  protected async filterProducts(event: Event): Promise<void> {
    const inputs = {
      types: this.productTypes(),
      products: this.productsFilter(),
      initialChoice: this.productChoice(),
      // Setting the choice is enough to update rows and totals, because they are computed from it.
      applyChoice: (choice: ReportChoice) => this.productChoice.set(choice),
    };
    await this.modals.open(reportFilter, inputs, { openedBy: event });
  }

  protected async showIncomeByKind(): Promise<void> {
    const inputs = { totals: this.incomeByKind(), types: this.productTypes(), currency: this.currency() };
    await this.modals.open(kindTotals, inputs);
  }

  protected sortBy(key: string): void {
    // Choosing the current sort again reverses the direction. Choosing another one keeps the
    // direction as it is, so names reversed before stay reversed when the user returns to them.
    if (this.currentSort() === key) {
      this.sortDirection.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.currentSort.set(key as ReportSort);
  }

  /** The sort direction: 1 for ascending, and -1 for descending. Dates are always ascending. */
  protected readonly direction = computed(() => {
    // While subtotals are shown, the rows follow the date of payment, so the direction is
    // ascending even if names were chosen before.
    const isName = ['fullName', 'productTitle'].includes(this.currentSort());
    return isName && !this.payoutDays() ? this.sortDirection() : 1;
  });

  protected async editInvoice(row: ReportRow): Promise<void> {
    // A subtotal has no invoice to open. The check also narrows the type for the lines below.
    if (isSubTotal(row)) return;

    const isPaidOrPending = row.paidTimestamp > 0 || isPaymentExpected(row);
    if (isPaidOrPending) {
      const inputs = { invoice: row, currentClub: this.club() };
      await this.modals.open(invoiceDetail, inputs, { cssClass: 'invoice-modal' });
    } else {
      // Unpaid invoices have a menu. If the bank has refused a payment, it offers other ways to pay.
      await this.menu.openMenu(row);
    }
  }

  private loadReport(): Promise<Invoice[] | false> {
    // Reads the shown search and not the fields, so a refresh repeats exactly the search whose
    // results are in the table.
    const { type, range } = this.shownSearch();
    const filter = { clubSeasonId: ALL_SEASONS, ...range, invoiceSearchField: searchFields[type] };
    if (type !== 'deferred') return this.clubInvoices.getInvoiceReport(filter);

    // Spread after the filter, these values replace the chosen dates. A search for deferred
    // payments therefore sends -1 for both, whatever period is selected.
    const anyDate = { startDate: -1, endDate: -1 };
    return this.clubInvoices.getInvoiceReport({ ...filter, ...anyDate, deferredCollections: true });
  }

  /** Loads the results again. Meanwhile, the table still shows the previous ones. */
  private async refreshResults(): Promise<void> {
    // Remembered before the request, to compare afterwards. If a new lookup has started meanwhile,
    // the object differs and the late answer is dropped.
    const search = this.shownSearch();
    // Without results there is nothing to refresh: either a lookup is still running or the last
    // one failed.
    if (!this.foundInvoices()) return;

    const invoices = await this.loadReport();
    const isSameSearch = search === this.shownSearch();
    // If the request fails, the previous results stay in the table instead of giving way to an
    // error.
    if (invoices && isSameSearch) {
      this.foundInvoices.set(invoices);
    }
  }

  /** The total below a column, or an empty text. */
  protected readonly footer = (key: string): string => {
    const totals = this.totals();
    if (!totals) return '';

    // Only these columns have a text. For other keys the function returns an empty one, and the
    // label for the total stands in the column with the payment method.
    const texts: Record<string, string> = {
      method: this.centreText('total'),
      amount: this.cells.formatAmount(totals.totalCount),
      transFee: this.cells.formatAmount(totals.totalStripeFee),
      brivelFee: this.cells.formatAmount(totals.totalBrivelFees),
      vatAmount: this.cells.formatAmount(totals.totalVat),
      netAmount: this.cells.formatAmount(totals.moneyReceived),
    };
    return texts[key] ?? '';
  };

  /** Returns why a payment wasn't deferred, or undefined if there was no problem. */
  private deferralProblem(invoice: Invoice, club: ClubRecord): string | undefined {
    // The service writes the reason into the invoice, so it gets a copy.
    const invoiceCopy: Invoice & { failNotes?: string } = { ...invoice };
    // Called only for the note it may leave in the copy. The returned value isn't needed here.
    this.deferred.isDeferred(invoiceCopy, club);
    return invoiceCopy.failNotes;
  }

  private async prepareTable(): Promise<void> {
    await this.pane.setRootPage(reportTools, {});
    const storedColumns = await this.centre.getStoredColumns(TABLE_NAME, this.club());
    this.allColumns.set(withStoredVisibility(defaultColumns(), storedColumns));
    // A stored choice counts as the user's own, so tablets then show all of its columns at full
    // width.
    this.hasChosenColumns.set(!!storedColumns);
  }

  private async loadFilterOptions(): Promise<void> {
    // Names for the two flags below, which would be hard to tell apart as bare values.
    const [remembered, includeDeleted] = [true, true];
    // The requests run side by side. Products of all seasons are included, even deleted ones,
    // because older invoices can still refer to them.
    const [productTypes, products, paymentAccounts] = await Promise.all([
      this.products.getProductTypes(remembered),
      this.products.getProducts(ALL_SEASONS, includeDeleted),
      this.loadPaymentAccounts(),
    ]);
    this.productTypes.set(productTypes || []);
    this.allProducts.set(products || []);
    this.paymentAccounts.set(paymentAccounts);
  }

  /** Loads the club's accounts. Only treasurers of the whole club can see them. */
  private async loadPaymentAccounts(): Promise<PaymentAccount[]> {
    // Without the right, no request for accounts is sent, and the empty list keeps the account
    // filter hidden.
    if (!this.rights().canManagePayments) return [];

    const [stripeAccounts, goCardlessAccounts] = await Promise.all([
      this.cardAccounts.getClubConnectedAccounts(),
      this.debits.getClubConnectedAccounts(),
    ]);
    // If one provider returns nothing, the accounts of the other are still listed.
    const forCards = (stripeAccounts || []).map((account) => ({
      accountId: account.stripeConnectedAccountId,
      displayName: account.stripeEmail,
      provider: 'stripe' as const,
    }));
    const forDebits = (goCardlessAccounts || []).map((account) => ({
      accountId: account.goCardlessAccountId,
      displayName: account.email,
      provider: 'goCardless' as const,
    }));
    return [...forCards, ...forDebits];
  }

  private async handlePaneMessage(message: RightBarMessage): Promise<void> {
    if (message.action === 'manageColumns') {
      await this.chooseColumns();
    } else if (message.action === 'downloadView') {
      await this.prepForDownload();
    } else if (message.action === 'subTotals') {
      await this.showSubTotals(message.value, message.millis);
    }
  }

  private async chooseColumns(): Promise<void> {
    const setColumns = (columns: TableColumns) => {
      // Updates the table at once and stores the choice in the background, without waiting for it.
      this.allColumns.set(columns);
      this.hasChosenColumns.set(true);
      void this.centre.setStoredColumns(TABLE_NAME, columns, this.club());
    };
    // The dialog gets the columns as they are shown, so on a narrow screen it starts from the
    // tablet variant.
    await this.centre.manageColumns({ columns: this.columns, setColumns }, 'reportsSegment');
  }

  private async showSubTotals(isOn: boolean, payoutPeriodMs: number): Promise<void> {
    const { startDate, endDate } = this.shownSearch().range;
    const firstDay = this.dates.fromMillis(startDate).startOf('day');
    const lastDay = this.dates.fromMillis(endDate).startOf('day');
    // Compares the starts of the days, so a period from morning to evening of one date counts as a
    // single day, for which no subtotals are shown.
    const hasSeveralDays = firstDay < lastDay;
    // Only two delays are supported. A payout period of two or three days gives 3, and one of four
    // days gives 7.
    const payoutDays = payoutPeriodMs > 3 * DAY_MS ? 7 : 3;
    this.payoutDays.set(isOn && hasSeveralDays ? payoutDays : undefined);

    if (isOn && !hasSeveralDays) {
      await this.alerts.showMessage('Dates only showing 1 day');
      // The switch in the pane is still on, although no subtotals are shown. This event tells the
      // pane to turn it off, after the user has closed the message.
      this.paneMessages.mainWindowEvents.next({ action: 'subTotals', value: false });
    }
  }

  private async prepForDownload(): Promise<void> {
    // The file follows the table: the same columns in the same order, the filtered rows, and the
    // subtotals if they are on.
    const keys = this.visibleColumns().map(({ key }) => key);
    // One column of the table can fill several in the spreadsheet. Headings and cells are
    // therefore flattened in the same order of keys, and both must give the same number of entries
    // for a key, or the values shift under the wrong headings.
    const headings = keys.flatMap((key) => this.cells.spreadsheetHeadings(key));
    const rows = this.rows().map((row) => keys.flatMap((key) => this.cells.spreadsheetCells(key, row)));
    await this.downloads.makeCVS(headings, rows, 'payments_report');
  }

  private centreText(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`paymentCentre.${key}`, values);
  }
}
