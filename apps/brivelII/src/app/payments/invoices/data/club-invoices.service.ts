import { inject, Service } from '@angular/core';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { displayedAmounts, isForCancelledEvent, isOwed, isPaymentExpected } from '@common/invoices';
import type { Contact } from '@common/wire/contacts';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type {
  CreateInvoicesRequest,
  EventFeeSummary,
  EventInvoiceSummary,
  Invoice,
  InvoiceFilter,
  InvoiceItem,
  MembershipFilter,
  OutstandingFees,
  SummaryFilter,
  TemplateMail,
  WhoPays,
} from '@common/wire/payments/invoices';
import type { Price, ProductTypeRecord } from '@common/wire/payments/products';
import type { Reply, Request } from '@common/wire/wire';
import {
  asyncScheduler,
  debounceTime,
  defer,
  exhaustMap,
  filter,
  firstValueFrom,
  ignoreElements,
  merge,
  type Observable,
  race,
  Subject,
  switchMap,
  tap,
  throttleTime,
  timer,
} from 'rxjs';
import { StripeService } from '../../checkout/data/stripe.service';
import {
  MoneyRequestsService,
  requiredProductsErrorKey,
  SHORT_CACHE_MS,
} from '../../products/data/money-requests.service';
import { REFUSAL_TOAST_ID } from '../../products/data/told-as';
import { mergeInvoiceChanges } from './merged-invoices';
import { SettlementService } from './settlement.service';

/** The fields of a request without `livemode`, which this service adds. */
type WithoutLivemode<Fields> = Omit<Fields, 'livemode'>;

interface CachedReport {
  invoices: Invoice[];
  /** When the latest of these invoices was changed. */
  lastEditedTimestamp: number;
}

/** Stands for the signed-in user, in place of a member's id. */
const CURRENT_USER = 0;

const CHANGES_DEBOUNCE_MS = 500;
/** The shortest time between two reloads, because a treasurer may create many invoices in a row. */
const MIN_REFRESH_INTERVAL_MS = 5000;
/** The delay before the due payments are counted, so that the club's home page loads first. */
const COUNT_DELAY_MS = 3000;
/** If there is no answer after this time, the app checks whether the server has done what was requested. */
const ANSWER_TIMEOUT_MS = 15_000;

/** Reads, creates and changes the invoices of members. */
@Service()
export class ClubInvoicesService {
  private readonly requests = inject(MoneyRequestsService);
  private readonly socket = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly stripeKeys = inject(StripeService);
  private readonly account = inject(UserAccountService);
  private readonly publishing = inject(EventPublishService);
  private readonly rights = inject(RightsService).rights;
  private readonly settlement = inject(SettlementService);

  private readonly invoiceChangesSubject = new Subject<void>();
  /**
   * Emits when an invoice was created, paid or changed, on this device or elsewhere. Lists of invoices then have to be
   * loaded again.
   */
  readonly invoiceChanges = this.invoiceChangesSubject.asObservable();
  /** Emits when invoices have changed, but only once for several changes in a row. */
  readonly debouncedInvoiceChanges = this.invoiceChangesSubject.pipe(debounceTime(CHANGES_DEBOUNCE_MS));
  /** The number of the user's payments that are overdue. */
  private readonly overdueCount = this.clubs.createClubState<number>();
  private readonly cachedReports = this.clubs.createClubState<Map<string, CachedReport>>();
  /** The ids of the invoices that this device has created. */
  private readonly createdInvoiceIds = new Set<number>();
  private readonly pendingReports = new Map<string, Promise<Invoice[] | false>>();

  constructor() {
    merge(this.socket.pushes('invoicesChanged'), this.socket.reconnected)
      .pipe(throttleTime(MIN_REFRESH_INTERVAL_MS, asyncScheduler, { leading: true, trailing: true }))
      .subscribe(() => this.refreshInvoices());
  }

