/*
 * Loads one of three lists for a member and keeps it up to date: past payments, monthly statements
 * or deferred payments. The inputs decide the list, and an effect calls setUp whenever the list
 * type, member or club changes. Each load takes a number from loadCount, and a load that has been
 * overtaken by a newer one must not write its list. Computed signals then filter the loaded data
 * for the template. Retries and disputes either patch the affected statement in the loaded lists
 * or load everything again.
 */
import { NgTemplateOutlet } from '@angular/common';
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
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { EndpointHostsService } from '@app/platform/data/endpoint-hosts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { StatementHeadingPipe } from '@app/platform/pipes/statement-heading.pipe';
import { RequestError } from '@app/session/data/websocket.service';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { isPaid } from '@common/invoices';
import type { ContactLabel } from '@common/wire/contacts';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { debounceTime, map } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { hasFailed, hasUncollectedInvoices, isRemovedFromStatement } from '../../accounts/data/statements';
import { ClubProductsService } from '../../products/data/club-products.service';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { PayerInvoicesService } from '../data/payer-invoices.service';
import {
  PaymentHistoryService,
  type DeferredPayments,
  type MemberStatement,
  type NextStatement,
} from '../data/payment-history.service';
import { PaymentUtilsService } from '../data/payment-utils.service';
import { autoPayDispute } from '../invoices.screens';
import { ContactInvoiceComponent } from './contact-invoice.component';

/**
 * Turns a refused request into the same false that the loaders return for missing data, so that
 * setUp can show the failed state. Other errors are thrown again, so that they aren't mistaken for
 * a refusal.
 */
function returnFalseIfRefused(error: unknown): false {
  if (error instanceof RequestError) return false;
  throw error;
}

