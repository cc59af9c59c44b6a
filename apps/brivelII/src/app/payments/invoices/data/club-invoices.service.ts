import { inject, Injectable } from '@angular/core';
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
import { MoneyRequestsService, noRequired, SHARED } from '../../products/data/money-requests.service';
import { refused } from '../../products/data/told-as';
import { mergeInvoiceChanges } from './merged-invoices';
import { SettlementService } from './settlement.service';

/** The fields of a request without `livemode`, which this service adds. */
type WithoutLivemode<Fields> = Omit<Fields, 'livemode'>;

interface CachedReport {
  invoices: Invoice[];
  /** When the latest of these invoices was changed. */
  lastEditedTimestamp: number;
}

const CHANGES_DEBOUNCE_MS = 500;
/** The shortest time between two reloads, because a treasurer may create many invoices in a row. */
const MIN_REFRESH_INTERVAL_MS = 5000;
/** The delay before the due payments are counted, so that the club's home page loads first. */
const COUNT_DELAY_MS = 3000;
/** If there is no answer after this time, the app checks whether the server has done what was requested. */
const ANSWER_TIMEOUT_MS = 15_000;

/** Reads, creates and changes the invoices of members. */
@Injectable({ providedIn: 'root' })
export class ClubInvoicesService {
  private readonly requests = inject(MoneyRequestsService);
  private readonly wss = inject(WebsocketService);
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
  /** The same, but only once for several changes in a row. */
  readonly debouncedInvoiceChanges = this.invoiceChangesSubject.pipe(debounceTime(CHANGES_DEBOUNCE_MS));
  private readonly overdueCount = this.clubs.createClubState<number>();
  private readonly cachedReports = this.clubs.createClubState<Map<string, CachedReport>>();
  /** The ids of invoices that were created here and whose answer has arrived. */
  private readonly createdInvoiceIds = new Set<number>();
  private readonly pendingReports = new Map<string, Promise<Invoice[] | false>>();

  constructor() {
    merge(this.wss.pushes('invoicesChanged'), this.wss.reconnected)
      .pipe(throttleTime(MIN_REFRESH_INTERVAL_MS, asyncScheduler, { leading: true, trailing: true }))
      .subscribe(() => this.refreshInvoices());
  }

  /**
   * Creates invoices for a member or for the user. Returns false if the server refuses or the result is unknown, which
   * shows a message.
   */
  async createInvoices(request: CreateInvoicesRequest): Promise<Invoice[] | false> {
    const asked = Date.now();
    const answer = await this.sendChange(
      'createInvoices',
      { ...request, livemode: this.livemode },
      undefined,
      {
        loadInvoices: () => this.requestUnpaidInvoices(request.targetUserAccountId),
        findResult: (due) => {
          const isNew = ({ stripeInvoiceId, creatorId, createdTimestamp }: Invoice) =>
            creatorId === this.currentUserId &&
            createdTimestamp > asked - MAX_CLOCK_DIFFERENCE_MS &&
            !this.createdInvoiceIds.has(stripeInvoiceId);
          const stripeInvoices = due.filter(
            (invoice) => isNew(invoice) && hasRequestedItems(invoice, request),
          );
          return stripeInvoices.length ? { stripeInvoices } : undefined;
        },
      },
    );
    for (const { stripeInvoiceId } of answer ? answer.stripeInvoices : []) {
      this.createdInvoiceIds.add(stripeInvoiceId);
    }
    return answer && answer.stripeInvoices;
  }

  async allEventFixtureInvoices(eventFixtureId: number): Promise<Invoice[] | false> {
    return this.requests.told(this.requestEventInvoices(eventFixtureId));
  }

  /** Creates invoices for memberships. Returns all of these members' invoices for them, including older ones. */
  async confirmMembership(
    request: WithoutLivemode<Request<'confirmMembership'>>,
  ): Promise<Record<string, Invoice[]> | false> {
    const { confirmMembershipJson: wishes } = request;
    const fields = { ...request, livemode: this.livemode };
    const answer = await this.sendChange('confirmMembership', fields, undefined, {
      loadInvoices: () => this.requestUnpaidInvoices(wishes.map(({ userAccountId }) => userAccountId)),
      findResult: (due) => {
        const found = wishes.map((wish) => [wish.userAccountId, due.filter(isForFee(wish))] as const);
        return found.every(([, list]) => list.length) ? { invoices: Object.fromEntries(found) } : undefined;
      },
    });
    return answer && answer.invoices;
  }

