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
import { UserAccountService } from '@app/session/data/user-account.service';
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
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product, ProductTypeRecord } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { DeferredService } from '../../accounts/data/deferred.service';
import { GoCardlessService } from '../../accounts/data/go-cardless.service';
import { StripeAccountService } from '../../accounts/data/stripe-account.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import { type DateRange, DateRangeComponent, lastDays } from '../components/date-range.component';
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
  const { created, productDetail } = columns;
  return {
    ...columns,
    ...(created && { created: { ...created, visible: false } }),
    ...(productDetail && { productDetail: { ...productDetail, width: 220 } }),
  };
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
  private readonly cps = inject(ClubProductsService);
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
  private readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  protected readonly currency = computed(() => this.club().currency || 'gbp');
  private readonly members = toSignal(this.centre.getMembers());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);

  protected readonly searchType = signal<SearchType>('paidDate');
  protected readonly dateRange = signal<DateRange>(lastDays(this.dates, 7));
  /** The search whose results are in the table. The user may already have changed the fields for the next search. */
  private readonly shownSearch = signal({ type: this.searchType(), range: this.dateRange() });
  protected readonly dateChanges = signal(false);
  private readonly foundInvoices = signal<Loadable<Invoice[]>>(undefined);
  protected readonly hasFailed = computed(
    () => this.foundInvoices() === false || (!this.members() && this.centre.membersFailed()),
  );

  protected readonly currentFilter = signal<PaymentFilter>('all');
  protected readonly accountId = signal(0);
  private readonly paymentAccounts = signal<{ accountId: number; displayName: string; way: PaymentFilter }[]>(
    [],
  );
  /** The accounts to choose from in the filter. The filter is hidden if there is only one account. */
  protected readonly accountsFilter = computed(() => {
    const offered = this.paymentAccounts().filter(({ way }) => way === this.currentFilter());
    return offered.length > 1 ? offered : [];
  });
  private readonly productChoice = signal<ReportChoice>({ types: [], products: [] });
  protected readonly productChoiceNames = computed(() => {
    const { types, products } = this.productChoice();
    const names = [
      ...this.productTypes()
        .filter(({ stripeProductTypeId }) => types.includes(stripeProductTypeId))
        .map(({ key }) => this.centreText(`kinds.${key}`)),
      ...this.allProducts()
        .filter(({ stripeProductId }) => products.includes(stripeProductId))
        .map(({ title }) => title),
    ];
    return names.join(', ') || this.centreText('allInvoices');
  });
  protected readonly productTypes = signal<ProductTypeRecord[]>([]);
  private readonly allProducts = signal<Product[]>([]);
  /** The products to choose from in the filter: only those that were sold in the invoices found. */
  protected readonly productsFilter = computed(() => {
    const ids = new Set(
      (this.foundInvoices() || []).flatMap(({ invoiceProducts }) =>
        invoiceProducts.map((line) => line.stripeProductId),
      ),
    );
    return this.allProducts().filter(
      ({ stripeProductId, concessionaryProducts }) =>
        ids.has(stripeProductId) || concessionaryProducts.some((row) => ids.has(row.stripeProductId)),
    );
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
  protected readonly columns = computed(() =>
    this.isNarrowScreen() && !this.hasChosenColumns()
      ? columnsForTablets(this.allColumns())
      : this.allColumns(),
  );

  private readonly membersById = computed(
    () => new Map((this.members() ?? []).map((member) => [member.userAccountId, member])),
  );
  private readonly invoices = computed<ReportInvoice[] | undefined>(() => {
    const [members, club] = [this.membersById(), this.club()];
    return (this.foundInvoices() || undefined)?.map((invoice) => ({
      ...invoice,
      failNotes: this.deferralProblem(invoice, club),
      contact: members.get(invoice.userAccountId),
      productTitle: invoiceTitle(invoice),
      collectedByContact: members.get(cashCollectorId(invoice)),
    }));
  });
  protected readonly filteredInvoices = computed(() => {
    const { types: productTypeIds, products } = this.productChoice();
    return filteredInvoices(this.invoices() ?? [], {
      payment: this.currentFilter(),
      accountId: this.accountsFilter().length ? this.accountId() : 0,
      products: this.allProducts().filter(({ stripeProductId }) => products.includes(stripeProductId)),
      productTypeIds,
    });
  });
  protected readonly totals = computed(() =>
    this.foundInvoices()
      ? reportTotals(this.filteredInvoices(), (invoice) =>
          this.deferred.isDeferred({ ...invoice }, this.club()),
        )
      : undefined,
  );
  protected readonly incomeByKind = computed(() => totalsByProductType(this.filteredInvoices()));
  protected readonly rows = computed<ReportRow[]>(() => {
    const days = this.payoutDays();
    if (!days) return sortedReport(this.filteredInvoices(), this.effectiveSort(), this.sortDirection());
    const invoices: ReportRow[] = sortedReport(this.filteredInvoices(), 'paidDate', 1);
    const subTotals = dailySubTotals(this.filteredInvoices(), this.shownSearch().range, days, this.dates);
    return [...invoices, ...subTotals].sort((a, b) => a.paidTimestamp - b.paidTimestamp);
  });
  protected readonly visibleColumns = computed(() => {
    const type = this.searchType();
    const isWanted = (key: string) =>
      (key === 'created' && type === 'createdDate') ||
      (key === 'dueDate' && type === 'dueDate') ||
      (key === 'refundedDate' && this.currentFilter() === 'refunded');
    const known = Object.entries(this.columns());
    const added = known.filter(([key, { visible }]) => !visible && isWanted(key));
    // Make the products narrower for an additional date column, so that the amounts stay visible.
    const spared = added.reduce((sum, [, { width }]) => sum + width, 0);
    const columns = known.flatMap(([key, { visible, width }]) => {
      if (!visible && !isWanted(key)) return [];
      return [
        { key, width: key === 'productDetail' ? Math.max(MIN_PRODUCT_COLUMN_WIDTH, width - spared) : width },
      ];
    });
    return this.hasFailNotes() ? [...columns, { key: 'failNotes', width: 260 }] : columns;
  });
  /** The column by which the table is sorted. It is never a date column that is hidden. */
  protected readonly effectiveSort = computed<ReportSort>(() => {
    const isHidden = !this.visibleColumns().some(({ key }) => key === 'created');
    if (this.payoutDays() || (isHidden && this.currentSort() === 'createdDate')) return 'paidDate';
    return this.currentSort();
  });
  private readonly hasFailNotes = computed(() => this.filteredInvoices().some(({ failNotes }) => failNotes));
  protected readonly filterKey = computed(() => [this.currentFilter(), this.productChoiceNames()].join('\n'));

  readonly runLookup = new Task(async () => {
    this.foundInvoices.set(undefined);
    this.dateChanges.set(false);
    this.shownSearch.set({ type: this.searchType(), range: this.dateRange() });
    const found = await this.loadReport();
    this.foundInvoices.set(found);
    if (!found) return;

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
    // The search needs the members. If they haven't loaded, it starts by itself as soon as they have.
    await (this.members() ? this.runLookup.run() : this.centre.loadMembers());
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
    const before = this.currentFilter();
    this.currentFilter.set(filter);
    this.accountId.set(0);
    if (filter === 'refunded') {
      this.currentSort.set('refundedDate');
    }
    // Without this filter, the column with the refund date is hidden, so the table can't be sorted by it.
    else if (before === 'refunded' && this.currentSort() === 'refundedDate') {
      this.currentSort.set('createdDate');
    }
  }

  protected async filterProducts(event: Event): Promise<void> {
    const [types, products, initialChoice] = [
      this.productTypes(),
      this.productsFilter(),
      this.productChoice(),
    ];
    const applyChoice = (choice: ReportChoice) => this.productChoice.set(choice);
    await this.modals.open(
      reportFilter,
      { types, products, initialChoice, applyChoice },
      { openedBy: event },
    );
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
    // Paid invoices can only be read. The menu has other ways to pay an invoice, also after the bank has refused a
    // payment.
    if (row.paidTimestamp > 0 || isPaymentExpected(row)) {
      const inputs = { invoice: row, currentClub: this.club() };
      return void (await this.modals.open(invoiceDetail, inputs, { cssClass: 'invoice-modal' }));
    }
    await this.menu.openMenu(row);
  }

  private loadReport(): Promise<Invoice[] | false> {
    const { type, range } = this.shownSearch();
    return this.clubInvoices.getInvoiceReport({
      clubSeasonId: -1,
      ...range,
      invoiceSearchField: searchFields[type],
      ...(type === 'deferred' && { deferredCollections: true, startDate: -1, endDate: -1 }),
    });
  }

  /** Loads the results again. Meanwhile, the table still shows the previous ones. */
  private async refreshResults(): Promise<void> {
    const searched = this.shownSearch();
    if (!this.foundInvoices()) return;
    const found = await this.loadReport();
    if (found && searched === this.shownSearch()) {
      this.foundInvoices.set(found);
    }
  }

  protected cellText(key: string, row: ReportRow): string {
    if (isSubTotal(row)) return this.subTotalCellText(key, row);
    const { contact, paymentType } = row;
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
      case 'memberId':
        return String(row.userAccountId);
      case 'memberName':
        return contact ? fullName(contact) : this.centreText('deletedMember');
      case 'productDetail':
        return [
          (row.amendedAmountTimestamp ?? -1) > -1 ? this.centreText('amended') : '',
          row.refundedTimestamp > -1
            ? this.language.text(`payments.status.${row.isMoved ? 'moved' : 'refunded'}`)
            : '',
          [row.productTitle, this.instalmentText(row), row.invoiceEvent?.title].filter(Boolean).join(', '),
          row.collectedByContact
            ? this.centreText('takenBy', {
                name: fullName(row.collectedByContact),
              })
            : '',
        ]
          .filter(Boolean)
          .join(' · ');
      case 'productDescription':
        return row.invoiceProducts.flatMap(({ description }) => description || []).join(', ');
      case 'accRef':
        return accountsReferenceOf(row, this.allProducts());
      case 'notes':
        return row.notes ?? '';
      case 'failNotes':
        return row.failNotes ?? '';
      case 'method': {
        const status = paymentStatusKey(row);
        return paymentType
          ? this.language.text(`payments.types.${paymentType}`)
          : status
            ? this.language.text(status)
            : '';
      }
      case 'amount':
        return this.formatAmount(chargedAmount(row));
      case 'transFee':
        return this.formatAmount(row.stripeFee);
      case 'brivelFee':
        return this.formatAmount(row.brivelFee);
      case 'vatAmount':
        return this.formatAmount(vatOwedFor(row) || row.amountVat);
      case 'netAmount':
        return this.formatAmount(netAmountOf(row));
      default:
        return this.memberCellText(key, row);
    }
  }

  /** The number of the instalment, such as "2 of 3". */
  private instalmentText(invoice: ReportInvoice): string {
    const count = invoice.invoiceProducts[0]?.instalmentCount ?? 1;
    if (count < 2) return '';
    return this.language.text('payments.invoiceDetail.instalmentOf', {
      number: instalmentNumber(invoice),
      count,
    });
  }

  protected readonly footer = (key: string): string => {
    const totals = this.totals();
    if (!totals) return '';
    const cells: Record<string, string> = {
      method: this.centreText('total'),
      amount: this.formatAmount(totals.totalCount),
      transFee: this.formatAmount(totals.totalStripeFee),
      brivelFee: this.formatAmount(totals.totalBrivelFees),
      vatAmount: this.formatAmount(totals.totalVat),
      netAmount: this.formatAmount(totals.moneyReceived),
    };
    return cells[key] ?? '';
  };

  private memberCellText(key: string, { contact }: ReportInvoice): string {
    if (!contact) return '';
    if (key === 'guardians') {
      return guardianIdsOf(contact, this.club().addressBookId)
        .flatMap((id) => {
          const guardian = this.membersById().get(id);
          return guardian ? fullName(guardian) : [];
        })
        .join(', ');
    }
    const { teams, sections, age } = membershipRow(contact, [], {
      labels: labelsById(this.labels() ?? []),
      formatDate: () => '',
    });
    return key === 'teams' ? teams : key === 'sections' ? sections : age === 'unknown' ? '' : String(age);
  }

  private subTotalCellText(key: string, row: ReportRow): string {
    if (!isSubTotal(row)) return '';
    const cells: Record<string, () => string> = {
      [this.subTotalTextColumn()]: () => this.subTotalSummary(row),
      amount: () => this.formatAmount(row.totalAmount),
      transFee: () => this.formatAmount(row.totalStripeFee),
      brivelFee: () => this.formatAmount(row.totalBrivelFees),
      vatAmount: () => this.formatAmount(row.totalVatAmount),
      netAmount: () => this.formatAmount(row.totalClubIncome),
    };
    return cells[key]?.() ?? '';
  }

  /**
   * The key of the first column without an amount. The text of a total begins there and continues over the next
   * columns.
   */
  private readonly subTotalTextColumn = computed(
    () => this.visibleColumns().find(({ key }) => !amountColumns.includes(key))?.key ?? 'paidDate',
  );

  private subTotalSummary(row: DailySubTotal): string {
    const parts = (['byHand', 'credits', 'refunds'] as const).flatMap((key) =>
      row[key] ? this.centreText(`within.${key}`, { amount: this.formatAmount(row[key]) }) : [],
    );
    const paidOut = sumAmounts([row.totalAmount, -row.byHand, -row.credits, -row.refunds]);
    return [
      this.formatDay(row.paidTimestamp),
      this.centreText('payments', { count: row.invoicePaidCount }),
      ...(paidOut > 0
        ? [this.centreText('expected', { day: this.dates.toFormat(row.expected, 'EEE d MMM') })]
        : []),
      ...(parts.length ? [this.centreText('within.all', { parts: parts.join(', ') })] : []),
    ].join(' · ');
  }

  private deferralProblem(invoice: Invoice, club: ClubRecord): string | undefined {
    const noted: Invoice & { failNotes?: string } = { ...invoice };
    this.deferred.isDeferred(noted, club);
    return noted.failNotes;
  }

  private async prepareTable(): Promise<void> {
    await this.pane.setRootPage(reportTools, {});
    const stored = await this.centre.getStoredColumns(TABLE_NAME, this.club());
    this.allColumns.set(withStoredVisibility(defaultColumns(), stored));
    this.hasChosenColumns.set(!!stored);
  }

  /** Loads the products, types and accounts for the filters. */
  private async loadFilterOptions(): Promise<void> {
    // Only treasurers of the whole club can see its accounts.
    const { canManagePayments } = this.rights();
    const [types, products, cards, debits] = await Promise.all([
      this.cps.getProductTypes(true),
      this.cps.getProducts(-1, true),
      canManagePayments && this.cardAccounts.getClubConnectedAccounts(),
      canManagePayments && this.debits.getClubConnectedAccounts(),
    ]);
    this.productTypes.set(types || []);
    this.allProducts.set(products || []);
    this.paymentAccounts.set([
      ...(cards || []).map(({ stripeConnectedAccountId: accountId, stripeEmail: displayName }) => ({
        accountId,
        displayName,
        way: 'stripe' as const,
      })),
      ...(debits || []).map(({ goCardlessAccountId: accountId, email: displayName }) => ({
        accountId,
        displayName,
        way: 'goCardless' as const,
      })),
    ]);
  }

  private async handlePaneMessage(message: RightBarMessage): Promise<void> {
    if (message.action === 'manageColumns') {
      const setColumns = (columns: TableColumns) => {
        this.allColumns.set(columns);
        this.hasChosenColumns.set(true);
        void this.centre.setStoredColumns(TABLE_NAME, columns, this.club());
      };
      await this.centre.manageColumns({ columns: this.columns, setColumns }, 'reportsSegment');
    }
    if (message.action === 'downloadView') {
      await this.prepForDownload();
    }
    if (message.action === 'subTotals') {
      await this.showSubTotals(message.value, message.millis);
    }
  }

  private async showSubTotals(isOn: boolean, millis: number): Promise<void> {
    const { startDate, endDate } = this.shownSearch().range;
    const hasDays =
      this.dates.fromMillis(startDate).startOf('day') < this.dates.fromMillis(endDate).startOf('day');
    this.payoutDays.set(isOn && hasDays ? (millis > 3 * DAY_MS ? 7 : 3) : undefined);
    if (!isOn || hasDays) return;

    await this.alerts.showMessage('Dates only showing 1 day');
    this.paneMessages.mainWindowEvents.next({ action: 'subTotals', value: false });
  }

  private async prepForDownload(): Promise<void> {
    const keys = this.visibleColumns().map(({ key }) => key);
    const header = keys.flatMap((key) => [
      this.language.text(`manageClub.paymentsCenter.reportsSegment.${key}`),
      ...(key === 'amount' ? [this.centreText('creditsColumn'), this.centreText('refundsColumn')] : []),
    ]);
    const cells = this.rows().map((row) =>
      keys.flatMap((key) => {
        if (key !== 'amount')
          return amountColumns.includes(key) ? this.amountForSpreadsheet(key, row) : this.cellText(key, row);
        const { amount, credits, refunds } = spreadsheetAmounts(row);
        return [amount, credits, refunds].map((one) => (one || 0).toFixed(2));
      }),
    );
    await this.downloads.makeCVS(header, cells, 'payments_report');
  }

  /** Formats an amount without a currency, so that a spreadsheet can add it up. */
  private amountForSpreadsheet(key: string, row: ReportRow): string {
    const sum: Record<string, number | undefined> = isSubTotal(row)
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
    return (sum[key] ?? 0).toFixed(2);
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