  /**
   * Creates invoices for a member or for the user. If the server refuses or the result is unknown, it shows a message
   * and returns false.
   */
  async createInvoices(request: CreateInvoicesRequest): Promise<Invoice[] | false> {
    const requestedAt = Date.now();
    const isNewInvoice = (invoice: Invoice) =>
      invoice.creatorId === this.currentUserId &&
      invoice.createdTimestamp > requestedAt - MAX_CLOCK_DIFFERENCE_MS &&
      !this.createdInvoiceIds.has(invoice.stripeInvoiceId);
    const lookup: ResultLookup<'createInvoices'> = {
      loadInvoices: () => this.requestUnpaidInvoices(request.targetUserAccountId),
      findResult: (unpaidInvoices) => {
        const newInvoices = unpaidInvoices.filter(
          (invoice) => isNewInvoice(invoice) && hasRequestedItems(invoice, request),
        );
        return newInvoices.length ? { stripeInvoices: newInvoices } : undefined;
      },
    };
    const fields = { ...request, livemode: this.livemode };
    const answer = await this.sendChange('createInvoices', fields, { lookup });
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
      loadInvoices: () => this.requestUnpaidInvoices(memberships.map(({ userAccountId }) => userAccountId)),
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
    const answer = await this.sendChange('confirmMembership', fields, { lookup });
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
    return this.sendChange('confirmMatchFees', fields, { lookup: this.eventFeesLookup(fields) });
  }

  /**
   * Charges the guests of an event that isn't a match. If the server refuses or the result is unknown, it shows a
   * message and returns false.
   */
  async confirmTickets(
    request: WithoutLivemode<Request<'confirmFees'>>,
  ): Promise<Reply<'confirmFees'> | false> {
    const fields = { ...request, livemode: this.livemode };
    return this.sendChange('confirmFees', fields, { lookup: this.eventFeesLookup(fields) });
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
    const answer = await this.sendChange('transferInvoicesProduct', fields);
    return answer ? answer.updatedInvoices : false;
  }

  async editInvoice(request: Request<'editInvoice'>): Promise<Invoice | false> {
    const answer = await this.sendChange('editInvoice', request);
    return answer ? answer.updatedInvoice : false;
  }

  /** Deletes an invoice, and returns its id. */
  async deleteStripeInvoice(
    invoice: Pick<Invoice, 'stripeInvoiceId' | 'amount' | 'amountCash'>,
  ): Promise<number | false> {
    const { stripeInvoiceId } = invoice;
    const fields = { stripeInvoiceId, before: displayedAmounts(invoice) };
    const answer = await this.sendChange('deleteStripeInvoice', fields);
    if (!answer) return false;

    for (const report of this.cachedReports.value?.values() ?? []) {
      report.invoices = report.invoices.filter((other) => other.stripeInvoiceId !== stripeInvoiceId);
    }
    return answer.deletedStripeInvoiceId;
  }

  /** Undoes a payment that was recorded by mistake. */
  async clearPayment(stripeInvoiceId: number): Promise<Invoice | false> {
    const errorText = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.sendChange('clearPaymentData', { stripeInvoiceId }, { errorText });
    return answer ? answer.stripeInvoice : false;
  }

  async markCashPayment(payment: Request<'markCashPayment'>, payerId: number): Promise<Invoice | false> {
    const lookup = this.recordedPaymentLookup(payment, payerId, 'CASH', (invoice) => ({
      markedPaid: invoice,
    }));
    const errorText = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.sendChange('markCashPayment', payment, { errorText, lookup });
    return answer ? answer.markedPaid : false;
  }

  async paidByPOS(payment: Request<'paidByPOS'>, payerId: number): Promise<Invoice | false> {
    const lookup = this.recordedPaymentLookup(payment, payerId, 'POS', (invoice) => ({
      stripeInvoice: invoice,
    }));
    const errorText = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.sendChange('paidByPOS', payment, { errorText, lookup });
    return answer ? answer.stripeInvoice : false;
  }

  async paidByBACS(payment: Request<'paidByBACS'>, payerId: number): Promise<Invoice | false> {
    const lookup = this.recordedPaymentLookup(payment, payerId, 'BACS', (invoice) => ({
      stripeInvoice: invoice,
    }));
    const errorText = this.requests.prefixErrorWith(requiredProductsErrorKey);
    const answer = await this.sendChange('paidByBACS', payment, { errorText, lookup });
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
      loadInvoices: () => this.requestPaidInvoices(payerId),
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
      loadInvoices: () => this.requestUnpaidInvoices(payerId),
      findResult: (unpaidInvoices) =>
        creditedInvoice
          ? this.findCreditedInvoice(request, creditedInvoice, unpaidInvoices)
          : findNewCredit(request, requestedAt, unpaidInvoices),
    };
    const fields = {
      ...request,
      ...(creditedInvoice && { before: displayedAmounts(creditedInvoice) }),
    };
    return this.sendChange('recordPartPayment', fields, { lookup });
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
      this.requestPaidInvoices(creditedInvoice.userAccountId),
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
    const answer = await this.sendChange('invoiceFulfilled', fields, { errorText });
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

