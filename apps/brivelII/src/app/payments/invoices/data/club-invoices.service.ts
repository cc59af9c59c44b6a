import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { displayedAmounts } from '@common/invoices';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type {
  CreateInvoicesRequest,
  EventInvoiceSummary,
  Invoice,
  InvoiceFilter,
  InvoiceItem,
  OutstandingFees,
  TemplateMail,
} from '@common/wire/payments/invoices';
import type { Price } from '@common/wire/payments/products';
import type { Reply, Request } from '@common/wire/wire';
import { StripeService } from '../../checkout/data/stripe.service';
import {
  MoneyRequestsService,
  requiredProductsErrorKey,
  SHORT_CACHE_MS,
} from '../../products/data/money-requests.service';
import { InvoiceChangesService, type ResultLookup } from './invoice-changes.service';
import { MembershipInvoicesService } from './membership-invoices.service';
import { PayerInvoicesService } from './payer-invoices.service';

/** The fields of a request without `livemode`, which this service adds. */
type WithoutLivemode<Fields> = Omit<Fields, 'livemode'>;

/** Reads, creates and changes the invoices of members. */
@Service()
export class ClubInvoicesService {
  private readonly changes = inject(InvoiceChangesService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly membershipInvoices = inject(MembershipInvoicesService);
  private readonly requests = inject(MoneyRequestsService);
  private readonly socket = inject(WebsocketService);
  private readonly stripeKeys = inject(StripeService);
  private readonly account = inject(UserAccountService);

  /**
   * Emits when an invoice was created, paid or changed, on this device or elsewhere. Lists of invoices then have to be
   * loaded again.
   */
  readonly invoiceChanges = this.changes.invoiceChanges;
  /** Emits when invoices have changed, but only once for several changes in a row. */
  readonly debouncedInvoiceChanges = this.changes.debouncedInvoiceChanges;

  /** The ids of the invoices that this device has created. */
  private readonly createdInvoiceIds = new Set<number>();

  /**
   * Creates invoices for a member or for the user. If the server refuses or the result is unknown, it shows a message
   * and returns false.
   */
  async createInvoices(request: CreateInvoicesRequest): Promise<Invoice[] | false> {
    const requestedAt = Date.now();
    const isNewInvoice = (invoice: Invoice) =>
      invoice.creatorId === this.account.getCurrentUser().userAccountId &&
      invoice.createdTimestamp > requestedAt - MAX_CLOCK_DIFFERENCE_MS &&
      !this.createdInvoiceIds.has(invoice.stripeInvoiceId);
    const lookup: ResultLookup<'createInvoices'> = {
      loadInvoices: () => this.payerInvoices.requestUnpaidInvoices(request.targetUserAccountId),
      findResult: (unpaidInvoices) => {
        const newInvoices = unpaidInvoices.filter(
          (invoice) => isNewInvoice(invoice) && hasRequestedItems(invoice, request),
        );
        return newInvoices.length ? { stripeInvoices: newInvoices } : undefined;
      },
    };
    const fields = { ...request, livemode: this.livemode };
    const answer = await this.changes.send('createInvoices', fields, { lookup });
    if (!answer) return false;

    for (const { stripeInvoiceId } of answer.stripeInvoices) {
      this.createdInvoiceIds.add(stripeInvoiceId);
    }
    return answer.stripeInvoices;
  }

  async allEventFixtureInvoices(eventFixtureId: number): Promise<Invoice[] | false> {
    return this.requests.toastOnError(this.requestEventInvoices(eventFixtureId));
  }

  /**
   * Creates invoices for memberships. Returns all invoices that these members have for a membership, including older
   * ones.
   */
  async confirmMembership(
    request: WithoutLivemode<Request<'confirmMembership'>>,
  ): Promise<Record<string, Invoice[]> | false> {
    const memberships = request.confirmMembershipJson;
    const lookup: ResultLookup<'confirmMembership'> = {
      loadInvoices: () =>
        this.payerInvoices.requestUnpaidInvoices(memberships.map(({ userAccountId }) => userAccountId)),
      findResult: (unpaidInvoices) => {
        const invoicesByMember = memberships.map((membership) => {
          const invoices = unpaidInvoices.filter((invoice) => isInvoiceForFee(invoice, membership));
          return [membership.userAccountId, invoices] as const;
        });
        const isComplete = invoicesByMember.every(([, invoices]) => invoices.length > 0);
        return isComplete ? { invoices: Object.fromEntries(invoicesByMember) } : undefined;
      },
    };
    const fields = { ...request, livemode: this.livemode };
    const answer = await this.changes.send('confirmMembership', fields, { lookup });
    return answer ? answer.invoices : false;
  }

  /**
   * Charges the players of a match. If the server refuses or the result is unknown, it shows a message and returns
   * false.
   */
  async confirmMatchFees(
    request: WithoutLivemode<Request<'confirmMatchFees'>>,
  ): Promise<Reply<'confirmMatchFees'> | false> {
    const fields = { ...request, livemode: this.livemode };
    return this.changes.send('confirmMatchFees', fields, { lookup: this.eventFeesLookup(fields) });
  }

  /**
   * Charges the guests of an event that isn't a match. If the server refuses or the result is unknown, it shows a
   * message and returns false.
   */
  async confirmTickets(
    request: WithoutLivemode<Request<'confirmFees'>>,
  ): Promise<Reply<'confirmFees'> | false> {
    const fields = { ...request, livemode: this.livemode };
    return this.changes.send('confirmFees', fields, { lookup: this.eventFeesLookup(fields) });
  }

  /** Finds out from an event's invoices whether all of these fees were charged. */
  private eventFeesLookup(request: Request<'confirmFees'>): ResultLookup<'confirmFees' | 'confirmMatchFees'> {
    return {
      loadInvoices: () => this.requestEventInvoices(request.eventFixtureId),
      findResult: (eventInvoices) => {
        const isCharged = (fee: RequestedFee) =>
          eventInvoices.some((invoice) => isInvoiceForFee(invoice, fee));
        return request.confirmFeesJson.every(isCharged) ? { stripeInvoices: eventInvoices } : undefined;
      },
    };
  }

  /** Returns the fee for each person at an event, by their id, or false if the request fails. */
  async getPredictedMatchFeeProducts(
    request: Request<'getPredictedMatchFeeProducts'>,
  ): Promise<Record<string, Price> | false> {
    const answer = await this.requests.toastOnError(
      this.socket.request('getPredictedMatchFeeProducts', request),
    );
    return answer ? answer.predictedProducts : false;
  }

  /** Changes an invoice to another product or price. Returns the changed invoices. */
  async transferInvoicesProduct(
    request: WithoutLivemode<Request<'transferInvoicesProduct'>>,
  ): Promise<Invoice[] | false> {
    const fields = { ...request, livemode: this.livemode };
    const answer = await this.changes.send('transferInvoicesProduct', fields);
    return answer ? answer.updatedInvoices : false;
  }

  async editInvoice(request: Request<'editInvoice'>): Promise<Invoice | false> {
    const answer = await this.changes.send('editInvoice', request);
    return answer ? answer.updatedInvoice : false;
  }

  /** Deletes an invoice, and returns its id. */
  async deleteStripeInvoice(
    invoice: Pick<Invoice, 'stripeInvoiceId' | 'amount' | 'amountCash'>,
  ): Promise<number | false> {
    const { stripeInvoiceId } = invoice;
    const fields = { stripeInvoiceId, before: displayedAmounts(invoice) };
    const answer = await this.changes.send('deleteStripeInvoice', fields);
    if (!answer) return false;

    this.membershipInvoices.removeDeletedInvoice(stripeInvoiceId);
    return answer.deletedStripeInvoiceId;
  }

  /** Undoes a payment that was recorded by mistake. */
  async clearPayment(stripeInvoiceId: number): Promise<Invoice | false> {
    const errorText = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.changes.send('clearPaymentData', { stripeInvoiceId }, { errorText });
    return answer ? answer.stripeInvoice : false;
  }

  async markCashPayment(payment: Request<'markCashPayment'>, payerId: number): Promise<Invoice | false> {
    const lookup = this.recordedPaymentLookup(payment, payerId, 'CASH', (invoice) => ({
      markedPaid: invoice,
    }));
    const errorText = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.changes.send('markCashPayment', payment, { errorText, lookup });
    return answer ? answer.markedPaid : false;
  }

  async paidByPOS(payment: Request<'paidByPOS'>, payerId: number): Promise<Invoice | false> {
    const lookup = this.recordedPaymentLookup(payment, payerId, 'POS', (invoice) => ({
      stripeInvoice: invoice,
    }));
    const errorText = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.changes.send('paidByPOS', payment, { errorText, lookup });
    return answer ? answer.stripeInvoice : false;
  }

  async paidByBACS(payment: Request<'paidByBACS'>, payerId: number): Promise<Invoice | false> {
    const lookup = this.recordedPaymentLookup(payment, payerId, 'BACS', (invoice) => ({
      stripeInvoice: invoice,
    }));
    const errorText = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.changes.send('paidByBACS', payment, { errorText, lookup });
    return answer ? answer.stripeInvoice : false;
  }

  /** Finds out from the payer's past payments whether a payment was recorded. */
  private recordedPaymentLookup<Answer>(
    payment: Request<'markCashPayment'>,
    payerId: number,
    paymentType: Invoice['paymentType'],
    createAnswer: (paidInvoice: Invoice) => Answer,
  ) {
    return {
      loadInvoices: () => this.payerInvoices.requestPaidInvoices(payerId),
      findResult: (paidInvoices: Invoice[]) => {
        const paidInvoice = paidInvoices.find(
          (invoice) =>
            invoice.stripeInvoiceId === payment.stripeInvoiceId && invoice.paymentType === paymentType,
        );
        return paidInvoice ? createAnswer(paidInvoice) : undefined;
      },
    };
  }

  /**
   * Subtracts an amount from an invoice. This can be a credit, or the money from another invoice. Without
   * `creditedInvoice`, the member gets a credit for their next payment.
   */
  async applyCreditNote(
    request: Request<'recordPartPayment'>,
    creditedInvoice?: Invoice,
  ): Promise<Reply<'recordPartPayment'> | false> {
    const requestedAt = Date.now();
    const payerId = creditedInvoice?.userAccountId ?? request.targetUserAccountId ?? 0;
    const lookup: ResultLookup<'recordPartPayment'> = {
      loadInvoices: () => this.payerInvoices.requestUnpaidInvoices(payerId),
      findResult: (unpaidInvoices) =>
        creditedInvoice
          ? this.findCreditedInvoice(request, creditedInvoice, unpaidInvoices)
          : findNewCredit(request, requestedAt, unpaidInvoices),
    };
    const fields = {
      ...request,
      ...(creditedInvoice && { before: displayedAmounts(creditedInvoice) }),
    };
    return this.changes.send('recordPartPayment', fields, { lookup });
  }

  /** Finds out whether a credit was subtracted from an invoice. */
  private async findCreditedInvoice(
    request: Request<'recordPartPayment'>,
    creditedInvoice: Invoice,
    unpaidInvoices: Invoice[],
  ): Promise<Reply<'recordPartPayment'> | undefined> {
    const { stripeInvoiceId, amount } = creditedInvoice;
    const currentInvoice = unpaidInvoices.find((invoice) => invoice.stripeInvoiceId === stripeInvoiceId);
    // If the credit covers the whole invoice, it is no longer due.
    if (!currentInvoice) return this.findInvoiceSettledByCredit(request, creditedInvoice);

    const hasAmountChanged = currentInvoice.amount !== amount;
    return hasAmountChanged ? { stripeInvoice: currentInvoice } : undefined;
  }

  /**
   * Checks whether the invoice was really settled by this credit, because somebody else may have changed it at the same
   * time.
   */
  private async findInvoiceSettledByCredit(
    request: Request<'recordPartPayment'>,
    creditedInvoice: Invoice,
  ): Promise<Reply<'recordPartPayment'> | undefined> {
    const paidInvoices = await this.requests.falseOnError(
      this.payerInvoices.requestPaidInvoices(creditedInvoice.userAccountId),
    );
    const usesPaidInvoice = request.existingStripeInvoiceId > 0;
    const settledInvoice = (paidInvoices || []).find(
      (invoice) =>
        invoice.stripeInvoiceId === creditedInvoice.stripeInvoiceId &&
        (invoice.paymentType === 'CREDIT' || usesPaidInvoice) &&
        !!invoice.notes?.includes(request.notes),
    );
    return settledInvoice ? { stripeInvoice: settledInvoice } : undefined;
  }

  /** Records that the member has received what they ordered, and who gave it to them. */
  async markAsFulfilled(stripeInvoiceId: number, targetUserAccountId: number): Promise<Invoice | false> {
    const fields = { stripeInvoiceId, targetUserAccountId };
    const errorText = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.changes.send('invoiceFulfilled', fields, { errorText });
    return answer ? answer.stripeInvoice : false;
  }

  async getDeferredBalances(userAccountIds: number[]): Promise<DeferredBalance[] | false> {
    const answer = await this.requests.toastOnError(
      this.socket.request('deferredBalances', { userAccountIds }),
    );
    return answer ? answer.deferredBalances : false;
  }

  /** Sends an email. Members without an email address are skipped, which counts as a success. */
  async sendEmail(mail: TemplateMail): Promise<'success' | false> {
    const hasRecipient = !!mail.email || !!mail.targetUserAccountId;
    if (!hasRecipient) return 'success';

    const request = this.socket.request('cmSmartEmail', mail);
    const answer = await this.requests.toastOnError(
      request,
      this.requests.prefixErrorWith(requiredProductsErrorKey),
    );
    return answer ? 'success' : false;
  }

  /** Returns the invoices for a treasurer's report. Returns false offline, or if the request fails. */
  async getInvoiceReport(filter: InvoiceFilter): Promise<Invoice[] | false> {
    const isConnected = await this.requests.isConnected();
    if (!isConnected) return false;

    const method = filter.deferredCollections ? 'deferredCollections' : 'invoiceReport';
    const answer = await this.requests.falseOnError(this.socket.request(method, filter));
    return answer ? answer.stripeInvoices : false;
  }

  async getOutstandingFees(clubSeasonId: number): Promise<OutstandingFees | false> {
    const isConnected = await this.requests.isConnected();
    if (!isConnected) return false;

    return this.requests.falseOnError(this.socket.request('getOutstandingFees', { clubSeasonId }));
  }

  /** Like `getEventInvoiceSummary()`, but always asks the server. */
  getLatestEventInvoiceSummary(eventFixtureId: number): Promise<EventInvoiceSummary[] | false> {
    return this.getEventInvoiceSummary(eventFixtureId, true);
  }

  /** Returns the invoices and payments for an event. If the request fails, it shows a message and returns false. */
  async getEventInvoiceSummary(
    eventFixtureId: number,
    refresh = false,
  ): Promise<EventInvoiceSummary[] | false> {
    const request = this.requests.requestCached(
      'getEventInvoiceSummary',
      { eventFixtureId, refresh },
      eventFixtureId,
      refresh ? 0 : SHORT_CACHE_MS,
    );
    const answer = await this.requests.toastOnError(request);
    if (!answer) return false;
    return answer.summary?.length ? answer.summary : [EMPTY_EVENT_SUMMARY];
  }

  /** Whether real payments are made. */
  private get livemode(): boolean {
    return this.stripeKeys.checkLiveMode();
  }

  private async requestEventInvoices(eventFixtureId: number): Promise<Invoice[]> {
    const fields = { livemode: this.livemode, eventFixtureId };
    const answer = await this.socket.request('allEventFixtureInvoices', fields);
    return answer.stripeInvoices;
  }
}

/** The largest expected difference between the clocks of the device and the server. */
const MAX_CLOCK_DIFFERENCE_MS = 120_000;

/** Whether an invoice has exactly the items that were requested, in the same order. */
function hasRequestedItems(invoice: Invoice, request: CreateInvoicesRequest): boolean {
  const items = invoice.stripeInvoiceItems;
  if (items.length !== request.invoiceItems.length) return false;

  return request.invoiceItems.every((requestedItem, index) => {
    const item = items[index];
    return !!item && isItemForFee(item, requestedItem) && item.notes === requestedItem.notes;
  });
}

/** A price that was requested for a member. */
interface RequestedFee {
  userAccountId: number;
  stripeInvoiceProductId: number;
}

function isItemForFee(item: InvoiceItem, fee: RequestedFee): boolean {
  const priceId = item.stripeInvoiceProduct.stripeInvoiceProductId;
  return item.userAccountId === fee.userAccountId && priceId === fee.stripeInvoiceProductId;
}

function isInvoiceForFee(invoice: Invoice, fee: RequestedFee): boolean {
  return invoice.stripeInvoiceItems.some((item) => isItemForFee(item, fee));
}

/** Finds a credit that was just given to a member without an invoice. */
function findNewCredit(
  request: Request<'recordPartPayment'>,
  requestedAt: number,
  unpaidInvoices: Invoice[],
): Reply<'recordPartPayment'> | undefined {
  const newCredit = unpaidInvoices.find(
    (invoice) =>
      invoice.amount === request.amount &&
      invoice.notes === request.notes &&
      invoice.createdTimestamp > requestedAt - MAX_CLOCK_DIFFERENCE_MS,
  );
  return newCredit ? { stripeInvoice: newCredit } : undefined;
}

const EMPTY_EVENT_SUMMARY: EventInvoiceSummary = {
  paidUserAccountIds: [],
  paidInvoices: [],
  owingUserAccountIds: [],
  owingInvoices: [],
};
