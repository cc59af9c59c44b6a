import {
  booleanAttribute,
  Component,
  computed,
  effect,
  inject,
  input,
  output,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ThrottleClickDirective } from '@app/shared/directives/throttle-click.directive';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import {
  amountDue,
  firstInstalments,
  isCashOnly,
  isOwed,
  isPayableInApp,
  receivingAccounts,
} from '@common/invoices';
import { sumAmounts } from '@common/money';
import type { ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { debounceTime } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { getInvoiceName } from '../../accounts/data/statements';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { PaymentUtilsService } from '../data/payment-utils.service';
import type { PaymentsDueSummary } from '../data/payments-due';
import { ContactInvoiceComponent } from './contact-invoice.component';

/** Shows what a member has to pay now, and later. */
@Component({
  selector: 'app-payments-due',
  imports: [
    ionic,
    LoadingStateComponent,
    ContactInvoiceComponent,
    MoneyPipe,
    ThrottleClickDirective,
    TranslatePipe,
  ],
  templateUrl: './payments-due.component.html',
  styleUrl: './payments-due.component.css',
})
export class PaymentsDueComponent {
  private readonly account = inject(UserAccountService);
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly memberUpdates = toSignal(this.addressBook.viewAddressBook);

  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  /** The member whose payments are listed. Without an id, the list shows the user's own payments. */
  readonly targetUserAccountId = input<number>();
  readonly contactLabels = input<ContactLabel[]>();
  /** How many people still need a membership, or undefined until that is known. */
  readonly hasMembershipsDue = input<number>();
  readonly adminView = input(false, { transform: booleanAttribute });
  readonly hasAutoPayPayment = input(false, { transform: booleanAttribute });

  /** Emits how many payments are due. */
  readonly hasPaymentsDue = output<number>();
  /** Emits whether there are deferred payments that are still open. */
  readonly checkDeferredPayments = output<boolean>();
  /** Emits "paymentsHistory" when the user wants to see past payments instead. */
  readonly goToHistory = output<string>();

  protected readonly summary = signal<PaymentsDueSummary | undefined>(undefined);
  readonly hasFailed = signal(false);
  private readonly allInvoices = computed(() => {
    const { dueInvoices = [], upcomingInvoices = [] } = this.summary() ?? {};
    return { dueInvoices, upcomingInvoices };
  });
  protected readonly dueInvoices = computed(() =>
    this.allInvoices().dueInvoices.filter((invoice) => !invoice.isSuggestedDonation),
  );
  protected readonly upcomingInvoices = computed(() =>
    this.allInvoices().upcomingInvoices.filter((invoice) => !invoice.isSuggestedDonation),
  );
  /** The donations for which the club has asked. Nobody has to pay them. */
  protected readonly suggestedDonations = computed(() => {
    const { dueInvoices, upcomingInvoices } = this.allInvoices();
    const donations = [...dueInvoices, ...upcomingInvoices].filter((invoice) => invoice.isSuggestedDonation);
    return firstInstalments(donations);
  });
  private readonly listOwnerKey = computed(() => {
    const { club } = this.currentClub();
    return club ? `${club} ${this.targetUserAccountId() || 0}` : '';
  });
  /** The invoices that the member still has to pay. Payments in progress, deferred and monthly payments don't count. */
  private readonly openInvoices = computed(() =>
    this.dueInvoices().filter(
      (invoice) =>
        isOwed(invoice) && !this.paymentUtils.isGoCardlessPaid(invoice) && !this.isPaidMonthly(invoice),
    ),
  );
  protected readonly openInvoiceCount = computed(() => this.openInvoices().length);
  private loadCount = 0;
  protected readonly openTotal = computed(() => sumAmounts(this.openInvoices().map(amountDue)));
  protected readonly payerNames = computed(() => {
    this.memberUpdates();
    const payerIds = new Set(this.openInvoices().map(({ userAccountId }) => userAccountId));
    return [...payerIds].flatMap((payerId) => this.addressBook.getContactSync(payerId)?.firstName ?? []);
  });
  /** Whether the list of invoices is shown. It is hidden if the monthly payment will include all of them. */
  protected readonly hasDueInvoicesToShow = computed(() =>
    this.dueInvoices().some((invoice) => !this.hasAutoPayPayment() || !this.isPaidMonthly(invoice)),
  );
  /** The invoices that can be paid in the app. */
  private readonly payableInvoices = computed(() =>
    this.openInvoices().filter((invoice) => isPayableInApp(invoice, this.currentClub())),
  );
  /** The names of the invoices that can't be paid in the app. */
  protected readonly namesOfUnpayableInvoices = computed(() => {
    const payableInvoices = this.payableInvoices();
    const unpayableInvoices = this.openInvoices().filter((invoice) => !payableInvoices.includes(invoice));
    const names = new Set(unpayableInvoices.map(getInvoiceName));
    return [...names].join(', ');
  });
  protected readonly payableTotal = computed(() =>
    sumAmounts(this.payableInvoices().map(({ amount }) => amount)),
  );
  /** The types of payment with which all invoices can be paid at once. */
  private readonly commonPaymentMethods = computed(() => {
    const invoices = this.payableInvoices();
    const canPayTogether = invoices.length > 1 && !invoices.some(needsTeamChoice);
    if (!canPayTogether) return { card: false, debit: false };

    const accounts = invoices.map((invoice) => receivingAccounts(invoice, this.currentClub()));
    return {
      card: isSameAccount(accounts.map(({ stripeConnectedAccountId }) => stripeConnectedAccountId)),
      debit: isSameAccount(accounts.map(({ goCardlessAccountId }) => goCardlessAccountId)),
    };
  });
  protected readonly canPayAllAtOnce = computed(
    () => this.commonPaymentMethods().card || this.commonPaymentMethods().debit,
  );
  protected readonly canPay = computed(() => {
    const targetId = this.targetUserAccountId() || 0;
    const isForCurrentUser = !targetId || targetId === this.currentUser().userAccountId;
    return isForCurrentUser && !this.adminView();
  });

  /** Pays all invoices together. */
  protected readonly payMultiple = new Task(async () => {
    if (!this.canPayAllAtOnce() || !this.canPay()) return;

    const invoices = this.payableInvoices();
    const method = await this.paymentUtils.askForPaymentMethod(this.commonPaymentMethods());
    if (!method) return;

    const isPaid = await this.paymentUtils.payInvoices(method, invoices, { needsReload: true });
    const reloading = this.getPayments({ force: true });
    // After a failed payment, the button doesn't wait for the list. Otherwise, it would look as if a payment was in
    // progress.
    if (isPaid) {
      await reloading;
    }
  });

  constructor() {
    effect(() => {
      if (!this.listOwnerKey()) return;
      // Clears the list when the user opens another member or club.
      this.summary.set(undefined);
      untracked(() => void this.getPayments());
    });
    // Another part of the screen, such as a table beside this list, may have changed a payment.
    inject(ClubInvoicesService)
      .invoiceChanges.pipe(debounceTime(RELOAD_DELAY_MS), takeUntilDestroyed())
      .subscribe(() => void this.getPayments());
    effect(() => {
      const [summary, count] = [this.summary(), this.openInvoiceCount()];
      if (summary) {
        this.hasPaymentsDue.emit(count);
      }
    });
  }

  /** Loads the list. Use `force` after a payment. */
  async getPayments({ force = false } = {}): Promise<void> {
    this.loadCount++;
    const loadNumber = this.loadCount;
    const listOwnerKey = this.listOwnerKey();
    this.hasFailed.set(false);
    const summary = await this.paymentUtils.getPaymentsDue(this.targetUserAccountId() || 0, { force });
    // The list may have been requested again meanwhile, or the user may have opened another member.
    const isOutdated = loadNumber !== this.loadCount || listOwnerKey !== this.listOwnerKey();
    if (isOutdated) return;

    this.hasFailed.set(!summary);
    if (!summary) return;

    this.summary.set(summary);
    // Emits even if the number is the same, because other components wait for it.
    this.hasPaymentsDue.emit(this.openInvoiceCount());
    this.checkDeferredPayments.emit(summary.outstandingDeferredPayments);
    this.reloadClubIfNotPayable();
  }

  /**
   * Loads the club again if some invoices can't be paid in the app. It may have connected its first account since the
   * app was started.
   */
  private reloadClubIfNotPayable(): void {
    const club = this.currentClub();
    const hasUnpayableInvoice = this.openInvoices().some(
      (invoice) => !isCashOnly(invoice) && !isPayableInApp(invoice, club),
    );
    if (this.canPay() && hasUnpayableInvoice) {
      void this.account.getLatestDravoVoucher(club.club, { hideError: true });
    }
  }

  protected doReload(): Promise<void> {
    return this.getPayments({ force: true });
  }

  protected isPaidMonthly(invoice: Invoice): boolean {
    return this.autoPay.isInvoiceAutoPayAble(this.currentClub(), invoice);
  }
}

/** Several changes within this time only cause one reload. */
const RELOAD_DELAY_MS = 300;

/** Whether the member first has to choose their teams, because the product is for several. */
function needsTeamChoice({ userTeams, invoiceProducts }: Invoice): boolean {
  const hasChosenTeams = !!userTeams?.length;
  const teamCount = invoiceProducts[0]?.boughtContactLabelIds?.length ?? 0;
  return !hasChosenTeams && teamCount > 1;
}

/** Whether all ids are the same. An id of 0 stands for no account. */
const isSameAccount = (accountIds: number[]) => new Set(accountIds).size === 1 && !!accountIds[0];
