import {
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  numberAttribute,
  resource,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { broadcastComposer } from '@app/chats/chats.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ProgressService } from '@app/shared/data/progress.service';
import { TooltipDirective } from '@app/shared/directives/tooltip.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { chargedAmount, firstInstalments } from '@common/invoices';
import { fullName, isDeletedMember } from '@common/members';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { InfiniteScrollCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayUtilsService } from '../../accounts/data/auto-pay-utils.service';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { invoiceName } from '../../accounts/data/statements';
import { TeamChoiceComponent } from '../components/team-choice.component';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { PaymentLinksService } from '../data/payment-links.service';
import { QuickLinksService } from '../data/quick-links.service';
import { type MemberFees, TeamFeesService } from '../data/team-fees.service';
import { type FeeFilter, TeamPaymentsService } from '../data/team-payments.service';
import { paymentDetails } from '../invoices.screens';

const ROWS_PER_STEP = 60;

type FeeListKind = 'individuals' | 'fine' | 'donation' | 'fixed';
type FeeSection = 'Outstanding' | 'Settled' | 'Fulfilled';

interface FeeRow {
  key: number;
  contact: Contact;
  invoices: Invoice[];
  amount: number;
  autoPay: number;
  credit?: number;
  /** The order in this row, if the page lists orders. */
  order?: Invoice;
}

const productTypes = {
  fine: ProductType.Fine,
  donation: ProductType.Donation,
  fixed: ProductType.Merchandise,
};

const compareNames = (one: Contact, other: Contact) =>
  one.lastName.localeCompare(other.lastName) || one.firstName.localeCompare(other.firstName);

const orderedProductIds = ({ stripeInvoiceItems }: Invoice): number[] =>
  stripeInvoiceItems.flatMap(({ stripeInvoiceProduct }) => stripeInvoiceProduct?.stripeProductId ?? []);

/**
 * Lists the unpaid fees of a team's members, or their fines, donations or orders. Managers can also send reminders from
 * here.
 */
@Component({
  selector: 'app-team-payments-individuals',
  imports: [
    ionic,
    LoadingStateComponent,
    MoneyPipe,
    StandardHeaderComponent,
    TooltipDirective,
    TeamChoiceComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './team-individuals.page.html',
  styles: `
    app-loading-state {
      display: block;
      margin-block-start: var(--space-3);
    }
    .choices {
      display: flex;
      gap: var(--space-2);
    }
    .choices:empty {
      display: none;
    }
    ion-select {
      flex: 1;
      min-inline-size: 0;
    }
    .sort {
      margin-inline-start: auto;
    }
    .elsewhere {
      justify-self: start;
      margin-inline-start: calc(-1 * var(--space-3));
    }
    small {
      font: var(--text-small);
    }
    small:first-child {
      display: block;
    }
  `,
})
export class TeamPaymentsIndividualsPage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly autoPay = inject(AutoPayService);
  private readonly settlements = inject(AutoPayUtilsService);
  private readonly clubs = inject(ClubService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly fees = inject(TeamFeesService);
  private readonly language = inject(LanguageService);
  private readonly links = inject(PaymentLinksService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly rights = inject(RightsService).rights;
  private readonly sheets = inject(SheetsService);
  private readonly teamPayments = inject(TeamPaymentsService);
  private readonly isTreasurer = this.teamPayments.isTreasurer;
  private readonly progress = inject(ProgressService);
  private readonly quickLinks = inject(QuickLinksService);

  readonly feeType = input.required<FeeListKind>();
  readonly contactLabelId = input.required({ transform: numberAttribute });
  /** The id of the member who is open beside the list. */
  readonly openMemberId = input(0);

  protected readonly team = computed(() => this.teamPayments.visibleTeamId(this.contactLabelId()));
  private readonly skipsCache = signal(false);
  protected readonly memberFees = resource({
    params: shallowEqualComputed(() =>
      this.teamPayments.isReady() ? { kind: this.feeType(), team: this.team() } : undefined,
    ),
    loader: ({ params: { kind, team } }) =>
      kind === 'individuals'
        ? this.fees.getMemberFees(team, undefined, undefined, this.skipsCache())
        : this.fees.getMemberFees(team, kind, productTypes[kind], this.skipsCache()),
  });
  protected readonly loadedFees = computed<MemberFees[]>(() => this.memberFees.value() || []);
  private readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  protected readonly currency = computed(() => this.club().currency);
  protected readonly hasAutoPay = computed(() => !!this.autoPay.accountOf(this.club()));
  /**
   * Whether to show which members have a card or direct debit for the monthly payment. Only treasurers can see this.
   */
  protected readonly showsPaymentMethods = computed(() => this.hasAutoPay() && this.isTreasurer());

  /** The filters for unpaid fees. Some clubs hide payments for memberships from team managers. */
  protected readonly filters = computed<FeeFilter[]>(() => {
    const isHidden = !this.isTreasurer() && !!this.club().clientSettings?.membershipPaymentsHidden;
    return isHidden ? ['matchFee', 'ticket'] : ['all', 'matchFee', 'ticket', 'membership'];
  });
  protected readonly currentFilter = computed<FeeFilter>(() => {
    const filters = this.filters();
    return filters.find((one) => one === this.teamPayments.paymentType()) ?? filters[0] ?? 'all';
  });
  protected readonly currentSection = linkedSignal<FeeListKind, FeeSection>({
    source: this.feeType,
    computation: () => 'Outstanding',
  });
  protected readonly sections = computed<FeeSection[]>(() => {
    if (this.feeType() === 'individuals') return [];
    return this.feeType() === 'fixed' ? ['Outstanding', 'Settled', 'Fulfilled'] : ['Outstanding', 'Settled'];
  });
  /** Whether a filter is active. If so, an empty list doesn't mean that all members have paid. */
  protected readonly hasActiveFilter = computed(() =>
    this.sections().length ? this.productFilter().length > 0 : this.currentFilter() !== 'all',
  );
  /** The number of rows in each section. */
  protected readonly rowCounts = computed(() =>
    Object.fromEntries(this.sections().map((section) => [section, this.rowsInSection(section).length])),
  );
  /**
   * The number of orders that were handed out but not paid. They are in another section, where users may not look for
   * them.
   */
  protected readonly unpaidHandedOutCount = computed(() =>
    this.feeType() === 'fixed' && this.currentSection() === 'Outstanding'
      ? this.unpaidHandedOutOrders().length
      : 0,
  );
  protected readonly lastSort = signal<'name' | 'amountDue'>('name');
  /** The products to choose from in the filter for orders. */
  protected readonly productFilterOptions = computed(() => {
    if (this.feeType() !== 'fixed') return [];
    const orders = this.loadedFees().flatMap(({ invoices, paidInvoices }) => [...invoices, ...paidInvoices]);
    const titles = new Map(
      orders.flatMap((order) => orderedProductIds(order).map((id) => [id, invoiceName(order)])),
    );
    return [...titles].map(([id, title]) => ({ id, title }));
  });
  protected readonly selectedProductIds = linkedSignal<FeeListKind, number[]>({
    source: this.feeType,
    computation: () => [],
  });
  /** The selected products that this team has ordered. An empty list stands for all products. */
  protected readonly productFilter = computed(() =>
    this.selectedProductIds().filter((id) =>
      this.productFilterOptions().some((product) => product.id === id),
    ),
  );
  protected readonly rows = computed<FeeRow[]>(() => {
    const rows = this.rowsInSection(this.currentSection());
    const owed = ({ amount, autoPay }: FeeRow) => amount + autoPay;
    return this.lastSort() === 'name' ? rows : [...rows].sort((one, other) => owed(other) - owed(one));
  });
  /** Changes with the team and the filters, but not with new payments. The selection of rows is reset then. */
  private readonly listKey = computed(() =>
    [
      this.feeType(),
      this.team(),
      this.currentFilter(),
      this.currentSection(),
      ...this.productFilter(),
    ].join(),
  );
  /**
   * The number of rows that are shown. More are added while the user scrolls, because thousands would slow down a
   * phone.
   */
  protected readonly shownRowCount = linkedSignal({
    source: computed(() => `${this.listKey()} ${this.lastSort()}`),
    computation: () => ROWS_PER_STEP,
  });
  protected readonly subTotal = computed(() => sumAmounts(this.rows().map(({ amount }) => amount)));

  private readonly tickedKeys = linkedSignal<string, ReadonlySet<number> | undefined>({
    source: this.listKey,
    computation: () => undefined,
  });
  /**
   * The rows that the user can select, to send reminders or to hand out orders. Members who pay everything monthly need
   * no reminder.
   */
  protected readonly selectableRows = computed(() =>
    this.rows().filter(({ order, amount }) => order || amount > 0),
  );
  protected readonly canSelectRows = computed(
    () =>
      this.selectableRows().length > 0 &&
      (this.feeType() === 'fixed'
        ? this.currentSection() === 'Settled'
        : this.currentSection() === 'Outstanding'),
  );
  private readonly selectedRows = computed(() =>
    this.selectableRows().filter(({ key }) => this.tickedKeys()?.has(key)),
  );
  /** The keys of the selected rows, or undefined while the user isn't selecting. */
  protected readonly selectedKeys = computed<ReadonlySet<number> | undefined>(
    () =>
      (this.tickedKeys() && this.canSelectRows() && new Set(this.selectedRows().map(({ key }) => key))) ||
      undefined,
  );
  protected readonly orderTitle = invoiceName;
  protected readonly fullName = fullName;
  protected readonly isFormerMember = isDeletedMember;
  protected readonly separateLists = ['fine', 'donation', 'fixed'] as const;
  protected readonly methodIcons = {
    hasMethod: 'card-outline',
    noMethod: 'alert-circle-outline',
    unknown: 'help-circle-outline',
  };

  constructor() {
    // Load the list again when a payment changes on the page of a member, which can be open beside this list.
    inject(ClubInvoicesService)
      .debouncedInvoiceChanges.pipe(takeUntilDestroyed())
      .subscribe(() => this.reload());
  }

  protected async showMore({ target }: InfiniteScrollCustomEvent): Promise<void> {
    this.shownRowCount.update((count) => count + ROWS_PER_STEP);
    await target.complete();
  }

  private rowsInSection(section: FeeSection): FeeRow[] {
    const rows = this.feeType() === 'fixed' ? this.orderRows(section) : this.memberRows(section);
    return rows.sort(({ contact: one }, { contact: other }) => compareNames(one, other));
  }

  /**
   * Returns whether a member has a card or direct debit for the monthly payment, or undefined if they don't pay
   * monthly.
   */
  protected paymentMethodStatus({ userAccountId, address }: Contact): 'hasMethod' | 'noMethod' | undefined {
    const { autoPay } = address.clubData ?? {};
    const isPayer = !!autoPay || address.autoPayerId === userAccountId;
    return isPayer ? (autoPay?.paymentMethod ? 'hasMethod' : 'noMethod') : undefined;
  }

  protected async checkPaymentMethod(member: Contact): Promise<void> {
    const work = () => this.settlements.checkSinglePaymentMethod(member, this.clubs.getCurrentClub());
    await this.loader.withLoader(work, 2000, { message: 'paymentCentre.checkingMethod' });
  }

  /** Opens the page to fine members or to sell something to them, depending on this list. */
  protected async assign(): Promise<void> {
    const kind = this.feeType();
    if (kind === 'individuals') return;
    await this.quickLinks.openChargePage(kind);
  }

  protected async openDetails(row: FeeRow): Promise<void> {
    if (this.selectedKeys()) return this.toggleRow(row);

    const { contact, invoices } = row;
    const [kind, hasLeft] = [this.feeType(), isDeletedMember(contact)];
    if (kind === 'individuals' && !hasLeft) return this.teamPayments.openMember(kind, this.team(), contact);

    const inputs = { contact, invoices, kind, contactLabelId: this.team() };
    await this.modals.open(paymentDetails, inputs, sidePanel);
  }

  /** Applies a filter for unpaid fees. For fines, donations and orders, it opens their own list instead. */
  protected async filterBy(choice: FeeFilter | (typeof this.separateLists)[number]): Promise<void> {
    const review = this.separateLists.find((one) => one === choice);
    if (!review) {
      this.teamPayments.paymentType.set(choice as FeeFilter);
    }
    const kind = review ?? 'individuals';
    if (kind !== this.feeType()) {
      await this.teamPayments.changeTeam(kind, this.team());
    }
  }

  protected clearFilter(): void {
    this.selectedProductIds.set([]);
    this.teamPayments.paymentType.set('all');
  }

  protected toggleSelecting(): void {
    this.tickedKeys.set(this.selectedKeys() ? undefined : new Set());
  }

  protected toggleRow({ key }: FeeRow): void {
    const next = new Set(this.selectedKeys());
    if (!next.delete(key)) {
      next.add(key);
    }
    this.tickedKeys.set(next);
  }

  protected setAllSelected(isChosen: boolean): void {
    this.tickedKeys.set(new Set(isChosen ? this.selectableRows().map(({ key }) => key) : []));
  }

  protected async processSelectedRows(): Promise<void> {
    if (this.feeType() === 'fixed') return this.markFulfilled();

    const gone = this.selectedRows().filter(({ contact }) => isDeletedMember(contact));
    if (gone.length) {
      const names = gone.map(({ contact }) => fullName(contact)).join(', ');
      await this.alerts.showMessage(undefined, this.language.text('teamPayments.outOfReach', { names }));
      const others = this.selectedRows().filter((row) => !gone.includes(row));
      this.tickedKeys.set(new Set(others.map(({ key }) => key)));
      if (!others.length) return;
    }
    // Only administrators can see email addresses, so other users send a notification.
    if (!this.rights().clubAdmin) return this.pushNotifications();

    const way = await this.sheets.ask(
      this.language.text('teamPayments.chaseOutstanding', { count: this.selectedKeys()?.size ?? 0 }),
      { mail: 'teamPayments.byMail', notify: 'teamPayments.byNotification' },
      'teamPayments.notificationHint',
    );
    if (way === 'notify') {
      await this.pushNotifications();
    }
    if (way !== 'mail') return;

    const left = await this.links.sendPaymentLinks(this.selectedRows().map(({ contact }) => contact));
    this.tickedKeys.set(left.length ? new Set(left.map(({ userAccountId }) => userAccountId)) : undefined);
  }

  private teamName(): string {
    const team = this.teamPayments
      .teamsIManage()
      .find(({ contactLabelId }) => contactLabelId === this.team());
    return team?.name ?? this.language.text(`teamPayments.${this.isTreasurer() ? 'wholeClub' : 'myTeams'}`);
  }

  /** Downloads the list as a spreadsheet. */
  protected async prepForDownload(): Promise<void> {
    const text = (key: string) => this.language.text(`teamPayments.csv.${key}`);
    const isSettled = this.currentSection() === 'Settled';
    const isOrders = this.feeType() === 'fixed';
    const isMade = this.currentSection() !== 'Outstanding';
    const hasAutoPay = this.hasAutoPay() && !isSettled && this.feeType() !== 'fixed';
    const hasMethods = !isOrders && this.rows().some(({ contact }) => this.paymentMethodStatus(contact));
    const methodOf = (member: Contact) => {
      const method = this.paymentMethodStatus(member);
      return method ? text(method === 'hasMethod' ? 'yes' : 'no') : '';
    };
    const rows = this.rows().map(({ contact, amount, autoPay, order }) => [
      fullName(contact),
      ...(order ? [orderTitleWithQuantity(order)] : []),
      // An order may have been handed out before it was paid.
      (isMade && order?.paidTimestamp === -1 ? 0 : amount).toFixed(2),
      ...(order ? [(order.fulfilledById ?? 0) > 0 ? text('yes') : ''] : []),
      ...(hasAutoPay ? [autoPay.toFixed(2)] : []),
      ...(hasMethods ? [methodOf(contact)] : []),
    ]);
    const amount = text(isMade ? 'made' : 'outstanding');
    const head = [
      this.teamName(),
      ...(isOrders ? [text('products'), amount, text('fulfilled')] : [amount]),
      ...(hasAutoPay ? [text('autoPay')] : []),
      ...(hasMethods ? [text('method')] : []),
    ];
    const name = isOrders ? `paymentsDue-${this.currentSection()}` : `paymentsDue_${this.teamName()}`;
    await this.downloads.makeCVS(head, rows, name);
  }

  protected reload(): void {
    this.skipsCache.set(true);
    this.memberFees.reload();
  }

  private memberRows(section: FeeSection): FeeRow[] {
    const isSettled = section === 'Settled';
    return this.loadedFees()
      .map(({ contact, invoices, paidInvoices, amountPaid }) => {
        const filter = this.feeType() === 'individuals' ? this.currentFilter() : 'all';
        const { amountDue, autoPay, credit } = this.fees.sumOpenAmounts(invoices, filter);
        return {
          key: contact.userAccountId,
          contact,
          invoices: isSettled ? paidInvoices : invoices,
          amount: isSettled ? amountPaid : amountDue,
          autoPay: isSettled ? 0 : autoPay,
          credit: isSettled ? 0 : credit,
        };
      })
      .filter(({ amount, autoPay }) => amount > 0 || autoPay > 0);
  }

  /** Lets the user write to everybody whose orders are in the same section, such as all unpaid ones. */
  protected async message(): Promise<void> {
    const unpaid = this.unpaidHandedOutOrders();
    const all = this.sections().map((section) => ({
      section,
      rows: [...this.orderRows(section), ...(section === 'Outstanding' ? unpaid : [])],
    }));
    const ways = all.flatMap(({ section, rows: { length: count } }) =>
      count ? [[section, this.language.text(`teamPayments.orders.buyers.${section}`, { count })]] : [],
    );
    const chosen = await this.alerts.ask<string>(
      'teamPayments.orders.messageTitle',
      'teamPayments.orders.messageText',
      { ...Object.fromEntries(ways), cancel: 'Cancel' },
    );
    const buyers = all.find(({ section }) => section === chosen)?.rows.map(({ contact }) => contact);
    if (!buyers) return;
    await this.modals.open(broadcastComposer, {
      sendType: 'broadcast',
      showChoice: true,
      isModal: true,
      recipientUserAccounts: [...new Map(buyers.map((one) => [one.userAccountId, one])).values()],
    });
  }

  /** The orders that were handed out but not paid. */
  private unpaidHandedOutOrders(): FeeRow[] {
    return this.orderRows('Fulfilled').filter(({ order }) => order?.paidTimestamp === -1);
  }

  private orderRows(section: FeeSection): FeeRow[] {
    const wanted = this.productFilter();
    return this.loadedFees().flatMap(({ contact, invoices, paidInvoices }) => {
      const all = [...invoices, ...paidInvoices];
      // Only list the first instalment of an order, because the order is only handed out once.
      const first = new Set(firstInstalments(all));
      return all
        .filter((order) => !wanted.length || orderedProductIds(order).some((id) => wanted.includes(id)))
        .filter((order) => first.has(order) || order.paidTimestamp === -1)
        .filter(({ fulfilledById = 0, paidTimestamp }) => {
          if (fulfilledById > 0) return section === 'Fulfilled';
          return section === (paidTimestamp > -1 ? 'Settled' : 'Outstanding');
        })
        .map((order) => ({
          key: order.stripeInvoiceId,
          contact,
          invoices: [order],
          order,
          autoPay: 0,
          amount: chargedAmount(order),
        }));
    });
  }

  private async pushNotifications(): Promise<void> {
    const recipientUserAccounts = this.selectedRows().map(({ contact }) => contact);
    const inputs = { sendType: 'notification', showChoice: true, isModal: true } as const;
    const isSent = await this.modals.open(broadcastComposer, {
      ...inputs,
      recipientUserAccounts,
      adminSource: 'chasePayments',
      suggestedMessage: this.language.text('teamPayments.chaseMessage'),
    });
    if (isSent) {
      this.tickedKeys.set(undefined);
    }
  }

  private async markFulfilled(): Promise<void> {
    const user = this.account.getCurrentUser();
    const question = this.language.text('teamPayments.fulfil.question', { name: fullName(user) });
    const isSure = await this.alerts.confirm(
      'teamPayments.fulfil.title',
      question,
      'teamPayments.fulfil.yes',
    );
    if (!isSure) return;

    const orders = this.selectedRows().flatMap(({ order }) => order ?? []);
    // Orders that failed stay selected, so that the user can try again.
    const failed = new Set<number>();
    await this.progress.runWithProgress('teamPayments.updating', orders, async ({ stripeInvoiceId }) => {
      const isDone = await this.invoices.markAsFulfilled(stripeInvoiceId, user.userAccountId);
      if (!isDone) {
        failed.add(stripeInvoiceId);
      }
    });
    this.tickedKeys.set(failed.size ? failed : undefined);
  }
}

/** The name of the ordered product, with the quantity if there are several. */
function orderTitleWithQuantity(order: Invoice): string {
  const { length: count } = order.stripeInvoiceItems;
  return count > 1 ? `${count} × ${invoiceName(order)}` : invoiceName(order);
}
