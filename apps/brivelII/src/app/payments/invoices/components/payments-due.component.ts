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
import { amountDue, isCashOnly, isOwed, isPayableInApp, receivingAccounts } from '@common/invoices';
import { sumAmounts } from '@common/money';
import type { ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { debounceTime } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { invoiceName } from '../../accounts/data/statements';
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
  private readonly payments = inject(PaymentUtilsService);
  private readonly members = toSignal(this.addressBook.viewAddressBook);

  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  /** The member whose payments are listed. Without it, they are the user's own. */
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
  /** Emits the section of the page to open next: "paymentsHistory" after a purchase. */
  readonly goToHistory = output<string>();

  protected readonly summary = signal<PaymentsDueSummary | undefined>(undefined);
  readonly hasFailed = signal(false);
  protected readonly dueInvoices = computed(() => this.summary()?.dueInvoices ?? []);
  protected readonly upcomingInvoices = computed(() => this.summary()?.upcomingInvoices ?? []);
  private readonly whose = computed(() => {
    const { club } = this.currentClub();
    return club && `${club} ${this.targetUserAccountId() || 0}`;
  });
  /** The invoices that somebody still has to pay. Payments in progress and deferred or monthly ones don't count. */
  private readonly open = computed(() =>
    this.dueInvoices().filter(
      (invoice) =>
        isOwed(invoice) && !this.payments.isGoCardlessPaid(invoice) && !this.isTakenMonthly(invoice),
    ),
  );
  protected readonly openCount = computed(() => this.open().length);
  private looks = 0;
  protected readonly total = computed(() => sumAmounts(this.open().map(amountDue)));
  protected readonly names = computed(() => {
    this.members();
    const ids = new Set(this.open().map(({ userAccountId }) => userAccountId));
    return [...ids].flatMap((id) => this.addressBook.getContactSync(id)?.firstName ?? []);
  });
  /** Members with monthly payments only see this list if it contains something that these don't include. */
  protected readonly showsDue = computed(() =>
    this.dueInvoices().some((invoice) => !this.hasAutoPayPayment() || !this.isTakenMonthly(invoice)),
  );
  /** The invoices that can be paid in the app. */
  private readonly payable = computed(() =>
    this.open().filter((invoice) => isPayableInApp(invoice, this.currentClub())),
  );
  /** The names of the invoices that can't be paid in the app. */
  protected readonly left = computed(() => {
    const left = this.open().filter((invoice) => !this.payable().includes(invoice));
    return [...new Set(left.map(invoiceName))].join(', ');
  });
  protected readonly payableTotal = computed(() => sumAmounts(this.payable().map(({ amount }) => amount)));
  /** The types of payment with which all invoices can be paid at once. */
  private readonly ways = computed(() => {
    const open = this.payable();
    // With a single team, there is nothing to choose.
    const needsTeams = open.some(
      ({ userTeams, invoiceProducts: [line] }) =>
        !userTeams?.length && (line?.boughtContactLabelIds?.length ?? 0) > 1,
    );
    if (open.length < 2 || needsTeams) return { card: false, debit: false };
    const accounts = open.map((invoice) => receivingAccounts(invoice, this.currentClub()));
    return {
      card: sameAccount(accounts.map(({ stripeConnectedAccountId }) => stripeConnectedAccountId)),
      debit: sameAccount(accounts.map(({ goCardlessAccountId }) => goCardlessAccountId)),
    };
  });
  protected readonly sameSeller = computed(() => this.ways().card || this.ways().debit);
  protected readonly mayPay = computed(() => {
    const target = this.targetUserAccountId() || 0;
    return !this.adminView() && (!target || target === this.currentUser().userAccountId);
  });

  /** Pays all invoices together. */
  protected readonly payMultiple = new Task(async () => {
    if (!this.sameSeller() || !this.mayPay()) return;

    const [invoices, { card, debit }] = [this.payable(), this.ways()];
    const way = await this.payments.askForPaymentMethod(card, debit);
    if (!way) return;

    const isPaid = await this.payments.payInvoices(way, invoices, true);
    const reading = this.getPayments(true);
    // If nothing was paid, the button is ready again at once. Otherwise, it would look as if a payment was in progress.
    if (isPaid) {
      await reading;
    }
  });

  constructor() {
    effect(() => {
      if (!this.whose()) return;
      // Clears the list when the user opens another member or club.
      this.summary.set(undefined);
      untracked(() => void this.getPayments());
    });
    // Another part of the screen, such as a table beside the list, may have changed a payment.
    inject(ClubInvoicesService)
      .invoiceChanges.pipe(debounceTime(SETTLED), takeUntilDestroyed())
      .subscribe(() => void this.getPayments());
    effect(() => {
      const [summary, count] = [this.summary(), this.openCount()];
      if (summary) {
        this.hasPaymentsDue.emit(count);
      }
    });
  }

  /** Loads the list. Use `force` after a payment. */
  async getPayments(force = false): Promise<void> {
    const look = ++this.looks;
    const whose = this.whose();
    this.hasFailed.set(false);
    const summary = await this.payments.getPaymentsDue(this.targetUserAccountId() || 0, { force });
    // The list was requested before a newer one, so it may be out of date.
    if (look !== this.looks || whose !== this.whose()) return;

    this.hasFailed.set(!summary);
    if (!summary) return;

    this.summary.set(summary);
    // Other components wait for these events.
    this.hasPaymentsDue.emit(this.openCount());
    this.checkDeferredPayments.emit(summary.outstandingDeferredPayments);
    const club = this.currentClub();
    // The club may have connected its first account since the app was started.
    if (
      this.mayPay() &&
      this.open().some((invoice) => !isCashOnly(invoice) && !isPayableInApp(invoice, club))
    ) {
      void this.account.getLatestDravoVoucher(club.club, { hideError: true });
    }
  }

  protected doReload(): Promise<void> {
    return this.getPayments(true);
  }

  protected isTakenMonthly(invoice: Invoice): boolean {
    return this.autoPay.isInvoiceAutoPayAble(this.currentClub(), invoice);
  }
}

/** Several changes within this time cause only one reload. */
const SETTLED = 300;

const sameAccount = (accounts: number[]) => new Set(accounts).size === 1 && !!accounts[0];
