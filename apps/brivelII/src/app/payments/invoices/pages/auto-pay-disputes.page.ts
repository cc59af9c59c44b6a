/*
 * Lets a treasurer work through the club's monthly statements that are disputed or whose payment
 * has failed, with one tab for each kind. The current tab decides which statements are loaded, and
 * the loaded list is then filtered and joined with contacts from the address book. Opening a
 * statement either shows it in the pane beside the list or first asks what to do with the failed
 * payment. Changes arrive as messages from that pane or as replies to a retry or relist, and
 * updateStatement merges them into the loaded list. If such a reply is empty, the whole list is
 * loaded again.
 */
import { Component, computed, effect, inject, linkedSignal, resource, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { StatementHeadingPipe } from '@app/platform/pipes/statement-heading.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RequestError } from '@app/session/data/websocket.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { RightBarMessage } from '@app/shared/data/pane-messages';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { fullName } from '@common/members';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, merge } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { hasFailed, hasUncollectedInvoices } from '../../accounts/data/statements';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { autoPayDisputesInfo, autoPayStatementReview } from '../invoices.screens';

type DisputesTab = 'Disputes' | 'Failed';
type DisputeFilter = 'all' | 'unresolved' | 'resolved';

/**
 * The states exclude each other. Several conditions can hold for one statement, so the order of
 * the checks in statementState decides which state wins.
 */
type StatementState = 'relisted' | 'settled' | 'failed' | 'paid' | 'resolved' | 'disputed';

/** The longest time to wait for the number of disputes and failed payments. */
const SUMMARY_TIMEOUT_MS = 10_000;

/** Lists disputed and failed monthly payments. */
@Component({
  selector: 'app-auto-pay-disputes',
  imports: [
    ionic,
    DateTimePipe,
    NotLoadedComponent,
    MoneyPipe,
    StatementHeadingPipe,
    TranslatePipe,
    UserImageComponent,
  ],
  providers: [StatementHeadingPipe],
  templateUrl: './auto-pay-disputes.page.html',
  styles: `
    ion-content {
      --column: 100%;
    }
    .choices {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-3) var(--space-4);
    }
    ion-segment {
      inline-size: auto;
    }
    ion-segment-button {
      --padding-start: var(--space-4);
      --padding-end: var(--space-4);
    }
    .off {
      color: var(--ink-soft);
      text-decoration: line-through;
    }
  `,
})
export class AutoPayDisputesPage {
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  /**
   * The component lists this pipe in its providers so that the class can use it too. The entry in
   * the imports only covers the template.
   */
  private readonly statementHeading = inject(StatementHeadingPipe);
  private readonly pane = inject(RightPaneService);
  private readonly sheets = inject(SheetsService);

  /**
   * Holds noClub until the service emits, so readers need no null check. An empty club code is
   * turned into undefined below, which keeps the resource for the first tab idle.
   */
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly members = toSignal(this.addressBook.viewAddressBook);
  /** The tab that is open at first. It shows the failed payments if there are some but no disputes. */
  private readonly initialTab = resource({
    params: shallowEqualComputed(() => this.currentClub().club || undefined),
    loader: async (): Promise<DisputesTab> => {
      // Without a summary, the disputes tab is opened. It also wins if there are both kinds:
      // hasFailed and hasDisputed both true give 'Disputes', and only hasFailed without
      // hasDisputed gives 'Failed'.
      const summary = await withTimeout(this.autoPay.getLatestSummary(), SUMMARY_TIMEOUT_MS);
      const hasOnlyFailures = !!summary && summary.hasFailed && !summary.hasDisputed;
      return hasOnlyFailures ? 'Failed' : 'Disputes';
    },
  });
  /**
   * Follows the first tab, but can be overwritten when the user picks another one. It is undefined
   * until the first tab is known, and the list isn't requested before that.
   */
  protected readonly currentPage = linkedSignal<DisputesTab | undefined>(() => this.initialTab.value());
  protected readonly filter = signal<DisputeFilter>('all');
  /**
   * The failed tab is checked first because the filter has no effect there, even if it still says
   * 'resolved' from the other tab.
   */
  protected readonly emptyListKey = computed(() => {
    if (this.currentPage() === 'Failed') return 'autoPay.disputes.noneFailed';
    return this.filter() === 'resolved' ? 'autoPay.disputes.noneResolved' : 'autoPay.disputes.none';
  });
  /**
   * The id of the statement that an action is running on, or 0 if there is none. While it is set,
   * openStatement ignores taps on every row, not just on this one.
   */
  protected readonly busyStatementId = signal(0);
  /** The id of the statement that is open beside the list, or -1 if none is open. */
  protected readonly openStatementId = signal(-1);

