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

const TABLE = 'paymentsReports';
/** The smallest width of this column, in which a product's name fits on two lines. */
const NARROW = 180;

const reportColumns = (): TableColumns =>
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

/** Changes some columns on tablets, so that the type of payment isn't covered by the amount. */
const onTablets = (columns: TableColumns): TableColumns => {
  const { created, productDetail } = columns;
  return {
    ...columns,
    ...(created && { created: { ...created, visible: false } }),
    ...(productDetail && { productDetail: { ...productDetail, width: 220 } }),
  };
};

const sortKeys: Partial<Record<string, ReportSort>> = {
  created: 'createdDate',
  dueDate: 'dueDate',
  paidDate: 'paidDate',
  refundedDate: 'refundedDate',
  memberName: 'fullName',
  productDetail: 'productTitle',
};
/** The columns whose text can wrap to a second line. */
const wordy = ['productDetail', 'productDescription', 'method', 'notes', 'failNotes'];
const sums = ['amount', 'transFee', 'brivelFee', 'vatAmount', 'netAmount'];

const searches = ['paidDate', 'createdDate', 'dueDate', 'deferred'] as const;
type SearchType = (typeof searches)[number];
const fields: Record<SearchType, string> = {
  paidDate: 'PAID',
  createdDate: 'CREATED',
  dueDate: 'DUE',
  deferred: 'CREATED',
};

