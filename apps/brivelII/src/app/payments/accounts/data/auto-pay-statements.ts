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

/** For which invoices a member objects; "another" for a reason that none of them is. */
export type DisputeIds = number[] | ['another'];

const summaryLasts = 300_000;

/** What a club took or will take of its members each month, and what can be done about it. */
export abstract class AutoPayStatements {
  protected readonly wss = inject(WebsocketService);
  protected readonly toasts = inject(ToastService);
  protected readonly clubs = inject(ClubService);
  private readonly stripeKeys = inject(StripeService);

  private readonly disputeIds = new BehaviorSubject<DisputeIds>([]);
  private readonly summary = this.clubs.createClubState<AutoPayDisputesSummary>();
  private readonly summaryAsked = this.clubs.createClubState<number>();
  private counting: Promise<void> = Promise.resolve();

  /** Chosen in one screen, and sent by the next. */
  readonly autoPayDisputeIdsObs: Observable<DisputeIds> = this.disputeIds;

  updateDisputeIds(ids: DisputeIds): void {
    this.disputeIds.next(ids);
  }

  /** Of one member, or with -1 of the whole club. Fails when the server refuses. */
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

  /** The statement and the chat in which the club answers; false when it was refused, which the person was told. */
  async sendDispute(autoPayStatementId: number, message: string, stripeInvoiceIds: number[]) {
    const disputeData: DisputeData = { message, stripeInvoiceIds };
    const request = this.wss.request('disputeAutoPayStatement', { autoPayStatementId, disputeData });
    return toastOnError(this.toasts, request);
  }

  /** Ends a dispute. The payment is taken when it was due, or at the given time. */
  async resolveStatement(
    { autoPayStatementId, paymentDue: due }: AutoPayStatement,
    paymentDue = due,
  ): Promise<AutoPayStatement | false> {
    const request = this.wss.request('resolveAutoPayStatement', { autoPayStatementId, paymentDue });
    return this.changed(await toastOnError(this.toasts, request));
  }

  /** Takes everything off a statement, so that the member pays it by hand. Answers with what that was. */
  async relistInvoices({ autoPayStatementId }: AutoPayStatement): Promise<Invoice[]> {
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('detachAutoPayInvoices', { autoPayStatementId }),
    );
    this.count();
    return (answer && answer.stripeInvoices) || [];
  }

  /** Tries once more to take what failed. */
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

  /** What treasurers have to look after. It is counted anew at most every five minutes, and after a change. */
  getAutoPayDisputesFailedSummary(): Observable<AutoPayDisputesSummary | undefined> {
    if (Date.now() - (this.summaryAsked.value ?? 0) > summaryLasts) {
      this.count();
    }
    return this.summary;
  }

  /** The same, as soon as it is counted; undefined when it can't be. */
  async countedSummary(): Promise<AutoPayDisputesSummary | undefined> {
    this.getAutoPayDisputesFailedSummary();
    await this.counting;
    return this.summary.value;
  }

  private changed(answer: { autoPayStatement: AutoPayStatement } | false): AutoPayStatement | false {
    // The marks on the tabs show it.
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