  /**
   * Returns the payments due of one member, several members, or by default the user. If the request fails, it shows a
   * message and returns false. Use `force` after a payment.
   */
  async getPaymentsDue(
    payerIds: number | number[] = CURRENT_USER,
    force = false,
  ): Promise<Invoice[] | false> {
    if (!this.hasPayments()) return [];

    const answer = await this.requests.toastOnError(this.requestPaymentsDue(payerIds, force));
    if (!answer) return false;

    const isForCurrentUser = !payerIds || payerIds === this.currentUserId;
    if (isForCurrentUser) {
      void this.updateOverdueCount(answer.paymentsDue);
    }
    return answer.paymentsDue.filter((invoice) => !isForCancelledEvent(invoice));
  }

  /**
   * Returns the payments due of a member who is about to be deleted. Managers without access to payments get an empty
   * list.
   */
  async getPaymentsDueBeforeDeletion(userAccountId: number): Promise<Invoice[] | false> {
    return this.rights().noPayments ? [] : this.getPaymentsDue(userAccountId);
  }

  /** Returns the past payments of members, for some types of products or, with an empty list, for all. */
  async getPaymentsHistory(
    payerIds: number | number[],
    productTypeKeys: ProductTypeRecord['key'][],
  ): Promise<Reply<'getPaymentHistory'> | false> {
    const fields = { productTypeKeys, ...this.payerFields(payerIds) };
    return this.requests.toastOnError(this.socket.request('getPaymentHistory', fields));
  }