  /**
   * Charges the players of a match. Returns false if the server refuses or the result is unknown, which shows a
   * message.
   */
  async confirmMatchFees(
    request: WithoutLivemode<Request<'confirmMatchFees'>>,
  ): Promise<Reply<'confirmMatchFees'> | false> {
    const fields = { ...request, livemode: this.livemode };
    return this.sendChange('confirmMatchFees', fields, undefined, this.feesLookup(fields));
  }

  /** The same for events that aren't matches. */
  async confirmTickets(
    request: WithoutLivemode<Request<'confirmFees'>>,
  ): Promise<Reply<'confirmFees'> | false> {
    const fields = { ...request, livemode: this.livemode };
    return this.sendChange('confirmFees', fields, undefined, this.feesLookup(fields));
  }

  private feesLookup({
    eventFixtureId,
    confirmFeesJson,
  }: Request<'confirmFees'>): ResultLookup<'confirmFees' | 'confirmMatchFees'> {
    return {
      loadInvoices: () => this.requestEventInvoices(eventFixtureId),
      findResult: (stripeInvoices) =>
        confirmFeesJson.every((fee) => stripeInvoices.some(isForFee(fee))) ? { stripeInvoices } : undefined,
    };
  }

  /** Returns the fee for each person at an event, by their id, or false if the request fails. */
  async getPredictedMatchFeeProducts(
    request: Request<'getPredictedMatchFeeProducts'>,
  ): Promise<Record<string, Price> | false> {
    const answer = await this.requests.told(this.wss.request('getPredictedMatchFeeProducts', request));
    return answer && answer.predictedProducts;
  }

  async transferInvoicesProduct(
    request: WithoutLivemode<Request<'transferInvoicesProduct'>>,
  ): Promise<Invoice[] | false> {
    const answer = await this.sendChange('transferInvoicesProduct', { ...request, livemode: this.livemode });
    return answer && answer.updatedInvoices;
  }

  async editInvoice(request: Request<'editInvoice'>): Promise<Invoice | false> {
    const answer = await this.sendChange('editInvoice', request);
    return answer && answer.updatedInvoice;
  }

  /** Deletes an invoice, and returns its id. */
  async deleteStripeInvoice(
    invoice: Pick<Invoice, 'stripeInvoiceId' | 'amount' | 'amountCash'>,
  ): Promise<number | false> {
    const { stripeInvoiceId } = invoice;
    const answer = await this.sendChange('deleteStripeInvoice', {
      stripeInvoiceId,
      before: displayedAmounts(invoice),
    });
    if (!answer) return false;
    for (const report of this.cachedReports.value?.values() ?? []) {
      report.invoices = report.invoices.filter((invoice) => invoice.stripeInvoiceId !== stripeInvoiceId);
    }
    return answer.deletedStripeInvoiceId;
  }

  async clearPayment(stripeInvoiceId: number): Promise<Invoice | false> {
    const answer = await this.sendChange(
      'clearPaymentData',
      { stripeInvoiceId },
      this.requests.after(noRequired),
    );
    return answer && answer.stripeInvoice;
  }

  async markCashPayment(taken: Request<'markCashPayment'>, payer: number): Promise<Invoice | false> {
    const traces = this.paymentLookup(taken, payer, 'CASH', (markedPaid) => ({ markedPaid }));
    const answer = await this.sendChange('markCashPayment', taken, this.requests.after(noRequired), traces);
    return answer && answer.markedPaid;
  }

  async paidByPOS(taken: Request<'paidByPOS'>, payer: number): Promise<Invoice | false> {
    const traces = this.paymentLookup(taken, payer, 'POS', (stripeInvoice) => ({ stripeInvoice }));
    const answer = await this.sendChange('paidByPOS', taken, this.requests.after(noRequired), traces);
    return answer && answer.stripeInvoice;
  }

