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
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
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
import { amountDue, chargedAmount, firstInstalments, isPayable } from '@common/invoices';
import { fullName, isDeletedMember } from '@common/members';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { InfiniteScrollCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayUtilsService } from '../../accounts/data/auto-pay-utils.service';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { getInvoiceName } from '../../accounts/data/statements';
import { TeamChoiceComponent } from '../components/team-choice.component';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { PaymentLinksService } from '../data/payment-links.service';
import { QuickLinksService } from '../data/quick-links.service';
import { type MemberFees, TeamFeesService } from '../data/team-fees.service';
import { type FeeFilter, TeamPaymentsService } from '../data/team-payments.service';
import { paymentDetails } from '../invoices.screens';

const ROWS_PER_STEP = 60;
const METHOD_CHECK_TIMEOUT_MS = 2000;

type FeeListKind = 'individuals' | 'fine' | 'donation' | 'fixed';
type FeeSection = 'Outstanding' | 'Settled' | 'Fulfilled';

interface FeeRow {
  key: number;
  contact: Contact;
  invoices: Invoice[];
  amount: number;
  autoPay: number;
  credit?: number;
  /** The part of `amount` that nobody owes, because the club has only suggested to donate it. */
  suggestedAmount?: number;
  overdueSince?: number;
  /** The order in this row, if the page lists orders. */
  order?: Invoice;
}