  /** Emits how many payments of the user are overdue, or undefined until that is known. */
  getPaymentsDueCount(refresh = false): Observable<number | undefined> {
    const updatesInEachClub = this.clubs.currentClubChanges.pipe(
      switchMap(() => timer(refresh ? 0 : COUNT_DELAY_MS)),
      tap(() => void this.refreshOverdueCount(refresh)),
      ignoreElements(),
    );
    return defer(() => merge(this.overdueCount, updatesInEachClub));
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

  /**
   * Returns the invoices for a season's memberships. Only changes since the last request are loaded, unless `full` is
   * set.
   */
  getMembershipInvoiceReport(filter: MembershipFilter, full = false): Promise<Invoice[] | false> {
    const { club } = this.clubs.getCurrentClub();
    const key = JSON.stringify([club, full, filter]);
    const pendingReport = this.pendingReports.get(key);
    if (pendingReport) return pendingReport;

    const report = this.loadMembershipReport(filter, full).finally(() => this.pendingReports.delete(key));
    this.pendingReports.set(key, report);
    return report;
  }

  private async loadMembershipReport(
    requestedFilter: MembershipFilter,
    full: boolean,
  ): Promise<Invoice[] | false> {
    const isConnected = await this.requests.isConnected();
    if (!isConnected) return false;

    const { userAccountIds, ...seasonFilter } = requestedFilter;
    const cacheKey = JSON.stringify(seasonFilter);
    // If the list of all members is already cached, only its changes are requested.
    const isCached = !!this.cachedReports.value?.has(cacheKey);
    const filter = isCached ? seasonFilter : requestedFilter;
    // Coaches only get the invoices of their own members. Their list can't be cached, because a new member also brings
    // older invoices.
    const isForAllMembers = isCached || !userAccountIds;
    const canBeCached = this.rights().canManagePayments && isForAllMembers;
    const cachedReport = canBeCached && !full ? this.cachedReports.value?.get(cacheKey) : undefined;
    const request = this.socket.request('getMembershipInvoiceReport', {
      ...filter,
      ...(cachedReport && { syncTimestamp: cachedReport.lastEditedTimestamp }),
    });
    const answer = await this.requests.falseOnError(request);
    if (!answer) return false;

    const report = updatedReport(cachedReport, answer.stripeInvoices);
    if (canBeCached) {
      this.cacheReport(cacheKey, report);
    }
    return [...report.invoices];
  }

  private cacheReport(cacheKey: string, report: CachedReport): void {
    const reports = this.cachedReports.value;
    if (reports) {
      reports.set(cacheKey, report);
    } else {
      this.cachedReports.next(new Map([[cacheKey, report]]));
    }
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

  getTreasurerTicketSummary(filter: SummaryFilter): Promise<EventFeeSummary[] | false> {
    return this.requestTreasurerSummary('treasurerTicketSummary', filter);
  }

  getMatchFeeTreasurerSummary(filter: SummaryFilter): Promise<EventFeeSummary[] | false> {
    return this.requestTreasurerSummary('treasurerMatchFeeSummary', filter);
  }

  async getManagerTicketSummary(
    contactLabelIds: number[],
    clubSeasonId: number,
    eventType: Request<'managerTicketSummary'>['eventType'],
  ): Promise<EventFeeSummary[] | false> {
    const fields = { clubSeasonId, limit: -1, getLite: true, contactLabelIds, eventType } as const;
    const request = this.socket.request('managerTicketSummary', fields);
    const answer = await this.requests.toastOnError(
      request,
      this.requests.prefixErrorWith(requiredProductsErrorKey),
    );
    return answer ? (answer.summary ?? []) : false;
  }

  async managerMatchFeeSummary(
    teamIds: (number | null | undefined)[],
    clubSeasonId: number,
  ): Promise<EventFeeSummary[] | false> {
    const contactLabelIds = teamIds.filter((id): id is number => !!id);
    const fields = { clubSeasonId, limit: -1, getLite: true, contactLabelIds } as const;
    const request = this.socket.request('managerMatchFeeSummary', fields);
    const answer = await this.requests.toastOnError(
      request,
      this.requests.prefixErrorWith(requiredProductsErrorKey),
    );
    return answer ? (answer.summary ?? []) : false;
  }

  /** Clears the cached lists of payments after a change, and counts the user's due payments again. */
  refreshInvoices(): void {
    this.clearCachedInvoices();
    const hasCountedBefore = this.overdueCount.value !== undefined;
    if (hasCountedBefore) {
      void this.refreshOverdueCount(true);
    }
  }

  private clearCachedInvoices(): void {
    this.requests.clearCache('getPaymentsDue', 'getEventInvoiceSummary', 'getUsersHaveProduct');
    this.invoiceChangesSubject.next();
  }

  /** Whether real payments are made. */
  private get livemode(): boolean {
    return this.stripeKeys.checkLiveMode();
  }

  private get currentUserId(): number {
    return this.account.getCurrentUser().userAccountId;
  }

  /** The fields of a request that say whose payments are meant. */
  private payerFields(payerIds: number | number[]): WhoPays {
    if (Array.isArray(payerIds)) return { userAccountIds: payerIds };
    return payerIds ? { targetUserAccountId: payerIds } : { userAccountIds: [this.currentUserId] };
  }

  /**
   * Sends a request that changes invoices. If it fails, it shows a message and returns false. All lists are loaded again
   * in any case, because the server may have made the change nevertheless.
   */
  private async sendChange<M extends ChangeMethod>(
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

  private async requestUnpaidInvoices(payerIds: number | number[]): Promise<Invoice[]> {
    const force = true;
    const answer = await this.requestPaymentsDue(payerIds, force);
    return answer.paymentsDue;
  }

  private async requestPaidInvoices(payerId: number): Promise<Invoice[]> {
    const fields = { productTypeKeys: [], ...this.payerFields(payerId) };
    const answer = await this.socket.request('getPaymentHistory', fields);
    return answer.stripeInvoices;
  }

  private async requestEventInvoices(eventFixtureId: number): Promise<Invoice[]> {
    const fields = { livemode: this.livemode, eventFixtureId };
    const answer = await this.socket.request('allEventFixtureInvoices', fields);
    return answer.stripeInvoices;
  }

  /** No payments are needed for automated browsers, or in the club of Brivel's support team. */
  private hasPayments(): boolean {
    const { club, addressBookId } = this.clubs.getCurrentClub();
    return !this.publishing.showPuppet() && addressBookId > 0 && club !== SUPPORT_CLUB;
  }

  private requestPaymentsDue(payerIds: number | number[], force: boolean): Promise<Reply<'getPaymentsDue'>> {
    const payerFields = this.payerFields(payerIds);
    const fields = { livemode: this.livemode, ...payerFields };
    const cacheKey = JSON.stringify(payerFields);
    return this.requests.requestCached('getPaymentsDue', fields, cacheKey, force ? 0 : SHORT_CACHE_MS);
  }

  private async refreshOverdueCount(force: boolean): Promise<void> {
    const isSignedIn = this.currentUserId > 0;
    if (!this.hasPayments() || !isSignedIn) return;

    const answer = await this.requests.falseOnError(this.requestPaymentsDue(CURRENT_USER, force));
    if (answer) {
      await this.updateOverdueCount(answer.paymentsDue);
    }
  }

  private async updateOverdueCount(paymentsDue: Invoice[]): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const usesAutoPay = await this.settlement.loadAutoPayData(club, paymentsDue);
    const hasClubChanged = this.clubs.getCurrentClub().club !== club.club;
    if (hasClubChanged) return;

    const overdueInvoices = paymentsDue.filter((invoice) => {
      const isLate = isOwed(invoice) && invoice.paymentDueTimestamp < Date.now();
      const isPaidMonthly = usesAutoPay && this.settlement.isAutoPayable(invoice, club);
      return isLate && !isPaymentExpected(invoice) && !isPaidMonthly;
    });
    this.overdueCount.next(overdueInvoices.length);
  }

  private async requestTreasurerSummary(
    method: 'treasurerTicketSummary' | 'treasurerMatchFeeSummary',
    { contactLabelIds, ...otherFilters }: SummaryFilter,
  ): Promise<EventFeeSummary[] | false> {
    const isConnected = await this.requests.isConnected();
    if (!isConnected) return false;

    const fields = { ...otherFilters, ...(contactLabelIds && { contactLabelIds }) };
    const answer = await this.requests.falseOnError(this.socket.request(method, fields));
    return answer ? (answer.summary ?? []) : false;
  }
}

/** With more members than this, the whole list is requested, because it can be cached. */
const MAX_REQUESTED_MEMBERS = 200;

/** The part of a filter that limits a report to these members. */
export function filterForMembers(members: readonly Pick<Contact, 'userAccountId'>[]): {
  userAccountIds?: number[];
} {
  if (members.length > MAX_REQUESTED_MEMBERS) return {};
  return { userAccountIds: members.map(({ userAccountId }) => userAccountId) };
}

/** Applies the changed invoices to a report, or creates a new report from them. */
function updatedReport(report: CachedReport | undefined, changedInvoices: Invoice[]): CachedReport {
  const invoices = report ? mergeInvoiceChanges(report.invoices, changedInvoices) : changedInvoices;
  // These times come from the server. If the clock of the device is fast, its own time would miss later payments.
  let lastEditedTimestamp = report?.lastEditedTimestamp ?? -1;
  for (const { editedTimestamp } of changedInvoices) {
    lastEditedTimestamp = Math.max(lastEditedTimestamp, editedTimestamp);
  }
  return { invoices, lastEditedTimestamp };
}

/**
 * Finds out from a list of invoices whether the server has made a change although its answer got lost. Without this, the
 * user might repeat the change.
 */
interface ResultLookup<M extends ChangeMethod> {
  loadInvoices: () => Promise<Invoice[]>;
  /** Returns what the lost answer contained, or undefined if the server hasn't made the change. */
  findResult: (invoices: Invoice[]) => Reply<M> | undefined | Promise<Reply<M> | undefined>;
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

/**
 * Identifies the error message of a request, so that a second attempt can remove it. The second attempt may have another
 * due date or other previous amounts, so these are left out.
 */
function errorMessageId<M extends ChangeMethod>(method: M, fields: Request<M>): string {
  const changingFields = ['paymentDueDate', 'before'];
  return method + JSON.stringify(fields, (name, value) => (changingFields.includes(name) ? 0 : value));
}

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

const EMPTY_EVENT_SUMMARY: EventInvoiceSummary = {
  paidUserAccountIds: [],
  paidInvoices: [],
  owingUserAccountIds: [],
  owingInvoices: [],
};
