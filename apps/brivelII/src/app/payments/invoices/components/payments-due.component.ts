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

/** What a member has to pay, and what follows later. */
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
  /** Whose they are; without it one's own. */
  readonly targetUserAccountId = input<number>();
  readonly contactLabels = input<ContactLabel[]>();
  /** How many people still need a membership; undefined until that is known. */
  readonly hasMembershipsDue = input<number>();
  readonly adminView = input(false, { transform: booleanAttribute });
  readonly hasAutoPayPayment = input(false, { transform: booleanAttribute });

  /** How many. */
  readonly hasPaymentsDue = output<number>();
  /** Something that was put off is still open. */
  readonly checkDeferredPayments = output<boolean>();
  /** The section of the page that comes next, "paymentsHistory" after a purchase. */
  readonly goToHistory = output<string>();

  protected readonly summary = signal<PaymentsDueSummary | undefined>(undefined);
  readonly hasFailed = signal(false);
  protected readonly dueInvoices = computed(() => this.summary()?.dueInvoices ?? []);
  protected readonly upcomingInvoices = computed(() => this.summary()?.upcomingInvoices ?? []);
  private readonly whose = computed(() => {
    const { club } = this.currentClub();
    return club && `${club} ${this.targetUserAccountId() || 0}`;
  });
  /** Those that somebody has to pay: not paid, on their way or put off. */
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
  /** Who pays monthly sees what is due only where that doesn't take all of it. */
  protected readonly showsDue = computed(() =>
    this.dueInvoices().some((invoice) => !this.hasAutoPayPayment() || !this.isTakenMonthly(invoice)),
  );
  /** Without what the club takes only in other ways. */
  private readonly payable = computed(() =>
    this.open().filter((invoice) => isPayableInApp(invoice, this.currentClub())),
  );
  /** What is left when all that can be paid here is paid. */
  protected readonly left = computed(() => {
    const left = this.open().filter((invoice) => !this.payable().includes(invoice));
    return [...new Set(left.map(invoiceName))].join(', ');
  });
  protected readonly payableTotal = computed(() => sumAmounts(this.payable().map(({ amount }) => amount)));
  /** In which ways all of it can go to the club at once. */
  private readonly ways = computed(() => {
    const open = this.payable();
    // Where it leads to one team only, there is nothing to choose.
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

  /** All that is open, together. */
  protected readonly payMultiple = new Task(async () => {
    if (!this.sameSeller() || !this.mayPay()) return;

    const [invoices, { card, debit }] = [this.payable(), this.ways()];
    const way = await this.payments.askWay(card, debit);
    if (!way) return;

    const isPaid = await this.payments.payBy(way, invoices, true);
    const reading = this.getPayments(true);
    // Without a network nothing was begun, and a button at work would say that money is on its way.
    if (isPaid) {
      await reading;
    }
  });

  constructor() {
    effect(() => {
      if (!this.whose()) return;
      // What somebody else owes, or what is owed to another club, says nothing here.
      this.summary.set(undefined);
      untracked(() => void this.getPayments());
    });
    // What was taken, or refused because somebody else was quicker, stands beside a table that shows it.
    inject(ClubInvoicesService)
      .invoicesWritten.pipe(debounceTime(SETTLED), takeUntilDestroyed())
      .subscribe(() => void this.getPayments());
    effect(() => {
      const [summary, count] = [this.summary(), this.openCount()];
      if (summary) {
        this.hasPaymentsDue.emit(count);
      }
    });
  }

  /** Loads the list, after a payment afresh. */
  async getPayments(force = false): Promise<void> {
    const look = ++this.looks;
    const whose = this.whose();
    this.hasFailed.set(false);
    const summary = await this.payments.getPaymentsDue(this.targetUserAccountId() || 0, { force });
    // What was asked before a payment still lists it.
    if (look !== this.looks || whose !== this.whose()) return;

    this.hasFailed.set(!summary);
    if (!summary) return;

    this.summary.set(summary);
    // Who waits for this list goes on with it.
    this.hasPaymentsDue.emit(this.openCount());
    this.checkDeferredPayments.emit(summary.outstandingDeferredPayments);
    const club = this.currentClub();
    // The club may have got its first account since the app was started.
    if (
      this.mayPay() &&
      this.open().some((invoice) => !isCashOnly(invoice) && !isPayableInApp(invoice, club))
    ) {
      void this.account.getLatestDravoVoucher(club.club, { quietly: true });
    }
  }

  protected doReload(): Promise<void> {
    return this.getPayments(true);
  }

  protected isTakenMonthly(invoice: Invoice): boolean {
    return this.autoPay.isInvoiceAutoPayAble(this.currentClub(), invoice);
  }
}

/** Several writes in a row are one change. */
const SETTLED = 300;

const sameAccount = (accounts: number[]) => new Set(accounts).size === 1 && !!accounts[0];