/** A column of the downloaded list, with a function that returns the text of a row. */
interface SpreadsheetColumn {
  heading: string;
  textOf: (row: FeeRow) => string;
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
    DateTimePipe,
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
  private readonly addressBook = inject(AddressBookService);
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
      this.teamPayments.isReady() ? { feeType: this.feeType(), team: this.team() } : undefined,
    ),
    loader: ({ params: { feeType, team } }) => {
      const skipsCache = this.skipsCache();
      if (feeType === 'individuals') return this.fees.getMemberFees(team, undefined, undefined, skipsCache);
      return this.fees.getMemberFees(team, feeType, productTypes[feeType], skipsCache);
    },
  });
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  /** The fees with the latest record of each member. Somebody may have left the club since the device's last sync. */
  protected readonly loadedFees = computed<MemberFees[]>(() => {
    const membersById = new Map(this.members()?.map((member) => [member.userAccountId, member]));
    return (this.memberFees.value() || []).map((fees) => ({
      ...fees,
      contact: membersById.get(fees.contact.userAccountId) ?? fees.contact,
    }));
  });
  private readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  protected readonly currency = computed(() => this.club().currency);
  protected readonly hasAutoPay = computed(() => !!this.autoPay.getAutoPayAccountKey(this.club()));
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
    const selectedFilter = filters.find((filter) => filter === this.teamPayments.paymentType());
    return selectedFilter ?? filters[0] ?? 'all';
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
    const products = orders.flatMap((order) =>
      orderedProductIds(order).map((id) => ({ id, title: getInvoiceName(order) })),
    );
    const productsById = new Map(products.map((product) => [product.id, product]));
    return [...productsById.values()];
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
    if (this.lastSort() === 'name') return rows;

    const totalOf = ({ amount, autoPay }: FeeRow) => amount + autoPay;
    return [...rows].sort((one, other) => totalOf(other) - totalOf(one));
  });
  /**
   * A text that changes with the team and the filters, but not with new payments. Each change resets the selected rows.
   */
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
   * no reminder, nobody is reminded of a donation that they haven't promised, and former members can't be reached.
   */
  protected readonly selectableRows = computed(() =>
    this.rows().filter(({ order, amount, suggestedAmount = 0, contact }) => {
      const owesMoney = amount > suggestedAmount;
      return order || (owesMoney && !isDeletedMember(contact));
    }),
  );
  protected readonly canSelectRows = computed(() => {
    const selectableSection = this.feeType() === 'fixed' ? 'Settled' : 'Outstanding';
    return this.selectableRows().length > 0 && this.currentSection() === selectableSection;
  });
  private readonly selectedRows = computed(() =>
    this.selectableRows().filter(({ key }) => this.tickedKeys()?.has(key)),
  );
  /** The keys of the selected rows, or undefined while the user isn't selecting. */
  protected readonly selectedKeys = computed<ReadonlySet<number> | undefined>(() => {
    const isSelecting = !!this.tickedKeys() && this.canSelectRows();
    return isSelecting ? new Set(this.selectedRows().map(({ key }) => key)) : undefined;
  });
  protected readonly orderTitle = getInvoiceName;
  protected readonly fullName = fullName;
  protected readonly isFormerMember = isDeletedMember;
  protected readonly separateLists = ['fine', 'donation', 'fixed'] as const;
  protected readonly methodIcons = {
    hasMethod: 'card-outline',
    noMethod: 'alert-circle-outline',
    unknown: 'help-circle-outline',
  };

  constructor() {
    void this.addressBook.wsSyncAddressBook(true);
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
    return rows.sort((one, other) => compareNames(one.contact, other.contact));
  }

  private memberRows(section: FeeSection): FeeRow[] {
    const rows = this.loadedFees().map((fees) =>
      section === 'Settled' ? createSettledRow(fees) : this.createOutstandingRow(fees),
    );
    return rows.filter(({ amount, autoPay }) => amount > 0 || autoPay > 0);
  }

  private createOutstandingRow({ contact, invoices }: MemberFees): FeeRow {
    const filter = this.feeType() === 'individuals' ? this.currentFilter() : 'all';
    const { amountDue, ...otherDetails } = this.fees.sumOpenAmounts(invoices, filter);
    const suggestedAmount = this.feeType() === 'donation' ? sumSuggestedDonations(invoices) : 0;
    const amount = sumAmounts([amountDue, suggestedAmount]);
    return { key: contact.userAccountId, contact, invoices, amount, suggestedAmount, ...otherDetails };
  }

  /**
   * Returns whether a member has a card or direct debit for the monthly payment, or undefined if they don't pay
   * monthly.
   */
  protected paymentMethodStatus({ userAccountId, address }: Contact): 'hasMethod' | 'noMethod' | undefined {
    const { autoPay } = address.clubData ?? {};
    const paysMonthly = !!autoPay || address.autoPayerId === userAccountId;
    if (!paysMonthly) return undefined;
    return autoPay?.paymentMethod ? 'hasMethod' : 'noMethod';
  }

  protected async checkPaymentMethod(member: Contact): Promise<void> {
    const checkMethod = () => this.settlements.checkSinglePaymentMethod(member, this.clubs.getCurrentClub());
    await this.loader.withLoader(checkMethod, METHOD_CHECK_TIMEOUT_MS, {
      message: 'paymentCentre.checkingMethod',
    });
  }

  /** Opens the page to fine members or to sell something to them, depending on this list. */
  protected async assign(): Promise<void> {
    const feeType = this.feeType();
    if (feeType !== 'individuals') {
      await this.quickLinks.openChargePage(feeType);
    }
  }

  protected async openDetails(row: FeeRow): Promise<void> {
    const { contact, invoices } = row;
    const isSelecting = !!this.selectedKeys();
    if (isSelecting && isDeletedMember(contact) && !row.order) {
      const explanation = this.language.text('teamPayments.outOfReach', { name: fullName(contact) });
      await this.alerts.showMessage(undefined, explanation);
      return;
    }
    if (isSelecting) {
      this.toggleRow(row);
      return;
    }
    const kind = this.feeType();
    if (kind === 'individuals' && !isDeletedMember(contact)) {
      await this.teamPayments.openMember(kind, this.team(), contact);
    } else {
      const inputs = { contact, invoices, kind, contactLabelId: this.team() };
      await this.modals.open(paymentDetails, inputs, sidePanel);
    }
  }

  /** Applies a filter for unpaid fees. For fines, donations and orders, it opens their own list instead. */
  protected async filterBy(choice: FeeFilter | (typeof this.separateLists)[number]): Promise<void> {
    const separateList = this.separateLists.find((list) => list === choice);
    if (!separateList) {
      this.teamPayments.paymentType.set(choice as FeeFilter);
    }
    const feeType = separateList ?? 'individuals';
    if (feeType !== this.feeType()) {
      await this.teamPayments.changeTeam(feeType, this.team());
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
    const selectedKeys = new Set(this.selectedKeys());
    if (selectedKeys.has(key)) {
      selectedKeys.delete(key);
    } else {
      selectedKeys.add(key);
    }
    this.tickedKeys.set(selectedKeys);
  }

  protected setAllSelected(isSelected: boolean): void {
    const selectableKeys = this.selectableRows().map(({ key }) => key);
    this.tickedKeys.set(new Set(isSelected ? selectableKeys : []));
  }

  protected async processSelectedRows(): Promise<void> {
    if (this.feeType() === 'fixed') {
      await this.markFulfilled();
    } else {
      await this.sendReminders();
    }
  }

  private async markFulfilled(): Promise<void> {
    const user = this.account.getCurrentUser();
    const question = this.language.text('teamPayments.fulfil.question', { name: fullName(user) });
    const isConfirmed = await this.alerts.confirm(
      'teamPayments.fulfil.title',
      question,
      'teamPayments.fulfil.yes',
    );
    if (!isConfirmed) return;

    const orders = this.selectedRows().flatMap(({ order }) => order ?? []);
    // Orders that failed stay selected, so that the user can try again.
    const failedIds = new Set<number>();
    await this.progress.runWithProgress('teamPayments.updating', orders, async ({ stripeInvoiceId }) => {
      const isSaved = await this.invoices.markAsFulfilled(stripeInvoiceId, user.userAccountId);
      if (!isSaved) {
        failedIds.add(stripeInvoiceId);
      }
    });
    this.tickedKeys.set(failedIds.size ? failedIds : undefined);
  }

  private async sendReminders(): Promise<void> {
    // Only administrators can see email addresses, so other users send a notification.
    if (!this.rights().clubAdmin) {
      await this.pushNotifications();
      return;
    }
    const method = await this.sheets.ask(
      this.language.text('teamPayments.chaseOutstanding', { count: this.selectedKeys()?.size ?? 0 }),
      { mail: 'teamPayments.byMail', notify: 'teamPayments.byNotification' },
      'teamPayments.notificationHint',
    );
    if (method === 'notify') {
      await this.pushNotifications();
    } else if (method === 'mail') {
      await this.emailPaymentLinks();
    }
  }

  private async pushNotifications(): Promise<void> {
    const { broadcastComposer } = await import('@app/chats/chats.screens');
    const isSent = await this.modals.open(broadcastComposer, {
      sendType: 'notification',
      showChoice: true,
      isModal: true,
      recipientUserAccounts: this.selectedRows().map(({ contact }) => contact),
      adminSource: 'chasePayments',
      suggestedMessage: await this.language.textForMembers(this.club(), 'teamPayments.chaseMessage'),
    });
    if (isSent) {
      this.tickedKeys.set(undefined);
    }
  }

  private async emailPaymentLinks(): Promise<void> {
    const members = this.selectedRows().map(({ contact }) => contact);
    const remainingMembers = await this.links.sendPaymentLinks(members);
    // Members for whom it failed stay selected, so that the user can try again.
    const remainingIds = remainingMembers.map(({ userAccountId }) => userAccountId);
    this.tickedKeys.set(remainingIds.length ? new Set(remainingIds) : undefined);
  }

  private teamName(): string {
    const teams = this.teamPayments.teamsIManage();
    const selectedTeam = teams.find(({ contactLabelId }) => contactLabelId === this.team());
    if (selectedTeam) return selectedTeam.name;
    return this.language.text(`teamPayments.${this.isTreasurer() ? 'wholeClub' : 'myTeams'}`);
  }

  /** Downloads the list as a spreadsheet. */
  protected async prepForDownload(): Promise<void> {
    const isOrders = this.feeType() === 'fixed';
    const columns = isOrders ? this.orderColumns() : this.feeColumns();
    const headings = columns.map(({ heading }) => heading);
    const rows = this.rows().map((row) => columns.map(({ textOf }) => textOf(row)));
    const fileName = isOrders ? `paymentsDue-${this.currentSection()}` : `paymentsDue_${this.teamName()}`;
    await this.downloads.makeCVS(headings, rows, fileName);
  }

  private orderColumns(): SpreadsheetColumn[] {
    const showsPaidAmounts = this.currentSection() !== 'Outstanding';
    const amountOf = ({ order, amount }: FeeRow) => {
      // An order may have been handed out before it was paid.
      const isUnpaid = order?.paidTimestamp === -1;
      return showsPaidAmounts && isUnpaid ? 0 : amount;
    };
    const isHandedOut = ({ order }: FeeRow) => (order?.fulfilledById ?? 0) > 0;
    return [
      { heading: this.teamName(), textOf: ({ contact }) => fullName(contact) },
      {
        heading: this.spreadsheetText('products'),
        textOf: ({ order }) => (order ? orderTitleWithQuantity(order) : ''),
      },
      { heading: this.amountHeading(), textOf: (row) => amountOf(row).toFixed(2) },
      {
        heading: this.spreadsheetText('fulfilled'),
        textOf: (row) => (isHandedOut(row) ? this.spreadsheetText('yes') : ''),
      },
    ];
  }

  private feeColumns(): SpreadsheetColumn[] {
    const columns: SpreadsheetColumn[] = [
      { heading: this.teamName(), textOf: ({ contact }) => fullName(contact) },
      { heading: this.amountHeading(), textOf: ({ amount }) => amount.toFixed(2) },
    ];
    if (this.hasAutoPay() && this.currentSection() !== 'Settled') {
      const heading = this.spreadsheetText('autoPay');
      columns.push({ heading, textOf: ({ autoPay }) => autoPay.toFixed(2) });
    }
    const hasMonthlyPayers = this.rows().some(({ contact }) => this.paymentMethodStatus(contact));
    if (hasMonthlyPayers) {
      const heading = this.spreadsheetText('method');
      columns.push({ heading, textOf: ({ contact }) => this.paymentMethodText(contact) });
    }
    return columns;
  }

  private amountHeading(): string {
    return this.spreadsheetText(this.currentSection() === 'Outstanding' ? 'outstanding' : 'made');
  }

  private paymentMethodText(member: Contact): string {
    const status = this.paymentMethodStatus(member);
    return status ? this.spreadsheetText(status === 'hasMethod' ? 'yes' : 'no') : '';
  }

  private spreadsheetText(key: string): string {
    return this.language.text(`teamPayments.csv.${key}`);
  }

  protected reload(): void {
    this.skipsCache.set(true);
    this.memberFees.reload();
  }

  /** Lets the user write to everybody whose orders are in the same section, such as all unpaid ones. */
  protected async message(): Promise<void> {
    const groups = this.sections()
      .map((section) => ({ section, buyers: this.buyersInSection(section) }))
      .filter(({ buyers }) => buyers.length > 0);
    const buttonTexts = groups.map(({ section, buyers }) => {
      const text = this.language.text(`teamPayments.orders.buyers.${section}`, { count: buyers.length });
      return [section, text];
    });
    const selectedSection = await this.alerts.ask<string>(
      'teamPayments.orders.messageTitle',
      'teamPayments.orders.messageText',
      { ...Object.fromEntries(buttonTexts), cancel: 'Cancel' },
    );
    const selectedGroup = groups.find(({ section }) => section === selectedSection);
    if (selectedGroup) {
      await this.writeToBuyers(selectedGroup.buyers);
    }
  }

  /** Returns the buyer of each order in a section. Buyers with several orders are in the list several times. */
  private buyersInSection(section: FeeSection): Contact[] {
    const rows = this.orderRows(section);
    const unpaidRows = section === 'Outstanding' ? this.unpaidHandedOutOrders() : [];
    return [...rows, ...unpaidRows].map(({ contact }) => contact);
  }

  private async writeToBuyers(buyers: Contact[]): Promise<void> {
    const buyersById = new Map(buyers.map((buyer) => [buyer.userAccountId, buyer]));
    const { broadcastComposer } = await import('@app/chats/chats.screens');
    await this.modals.open(broadcastComposer, {
      sendType: 'broadcast',
      showChoice: true,
      isModal: true,
      recipientUserAccounts: [...buyersById.values()],
    });
  }

  /** The orders that were handed out but not paid. */
  private unpaidHandedOutOrders(): FeeRow[] {
    return this.orderRows('Fulfilled').filter(({ order }) => order?.paidTimestamp === -1);
  }

  private orderRows(section: FeeSection): FeeRow[] {
    const productIds = this.productFilter();
    const matchesFilter = (order: Invoice) =>
      !productIds.length || orderedProductIds(order).some((id) => productIds.includes(id));
    return this.loadedFees().flatMap(({ contact, invoices, paidInvoices }) => {
      const orders = listedOrders([...invoices, ...paidInvoices]);
      return orders
        .filter((order) => matchesFilter(order) && sectionOfOrder(order) === section)
        .map((order) => createOrderRow(contact, order));
    });
  }
}