/** Shows the past payments of a member, their monthly statements, or their deferred payments. */
@Component({
  selector: 'app-payment-history',
  imports: [
    ionic,
    NotLoadedComponent,
    ContactInvoiceComponent,
    DateTimePipe,
    DependantInEventComponent,
    MoneyPipe,
    NgTemplateOutlet,
    StatementHeadingPipe,
    TranslatePipe,
  ],
  templateUrl: './payment-history.component.html',
  styleUrl: './payment-history.component.css',
})
export class AutoPayStatementsComponent {
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly products = inject(ClubProductsService);
  private readonly clubInvoices = inject(ClubInvoicesService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly history = inject(PaymentHistoryService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly hosts = inject(EndpointHostsService);
  /** Developers also see the payment provider's messages. */
  protected readonly isDev =
    Environment.devApp || this.hosts.isTestInstance() || this.hosts.isTestInstanceApp();

  /**
   * If this is missing or 0, the component shows the current user. Read targetId instead of this
   * input, because it applies that fallback.
   */
  readonly targetUserAccountId = input<number>();
  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input<ContactLabel[]>();
  readonly isDeferredPayments = input(false, { transform: booleanAttribute });
  readonly inAutoPaySection = input(false, { transform: booleanAttribute });
  /** Whether the member has a card or direct debit for the monthly payment. */
  readonly hasAutoPayPayment = input(false, { transform: booleanAttribute });
  readonly adminView = input(false, { transform: booleanAttribute });
  /**
   * Changes which invoices are listed, not just whether they can be clicked: only those that the
   * member has paid themselves remain.
   */
  readonly selectable = input(false, { transform: booleanAttribute });
  readonly hideCreditNotes = input(false, { transform: booleanAttribute });

  /** Emits the id of the selected invoice. */
  readonly selectThis = output<number>();

  /**
   * Deferred payments take precedence if both inputs are set. The result also decides which loader
   * runs, and a change of it starts a new load.
   */
  protected readonly listType = computed(() => {
    if (this.isDeferredPayments()) return 'deferred';
    return this.inAutoPaySection() ? 'autoPay' : 'history';
  });
  protected readonly currentSection = signal<'invoices' | 'autoPay'>('invoices');
  /**
   * The value -1 means that no invoice has been selected yet.
   */
  protected readonly selectedInvoiceId = signal(-1);
  /** The keys of the expanded statements, months and balances. */
  protected readonly expanded = signal<ReadonlySet<string>>(new Set());
  /**
   * The id of the statement that is being retried, or 0 if there is none. It also serves as the
   * lock in retryPayment.
   */
  protected readonly retriedStatementId = signal(0);

  protected readonly loading = signal(true);
  protected readonly hasFailedLoading = signal(false);
  protected readonly clubSeasons = signal<ClubSeason[]>([]);
  protected readonly pendingInvoices = signal<Invoice[]>([]);
  /**
   * The unfiltered result of loadHistory. The template gets the filtered list from invoices, which
   * reacts to changed inputs without another request.
   */
  private readonly allInvoices = signal<Invoice[]>([]);
  /**
   * The invoices to list. Invoices of monthly statements are only listed if the user has to select an invoice, because
   * otherwise they are shown with their statement.
   */
  protected readonly invoices = computed(() => {
    // Coaches can't see statements. So their list also includes the invoices that others see within a statement.
    const shownStatementIds = new Set(
      this.autoPayHistory().map(({ statement }) => statement.autoPayStatementId),
    );
    // The order of the checks matters: hidden credit notes are dropped even if invoices are
    // selectable, and a selectable list ignores whether an invoice belongs to a statement.
    return this.allInvoices().filter((invoice) => {
      const isHiddenCredit = this.hideCreditNotes() && this.isCredit(invoice);
      if (isHiddenCredit) return false;
      if (this.selectable()) return this.isPaidByMember(invoice);
      // With statements 7 and 9 in the history, an invoice of statement 7 is left out, while one
      // of statement 12 is listed. An invoice without a statement is looked up as 0 and is listed
      // too, as long as no statement has that id.
      return !shownStatementIds.has(invoice.autoPayStatementId ?? 0);
    });
  });
  protected readonly autoPayHistory = signal<MemberStatement[]>([]);
  protected readonly failedAutoPay = signal<MemberStatement[]>([]);
  protected readonly autoPayPending = signal<MemberStatement[]>([]);
  protected readonly autoPayOutstanding = signal<NextStatement[]>([]);
  private readonly allDeferred = signal<DeferredPayments[]>([]);
  /** The deferred payments of this member. For a child, these are payments that a parent has deferred. */
  protected readonly sortedDeferred = computed(() => {
    const isOfMember = ({ userAccountId }: { userAccountId: number }) => userAccountId === this.targetId();
    // A balance counts if it is the member's own, or if at least one invoice in it is theirs. The
    // whole balance is then kept, including invoices of other members.
    return this.allDeferred().filter((balance) => isOfMember(balance) || balance.invoices.some(isOfMember));
  });

  protected readonly isForCurrentUser = computed(() => this.targetId() === this.currentUser().userAccountId);
  protected readonly hasDependentStatement = computed(() => {
    const statements = [...this.autoPayHistory(), ...this.failedAutoPay(), ...this.autoPayPending()];
    // Upcoming statements have no statement object with an account id yet, so their member is
    // taken from user.
    const memberIds = [
      ...statements.map(({ statement }) => statement.userAccountId),
      ...this.autoPayOutstanding().map(({ user }) => user.userAccountId),
    ];
    return memberIds.some((memberId) => memberId !== this.targetId());
  });
  /**
   * The fallback uses || so that an id of 0 also leads to the current user. The computed signals
   * above can refer to this field because they are not evaluated until they are first read.
   */
  private readonly targetId = computed(() => this.targetUserAccountId() || this.currentUser().userAccountId);
  /**
   * The number of the latest load. It is a plain field and not a signal, so that increasing it
   * can't trigger the effect again.
   */
  private loadCount = 0;

  /**
   * Both the effect and takeUntilDestroyed() need the injection context of the constructor.
   * RELOAD_DELAY_MS is declared below the class, but it has its value by the time an instance is
   * created.
   */
  constructor() {
    effect(() => {
      // This value and the next one are read just to register them as dependencies, so that a
      // change of either runs the effect again.
      this.listType();
      this.targetId();
      if (this.currentClub().club) {
        // Without untracked, signals that setUp reads before its first await would become
        // dependencies of this effect, and could cause further loads.
        untracked(() => void this.setUp());
      }
    });
    // Loads the list again after each change, and also after failed requests, because the server may have done them
    // anyway.
    this.clubInvoices.invoiceChanges
      .pipe(
        map(() => this.loadCount),
        debounceTime(RELOAD_DELAY_MS),
        takeUntilDestroyed(),
      )
      .subscribe((loads) => {
        // The number was captured at the last change. If it was 3 and another setUp has made it 4
        // during the delay, that load was requested after the change, so a second one is not
        // needed.
        if (loads === this.loadCount) {
          void this.setUp(true);
        }
      });
  }

  /**
   * Loads the seasons and then the current list. With force, the present list stays on screen
   * meanwhile, and loadAutoPay passes the flag on when it asks for the payments due.
   */
  async setUp(force = false): Promise<void> {
    this.loadCount++;
    const loadNumber = this.loadCount;
    const isLatest = () => loadNumber === this.loadCount;
    // Read once, so that the whole load is for the same member even if the input changes between
    // the requests.
    const targetId = this.targetId();
    // The old list stays visible until the new one has loaded.
    if (!force || this.hasFailedLoading()) {
      // The condition has to be checked before hasFailedLoading is cleared below. Otherwise, a
      // forced load after a failure would not show that it is loading.
      this.loading.set(true);
    }
    this.hasFailedLoading.set(false);

    const seasons = await this.products.getAllClubSeasons({ remembered: true });
    if (isLatest()) {
      this.clubSeasons.set(seasons || []);
    }
    const isLoaded = await this.loadList(targetId, isLatest, force).catch(returnFalseIfRefused);
    // The loaders also return false when they have been overtaken. Without this check, an old load
    // would show an error or end the loading state while the newer one is still running.
    if (!isLatest()) return;

    this.loading.set(false);
    this.hasFailedLoading.set(!isLoaded);
  }

  /**
   * The cases cover each value of listType, so a new list type needs its own case here. The result
   * is true only if the loader has written its data.
   */
  private loadList(targetId: number, isLatest: () => boolean, force: boolean): Promise<boolean> {
    switch (this.listType()) {
      case 'history':
        return this.loadHistory(targetId, isLatest);
      case 'autoPay':
        return this.loadAutoPay(targetId, isLatest, force);
      case 'deferred':
        return this.loadDeferred(targetId, isLatest);
    }
  }

  private async loadHistory(targetId: number, isLatest: () => boolean): Promise<boolean> {
    const [loadedInvoices, statements] = await Promise.all([
      this.history.getPaidAndPendingInvoices(targetId),
      this.history.getPastStatements(targetId),
    ]);
    // Nothing is written until both requests have finished, because the invoices list depends on
    // the statements too. Setting one without the other could briefly show an invoice outside its
    // statement.
    if (!isLatest() || !loadedInvoices) return false;

    this.allInvoices.set(loadedInvoices.invoices);
    this.pendingInvoices.set(loadedInvoices.pendingInvoices);
    this.autoPayHistory.set(statements);
    return true;
  }

  private async loadAutoPay(targetId: number, isLatest: () => boolean, force: boolean): Promise<boolean> {
    const [paymentsDue, openStatements] = await Promise.all([
      this.paymentUtils.getPaymentsDue(targetId, { force }),
      this.history.getOpenStatements(targetId),
    ]);
    if (!isLatest() || !paymentsDue) return false;

    const { failedAutoPay, autoPayPending } = openStatements;
    // The next statements are worked out from the payments due and the pending statements, so this
    // step can't run in parallel with the requests above.
    const pendingStatements = autoPayPending.map(({ statement }) => statement);
    const nextStatements = await this.history.getNextStatements(paymentsDue, pendingStatements);
    // Waiting for the next statements gives a newer load another chance to start, so the check is
    // repeated before the signals are set.
    if (!isLatest()) return false;

    this.failedAutoPay.set(failedAutoPay);
    this.autoPayPending.set(autoPayPending);
    this.autoPayOutstanding.set(nextStatements);
    return true;
  }

  private async loadDeferred(targetId: number, isLatest: () => boolean): Promise<boolean> {
    const deferredPayments = await this.history.getDeferredPayments(targetId);
    if (!isLatest() || !deferredPayments) return false;

    this.allDeferred.set(deferredPayments);
    return true;
  }

  /** Whether the member has paid the invoice themselves, and the money wasn't refunded. */
  private isPaidByMember(invoice: Invoice): boolean {
    // The comparison is with the displayed member, not with the signed-in user. So an admin who
    // opens another member sees what that member has paid.
    return isPaid(invoice) && invoice.paymentType !== 'CREDIT' && invoice.userAccountId === this.targetId();
  }

  protected isCredit(invoice: Invoice): boolean {
    return this.history.isCredit(invoice);
  }

  protected hasFailed(statement: AutoPayStatement): boolean {
    // Makes the imported function available to the template. The call refers to the import,
    // because the method itself would need this.
    return hasFailed(statement);
  }

  /** Whether a failed statement was settled, because everything in it was paid in another way or cancelled. */
  protected isSettled(statement: AutoPayStatement): boolean {
    // A statement without invoices has nothing that was paid in another way or cancelled, so it
    // must not count as settled.
    const hasInvoices = statement.stripeInvoices.length > 0;
    return hasFailed(statement) && hasInvoices && !hasUncollectedInvoices(statement);
  }

  /** The invoices of a statement, without those that were removed from it. */
  protected getInvoices({ stripeInvoices }: AutoPayStatement): Invoice[] {
    return stripeInvoices.filter((invoice) => !isRemovedFromStatement(invoice));
  }

  protected toggleExpanded(key: string): void {
    // Works on a copy, because a signal compares by reference. Changing the existing set and
    // setting it again would not update the view.
    const expandedKeys = new Set(this.expanded());
    if (expandedKeys.has(key)) {
      expandedKeys.delete(key);
    } else {
      expandedKeys.add(key);
    }
    this.expanded.set(expandedKeys);
  }

  protected setSelected(id: number): void {
    this.selectedInvoiceId.set(id);
    this.selectThis.emit(id);
  }

  /** Whether the member disputes the statement, and whether the club has resolved the dispute. */
  protected getDisputeState({ disputed, resolved }: AutoPayStatement): 'open' | 'disputed' | 'resolved' {
    // The value 'open' means that there is no dispute. It takes precedence, so resolved is ignored
    // as long as disputed is 0 or less.
    if (disputed <= 0) return 'open';
    return resolved > 0 ? 'resolved' : 'disputed';
  }

  /** Tries again to collect a payment. The button is disabled meanwhile, so that nobody pays twice. */
  protected async retryPayment(statement: AutoPayStatement): Promise<void> {
    // The lock applies to all statements: while one is being retried, a retry of another one is
    // ignored too.
    const isRetrying = !!this.retriedStatementId();
    if (isRetrying) return;

    // Set before the confirmation opens, so that a second click can't open another one or start a
    // second payment.
    this.retriedStatementId.set(statement.autoPayStatementId);
    try {
      const isSure = await this.confirmRetry(statement);
      if (isSure) {
        await this.collectAgain(statement);
      }
    } finally {
      // Releases the lock in each case: after a payment, after the user has declined, and after an
      // error. Otherwise, no statement could be retried any more.
      this.retriedStatementId.set(0);
    }
  }

  private confirmRetry({ invoiceTotal }: AutoPayStatement): Promise<boolean> {
    // The total is in hundredths of the currency unit, so 1250 becomes 12.5 before it is
    // formatted.
    const totalInWholeUnits = invoiceTotal / 100;
    const amount = this.money.format(totalInWholeUnits, this.currentClub().currency);
    const title = this.language.text('autoPay.retry.title', { amount });
    return this.alerts.confirm(title, 'autoPay.retry.question', 'autoPay.retry.yes');
  }

  /**
   * There are three outcomes: without a returned statement the list is loaded again, with an
   * unchanged paid value the user gets a message, and otherwise the new statement replaces the
   * data on screen.
   */
  private async collectAgain(statement: AutoPayStatement): Promise<void> {
    const retriedStatement = await this.autoPay.reTryPayment(statement);
    if (!retriedStatement) {
      await this.setUp(true);
      return;
    }
    // An attempt counts as successful only if it has changed the paid value. So the comparison
    // needs the statement as it was before the retry.
    const hasFailedAgain = retriedStatement.paid === statement.paid;
    if (hasFailedAgain) {
      // The message isn't awaited, so retryPayment can release its lock while the message is still
      // open.
      void this.alerts.showMessage(
        'autoPay.retry.failed',
        'autoPay.retry.later',
        'payments.goCardlessService.ok',
      );
      return;
    }
    this.updateStatement(retriedStatement);
    this.payerInvoices.refreshInvoices();
  }

  protected async openDispute(statement: AutoPayStatement): Promise<void> {
    const inputs = {
      statement,
      currentClub: this.currentClub(),
      currentUser: this.currentUser(),
      contactLabels: this.contactLabels() ?? [],
      clubSeasons: this.clubSeasons(),
      targetUserAccountId: this.targetId(),
    };
    // The panel returns 'reload' if the list has to be loaded again, or a changed statement that
    // can be patched in. If it closes without a result, nothing changes here.
    const result = await this.modals.open(autoPayDispute, inputs, { ...sidePanel, hasPageStack: true });
    if (result === 'reload') {
      await this.setUp(true);
    } else if (result) {
      this.updateStatement(result);
    }
  }

  /** When the deferred payments will be collected. If an instalment is due earlier, everything is collected with it. */
  protected getCollectionDate({ dueDate, nextInstalment }: DeferredPayments): number {
    // Dates that aren't set are removed first, because a 0 would otherwise be the earliest. For
    // example, 0 and 500 give 500, and 300 and 500 give 300. If neither is set, the result is 0,
    // whereas Math.min without arguments would give Infinity.
    const possibleDates = [dueDate, nextInstalment].filter((date) => date > 0);
    return possibleDates.length ? Math.min(...possibleDates) : 0;
  }

  protected async showDeferredInfo(event: Event): Promise<void> {
    await this.moreInfo.moreInfo(event, {
      heading: this.language.text('deferredPayments.explain.title'),
      message: this.language.text('deferredPayments.explain.text', {
        days: this.currentClub().deferredPaymentDays ?? 0,
      }),
    });
  }

  /** Opens a chat with the officer who answers questions about monthly payments. */
  protected async openChatWithOfficer(): Promise<void> {
    // If no officer is found, the user gets to the page with the club's admins instead, so the
    // button leads somewhere in both cases.
    const officerId = await this.history.getAutoPayOfficerId(this.currentClub());
    if (officerId) {
      await this.chatOpener.findAndOpenStandardChat(officerId);
    } else {
      await this.pageOpener.open({ appPath: '/app/contacts/contactAdmins' });
    }
  }

  /**
   * Merges a changed statement into the loaded lists without a request. An entry stays in its list
   * even if its state has changed, so a failed statement that is now paid doesn't move until the
   * next load.
   */
  private updateStatement(changedStatement: AutoPayStatement): void {
    const updateEntry = (entry: MemberStatement) => {
      const isChanged = entry.statement.autoPayStatementId === changedStatement.autoPayStatementId;
      // The fields of the changed statement win, and those it lacks are kept, as is the rest of
      // the entry. A new object is made instead of changing the old one, so that the view notices
      // the difference.
      return isChanged ? { ...entry, statement: { ...entry.statement, ...changedStatement } } : entry;
    };
    // The caller doesn't have to know which list holds the statement. In lists without a match,
    // the entries stay the same.
    for (const statements of [this.failedAutoPay, this.autoPayPending, this.autoPayHistory]) {
      statements.update((entries) => entries.map(updateEntry));
    }
  }
}

/** Several changes within this time only cause one reload. */
const RELOAD_DELAY_MS = 300;
