import { inject, Service } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Reply, Request } from '@common/wire/wire';
import {
  debounceTime,
  exhaustMap,
  filter,
  firstValueFrom,
  type Observable,
  race,
  Subject,
  timer,
} from 'rxjs';
import { MoneyRequestsService } from '../../products/data/money-requests.service';
import { REFUSAL_TOAST_ID } from '../../products/data/toast-on-money-error';

/** The requests that change invoices. */
type ChangeMethod =
  | 'createInvoices'
  | 'confirmMembership'
  | 'confirmMatchFees'
  | 'confirmFees'
  | 'transferInvoicesProduct'
  | 'editInvoice'
  | 'deleteStripeInvoice'
  | 'clearPaymentData'
  | 'markCashPayment'
  | 'paidByPOS'
  | 'paidByBACS'
  | 'recordPartPayment'
  | 'invoiceFulfilled';

/**
 * Finds out from a list of invoices whether the server has made a change although its answer got lost. Without this, the
 * user might repeat the change.
 */
export interface ResultLookup<M extends ChangeMethod> {
  loadInvoices: () => Promise<Invoice[]>;
  /** Returns what the lost answer contained, or undefined if the server hasn't made the change. */
  findResult: (invoices: Invoice[]) => Reply<M> | undefined | Promise<Reply<M> | undefined>;
}

const CHANGES_DEBOUNCE_MS = 500;
/** If there is no answer after this time, the app checks whether the server has done what was requested. */
const ANSWER_TIMEOUT_MS = 15_000;

/** Sends changes of invoices, and tells the app's lists that they have to load the invoices again. */
@Service()
export class InvoiceChangesService {
  private readonly requests = inject(MoneyRequestsService);
  private readonly socket = inject(WebsocketService);

  private readonly changes = new Subject<void>();
  /**
   * Emits when an invoice was created, paid or changed, on this device or elsewhere. Lists of invoices then have to be
   * loaded again.
   */
  readonly invoiceChanges = this.changes.asObservable();
  /** Emits when invoices have changed, but only once for several changes in a row. */
  readonly debouncedInvoiceChanges = this.changes.pipe(debounceTime(CHANGES_DEBOUNCE_MS));

  /**
   * Sends a request that changes invoices. If it fails, it shows a message and returns false. All lists are loaded again
   * in any case, because the server may have made the change nevertheless.
   */
  async send<M extends ChangeMethod>(
    method: M,
    fields: Request<M>,
    options: { errorText?: (message: string) => string; lookup?: ResultLookup<M> } = {},
  ): Promise<Reply<M> | false> {
    const { errorText, lookup } = options;
    const messageId = errorMessageId(method, fields);
    this.requests.dismissError(messageId);
    this.requests.dismissError(REFUSAL_TOAST_ID);
    const request = this.socket.request(method, fields);
    const result = lookup ? this.waitForAnswerOrResult(request, lookup) : request;
    const answer = await this.requests.toastOnError(result, errorText, messageId);
    this.clearCachedInvoices();
    return answer;
  }

  /** Waits for the answer. If it is late or gets lost, this checks whether the server has made the change. */
  private waitForAnswerOrResult<M extends ChangeMethod>(
    request: Promise<Reply<M>>,
    lookup: ResultLookup<M>,
  ): Promise<Reply<M>> {
    const answer = request.catch(async (error: unknown) => {
      const isAnswerLost = error instanceof RequestError && error.reason === 'lost';
      const result = isAnswerLost ? await this.lookUpResult(lookup) : undefined;
      if (!result) throw error;
      return result;
    });
    return firstValueFrom(race(answer, this.watchForResult(lookup)));
  }

  /** Checks repeatedly whether the server has made a change, and emits the result when it has. */
  private watchForResult<M extends ChangeMethod>(lookup: ResultLookup<M>): Observable<Reply<M>> {
    return timer(ANSWER_TIMEOUT_MS, ANSWER_TIMEOUT_MS).pipe(
      exhaustMap(() => this.lookUpResult(lookup)),
      filter((result) => result !== undefined),
    );
  }

  private async lookUpResult<M extends ChangeMethod>(lookup: ResultLookup<M>): Promise<Reply<M> | undefined> {
    const invoices = await this.requests.falseOnError(lookup.loadInvoices());
    return invoices ? lookup.findResult(invoices) : undefined;
  }

  clearCachedInvoices(): void {
    this.requests.clearCache('getPaymentsDue', 'getEventInvoiceSummary', 'getUsersHaveProduct');
    this.changes.next();
  }
}

/**
 * Identifies the error message of a request, so that a second attempt can remove it. The second attempt may have another
 * due date or other previous amounts, so these are left out.
 */
function errorMessageId<M extends ChangeMethod>(method: M, fields: Request<M>): string {
  const changingFields = ['paymentDueDate', 'before'];
  return method + JSON.stringify(fields, (name, value) => (changingFields.includes(name) ? 0 : value));
}
