import { Component, computed, effect, inject, signal, untracked } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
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
import {
  cashCollectorId,
  chargedAmount,
  instalmentNumber,
  invoiceTitle,
  isPaymentExpected,
} from '@common/invoices';
import type { Loadable } from '@common/loadable';
import { fullName, guardianIdsOf, labelsById } from '@common/members';
import { sumAmounts } from '@common/money';
import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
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
import { paymentStatusKey } from '../data/invoice-state';
import { membershipRow } from '../data/membership-rows';
import { PaymentCenterService } from '../data/payment-center.service';
import {
  accountsReferenceOf,
  type DailySubTotal,
  dailySubTotals,
  filteredInvoices,
  isForHiddenMember,
  isSubTotal,
  netAmountOf,
  type PaymentFilter,
  paymentFilters,
  type PayoutDays,
  type ReportInvoice,
  type ReportRow,
  type ReportSort,
  reportTotals,
  sortedReport,
  spreadsheetAmounts,
  totalsByProductType,
  vatOwedFor,
} from '../data/report-rows';
import { invoiceDetail, kindTotals, type ReportChoice, reportFilter, reportTools } from '../invoices.screens';

const TABLE_NAME = 'paymentsReports';
/** The smallest width of the column with the products, in pixels. Most names fit on two lines in it. */
const MIN_PRODUCT_COLUMN_WIDTH = 180;
const PRODUCT_COLUMN_WIDTH_ON_TABLETS = 220;
/** Stands for all seasons, in place of a season's id. */
const ALL_SEASONS = -1;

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
const amountColumns = ['amount', 'transFee', 'brivelFee', 'vatAmount', 'netAmount'];

const searchTypes = ['paidDate', 'createdDate', 'dueDate', 'deferred'] as const;
type SearchType = (typeof searchTypes)[number];
const searchFields: Record<SearchType, string> = {
  paidDate: 'PAID',
  createdDate: 'CREATED',
  dueDate: 'DUE',
  deferred: 'CREATED',
};

/** An account to which members have paid, by card or by direct debit. */
interface PaymentAccount {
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
  private readonly money = inject(MoneyService);
  private readonly pane = inject(RightPaneService);
  private readonly toasts = inject(ToastService);