  async paidByBACS(taken: Request<'paidByBACS'>, payer: number): Promise<Invoice | false> {
    const traces = this.paymentLookup(taken, payer, 'BACS', (stripeInvoice) => ({ stripeInvoice }));
    const answer = await this.sendChange('paidByBACS', taken, this.requests.after(noRequired), traces);
    return answer && answer.stripeInvoice;
  }

  private paymentLookup<Answer>(
    { stripeInvoiceId }: Request<'markCashPayment'>,
    payer: number,
    type: Invoice['paymentType'],
    answer: (invoice: Invoice) => Answer,
  ) {
    return {
      loadInvoices: () => this.requestPaidInvoices(payer),
      findResult: (paid: Invoice[]) => {
        const taken = paid.find((one) => one.stripeInvoiceId === stripeInvoiceId && one.paymentType === type);
        return taken && answer(taken);
      },
    };
  }

  /** Subtracts an amount from an invoice. This can be a credit, or the money from another invoice. */
  async applyCreditNote(
    request: Request<'recordPartPayment'>,
    before?: Invoice,
  ): Promise<Reply<'recordPartPayment'> | false> {
    const asked = Date.now();
    const fields = { ...request, ...(before && { before: displayedAmounts(before) }) };
    return this.sendChange('recordPartPayment', fields, undefined, {
      loadInvoices: () =>
        this.requestUnpaidInvoices(before?.userAccountId ?? request.targetUserAccountId ?? 0),
      findResult: (due) => {
        const isSame = ({ stripeInvoiceId, amount, notes, createdTimestamp }: Invoice) =>
          before
            ? stripeInvoiceId === before.stripeInvoiceId
            : amount === request.amount &&
              notes === request.notes &&
              createdTimestamp > asked - MAX_CLOCK_DIFFERENCE_MS;
        const now = due.find(isSame);
        // If the credit covers the whole invoice, it is no longer due.
        if (!before || now) return now && now.amount !== before?.amount ? { stripeInvoice: now } : undefined;
        return this.findInvoiceSettledByCredit(request, before);
      },
    });
  }

  /**
   * Checks whether the invoice was really settled by this credit, because somebody else may have changed it at the same
   * time.
   */
  private async findInvoiceSettledByCredit(
    { existingStripeInvoiceId, notes }: Request<'recordPartPayment'>,
    { stripeInvoiceId, userAccountId }: Invoice,
  ): Promise<Reply<'recordPartPayment'> | undefined> {
    const paid = await this.requests.quietly(this.requestPaidInvoices(userAccountId));
    const stripeInvoice = (paid || []).find(
      (invoice) =>
        invoice.stripeInvoiceId === stripeInvoiceId &&
        (invoice.paymentType === 'CREDIT' || existingStripeInvoiceId > 0) &&
        !!invoice.notes?.includes(notes),
    );
    return stripeInvoice && { stripeInvoice };
  }

  /** Records that the member has received what they ordered, and who gave it to them. */
  async markAsFulfilled(stripeInvoiceId: number, targetUserAccountId: number): Promise<Invoice | false> {
    const fields = { stripeInvoiceId, targetUserAccountId };
    const answer = await this.sendChange('invoiceFulfilled', fields, this.requests.after(noRequired));
    return answer && answer.stripeInvoice;
  }

  async getDeferredBalances(userAccountIds: number[]): Promise<DeferredBalance[] | false> {
    const answer = await this.requests.told(this.wss.request('deferredBalances', { userAccountIds }));
    return answer && answer.deferredBalances;
  }

  /** Sends an email. Members without an email address are skipped, which counts as a success. */
  async sendEmail(mail: TemplateMail): Promise<'success' | false> {
    if (!mail.email && !mail.targetUserAccountId) return 'success';
    const answer = await this.requests.told(
      this.wss.request('cmSmartEmail', mail),
      this.requests.after(noRequired),
    );
    return answer && 'success';
  }

  /**
   * Returns the payments due of one member, several members, or by default the user. Returns false after a failed
   * request, which shows a message. Use `force` after a payment.
   */
  async getPaymentsDue(who: number | number[] = 0, force = false): Promise<Invoice[] | false> {
    if (!this.hasPayments()) return [];
    const answer = await this.requests.told(this.requestPaymentsDue(who, force));
    if (!answer) return false;
    if (!who || who === this.currentUserId) {
      void this.updateOverdueCount(answer.paymentsDue);
    }
    return answer.paymentsDue.filter((invoice) => !isForCancelledEvent(invoice));
  }