/** The reports of the payment centre: invoices and payments in a period, and what the club receives of them. */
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

  protected readonly searches = searches;
  protected readonly paymentFilters = paymentFilters;
  protected readonly sortKeys = sortKeys;
  protected readonly sums = sums;
  protected readonly wordy = wordy;
  protected readonly held = ['amount'];
  protected readonly isSubTotal = isSubTotal;

  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  protected readonly currency = computed(() => this.club().currency || 'gbp');
  private readonly members = toSignal(this.centre.getMembers());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);

  protected readonly searchType = signal<SearchType>('paidDate');
  protected readonly range = signal<DateRange>(lastDays(this.dates, 7));
  /** The search whose results are shown, while the user is changing the fields for the next one. */
  private readonly searched = signal({ type: this.searchType(), range: this.range() });
  protected readonly dateChanges = signal(false);
  private readonly found = signal<Loadable<Invoice[]>>(undefined);
  protected readonly hasFailed = computed(
    () => this.found() === false || (!this.members() && this.centre.membersFailed()),
  );

  protected readonly currentFilter = signal<PaymentFilter>('all');
  protected readonly accountId = signal(0);
  private readonly accounts = signal<{ accountId: number; displayName: string; way: PaymentFilter }[]>([]);
  /** The accounts in the filter. With a single one, there is nothing to choose. */
  protected readonly accountsFilter = computed(() => {
    const offered = this.accounts().filter(({ way }) => way === this.currentFilter());
    return offered.length > 1 ? offered : [];
  });
  private readonly choice = signal<ReportChoice>({ types: [], products: [] });
  protected readonly choiceNames = computed(() => {
    const { types, products } = this.choice();
    const names = [
      ...this.productTypes()
        .filter(({ stripeProductTypeId }) => types.includes(stripeProductTypeId))
        .map(({ key }) => this.say(`kinds.${key}`)),
      ...this.allProducts()
        .filter(({ stripeProductId }) => products.includes(stripeProductId))
        .map(({ title }) => title),
    ];
    return names.join(', ') || this.say('allInvoices');
  });
  protected readonly productTypes = signal<ProductTypeRecord[]>([]);
  private readonly allProducts = signal<Product[]>([]);
  /** The products that occur in the results. */
  protected readonly productsFilter = computed(() => {
    const ids = new Set(
      (this.found() || []).flatMap(({ invoiceProducts }) =>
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
  protected readonly subTotals = signal<PayoutDays | undefined>(undefined);
  private readonly knownColumns = signal<TableColumns>(reportColumns());
  /** If the user has chosen the columns, none are hidden on a tablet, and the table scrolls sideways. */
  private readonly areChosen = signal(false);
  private readonly isNarrow = toSignal(inject(ResolutionService).isTooNarrowForLargeText, {
    requireSync: true,
  });
  protected readonly columns = computed(() =>
    this.isNarrow() && !this.areChosen() ? onTablets(this.knownColumns()) : this.knownColumns(),
  );

  private readonly byId = computed(
    () => new Map((this.members() ?? []).map((member) => [member.userAccountId, member])),
  );
  private readonly invoices = computed<ReportInvoice[] | undefined>(() => {
    const [members, club] = [this.byId(), this.club()];
    return (this.found() || undefined)?.map((invoice) => ({
      ...invoice,
      failNotes: this.whyNotDeferred(invoice, club),
      contact: members.get(invoice.userAccountId),
      productTitle: invoiceTitle(invoice),
      collectedByContact: members.get(cashCollectorId(invoice)),
    }));
  });
  protected readonly shown = computed(() => {
    const { types: productTypeIds, products } = this.choice();
    return filteredInvoices(this.invoices() ?? [], {
      payment: this.currentFilter(),
      accountId: this.accountsFilter().length ? this.accountId() : 0,
      products: this.allProducts().filter(({ stripeProductId }) => products.includes(stripeProductId)),
      productTypeIds,
    });
  });
  protected readonly totals = computed(() =>
    this.found()
      ? reportTotals(this.shown(), (invoice) => this.deferred.isDeferred({ ...invoice }, this.club()))
      : undefined,
  );
  protected readonly byKind = computed(() => totalsByProductType(this.shown()));
  protected readonly rows = computed<ReportRow[]>(() => {
    const days = this.subTotals();
    if (!days) return sortedReport(this.shown(), this.sortedBy(), this.sortDirection());
    const invoices: ReportRow[] = sortedReport(this.shown(), 'paidDate', 1);
    const subTotals = dailySubTotals(this.shown(), this.searched().range, days, this.dates);
    return [...invoices, ...subTotals].sort((a, b) => a.paidTimestamp - b.paidTimestamp);
  });
  protected readonly visible = computed(() => {
    const type = this.searchType();
    const isWanted = (key: string) =>
      (key === 'created' && type === 'createdDate') ||
      (key === 'dueDate' && type === 'dueDate') ||
      (key === 'refundedDate' && this.currentFilter() === 'refunded');
    const known = Object.entries(this.columns());
    const added = known.filter(([key, { visible }]) => !visible && isWanted(key));
    // An additional date column takes its width from the widest column, so that the amounts stay visible.
    const spared = added.reduce((sum, [, { width }]) => sum + width, 0);
    const columns = known.flatMap(([key, { visible, width }]) => {
      if (!visible && !isWanted(key)) return [];
      return [{ key, width: key === 'productDetail' ? Math.max(NARROW, width - spared) : width }];
    });
    return this.hasFailNotes() ? [...columns, { key: 'failNotes', width: 260 }] : columns;
  });
  /** The sort order. The table is never sorted by a date column that is hidden. */
  protected readonly sortedBy = computed<ReportSort>(() => {
    const isHidden = !this.visible().some(({ key }) => key === 'created');
    if (this.subTotals() || (isHidden && this.currentSort() === 'createdDate')) return 'paidDate';
    return this.currentSort();
  });
  private readonly hasFailNotes = computed(() => this.shown().some(({ failNotes }) => failNotes));
  protected readonly view = computed(() => [this.currentFilter(), this.choiceNames()].join('\n'));

  readonly runLookup = new Task(async () => {
    this.found.set(undefined);
    this.dateChanges.set(false);
    this.searched.set({ type: this.searchType(), range: this.range() });
    const found = await this.look();
    this.found.set(found);
    if (!found) return;

    if (this.invoices()?.some(isForHiddenMember)) {
      void this.toasts.presentToast('paymentCentre.deletedMembers');
    }
    await this.loadChoices();
  });

  constructor() {
    leavePageWhenClubChanges();
    const isReady = computed(() => !!this.club().club && !!this.members());
    effect(() => {
      if (isReady()) {
        untracked(() => void this.runLookup.run());
      }
    });
    void this.enter();
    // The results are also updated after a failed request, because somebody else may have recorded the payment.
    this.clubInvoices.debouncedInvoiceChanges.pipe(takeUntilDestroyed()).subscribe(() => void this.refresh());
    this.paneMessages.rightBarMessages
      .pipe(takeUntilDestroyed())
      .subscribe((message) => void this.hear(message));
  }

  protected async search(): Promise<void> {
    // If the members haven't loaded yet, the search starts when they have.
    await (this.members() ? this.runLookup.run() : this.centre.loadMembers());
  }

  /** The negative ids of totals can't be confused with those of invoices. */
  protected readonly idOf = (row: ReportRow) => (isSubTotal(row) ? -row.paidTimestamp : row.stripeInvoiceId);
  protected readonly nameOf = (row: ReportRow) => (isSubTotal(row) ? '' : row.reference);

  protected setSearchType(type: SearchType): void {
    if (type === this.searchType()) return;
    this.searchType.set(type);
    this.dateChanges.set(true);
  }

  protected setRange(range: DateRange): void {
    this.range.set(range);
    this.dateChanges.set(true);
  }

  protected filterInvoices(filter: PaymentFilter): void {
    const before = this.currentFilter();
    this.currentFilter.set(filter);
    this.accountId.set(0);
    if (filter === 'refunded') {
      this.currentSort.set('refundedDate');
    }
    // The column with the refund date is hidden again, and most other invoices have no such date.
    else if (before === 'refunded' && this.currentSort() === 'refundedDate') {
      this.currentSort.set('createdDate');
    }
  }

  protected async filterProducts(event: Event): Promise<void> {
    const [types, products, chosen] = [this.productTypes(), this.productsFilter(), this.choice()];
    const choose = (choice: ReportChoice) => this.choice.set(choice);
    await this.modals.open(reportFilter, { types, products, chosen, choose }, { at: event });
  }

  protected async showByKind(): Promise<void> {
    const inputs = { totals: this.byKind(), types: this.productTypes(), currency: this.currency() };
    await this.modals.open(kindTotals, inputs);
  }

  protected sortBy(key: string): void {
    if (this.currentSort() === key) {
      this.sortDirection.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.currentSort.set(key as ReportSort);
  }

  /** Dates are always sorted in ascending order. */
  protected readonly direction = computed(() => {
    const isName = ['fullName', 'productTitle'].includes(this.currentSort());
    return isName && !this.subTotals() ? this.sortDirection() : 1;
  });

  protected async editInvoice(row: ReportRow): Promise<void> {
    if (isSubTotal(row)) return;
    // A payment that the bank refused can still be made in another way.
    if (row.paidTimestamp > 0 || isPaymentExpected(row)) {
      const inputs = { invoice: row, currentClub: this.club() };
      return void (await this.modals.open(invoiceDetail, inputs, { cssClass: 'invoice-modal' }));
    }
    await this.menu.openMenu(row);
  }

  private look(): Promise<Invoice[] | false> {
    const { type, range } = this.searched();
    return this.clubInvoices.getInvoiceReport({
      clubSeasonId: -1,
      ...range,
      invoiceSearchField: fields[type],
      ...(type === 'deferred' && { deferredCollections: true, startDate: -1, endDate: -1 }),
    });
  }

  /** Repeats the search without resetting the table. */
  private async refresh(): Promise<void> {
    const searched = this.searched();
    if (!this.found()) return;
    const found = await this.look();
    if (found && searched === this.searched()) {
      this.found.set(found);
    }
  }

  protected text(key: string, row: ReportRow): string {
    if (isSubTotal(row)) return this.subTotalText(key, row);
    const { contact, paymentType } = row;
    switch (key) {
      case 'created':
        return this.day(row.createdTimestamp);
      case 'dueDate':
        return this.day(row.paymentDueTimestamp);
      case 'paidDate':
        return this.day(row.paidTimestamp);
      case 'refundedDate':
        return this.day(row.refundedTimestamp);
      case 'reference':
        return row.reference;
      case 'memberId':
        return String(row.userAccountId);
      case 'memberName':
        return contact ? fullName(contact) : this.say('deletedMember');
      case 'productDetail':
        return [
          (row.amendedAmountTimestamp ?? -1) > -1 ? this.say('amended') : '',
          row.refundedTimestamp > -1
            ? this.language.text(`payments.status.${row.isMoved ? 'moved' : 'refunded'}`)
            : '',
          [row.productTitle, this.instalment(row), row.invoiceEvent?.title].filter(Boolean).join(', '),
          row.collectedByContact
            ? this.say('takenBy', {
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
        return this.format(chargedAmount(row));
      case 'transFee':
        return this.format(row.stripeFee);
      case 'brivelFee':
        return this.format(row.brivelFee);
      case 'vatAmount':
        // Refunds reduce the VAT, as in the total.
        return this.format(vatOwedFor(row) || row.amountVat);
      case 'netAmount':
        return this.format(netAmountOf(row));
      default:
        return this.memberText(key, row);
    }
  }

  /** The number of the instalment, such as "2 of 3". */
  private instalment(invoice: ReportInvoice): string {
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
      method: this.say('total'),
      amount: this.format(totals.totalCount),
      transFee: this.format(totals.totalStripeFee),
      brivelFee: this.format(totals.totalBrivelFees),
      vatAmount: this.format(totals.totalVat),
      netAmount: this.format(totals.moneyReceived),
    };
    return cells[key] ?? '';
  };

  private memberText(key: string, { contact }: ReportInvoice): string {
    if (!contact) return '';
    if (key === 'guardians') {
      return guardianIdsOf(contact, this.club().addressBookId)
        .flatMap((id) => {
          const guardian = this.byId().get(id);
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

  private subTotalText(key: string, row: ReportRow): string {
    if (!isSubTotal(row)) return '';
    const cells: Record<string, () => string> = {
      [this.firstWords()]: () => this.subTotalWords(row),
      amount: () => this.format(row.totalAmount),
      transFee: () => this.format(row.totalStripeFee),
      brivelFee: () => this.format(row.totalBrivelFees),
      vatAmount: () => this.format(row.totalVatAmount),
      netAmount: () => this.format(row.totalClubIncome),
    };
    return cells[key]?.() ?? '';
  }

  /** The column that begins the text of a total. The text continues over the empty cells up to the amounts. */
  private readonly firstWords = computed(
    () => this.visible().find(({ key }) => !sums.includes(key))?.key ?? 'paidDate',
  );

  private subTotalWords(row: DailySubTotal): string {
    const parts = (['byHand', 'credits', 'refunds'] as const).flatMap((key) =>
      row[key] ? this.say(`within.${key}`, { amount: this.format(row[key]) }) : [],
    );
    const paidOut = sumAmounts([row.totalAmount, -row.byHand, -row.credits, -row.refunds]);
    return [
      this.day(row.paidTimestamp),
      this.say('payments', { count: row.invoicePaidCount }),
      ...(paidOut > 0 ? [this.say('expected', { day: this.dates.toFormat(row.expected, 'EEE d MMM') })] : []),
      ...(parts.length ? [this.say('within.all', { parts: parts.join(', ') })] : []),
    ].join(' · ');
  }

  private whyNotDeferred(invoice: Invoice, club: ClubRecord): string | undefined {
    const noted: Invoice & { failNotes?: string } = { ...invoice };
    this.deferred.isDeferred(noted, club);
    return noted.failNotes;
  }

  private async enter(): Promise<void> {
    await this.pane.setRootPage(reportTools, {});
    const stored = await this.centre.getStoredColumns(TABLE, this.club());
    this.knownColumns.set(withStoredVisibility(reportColumns(), stored));
    this.areChosen.set(!!stored);
  }

  /** Loads the products, types and accounts for the filters. */
  private async loadChoices(): Promise<void> {
    // Treasurers of a section can't see the club's accounts.
    const { canManagePayments } = this.rights();
    const [types, products, cards, debits] = await Promise.all([
      this.cps.getProductTypes(true),
      // Includes products that are no longer sold.
      this.cps.getProducts(-1, true),
      canManagePayments && this.cardAccounts.getClubConnectedAccounts(),
      canManagePayments && this.debits.getClubConnectedAccounts(),
    ]);
    this.productTypes.set(types || []);
    this.allProducts.set(products || []);
    this.accounts.set([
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

  private async hear(message: RightBarMessage): Promise<void> {
    if (message.action === 'manageColumns') {
      const setColumns = (columns: TableColumns) => {
        this.knownColumns.set(columns);
        this.areChosen.set(true);
        void this.centre.setStoredColumns(TABLE, columns, this.club());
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
    const { startDate, endDate } = this.searched().range;
    const hasDays =
      this.dates.fromMillis(startDate).startOf('day') < this.dates.fromMillis(endDate).startOf('day');
    this.subTotals.set(isOn && hasDays ? (millis > 3 * DAY_MS ? 7 : 3) : undefined);
    if (!isOn || hasDays) return;

    await this.alerts.showMessage('Dates only showing 1 day');
    this.paneMessages.mainWindowEvents.next({ action: 'subTotals', value: false });
  }

  private async prepForDownload(): Promise<void> {
    const keys = this.visible().map(({ key }) => key);
    const header = keys.flatMap((key) => [
      this.language.text(`manageClub.paymentsCenter.reportsSegment.${key}`),
      ...(key === 'amount' ? [this.say('creditsColumn'), this.say('refundsColumn')] : []),
    ]);
    const cells = this.rows().map((row) =>
      keys.flatMap((key) => {
        if (key !== 'amount') return sums.includes(key) ? this.plainSum(key, row) : this.text(key, row);
        const { amount, credits, refunds } = spreadsheetAmounts(row);
        return [amount, credits, refunds].map((one) => (one || 0).toFixed(2));
      }),
    );
    await this.downloads.makeCVS(header, cells, 'payments_report');
  }

  /** The amount as a number that a spreadsheet can add up. */
  private plainSum(key: string, row: ReportRow): string {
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

  private day(time: number): string {
    return time > 0 ? this.dates.toFormat(time, 'dd/MM/yy') : '';
  }

  private format(amount = 0): string {
    return amount ? this.money.format(amount, this.currency()) : '';
  }

  private say(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`paymentCentre.${key}`, values);
  }
}
