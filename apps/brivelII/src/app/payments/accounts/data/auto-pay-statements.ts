import { inject } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { AutoPayDisputesSummary, AutoPayStatement, DisputeData } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import { BehaviorSubject, type Observable } from 'rxjs';
import { StripeService } from '../../checkout/data/stripe.service';
import { hasFailed, hasUncollectedInvoices } from './statements';

/** The invoices that a member disputes, or "another" if the problem is something else. */
export type DisputeIds = number[] | ['another'];

const SUMMARY_CACHE_MS = 300_000;

/** The monthly statements of members, and what treasurers and members can do with them. */
export abstract class AutoPayStatements {
  protected readonly wss = inject(WebsocketService);
  protected readonly toasts = inject(ToastService);
  protected readonly clubs = inject(ClubService);
  private readonly stripeKeys = inject(StripeService);

  private readonly disputeIds = new BehaviorSubject<DisputeIds>([]);
  private readonly summary = this.clubs.createClubState<AutoPayDisputesSummary>();
  private readonly summaryRequestedAt = this.clubs.createClubState<number>();
  private summaryUpdate: Promise<void> = Promise.resolve();

  /** The invoices that a member wants to dispute. They are selected on one screen, and sent on the next. */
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
    return this.applyStatementChange(await toastOnError(this.toasts, request));
  }

  /** Removes all invoices from a statement, so that the member pays them separately. Returns these invoices. */
  async relistInvoices({ autoPayStatementId }: AutoPayStatement): Promise<Invoice[]> {
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('detachAutoPayInvoices', { autoPayStatementId }),
    );
    this.updateSummary();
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
    return this.applyStatementChange(
      await toastOnError(this.toasts, this.wss.request('retryAutoPayStatement', request)),
    );
  }

  /**
   * Returns the number of disputed and failed statements. It is updated after changes, or else at most every five
   * minutes.
   */
  getAutoPayDisputesFailedSummary(): Observable<AutoPayDisputesSummary | undefined> {
    if (Date.now() - (this.summaryRequestedAt.value ?? 0) > SUMMARY_CACHE_MS) {
      this.updateSummary();
    }
    return this.summary;
  }

  /** Returns the number of disputed and failed statements once it is up to date, or undefined if it can't be loaded. */
  async getLatestSummary(): Promise<AutoPayDisputesSummary | undefined> {
    this.getAutoPayDisputesFailedSummary();
    await this.summaryUpdate;
    return this.summary.value;
  }

  private applyStatementChange(
    answer: { autoPayStatement: AutoPayStatement } | false,
  ): AutoPayStatement | false {
    // Updates the badges on the tabs.
    this.updateSummary();
    return answer && answer.autoPayStatement;
  }

  private updateSummary(): void {
    this.summaryUpdate = this.loadSummary();
  }

  private async loadSummary(): Promise<void> {
    const asked = Date.now();
    const { club } = this.clubs.getCurrentClub();
    this.summaryRequestedAt.next(asked);
    try {
      const disputes = await this.getAutoPay(-1, true, true, true, false);
      const failures = await this.getAutoPay(-1, true, false, false, false, true);
      if (this.clubs.getCurrentClub().club !== club) return;
      const disputed = disputes.filter(({ resolved }) => resolved <= 0).length;
      const failedOnes = failures.filter(hasFailed);
      const failed = failedOnes.filter(hasUncollectedInvoices).length;
      const has = { hasFailed: failedOnes.length > 0, hasDisputed: disputed > 0 };
      this.summary.next({ disputed, failed, ...has, count: disputed + failed, lastUpdated: Date.now() });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (this.summaryRequestedAt.value === asked) {
        this.summaryRequestedAt.next(undefined);
      }
    }
  }
}