  /**
   * Returns the payments due of a member who is about to be deleted. Managers without access to payments get an empty
   * list.
   */
  async getPaymentsDueBeforeDeletion(who: number): Promise<Invoice[] | false> {
    return this.rights().noPayments ? [] : this.getPaymentsDue(who);
  }

  /** Returns the past payments of members, for some types of products or, with an empty list, for all. */
  async getPaymentsHistory(
    who: number | number[],
    productTypeKeys: ProductTypeRecord['key'][],
  ): Promise<Reply<'getPaymentHistory'> | false> {
    return this.requests.told(
      this.wss.request('getPaymentHistory', { productTypeKeys, ...this.payerFields(who) }),
    );
  }

  /** Emits how many payments of the user are overdue, or undefined until that is known. */
  getPaymentsDueCount(refresh = false): Observable<number | undefined> {
    const counting = this.clubs.currentClubChanges.pipe(
      switchMap(() => timer(refresh ? 0 : COUNT_DELAY_MS)),
      tap(() => void this.refreshOverdueCount(refresh)),
      ignoreElements(),
    );
    return defer(() => merge(this.overdueCount, counting));
  }

  /** Returns the invoices for a treasurer's report. Returns false offline, or if the request fails. */
  async getInvoiceReport(filter: InvoiceFilter): Promise<Invoice[] | false> {
    if (!(await this.requests.isConnected())) return false;
    const method = filter.deferredCollections ? 'deferredCollections' : 'invoiceReport';
    const answer = await this.requests.quietly(this.wss.request(method, filter));
    return answer && answer.stripeInvoices;
  }

  async getOutstandingFees(clubSeasonId: number): Promise<OutstandingFees | false> {
    if (!(await this.requests.isConnected())) return false;
    return this.requests.quietly(this.wss.request('getOutstandingFees', { clubSeasonId }));
  }

  /**
   * Returns the invoices for a season's memberships. Only changes since the last request are loaded, unless `full` is
   * set.
   */
  getMembershipInvoiceReport(filter: MembershipFilter, full = false): Promise<Invoice[] | false> {
    const { club } = this.clubs.getCurrentClub();
    const key = JSON.stringify([club, full, filter]);
    const running = this.pendingReports.get(key);
    if (running) return running;

    const report = this.loadMembershipReport(filter, full).finally(() => this.pendingReports.delete(key));
    this.pendingReports.set(key, report);
    return report;
  }

  /** Returns the invoices and payments for an event. After a failed request, it returns false and shows a message. */
  async getEventInvoiceSummary(
    eventFixtureId: number,
    refresh = false,
  ): Promise<EventInvoiceSummary[] | false> {
    const fields = { eventFixtureId, refresh };
    const request = this.requests.shared(
      'getEventInvoiceSummary',
      fields,
      eventFixtureId,
      refresh ? 0 : SHARED,
    );
    const answer = await this.requests.told(request);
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
    const answer = await this.requests.told(
      this.wss.request('managerTicketSummary', fields),
      this.requests.after(noRequired),
    );
    return answer && (answer.summary ?? []);
  }

  async managerMatchFeeSummary(
    teams: (number | null | undefined)[],
    clubSeasonId: number,
  ): Promise<EventFeeSummary[] | false> {
    const contactLabelIds = teams.filter((id): id is number => !!id);
    const fields = { clubSeasonId, limit: -1, getLite: true, contactLabelIds } as const;
    const request = this.wss.request('managerMatchFeeSummary', fields);
    const answer = await this.requests.told(request, this.requests.after(noRequired));
    return answer && (answer.summary ?? []);
  }

  /** Clears the cached lists of payments after a change, and counts the user's due payments again. */
  refreshInvoices(): void {
    this.clearCachedInvoices();
    if (this.overdueCount.value !== undefined) {
      void this.refreshOverdueCount(true);
    }
  }

  private clearCachedInvoices(): void {
    this.requests.forget('getPaymentsDue', 'getEventInvoiceSummary', 'getUsersHaveProduct');
    this.invoiceChangesSubject.next();
  }