  /**
   * The statements of the current tab. The value false means that the request failed, while an
   * empty array means that there is nothing to list. Undefined params keep the loader from
   * running.
   */
  protected readonly loading = resource({
    params: shallowEqualComputed(() => this.currentPage()),
    loader: async ({ params: tab }): Promise<AutoPayStatement[] | false> => {
      try {
        return await (tab === 'Disputes' ? this.loadDisputedStatements() : this.loadFailedStatements());
      } catch (error) {
        // Only a failed request becomes false. Any other error is passed on to the resource, so
        // that programming errors don't look like a connection problem.
        if (!(error instanceof RequestError)) throw error;
        return false;
      }
    },
  });
  protected readonly statementRows = computed(() => {
    // This signal is read so that the names appear when more members have loaded.
    this.members();
    // The fallback covers both undefined, while the first load is running, and false, after a
    // failed request.
    const statements = (this.loading.value() || []).filter((statement) => this.matchesFilter(statement));
    return statements.map((statement) => ({
      statement,
      contact: this.addressBook.getContactSync(statement.userAccountId),
    }));
  });

  constructor() {
    effect(() => {
      const currentPage = this.currentPage();
      // The open statement belongs to the list of the previous tab, so its mark is removed and the
      // pane goes back to the information about the new tab. This also runs once for the first
      // tab.
      this.openStatementId.set(-1);
      if (currentPage) {
        void this.pane.setRootPage(autoPayDisputesInfo, { currentPage });
      }
    });
    // Load the list again when the user returns to this page, because another treasurer may have resolved a dispute.
    const isThisPage = (event: unknown) =>
      event instanceof NavigationEnd && event.urlAfterRedirects.includes('/autoPayDisputes');
    const returnsToThisPage = inject(Router).events.pipe(filter(isThisPage));
    const invoiceChanges = inject(ClubInvoicesService).debouncedInvoiceChanges;
    // Both sources only trigger a reload of the current tab. The rows stay visible meanwhile,
    // because a resource keeps its value during a reload. The subscription has to be made in the
    // constructor, since takeUntilDestroyed without an argument needs the injection context.
    merge(returnsToThisPage, invoiceChanges)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.loading.reload());
    inject(PaneMessagesService)
      .rightBarMessages.pipe(takeUntilDestroyed())
      .subscribe((message) => this.handlePaneMessage(message));
  }

  /**
   * Handles what the pane beside the list reports. A 'resolved' message updates the row and leaves
   * the pane as it is, whereas 'closeRight' also closes the statement. Other actions are ignored.
   */
  private handlePaneMessage(message: RightBarMessage): void {
    if (message.action === 'openChatWith') {
      void this.chatOpener.findAndOpenStandardChat(message.autoPayerId);
    } else if (message.action === 'resolved') {
      this.updateStatement(message.statement);
    } else if (message.action === 'closeRight') {
      // The review can be closed without a change. Then the message has no statement and the list
      // stays as it is.
      if (message.statement) {
        this.updateStatement(message.statement);
      }
      this.openStatementId.set(-1);
      void this.pane.returnToFirstPage();
    }
  }

  private loadDisputedStatements(): Promise<AutoPayStatement[]> {
    return this.autoPay.getClubStatements({ onlyDisputed: true });
  }

  private async loadFailedStatements(): Promise<AutoPayStatement[]> {
    const statements = await this.autoPay.getClubStatements({ onlyFailed: true });
    // Narrows the reply to statements with a failure time above 0, so one with failed set to 0
    // isn't listed.
    return statements.filter(({ failed }) => failed > 0);
  }

  /**
   * The filter only applies to disputes. With 'unresolved', a statement whose resolved value is 0
   * is kept and one with a value above 0 is dropped. With 'resolved', it is the other way round.
   */
  private matchesFilter({ resolved }: AutoPayStatement): boolean {
    if (this.currentPage() === 'Failed' || this.filter() === 'all') return true;

    const isResolved = resolved > 0;
    return this.filter() === 'resolved' ? isResolved : !isResolved;
  }

  /**
   * The first match wins. Having no invoices left comes first, because the later states are about
   * invoices that are still in the statement. On the disputes tab, only the resolved value matters
   * after that.
   */
  protected statementState(statement: AutoPayStatement): StatementState {
    if (!statement.stripeInvoices.length) return 'relisted';
    if (this.currentPage() !== 'Failed') return statement.resolved > 0 ? 'resolved' : 'disputed';
    if (!hasFailed(statement)) return 'paid';
    if (!hasUncollectedInvoices(statement)) return 'settled';

    // A resolved dispute no longer counts here. On the failed tab, a statement with uncollected
    // invoices, disputed above 0 and resolved 0 is 'disputed', and once resolved is above 0 it is
    // 'failed' again.
    const hasOpenDispute = statement.disputed > 0 && statement.resolved <= 0;
    return hasOpenDispute ? 'disputed' : 'failed';
  }

  protected async openStatement(statement: AutoPayStatement, contact?: Contact): Promise<void> {
    if (this.busyStatementId()) return;

    if (this.currentPage() === 'Disputes') {
      await this.reviewStatement('Disputes', statement, contact);
    } else if (this.statementState(statement) === 'settled') {
      // Nothing in a settled statement can be collected or moved any more, so the user can only read it.
      await this.reviewStatement('Failed', statement, contact);
    } else {
      await this.chooseActionForFailed(statement, contact);
    }
  }

  /** Asks what to do with a monthly payment that has failed. It may have been paid since. */
  private async chooseActionForFailed(statement: AutoPayStatement, contact?: Contact): Promise<void> {
    // The total is stored in minor units, so 2550 is formatted as 25.50. The same text is used
    // again in the question before a retry.
    const amount = this.money.format(statement.invoiceTotal / 100, this.currentClub().currency);
    const isFailed = hasFailed(statement);
    // After all invoices have been relisted, nothing is left to collect, so neither relisting nor
    // retrying is offered. During an open dispute, relisting stays possible but retrying doesn't.
    const canCollect = isFailed && statement.stripeInvoices.length > 0;
    const isDisputed = this.statementState(statement) === 'disputed';
    // Becomes part of the translation keys, so both 'failed' and 'paid' need a text and a header
    // among the translations.
    const state = isFailed ? 'failed' : 'paid';
    const text = this.language.text(`autoPay.disputes.${state}Text`, {
      name: contact ? fullName(contact) : this.language.text('autoPay.disputes.noContact'),
      amount,
      month: this.statementHeading.transform(statement.linked),
    });
    const reason =
      isFailed && statement.info
        ? this.language.text('autoPay.disputes.reason', {
            reason: this.language.translateServerMessage(statement.info),
          })
        : '';
    const action = await this.sheets.ask(
      `autoPay.disputes.${state}Header`,
      {
        contact: contact && 'autoPay.disputes.contact',
        relist: canCollect ? 'autoPay.disputes.relist' : undefined,
        retry: canCollect && !isDisputed ? 'autoPay.disputes.retry' : undefined,
        view: 'autoPay.disputes.view',
      },
      [reason, text].filter(Boolean).join(' '),
    );
    if (action === 'contact' && contact) {
      await this.openChatWithPayer(contact);
    } else if (action === 'view') {
      await this.reviewStatement('Failed', statement, contact);
    } else if (action === 'relist') {
      // Relisting starts at once, unlike a retry, which asks for confirmation first because it
      // takes money.
      await this.blockStatementDuring(statement, () => this.relistInvoices(statement));
    } else if (action === 'retry') {
      await this.confirmRetry(statement, amount);
    }
  }

  /** Asks before a payment is tried again, because this collects the money at once. */
  private async confirmRetry(statement: AutoPayStatement, amount: string): Promise<void> {
    const title = this.language.text('autoPay.retry.title', { amount });
    const isConfirmed = await this.alerts.confirm(title, 'autoPay.retry.question', 'autoPay.retry.yes');
    if (isConfirmed) {
      await this.blockStatementDuring(statement, () => this.retryPayment(statement));
    }
  }

  /** Opens a chat with the person who pays for the member. */
  private async openChatWithPayer({ address, userAccountId }: Contact): Promise<void> {
    // A member without a separate payer pays for themselves, so the chat is then opened with the
    // member.
    await this.chatOpener.findAndOpenStandardChat(address.autoPayerId || userAccountId);
  }

  private async reviewStatement(
    tab: DisputesTab,
    statement: AutoPayStatement,
    contact?: Contact,
  ): Promise<void> {
    // Set before the pane has opened, so that the row is marked without delay. The tab is passed
    // on as fromFailed, which prevents the review from resolving the dispute.
    this.openStatementId.set(statement.autoPayStatementId);
    const fromFailed = tab === 'Failed';
    await this.pane.openPage(autoPayStatementReview, { statement, ...(contact && { contact }), fromFailed });
  }

  /**
   * Runs an action on a statement. Meanwhile, the user can't open the statement, so that nothing is collected twice.
   */
  private async blockStatementDuring(
    statement: AutoPayStatement,
    action: () => Promise<void>,
  ): Promise<void> {
    this.busyStatementId.set(statement.autoPayStatementId);
    try {
      await action();
    } finally {
      // Runs even if the action throws. Otherwise, the id would stay set and no statement could be
      // opened until the page is created again.
      this.busyStatementId.set(0);
    }
  }

  private async retryPayment(statement: AutoPayStatement): Promise<void> {
    const updatedStatement = await this.autoPay.reTryPayment(statement);
    // Without an updated statement, the result of the retry is unknown here, so the list is loaded
    // again instead of being changed locally.
    if (!updatedStatement) {
      this.loading.reload();
      return;
    }
    this.updateStatement(updatedStatement);
    // A reply doesn't mean that the money was collected. The row is updated in both cases, and the
    // message only appears if the statement still counts as failed.
    if (hasFailed(updatedStatement)) {
      void this.alerts.showMessage('autoPay.retry.failed', 'autoPay.retry.later');
    }
  }

  /** Removes the invoices from the statement, so that the member can pay them in another way. */
  private async relistInvoices(statement: AutoPayStatement): Promise<void> {
    const relistedInvoices = await this.autoPay.relistInvoices(statement);
    if (!relistedInvoices.length) {
      // The server may have removed the invoices although its reply got lost.
      this.loading.reload();
      return;
    }
    // Only the invoices that the server confirmed are taken out. If 1 and 3 of the invoices 1, 2
    // and 3 come back, invoice 2 stays. If all come back, the list is empty and the state becomes
    // 'relisted'.
    const relistedIds = new Set(relistedInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
    const stripeInvoices = statement.stripeInvoices.filter(
      ({ stripeInvoiceId }) => !relistedIds.has(stripeInvoiceId),
    );
    this.updateStatement({ ...statement, stripeInvoices });
  }

  /**
   * Changes one row without a request. A list that is missing or false is left alone, and so is a
   * list without this id.
   */
  private updateStatement(changedStatement: AutoPayStatement): void {
    this.loading.update((statements) => {
      if (!statements) return statements;

      return statements.map((statement) => {
        const isChanged = statement.autoPayStatementId === changedStatement.autoPayStatementId;
        // Merging keeps fields of the listed statement that the changed one lacks. The new object
        // also lets the computed rows notice the change.
        return isChanged ? { ...statement, ...changedStatement } : statement;
      });
    });
  }
}
