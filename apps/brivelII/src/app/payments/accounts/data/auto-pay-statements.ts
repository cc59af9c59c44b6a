import { inject } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { AutoPayDisputesSummary, AutoPayStatement, DisputeData } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import { BehaviorSubject, type Observable } from 'rxjs';
import { StripeService } from '../../checkout/data/stripe.service';
import { hasFailed, hasOpenLines } from './statements';

/** The invoices that a member disputes, or "another" if the problem is something else. */
export type DisputeIds = number[] | ['another'];

const summaryLasts = 300_000;

/** The monthly statements of members, and what treasurers and members can do with them. */
export abstract class AutoPayStatements {
  protected readonly wss = inject(WebsocketService);
  protected readonly toasts = inject(ToastService);
  protected readonly clubs = inject(ClubService);
  private readonly stripeKeys = inject(StripeService);

  private readonly disputeIds = new BehaviorSubject<DisputeIds>([]);
  private readonly summary = this.clubs.createClubState<AutoPayDisputesSummary>();
  private readonly summaryAsked = this.clubs.createClubState<number>();
  private counting: Promise<void> = Promise.resolve();

  /** The invoices that were selected on one screen, for the next screen to send. */
  readonly autoPayDisputeIdsObs: Observable<DisputeIds> = this.disputeIds;

  updateDisputeIds(ids: DisputeIds): void {
    this.disputeIds.next(ids);
  }

  /** Returns the statements of a member, or of the whole club for -1. Throws an error if the server refuses. */
  async getAutoPay(
    targetUserAccountId: number,
    includeDependants: boolean,
    onlyDisputed: boolean,
    onlyPending: boolean,
    onlyPaid: boolean,
    onlyFailed?: boolean,
  ): Promise<AutoPayStatement[]> {
    const filters = { includeDependants, onlyDisputed, onlyPending, onlyPaid };
    const request = { targetUserAccountId, ...filters, ...(onlyFailed !== undefined && { onlyFailed }) };
    return (await this.wss.request('autoPayStatements', request)).autoPayStatements ?? [];
  }

  /**
   * Disputes a statement. Returns it with the chat in which the club will answer, or false after an error, which shows
   * a message.
   */
  async sendDispute(autoPayStatementId: number, message: string, stripeInvoiceIds: number[]) {
    const disputeData: DisputeData = { message, stripeInvoiceIds };
    const request = this.wss.request('disputeAutoPayStatement', { autoPayStatementId, disputeData });
    return toastOnError(this.toasts, request);
  }

  /** Ends a dispute. The payment is collected on its due date, unless another time is given. */
  async resolveStatement(
    { autoPayStatementId, paymentDue: due }: AutoPayStatement,
    paymentDue = due,
  ): Promise<AutoPayStatement | false> {
    const request = this.wss.request('resolveAutoPayStatement', { autoPayStatementId, paymentDue });
    return this.changed(await toastOnError(this.toasts, request));
  }

  /** Removes all invoices from a statement, so that the member pays them separately. Returns these invoices. */
  async relistInvoices({ autoPayStatementId }: AutoPayStatement): Promise<Invoice[]> {
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('detachAutoPayInvoices', { autoPayStatementId }),
    );
    this.count();
    return (answer && answer.stripeInvoices) || [];
  }

  /** Tries again to collect a failed payment. */
  async reTryPayment({
    autoPayStatementId,
    invoiceTotal,
  }: AutoPayStatement): Promise<AutoPayStatement | false> {
    const request = {
      autoPayStatementId,
      invoiceTotal,
      livemode: this.stripeKeys.checkLiveMode(),
      makeCharges: true,
    } as const;
    return this.changed(await toastOnError(this.toasts, this.wss.request('retryAutoPayStatement', request)));
  }

  /**
   * The number of statements that need a treasurer. It is updated after changes, or else at most every five minutes.
   */
  getAutoPayDisputesFailedSummary(): Observable<AutoPayDisputesSummary | undefined> {
    if (Date.now() - (this.summaryAsked.value ?? 0) > summaryLasts) {
      this.count();
    }
    return this.summary;
  }

  /** Returns the same numbers once they are up to date, or undefined if they can't be loaded. */
  async countedSummary(): Promise<AutoPayDisputesSummary | undefined> {
    this.getAutoPayDisputesFailedSummary();
    await this.counting;
    return this.summary.value;
  }

  private changed(answer: { autoPayStatement: AutoPayStatement } | false): AutoPayStatement | false {
    // Updates the badges on the tabs.
    this.count();
    return answer && answer.autoPayStatement;
  }

  private count(): void {
    this.counting = this.countSummary();
  }

  private async countSummary(): Promise<void> {
    const asked = Date.now();
    const { club } = this.clubs.getCurrentClub();
    this.summaryAsked.next(asked);
    try {
      const disputes = await this.getAutoPay(-1, true, true, true, false);
      const failures = await this.getAutoPay(-1, true, false, false, false, true);
      if (this.clubs.getCurrentClub().club !== club) return;
      const disputed = disputes.filter(({ resolved }) => resolved <= 0).length;
      const failedOnes = failures.filter(hasFailed);
      const failed = failedOnes.filter(hasOpenLines).length;
      const has = { hasFailed: failedOnes.length > 0, hasDisputed: disputed > 0 };
      this.summary.next({ disputed, failed, ...has, count: disputed + failed, lastUpdated: Date.now() });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (this.summaryAsked.value === asked) {
        this.summaryAsked.next(undefined);
      }
    }
  }
}