  /** Whether real payments are made. */
  private get livemode(): boolean {
    return this.stripeKeys.checkLiveMode();
  }

  private get currentUserId(): number {
    return this.account.getCurrentUser().userAccountId;
  }

  private payerFields(who: number | number[]): WhoPays {
    if (Array.isArray(who)) return { userAccountIds: who };
    return who ? { targetUserAccountId: who } : { userAccountIds: [this.currentUserId] };
  }

  /**
   * Sends a request that changes invoices. All lists are loaded again in any case, because the server may have done it
   * even if the request failed.
   */
  private async sendChange<M extends ChangeMethod>(
    method: M,
    fields: Request<M>,
    words?: (message: string) => string,
    traces?: ResultLookup<M>,
  ): Promise<Reply<M> | false> {
    // A second attempt can have another time or amount, but it still counts as the same request.
    const isOther = (name: string) => name === 'paymentDueDate' || name === 'before';
    const what = method + JSON.stringify(fields, (name, value) => (isOther(name) ? 0 : value));
    this.requests.triedAgain(what);
    this.requests.triedAgain(refused);
    const request = this.wss.request(method, fields).catch(async (error: unknown) => {
      const isLost = error instanceof RequestError && error.reason === 'lost';
      const found = isLost && traces && (await this.lookUpResult(traces));
      if (!found) throw error;
      return found;
    });
    const first = traces ? firstValueFrom(race(request, this.watchForResult(traces))) : request;
    const answer = await this.requests.told(first, words, what);
    this.clearCachedInvoices();
    return answer;
  }

  /** Emits the result if the server has done what was requested, even if its answer got lost. */
  private watchForResult<M extends ChangeMethod>(traces: ResultLookup<M>): Observable<Reply<M>> {
    return timer(ANSWER_TIMEOUT_MS, ANSWER_TIMEOUT_MS).pipe(
      exhaustMap(() => this.lookUpResult(traces)),
      filter((found) => found !== undefined),
    );
  }

  private async lookUpResult<M extends ChangeMethod>({
    loadInvoices,
    findResult,
  }: ResultLookup<M>): Promise<Reply<M> | undefined> {
    const invoices = await this.requests.quietly(loadInvoices());
    return invoices ? findResult(invoices) : undefined;
  }

  private async requestUnpaidInvoices(payer: number | number[]): Promise<Invoice[]> {
    return (await this.requestPaymentsDue(payer, true)).paymentsDue;
  }

  private async requestPaidInvoices(payer: number): Promise<Invoice[]> {
    const fields = { productTypeKeys: [], ...this.payerFields(payer) };
    return (await this.wss.request('getPaymentHistory', fields)).stripeInvoices;
  }

  private async requestEventInvoices(eventFixtureId: number): Promise<Invoice[]> {
    const fields = { livemode: this.livemode, eventFixtureId };
    return (await this.wss.request('allEventFixtureInvoices', fields)).stripeInvoices;
  }

  /** No payments are needed for automated browsers, or in the club of Brivel's support team. */
  private hasPayments(): boolean {
    const { club, addressBookId } = this.clubs.getCurrentClub();
    return !this.publishing.showPuppet() && addressBookId > 0 && club !== SUPPORT_CLUB;
  }

  private requestPaymentsDue(who: number | number[], force: boolean): Promise<Reply<'getPaymentsDue'>> {
    const payers = this.payerFields(who);
    const fields = { livemode: this.livemode, ...payers };
    return this.requests.shared('getPaymentsDue', fields, JSON.stringify(payers), force ? 0 : SHARED);
  }

  private async refreshOverdueCount(force: boolean): Promise<void> {
    if (!this.hasPayments() || !(this.currentUserId > 0)) return;
    const answer = await this.requests.quietly(this.requestPaymentsDue(0, force));
    if (answer) {
      await this.updateOverdueCount(answer.paymentsDue);
    }
  }