/** The name of the ordered product, with the quantity if there are several. */
function orderTitleWithQuantity(order: Invoice): string {
  const quantity = order.stripeInvoiceItems.length;
  return quantity > 1 ? `${quantity} × ${getInvoiceName(order)}` : getInvoiceName(order);
}

/** The total of the donations that the club has suggested to a member. Nobody owes them. */
function sumSuggestedDonations(invoices: readonly Invoice[]): number {
  const donations = invoices.filter((invoice) => invoice.isSuggestedDonation && isPayable(invoice));
  return sumAmounts(donations.map(amountDue));
}

function createSettledRow({ contact, paidInvoices, amountPaid }: MemberFees): FeeRow {
  return {
    key: contact.userAccountId,
    contact,
    invoices: paidInvoices,
    amount: amountPaid,
    autoPay: 0,
    credit: 0,
  };
}

function createOrderRow(contact: Contact, order: Invoice): FeeRow {
  return {
    key: order.stripeInvoiceId,
    contact,
    invoices: [order],
    order,
    autoPay: 0,
    amount: chargedAmount(order),
  };
}

/** Of an order in instalments, only the first instalment and the unpaid ones are listed. */
function listedOrders(orders: Invoice[]): Invoice[] {
  const firstOnes = new Set(firstInstalments(orders));
  return orders.filter((order) => firstOnes.has(order) || order.paidTimestamp === -1);
}

function sectionOfOrder({ fulfilledById = 0, paidTimestamp }: Invoice): FeeSection {
  if (fulfilledById > 0) return 'Fulfilled';
  return paidTimestamp > -1 ? 'Settled' : 'Outstanding';
}
