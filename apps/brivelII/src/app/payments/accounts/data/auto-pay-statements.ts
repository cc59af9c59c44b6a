import { inject } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { AutoPayDisputesSummary, AutoPayStatement, DisputeData } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Request } from '@common/wire/wire';
import { BehaviorSubject, type Observable } from 'rxjs';
import { StripeService } from '../../checkout/data/stripe.service';
import { hasFailed, hasUncollectedInvoices } from './statements';

/** The invoices that a member disputes, or "another" if the problem is something else. */
export type DisputeIds = number[] | ['another'];

/** The statements to load. All filters have to match. */
interface StatementFilters {
  onlyDisputed?: boolean;
  onlyPending?: boolean;
  onlyPaid?: boolean;
  onlyFailed?: boolean;
}

/** Stands for all members, in place of a member's id. */
const WHOLE_CLUB = -1;
const SUMMARY_CACHE_MS = 300_000;

/** The monthly statements of members, and what treasurers and members can do with them. */
export abstract class AutoPayStatements {
  protected readonly socket = inject(WebsocketService);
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
    const request: Request<'autoPayStatements'> = {
      targetUserAccountId,
      includeDependants,
      onlyDisputed,
      onlyPending,
      onlyPaid,
    };
    if (onlyFailed !== undefined) {
      request.onlyFailed = onlyFailed;
    }
    const { autoPayStatements } = await this.socket.request('autoPayStatements', request);
    return autoPayStatements ?? [];
  }

  /**
   * Returns the statements of a member and their dependants that match all filters. Throws an error if the server
   * refuses.
   */
  getFamilyStatements(userAccountId: number, filters: StatementFilters): Promise<AutoPayStatement[]> {
    const { onlyDisputed = false, onlyPending = false, onlyPaid = false, onlyFailed } = filters;
    return this.getAutoPay(userAccountId, true, onlyDisputed, onlyPending, onlyPaid, onlyFailed);
  }

  /** Returns the statements of the whole club that match all filters. Throws an error if the server refuses. */
  getClubStatements(filters: StatementFilters): Promise<AutoPayStatement[]> {
    return this.getFamilyStatements(WHOLE_CLUB, filters);
  }

  /**
   * Disputes a statement. Returns it with the chat in which the club will answer, or false after an error, which shows
   * a message.
   */
  async sendDispute(autoPayStatementId: number, message: string, stripeInvoiceIds: number[]) {
    const disputeData: DisputeData = { message, stripeInvoiceIds };
    const request = this.socket.request('disputeAutoPayStatement', { autoPayStatementId, disputeData });
    return toastOnError(this.toasts, request);
  }

  /** Ends a dispute. The payment is collected on its due date, unless another time is given. */
  async resolveStatement(
    statement: AutoPayStatement,
    paymentDue = statement.paymentDue,
  ): Promise<AutoPayStatement | false> {
    const { autoPayStatementId } = statement;
    const request = this.socket.request('resolveAutoPayStatement', { autoPayStatementId, paymentDue });
    const reply = await toastOnError(this.toasts, request);
    return this.applyStatementChange(reply);
  }

  /** Removes all invoices from a statement, so that the member pays them separately. Returns these invoices. */
  async relistInvoices({ autoPayStatementId }: AutoPayStatement): Promise<Invoice[]> {
    const request = this.socket.request('detachAutoPayInvoices', { autoPayStatementId });
    const reply = await toastOnError(this.toasts, request);
    this.updateSummary();
    return reply ? (reply.stripeInvoices ?? []) : [];
  }

  /** Tries again to collect a failed payment. */
  async reTryPayment(statement: AutoPayStatement): Promise<AutoPayStatement | false> {
    const { autoPayStatementId, invoiceTotal } = statement;
    const request = this.socket.request('retryAutoPayStatement', {
      autoPayStatementId,
      invoiceTotal,
      livemode: this.stripeKeys.checkLiveMode(),
      makeCharges: true,
    });
    const reply = await toastOnError(this.toasts, request);
    return this.applyStatementChange(reply);
  }

  /**
   * Returns the number of disputed and failed statements. It is updated after changes, or else at most every five
   * minutes.
   */
  getAutoPayDisputesFailedSummary(): Observable<AutoPayDisputesSummary | undefined> {
    const summaryAge = Date.now() - (this.summaryRequestedAt.value ?? 0);
    if (summaryAge > SUMMARY_CACHE_MS) {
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

  /** Updates the badges on the tabs, and returns the changed statement. */
  private applyStatementChange(
    reply: { autoPayStatement: AutoPayStatement } | false,
  ): AutoPayStatement | false {
    this.updateSummary();
    return reply ? reply.autoPayStatement : false;
  }

  private updateSummary(): void {
    this.summaryUpdate = this.loadSummary();
  }

  private async loadSummary(): Promise<void> {
    const requestedAt = Date.now();
    const { club } = this.clubs.getCurrentClub();
    this.summaryRequestedAt.next(requestedAt);
    try {
      const disputedStatements = await this.getClubStatements({ onlyDisputed: true, onlyPending: true });
      const failedStatements = await this.getClubStatements({ onlyFailed: true });
      const isSameClub = this.clubs.getCurrentClub().club === club;
      if (isSameClub) {
        this.summary.next(createSummary(disputedStatements, failedStatements));
      }
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      const isLatestRequest = this.summaryRequestedAt.value === requestedAt;
      if (isLatestRequest) {
        this.summaryRequestedAt.next(undefined);
      }
    }
  }
}

/** Counts the statements that need somebody's attention: open disputes and failed payments. */
function createSummary(
  disputedStatements: AutoPayStatement[],
  failedStatements: AutoPayStatement[],
): AutoPayDisputesSummary {
  const openDisputes = disputedStatements.filter(({ resolved }) => resolved <= 0);
  const failures = failedStatements.filter(hasFailed);
  const openFailures = failures.filter(hasUncollectedInvoices);
  return {
    disputed: openDisputes.length,
    failed: openFailures.length,
    hasFailed: failures.length > 0,
    hasDisputed: openDisputes.length > 0,
    count: openDisputes.length + openFailures.length,
    lastUpdated: Date.now(),
  };
}