  private async updateOverdueCount(paymentsDue: Invoice[]): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const takesPart = await this.settlement.loadAutoPayData(club, paymentsDue);
    if (this.clubs.getCurrentClub().club !== club.club) return;
    const late = paymentsDue.filter(
      (invoice) =>
        isOwed(invoice) &&
        invoice.paymentDueTimestamp < Date.now() &&
        !isPaymentExpected(invoice) &&
        !(takesPart && this.settlement.isAutoPayable(invoice, club)),
    );
    this.overdueCount.next(late.length);
  }

  private async loadMembershipReport(asked: MembershipFilter, full: boolean): Promise<Invoice[] | false> {
    if (!(await this.requests.isConnected())) return false;

    const { userAccountIds, ...season } = asked;
    const key = JSON.stringify(season);
    // If the whole list is already cached, only its changes are requested.
    const filter = this.cachedReports.value?.has(key) ? season : asked;
    // Coaches only get the invoices of their own members. Their list can't be cached, because a new member also brings
    // older invoices.
    const isWhole = this.rights().canManagePayments && !(userAccountIds && filter === asked);
    const before = full || !isWhole ? undefined : this.cachedReports.value?.get(key);
    const answer = await this.requests.quietly(
      this.wss.request('getMembershipInvoiceReport', {
        ...filter,
        ...(before && { syncTimestamp: before.lastEditedTimestamp }),
      }),
    );
    if (!answer) return false;

    const invoices = before
      ? mergeInvoiceChanges(before.invoices, answer.stripeInvoices)
      : answer.stripeInvoices;
    const reports = this.cachedReports.value ?? new Map<string, CachedReport>();
    // Uses the server's time. If the clock of the device is fast, it would miss later payments.
    const edited = answer.stripeInvoices.reduce(
      (latest, { editedTimestamp }) => Math.max(latest, editedTimestamp),
      before?.lastEditedTimestamp ?? -1,
    );
    if (isWhole) {
      reports.set(key, { invoices, lastEditedTimestamp: edited });
    }
    if (!this.cachedReports.value) {
      this.cachedReports.next(reports);
    }
    return [...invoices];
  }

  private async requestTreasurerSummary(
    method: 'treasurerTicketSummary' | 'treasurerMatchFeeSummary',
    { contactLabelIds, ...filter }: SummaryFilter,
  ): Promise<EventFeeSummary[] | false> {
    if (!(await this.requests.isConnected())) return false;
    const fields = { ...filter, ...(contactLabelIds && { contactLabelIds }) };
    const answer = await this.requests.quietly(this.wss.request(method, fields));
    return answer && (answer.summary ?? []);
  }
}

/** With more members than this, the whole list is requested, because it can be cached. */
const MAX_REQUESTED_MEMBERS = 200;

/** The filter for the invoices of these members. */
export const filterForMembers = (members: readonly Pick<Contact, 'userAccountId'>[]) =>
  members.length <= MAX_REQUESTED_MEMBERS
    ? { userAccountIds: members.map(({ userAccountId }) => userAccountId) }
    : {};

/**
 * Finds out from the list of invoices whether the server has done something after its answer got lost. Otherwise, it
 * might be done twice.
 */
interface ResultLookup<M extends ChangeMethod> {
  loadInvoices: () => Promise<Invoice[]>;
  findResult: (invoices: Invoice[]) => Reply<M> | undefined | Promise<Reply<M> | undefined>;
}

/** The largest expected difference between the clocks of the device and the server. */
const MAX_CLOCK_DIFFERENCE_MS = 120_000;

const hasRequestedItems = (
  { stripeInvoiceItems: items }: Invoice,
  { invoiceItems }: CreateInvoicesRequest,
): boolean =>
  items.length === invoiceItems.length &&
  invoiceItems.every(
    (asked, at) => !!items[at] && matchesFee(items[at], asked) && items[at].notes === asked.notes,
  );

interface RequestedFee {
  userAccountId: number;
  stripeInvoiceProductId: number;
}

const matchesFee = ({ userAccountId, stripeInvoiceProduct: price }: InvoiceItem, fee: RequestedFee) =>
  userAccountId === fee.userAccountId && price.stripeInvoiceProductId === fee.stripeInvoiceProductId;

const isForFee =
  (fee: RequestedFee) =>
  ({ stripeInvoiceItems }: Invoice) =>
    stripeInvoiceItems.some((item) => matchesFee(item, fee));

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