  protected readonly searchTypes = searchTypes;
  protected readonly paymentFilters = paymentFilters;
  protected readonly sortKeysByColumn = sortKeysByColumn;
  protected readonly amountColumns = amountColumns;
  protected readonly wrappingColumns = wrappingColumns;
  protected readonly pinnedColumns = ['amount'];
  protected readonly isSubTotal = isSubTotal;

  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly currency = computed(() => this.club().currency || 'gbp');
  private readonly members = toSignal(this.centre.getMembers());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);

  protected readonly searchType = signal<SearchType>('paidDate');
  protected readonly dateRange = signal<DateRange>(getRangeOfLastDays(this.dates, 7));
  /** The search whose results are in the table. The user may already have changed the fields for the next search. */
  private readonly shownSearch = signal({ type: this.searchType(), range: this.dateRange() });
  protected readonly dateChanges = signal(false);
  private readonly foundInvoices = signal<Loadable<Invoice[]>>(undefined);
  protected readonly hasFailed = computed(
    () => this.foundInvoices() === false || (!this.members() && this.centre.membersFailed()),
  );

  protected readonly currentFilter = signal<PaymentFilter>('all');
  protected readonly accountId = signal(0);
  private readonly paymentAccounts = signal<PaymentAccount[]>([]);
  /** The accounts to choose from in the filter. The filter is hidden if there is only one account. */
  protected readonly accountsFilter = computed(() => {
    const accounts = this.paymentAccounts().filter(({ provider }) => provider === this.currentFilter());
    return accounts.length > 1 ? accounts : [];
  });
  private readonly productChoice = signal<ReportChoice>({ types: [], products: [] });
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
    const invoiceLines = (this.foundInvoices() || []).flatMap(({ invoiceProducts }) => invoiceProducts);
    const invoicedIds = new Set(invoiceLines.map(({ stripeProductId }) => stripeProductId));
    return this.allProducts().filter((product) => getSellableIds(product).some((id) => invoicedIds.has(id)));
  });

  protected readonly currentSort = signal<ReportSort>('createdDate');
  protected readonly sortDirection = signal<1 | -1>(1);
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
  protected readonly columns = computed(() => {
    const usesTabletColumns = this.isNarrowScreen() && !this.hasChosenColumns();
    return usesTabletColumns ? columnsForTablets(this.allColumns()) : this.allColumns();
  });

  private readonly labelsById = computed(() => labelsById(this.labels() ?? []));
  private readonly membersById = computed(
    () => new Map((this.members() ?? []).map((member) => [member.userAccountId, member])),
  );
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
  protected readonly shownInvoices = computed(() => {
    const { types, products } = this.productChoice();
    return filteredInvoices(this.invoices() ?? [], {
      payment: this.currentFilter(),
      accountId: this.accountsFilter().length ? this.accountId() : 0,
      products: this.allProducts().filter(({ stripeProductId }) => products.includes(stripeProductId)),
      productTypeIds: types,
    });
  });
  protected readonly totals = computed(() => {
    if (!this.foundInvoices()) return undefined;

    const isDeferred = (invoice: Invoice) => this.deferred.isDeferred({ ...invoice }, this.club());
    return reportTotals(this.shownInvoices(), isDeferred);
  });
  protected readonly incomeByKind = computed(() => totalsByProductType(this.shownInvoices()));
  protected readonly rows = computed<ReportRow[]>(() => {
    const invoices = this.shownInvoices();
    const payoutDays = this.payoutDays();
    if (!payoutDays) return sortedReport(invoices, this.effectiveSort(), this.sortDirection());

    const sortedInvoices = sortedReport(invoices, 'paidDate', 1);
    const subTotals = dailySubTotals(invoices, this.shownSearch().range, payoutDays, this.dates);
    const rows: ReportRow[] = [...sortedInvoices, ...subTotals];
    return rows.sort((one, other) => one.paidTimestamp - other.paidTimestamp);
  });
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
    if (this.hasFailNotes()) {
      visibleColumns.push({ key: 'failNotes', width: 260 });
    }
    return visibleColumns;
  });

  /** Whether a column contains the date by which the invoices were searched or filtered. */
  private isDateInUse(key: string): boolean {
    if (key === 'created') return this.searchType() === 'createdDate';
    if (key === 'dueDate') return this.searchType() === 'dueDate';
    return key === 'refundedDate' && this.currentFilter() === 'refunded';
  }
  /** The column by which the table is sorted. It is never a date column that is hidden. */
  protected readonly effectiveSort = computed<ReportSort>(() => {
    const hidesCreationDate = !this.visibleColumns().some(({ key }) => key === 'created');
    const sortsByHiddenDate = hidesCreationDate && this.currentSort() === 'createdDate';
    return this.payoutDays() || sortsByHiddenDate ? 'paidDate' : this.currentSort();
  });
  private readonly hasFailNotes = computed(() => this.shownInvoices().some(({ failNotes }) => failNotes));
  protected readonly filterKey = computed(() => [this.currentFilter(), this.productChoiceNames()].join('\n'));

  readonly runLookup = new Task(async () => {
    this.foundInvoices.set(undefined);
    this.dateChanges.set(false);
    this.shownSearch.set({ type: this.searchType(), range: this.dateRange() });
    const foundInvoices = await this.loadReport();
    this.foundInvoices.set(foundInvoices);
    if (!foundInvoices) return;

    if (this.invoices()?.some(isForHiddenMember)) {
      void this.toasts.presentToast('paymentCentre.deletedMembers');
    }
    await this.loadFilterOptions();
  });

  constructor() {
    leavePageWhenClubChanges();
    const isReady = computed(() => !!this.club().club && !!this.members());
    effect(() => {
      if (isReady()) {
        untracked(() => void this.runLookup.run());
      }
    });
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
    if (type === this.searchType()) return;
    this.searchType.set(type);
    this.dateChanges.set(true);
  }

  protected setDateRange(range: DateRange): void {
    this.dateRange.set(range);
    this.dateChanges.set(true);
  }

  protected filterInvoices(filter: PaymentFilter): void {
    const hasShownRefunds = this.currentFilter() === 'refunded';
    const isSortedByRefund = this.currentSort() === 'refundedDate';
    this.currentFilter.set(filter);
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
      applyChoice: (choice: ReportChoice) => this.productChoice.set(choice),
    };
    await this.modals.open(reportFilter, inputs, { openedBy: event });
  }

  protected async showIncomeByKind(): Promise<void> {
    const inputs = { totals: this.incomeByKind(), types: this.productTypes(), currency: this.currency() };
    await this.modals.open(kindTotals, inputs);
  }

  protected sortBy(key: string): void {
    if (this.currentSort() === key) {
      this.sortDirection.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.currentSort.set(key as ReportSort);
  }

  /** The sort direction: 1 for ascending, and -1 for descending. Dates are always ascending. */
  protected readonly direction = computed(() => {
    const isName = ['fullName', 'productTitle'].includes(this.currentSort());
    return isName && !this.payoutDays() ? this.sortDirection() : 1;
  });

  protected async editInvoice(row: ReportRow): Promise<void> {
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
    const { type, range } = this.shownSearch();
    const filter = { clubSeasonId: ALL_SEASONS, ...range, invoiceSearchField: searchFields[type] };
    if (type !== 'deferred') return this.clubInvoices.getInvoiceReport(filter);

    const anyDate = { startDate: -1, endDate: -1 };
    return this.clubInvoices.getInvoiceReport({ ...filter, ...anyDate, deferredCollections: true });
  }

  /** Loads the results again. Meanwhile, the table still shows the previous ones. */
  private async refreshResults(): Promise<void> {
    const search = this.shownSearch();
    if (!this.foundInvoices()) return;

    const invoices = await this.loadReport();
    const isSameSearch = search === this.shownSearch();
    if (invoices && isSameSearch) {
      this.foundInvoices.set(invoices);
    }
  }

  protected cellText(key: string, row: ReportRow): string {
    if (isSubTotal(row)) return this.subTotalCellText(key, row);
    if (amountColumns.includes(key)) return this.formatAmount(this.amountInColumn(key, row));

    switch (key) {
      case 'created':
        return this.formatDay(row.createdTimestamp);
      case 'dueDate':
        return this.formatDay(row.paymentDueTimestamp);
      case 'paidDate':
        return this.formatDay(row.paidTimestamp);
      case 'refundedDate':
        return this.formatDay(row.refundedTimestamp);
      case 'reference':
        return row.reference;
      case 'productDetail':
        return this.productDetailText(row);
      case 'productDescription':
        return row.invoiceProducts.flatMap(({ description }) => description || []).join(', ');
      case 'accRef':
        return accountsReferenceOf(row, this.allProducts());
      case 'notes':
        return row.notes ?? '';
      case 'failNotes':
        return this.translateFailNotes(row.failNotes);
      case 'method':
        return this.paymentMethodText(row);
      default:
        return this.memberCellText(key, row);
    }
  }

  private amountInColumn(key: string, invoice: ReportInvoice): number | undefined {
    switch (key) {
      case 'amount':
        return chargedAmount(invoice);
      case 'transFee':
        return invoice.stripeFee;
      case 'brivelFee':
        return invoice.brivelFee;
      case 'vatAmount':
        return vatOwedFor(invoice) || invoice.amountVat;
      default:
        return netAmountOf(invoice);
    }
  }

  /** Translates why a deferred payment failed. If its date has passed, the bank’s reason follows after a colon. */
  private translateFailNotes(failNotes = ''): string {
    const reasons = failNotes.split(' : ').filter(Boolean);
    return reasons.map((reason) => this.language.translateServerMessage(reason)).join(' : ');
  }

  /** The name of the product, with what has happened to the invoice, such as a refund. */
  private productDetailText(invoice: ReportInvoice): string {
    const texts: string[] = [];
    const isAmended = (invoice.amendedAmountTimestamp ?? -1) > -1;
    if (isAmended) {
      texts.push(this.centreText('amended'));
    }
    if (invoice.refundedTimestamp > -1) {
      texts.push(this.language.text(`payments.status.${invoice.isMoved ? 'moved' : 'refunded'}`));
    }
    const productTexts = [invoice.productTitle, this.instalmentText(invoice), invoice.invoiceEvent?.title];
    texts.push(productTexts.filter(Boolean).join(', '));
    if (invoice.collectedByContact) {
      texts.push(this.centreText('takenBy', { name: fullName(invoice.collectedByContact) }));
    }
    return texts.filter(Boolean).join(' · ');
  }

  /** How the invoice was paid or, if it is unpaid, the status of its payment. */
  private paymentMethodText(invoice: ReportInvoice): string {
    if (invoice.paymentType) return this.language.text(`payments.types.${invoice.paymentType}`);

    const statusKey = paymentStatusKey(invoice);
    return statusKey ? this.language.text(statusKey) : '';
  }

  /** The number of the instalment, such as "2 of 3". */
  private instalmentText(invoice: ReportInvoice): string {
    const count = invoice.invoiceProducts[0]?.instalmentCount ?? 1;
    if (count < 2) return '';

    const number = instalmentNumber(invoice);
    return this.language.text('payments.invoiceDetail.instalmentOf', { number, count });
  }

  /** The total below a column, or an empty text. */
  protected readonly footer = (key: string): string => {
    const totals = this.totals();
    if (!totals) return '';

    const texts: Record<string, string> = {
      method: this.centreText('total'),
      amount: this.formatAmount(totals.totalCount),
      transFee: this.formatAmount(totals.totalStripeFee),
      brivelFee: this.formatAmount(totals.totalBrivelFees),
      vatAmount: this.formatAmount(totals.totalVat),
      netAmount: this.formatAmount(totals.moneyReceived),
    };
    return texts[key] ?? '';
  };

  private memberCellText(key: string, { userAccountId, contact }: ReportInvoice): string {
    if (key === 'memberId') return String(userAccountId);
    if (key === 'memberName') return contact ? fullName(contact) : this.centreText('deletedMember');
    if (!contact) return '';
    if (key === 'guardians') return this.guardianNames(contact);

    const rowOptions = { labels: this.labelsById(), formatDate: () => '' };
    const { teams, sections, age } = membershipRow(contact, [], rowOptions);
    if (key === 'teams') return teams;
    if (key === 'sections') return sections;
    return age === 'unknown' ? '' : String(age);
  }

  private guardianNames(contact: Contact): string {
    const guardianIds = guardianIdsOf(contact, this.club().addressBookId);
    const guardians = guardianIds.flatMap((id) => this.membersById().get(id) ?? []);
    return guardians.map((guardian) => fullName(guardian)).join(', ');
  }

  private subTotalCellText(key: string, subTotal: DailySubTotal): string {
    if (key === this.subTotalTextColumn()) return this.subTotalSummary(subTotal);

    const amounts: Record<string, number> = {
      amount: subTotal.totalAmount,
      transFee: subTotal.totalStripeFee,
      brivelFee: subTotal.totalBrivelFees,
      vatAmount: subTotal.totalVatAmount,
      netAmount: subTotal.totalClubIncome,
    };
    return this.formatAmount(amounts[key]);
  }

  /**
   * The key of the first column without an amount. The text of a total begins there and continues over the next
   * columns.
   */
  private readonly subTotalTextColumn = computed(
    () => this.visibleColumns().find(({ key }) => !amountColumns.includes(key))?.key ?? 'paidDate',
  );

  /** The date and number of payments in a total, and how much of it the payment provider will pay out. */
  private subTotalSummary(subTotal: DailySubTotal): string {
    const { totalAmount, byHand, credits, refunds } = subTotal;
    const texts = [
      this.formatDay(subTotal.paidTimestamp),
      this.centreText('payments', { count: subTotal.invoicePaidCount }),
    ];
    const paidOutAmount = sumAmounts([totalAmount, -byHand, -credits, -refunds]);
    if (paidOutAmount > 0) {
      const payoutDay = this.dates.toFormat(subTotal.expected, 'EEE d MMM');
      texts.push(this.centreText('expected', { day: payoutDay }));
    }
    const otherAmounts = (['byHand', 'credits', 'refunds'] as const).filter((key) => subTotal[key]);
    if (otherAmounts.length) {
      const parts = otherAmounts.map((key) =>
        this.centreText(`within.${key}`, { amount: this.formatAmount(subTotal[key]) }),
      );
      texts.push(this.centreText('within.all', { parts: parts.join(', ') }));
    }
    return texts.join(' · ');
  }

  /** Returns why a payment wasn't deferred, or undefined if there was no problem. */
  private deferralProblem(invoice: Invoice, club: ClubRecord): string | undefined {
    // The service writes the reason into the invoice, so it gets a copy.
    const invoiceCopy: Invoice & { failNotes?: string } = { ...invoice };
    this.deferred.isDeferred(invoiceCopy, club);
    return invoiceCopy.failNotes;
  }

  private async prepareTable(): Promise<void> {
    await this.pane.setRootPage(reportTools, {});
    const storedColumns = await this.centre.getStoredColumns(TABLE_NAME, this.club());
    this.allColumns.set(withStoredVisibility(defaultColumns(), storedColumns));
    this.hasChosenColumns.set(!!storedColumns);
  }

  private async loadFilterOptions(): Promise<void> {
    const [remembered, includeDeleted] = [true, true];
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
    if (!this.rights().canManagePayments) return [];

    const [stripeAccounts, goCardlessAccounts] = await Promise.all([
      this.cardAccounts.getClubConnectedAccounts(),
      this.debits.getClubConnectedAccounts(),
    ]);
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
      this.allColumns.set(columns);
      this.hasChosenColumns.set(true);
      void this.centre.setStoredColumns(TABLE_NAME, columns, this.club());
    };
    await this.centre.manageColumns({ columns: this.columns, setColumns }, 'reportsSegment');
  }

  private async showSubTotals(isOn: boolean, payoutPeriodMs: number): Promise<void> {
    const { startDate, endDate } = this.shownSearch().range;
    const firstDay = this.dates.fromMillis(startDate).startOf('day');
    const lastDay = this.dates.fromMillis(endDate).startOf('day');
    const hasSeveralDays = firstDay < lastDay;
    const payoutDays = payoutPeriodMs > 3 * DAY_MS ? 7 : 3;
    this.payoutDays.set(isOn && hasSeveralDays ? payoutDays : undefined);

    if (isOn && !hasSeveralDays) {
      await this.alerts.showMessage('Dates only showing 1 day');
      this.paneMessages.mainWindowEvents.next({ action: 'subTotals', value: false });
    }
  }

  private async prepForDownload(): Promise<void> {
    const keys = this.visibleColumns().map(({ key }) => key);
    const headings = keys.flatMap((key) => this.spreadsheetHeadings(key));
    const rows = this.rows().map((row) => keys.flatMap((key) => this.spreadsheetCells(key, row)));
    await this.downloads.makeCVS(headings, rows, 'payments_report');
  }

  /** The headings for a column of the table. In a spreadsheet, credits and refunds have their own columns. */
  private spreadsheetHeadings(key: string): string[] {
    const heading = this.language.text(`manageClub.paymentsCenter.reportsSegment.${key}`);
    if (key !== 'amount') return [heading];
    return [heading, this.centreText('creditsColumn'), this.centreText('refundsColumn')];
  }

  private spreadsheetCells(key: string, row: ReportRow): string[] {
    if (key === 'amount') {
      const { amount, credits, refunds } = spreadsheetAmounts(row);
      return [amount, credits, refunds].map((value) => (value || 0).toFixed(2));
    }
    const isAmount = amountColumns.includes(key);
    return [isAmount ? this.amountForSpreadsheet(key, row) : this.cellText(key, row)];
  }

  /** Formats an amount without a currency, so that a spreadsheet can add it up. */
  private amountForSpreadsheet(key: string, row: ReportRow): string {
    const amounts: Record<string, number | undefined> = isSubTotal(row)
      ? {
          transFee: row.totalStripeFee,
          brivelFee: row.totalBrivelFees,
          vatAmount: row.totalVatAmount,
          netAmount: row.totalClubIncome,
        }
      : {
          transFee: row.stripeFee,
          brivelFee: row.brivelFee,
          vatAmount: vatOwedFor(row),
          netAmount: netAmountOf(row),
        };
    return (amounts[key] ?? 0).toFixed(2);
  }

  private formatDay(time: number): string {
    return time > 0 ? this.dates.toFormat(time, 'dd/MM/yy') : '';
  }

  private formatAmount(amount = 0): string {
    return amount ? this.money.format(amount, this.currency()) : '';
  }

  private centreText(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`paymentCentre.${key}`, values);
  }
}
