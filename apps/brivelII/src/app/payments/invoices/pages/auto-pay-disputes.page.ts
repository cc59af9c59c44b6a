import { Component, computed, effect, inject, linkedSignal, resource, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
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
import { hasFailed, hasOpenLines } from '../../accounts/data/statements';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { autoPayDisputesInfo, autoPayStatementReview } from '../invoices.screens';

type DisputesTab = 'Disputes' | 'Failed';
type DisputeFilter = 'all' | 'unresolved' | 'resolved';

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
  private readonly statementHeading = inject(StatementHeadingPipe);
  private readonly pane = inject(RightPaneService);
  private readonly sheets = inject(SheetsService);

  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly members = toSignal(this.addressBook.viewAddressBook);
  /** The tab that is open at first. It shows the failed payments if there are some but no disputes. */
  private readonly initialTab = resource({
    params: shallowEqualComputed(() => this.currentClub().club || undefined),
    loader: async (): Promise<DisputesTab> => {
      const known = await withTimeout(this.autoPay.countedSummary(), 10_000);
      return known && !known.hasDisputed && known.hasFailed ? 'Failed' : 'Disputes';
    },
  });
  protected readonly currentPage = linkedSignal<DisputesTab | undefined>(() => this.initialTab.value());
  protected readonly filter = signal<DisputeFilter>('all');
  protected readonly busyStatementId = signal(0);
  /** The id of the statement that is open beside the list, or -1 if none is open. */
  protected readonly openStatementId = signal(-1);

  protected readonly loading = resource({
    params: shallowEqualComputed(() => this.currentPage()),
    loader: async ({ params: page }): Promise<AutoPayStatement[] | false> => {
      try {
        if (page === 'Disputes') return await this.autoPay.getAutoPay(-1, true, true, false, false);
        return (await this.autoPay.getAutoPay(-1, true, false, false, false, true)).filter(
          ({ failed }) => failed > 0,
        );
      } catch (error) {
        if (!(error instanceof RequestError)) throw error;
        return false;
      }
    },
  });
  protected readonly statementRows = computed(() => {
    this.members();
    return (this.loading.value() || [])
      .filter(({ resolved }) => {
        if (this.currentPage() === 'Failed' || this.filter() === 'all') return true;
        return (this.filter() === 'resolved') === resolved > 0;
      })
      .map((statement) => ({ statement, contact: this.addressBook.getContactSync(statement.userAccountId) }));
  });

  constructor() {
    effect(() => {
      const currentPage = this.currentPage();
      this.openStatementId.set(-1);
      if (currentPage) {
        void this.pane.setRootPage(autoPayDisputesInfo, { currentPage });
      }
    });
    // Load the list again when the user returns to this page, because another treasurer may have resolved a dispute.
    const isHere = (event: unknown) =>
      event instanceof NavigationEnd && event.urlAfterRedirects.includes('/autoPayDisputes');
    const cameBack = inject(Router).events.pipe(filter(isHere));
    merge(cameBack, inject(ClubInvoicesService).debouncedInvoiceChanges)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.loading.reload());
    inject(PaneMessagesService)
      .rightBarMessages.pipe(takeUntilDestroyed())
      .subscribe((message) => {
        if (message.action === 'openChatWith') {
          void this.chatOpener.findAndOpenStandardChat(message.autoPayerId);
        }
        if (message.action === 'resolved') {
          this.updateStatement(message.statement);
        }
        if (message.action !== 'closeRight') return;

        if (message.statement) {
          this.updateStatement(message.statement);
        }
        this.openStatementId.set(-1);
        void this.pane.returnToFirstPage();
      });
  }

  protected statementState(
    statement: AutoPayStatement,
  ): 'relisted' | 'settled' | 'failed' | 'paid' | 'resolved' | 'disputed' {
    if (!statement.stripeInvoices.length) return 'relisted';
    if (this.currentPage() === 'Failed') {
      if (!hasFailed(statement)) return 'paid';
      if (!hasOpenLines(statement)) return 'settled';
      return statement.disputed > 0 && statement.resolved <= 0 ? 'disputed' : 'failed';
    }
    return statement.resolved > 0 ? 'resolved' : 'disputed';
  }

  protected async openStatement(statement: AutoPayStatement, contact?: Contact): Promise<void> {
    if (this.busyStatementId()) return;
    if (this.currentPage() === 'Disputes') return this.reviewStatement(statement, contact);
    // Nothing in a settled statement can be collected or moved any more, so the user can only read it.
    if (this.statementState(statement) === 'settled') return this.reviewStatement(statement, contact, true);

    const name = contact ? fullName(contact) : this.language.text('autoPay.disputes.noContact');
    const amount = this.money.format(statement.invoiceTotal / 100, this.currentClub().currency);
    const isFailed = hasFailed(statement);
    const canTake = isFailed && statement.stripeInvoices.length > 0;
    const isDisputed = this.statementState(statement) === 'disputed';
    const state = isFailed ? 'failed' : 'paid';
    const way = await this.sheets.ask(
      `autoPay.disputes.${state}Header`,
      {
        contact: contact && 'autoPay.disputes.contact',
        relist: canTake ? 'autoPay.disputes.relist' : undefined,
        retry: canTake && !isDisputed ? 'autoPay.disputes.retry' : undefined,
        view: 'autoPay.disputes.view',
      },
      this.language.text(`autoPay.disputes.${state}Text`, {
        name,
        amount,
        month: this.statementHeading.transform(statement.linked),
      }),
    );
    if (way === 'contact' && contact) {
      await this.openChatWithPayer(contact);
    }
    if (way === 'view') {
      await this.reviewStatement(statement, contact, true);
    }
    if (way === 'relist') {
      await this.act(way, statement);
    }
    if (way !== 'retry') return;

    // Ask first, because a retry collects the money at once.
    const title = this.language.text('autoPay.retry.title', { amount });
    if (await this.alerts.confirm(title, 'autoPay.retry.question', 'autoPay.retry.yes')) {
      await this.act(way, statement);
    }
  }

  /** Opens a chat with the person who pays for the member. */
  private async openChatWithPayer({ address, userAccountId }: Contact): Promise<void> {
    await this.chatOpener.findAndOpenStandardChat(address.autoPayerId || userAccountId);
  }

  private async reviewStatement(
    statement: AutoPayStatement,
    contact?: Contact,
    fromFailed = false,
  ): Promise<void> {
    this.openStatementId.set(statement.autoPayStatementId);
    await this.pane.openPage(autoPayStatementReview, { statement, ...(contact && { contact }), fromFailed });
  }

  /**
   * Runs an action on a statement. Meanwhile, the user can't open the statement, so that nothing is collected twice.
   */
  private async act(action: 'relist' | 'retry', statement: AutoPayStatement): Promise<void> {
    this.busyStatementId.set(statement.autoPayStatementId);
    try {
      if (action === 'retry') {
        const answer = await this.autoPay.reTryPayment(statement);
        if (answer) {
          this.updateStatement(answer);
        } else {
          this.loading.reload();
        }
        if (answer && hasFailed(answer)) {
          void this.alerts.showMessage('autoPay.retry.failed', 'autoPay.retry.later');
        }
        return;
      }
      const taken = new Set((await this.autoPay.relistInvoices(statement)).map((one) => one.stripeInvoiceId));
      // The server may have moved the invoices although its reply got lost.
      if (!taken.size) return void this.loading.reload();
      const stripeInvoices = statement.stripeInvoices.filter((one) => !taken.has(one.stripeInvoiceId));
      this.updateStatement({ ...statement, stripeInvoices });
    } finally {
      this.busyStatementId.set(0);
    }
  }

  private updateStatement(changed: AutoPayStatement): void {
    this.loading.update(
      (list) =>
        list &&
        list.map((one) =>
          one.autoPayStatementId === changed.autoPayStatementId ? { ...one, ...changed } : one,
        ),
    );
  }
}
