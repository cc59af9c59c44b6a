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
import { mergedInvoices } from './merged-invoices';
import { SettlementService } from './settlement.service';

/** The fields of a request without `livemode`, which this service adds. */
type Without<Fields> = Omit<Fields, 'livemode'>;

interface KeptReport {
  invoices: Invoice[];
  /** When the latest of these invoices was changed. */
  edited: number;
}

const SETTLED = 500;
/** The shortest time between two reloads, because a treasurer may create many invoices in a row. */
const CALM = 5000;
/** The delay before the due payments are counted, so that the club's home page loads first. */
const COUNT_AFTER = 3000;
/** If there is no answer after this time, the app checks whether the server has done what was requested. */
const DOUBT = 15_000;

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

  private readonly written = new Subject<void>();
  /**
   * Emits when an invoice was created, paid or changed, on this device or elsewhere. Lists of invoices then have to be
   * loaded again.
   */
  readonly invoicesWritten = this.written.asObservable();
  /** The same, but only once for several changes in a row. */
  readonly invoicesSettled = this.written.pipe(debounceTime(SETTLED));
  private readonly dueCount = this.clubs.createClubState<number>();
  private readonly reports = this.clubs.createClubState<Map<string, KeptReport>>();
  /** The ids of invoices that were created here and whose answer has arrived. */
  private readonly made = new Set<number>();
  private readonly runningReports = new Map<string, Promise<Invoice[] | false>>();

  constructor() {
    merge(this.wss.pushes('invoicesChanged'), this.wss.reconnected)
      .pipe(throttleTime(CALM, asyncScheduler, { leading: true, trailing: true }))
      .subscribe(() => this.invoicesChanged());
  }

  /**
   * Creates invoices for a member or for the user. Returns false if the server refuses or the result is unknown, which
   * shows a message.
   */
  async createInvoices(request: CreateInvoicesRequest): Promise<Invoice[] | false> {
    const asked = Date.now();
    const answer = await this.write('createInvoices', { ...request, livemode: this.livemode }, undefined, {
      ask: () => this.askDueOf(request.targetUserAccountId),
      find: (due) => {
        const isNew = ({ stripeInvoiceId, creatorId, createdTimestamp }: Invoice) =>
          creatorId === this.ownId && createdTimestamp > asked - SKEW && !this.made.has(stripeInvoiceId);
        const stripeInvoices = due.filter((invoice) => isNew(invoice) && isAsked(invoice, request));
        return stripeInvoices.length ? { stripeInvoices } : undefined;
      },
    });
    for (const { stripeInvoiceId } of answer ? answer.stripeInvoices : []) {
      this.made.add(stripeInvoiceId);
    }
    return answer && answer.stripeInvoices;
  }

  async allEventFixtureInvoices(eventFixtureId: number): Promise<Invoice[] | false> {
    return this.requests.told(this.askInvoicesOf(eventFixtureId));
  }

  /** Creates invoices for memberships. Returns all of these members' invoices for them, including older ones. */
  async confirmMembership(
    request: Without<Request<'confirmMembership'>>,
  ): Promise<Record<string, Invoice[]> | false> {
    const { confirmMembershipJson: wishes } = request;
    const fields = { ...request, livemode: this.livemode };
    const answer = await this.write('confirmMembership', fields, undefined, {
      ask: () => this.askDueOf(wishes.map(({ userAccountId }) => userAccountId)),
      find: (due) => {
        const found = wishes.map((wish) => [wish.userAccountId, due.filter(isAskedFor(wish))] as const);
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
    request: Without<Request<'confirmMatchFees'>>,
  ): Promise<Reply<'confirmMatchFees'> | false> {
    const fields = { ...request, livemode: this.livemode };
    return this.write('confirmMatchFees', fields, undefined, this.tracesOf(fields));
  }

  /** The same for events that aren't matches. */
  async confirmTickets(request: Without<Request<'confirmFees'>>): Promise<Reply<'confirmFees'> | false> {
    const fields = { ...request, livemode: this.livemode };
    return this.write('confirmFees', fields, undefined, this.tracesOf(fields));
  }

  private tracesOf({
    eventFixtureId,
    confirmFeesJson,
  }: Request<'confirmFees'>): Traces<'confirmFees' | 'confirmMatchFees'> {
    return {
      ask: () => this.askInvoicesOf(eventFixtureId),
      find: (stripeInvoices) =>
        confirmFeesJson.every((fee) => stripeInvoices.some(isAskedFor(fee))) ? { stripeInvoices } : undefined,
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
    request: Without<Request<'transferInvoicesProduct'>>,
  ): Promise<Invoice[] | false> {
    const answer = await this.write('transferInvoicesProduct', { ...request, livemode: this.livemode });
    return answer && answer.updatedInvoices;
  }

  async editInvoice(request: Request<'editInvoice'>): Promise<Invoice | false> {
    const answer = await this.write('editInvoice', request);
    return answer && answer.updatedInvoice;
  }

  /** Deletes an invoice, and returns its id. */
  async deleteStripeInvoice(
    invoice: Pick<Invoice, 'stripeInvoiceId' | 'amount' | 'amountCash'>,
  ): Promise<number | false> {
    const { stripeInvoiceId } = invoice;
    const answer = await this.write('deleteStripeInvoice', {
      stripeInvoiceId,
      before: displayedAmounts(invoice),
    });
    if (!answer) return false;
    for (const report of this.reports.value?.values() ?? []) {
      report.invoices = report.invoices.filter((invoice) => invoice.stripeInvoiceId !== stripeInvoiceId);
    }
    return answer.deletedStripeInvoiceId;
  }

  async clearPayment(stripeInvoiceId: number): Promise<Invoice | false> {
    const answer = await this.write('clearPaymentData', { stripeInvoiceId }, this.requests.after(noRequired));
    return answer && answer.stripeInvoice;
  }

  async markCashPayment(taken: Request<'markCashPayment'>, payer: number): Promise<Invoice | false> {
    const traces = this.tracesOfTaken(taken, payer, 'CASH', (markedPaid) => ({ markedPaid }));
    const answer = await this.write('markCashPayment', taken, this.requests.after(noRequired), traces);
    return answer && answer.markedPaid;
  }

  async paidByPOS(taken: Request<'paidByPOS'>, payer: number): Promise<Invoice | false> {
    const traces = this.tracesOfTaken(taken, payer, 'POS', (stripeInvoice) => ({ stripeInvoice }));
    const answer = await this.write('paidByPOS', taken, this.requests.after(noRequired), traces);
    return answer && answer.stripeInvoice;
  }

  async paidByBACS(taken: Request<'paidByBACS'>, payer: number): Promise<Invoice | false> {
    const traces = this.tracesOfTaken(taken, payer, 'BACS', (stripeInvoice) => ({ stripeInvoice }));
    const answer = await this.write('paidByBACS', taken, this.requests.after(noRequired), traces);
    return answer && answer.stripeInvoice;
  }

  private tracesOfTaken<Answer>(
    { stripeInvoiceId }: Request<'markCashPayment'>,
    payer: number,
    type: Invoice['paymentType'],
    answer: (invoice: Invoice) => Answer,
  ) {
    return {
      ask: () => this.askHistoryOf(payer),
      find: (paid: Invoice[]) => {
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
    return this.write('recordPartPayment', fields, undefined, {
      ask: () => this.askDueOf(before?.userAccountId ?? request.targetUserAccountId ?? 0),
      find: (due) => {
        const isSame = ({ stripeInvoiceId, amount, notes, createdTimestamp }: Invoice) =>
          before
            ? stripeInvoiceId === before.stripeInvoiceId
            : amount === request.amount && notes === request.notes && createdTimestamp > asked - SKEW;
        const now = due.find(isSame);
        // If the credit covers the whole invoice, it is no longer due.
        if (!before || now) return now && now.amount !== before?.amount ? { stripeInvoice: now } : undefined;
        return this.settledBy(request, before);
      },
    });
  }

  /**
   * Checks whether the invoice was really settled by this credit, because somebody else may have changed it at the same
   * time.
   */
  private async settledBy(
    { existingStripeInvoiceId, notes }: Request<'recordPartPayment'>,
    { stripeInvoiceId, userAccountId }: Invoice,
  ): Promise<Reply<'recordPartPayment'> | undefined> {
    const paid = await this.requests.quietly(this.askHistoryOf(userAccountId));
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
    const answer = await this.write('invoiceFulfilled', fields, this.requests.after(noRequired));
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
    const answer = await this.requests.told(this.askPaymentsDue(who, force));
    if (!answer) return false;
    if (!who || who === this.ownId) {
      void this.updatePaymentsDueCount(answer.paymentsDue);
    }
    return answer.paymentsDue.filter((invoice) => !isForCancelledEvent(invoice));
  }

  /**
   * Returns the payments due of a member who is about to be deleted. Managers without access to payments get an empty
   * list.
   */
  async getLeftUnpaid(who: number): Promise<Invoice[] | false> {
    return this.rights().noPayments ? [] : this.getPaymentsDue(who);
  }

  /** Returns the past payments of members, for some types of products or, with an empty list, for all. */
  async getPaymentsHistory(
    who: number | number[],
    productTypeKeys: ProductTypeRecord['key'][],
  ): Promise<Reply<'getPaymentHistory'> | false> {
    return this.requests.told(
      this.wss.request('getPaymentHistory', { productTypeKeys, ...this.whoPays(who) }),
    );
  }

  /** Emits how many payments of the user are overdue, or undefined until that is known. */
  getPaymentsDueCount(refresh = false): Observable<number | undefined> {
    const counting = this.clubs.currentClubChanges.pipe(
      switchMap(() => timer(refresh ? 0 : COUNT_AFTER)),
      tap(() => void this.countPaymentsDue(refresh)),
      ignoreElements(),
    );
    return defer(() => merge(this.dueCount, counting));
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
    const running = this.runningReports.get(key);
    if (running) return running;

    const report = this.readReport(filter, full).finally(() => this.runningReports.delete(key));
    this.runningReports.set(key, report);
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
    return answer.summary?.length ? answer.summary : [nothingInvoiced];
  }

  getTreasurerTicketSummary(filter: SummaryFilter): Promise<EventFeeSummary[] | false> {
    return this.treasurerSummary('treasurerTicketSummary', filter);
  }

  getMatchFeeTreasurerSummary(filter: SummaryFilter): Promise<EventFeeSummary[] | false> {
    return this.treasurerSummary('treasurerMatchFeeSummary', filter);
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
  invoicesChanged(): void {
    this.forgetInvoices();
    if (this.dueCount.value !== undefined) {
      void this.countPaymentsDue(true);
    }
  }

  private forgetInvoices(): void {
    this.requests.forget('getPaymentsDue', 'getEventInvoiceSummary', 'getUsersHaveProduct');
    this.written.next();
  }

  /** Whether real payments are made. */
  private get livemode(): boolean {
    return this.stripeKeys.checkLiveMode();
  }

  private get ownId(): number {
    return this.account.getCurrentUser().userAccountId;
  }

  private whoPays(who: number | number[]): WhoPays {
    if (Array.isArray(who)) return { userAccountIds: who };
    return who ? { targetUserAccountId: who } : { userAccountIds: [this.ownId] };
  }

  /**
   * Sends a request that changes invoices. All lists are loaded again in any case, because the server may have done it
   * even if the request failed.
   */
  private async write<M extends Writing>(
    method: M,
    fields: Request<M>,
    words?: (message: string) => string,
    traces?: Traces<M>,
  ): Promise<Reply<M> | false> {
    // A second attempt can have another time or amount, but it still counts as the same request.
    const isOther = (name: string) => name === 'paymentDueDate' || name === 'before';
    const what = method + JSON.stringify(fields, (name, value) => (isOther(name) ? 0 : value));
    this.requests.triedAgain(what);
    this.requests.triedAgain(refused);
    const request = this.wss.request(method, fields).catch(async (error: unknown) => {
      const isLost = error instanceof RequestError && error.reason === 'lost';
      const found = isLost && traces && (await this.lookUp(traces));
      if (!found) throw error;
      return found;
    });
    const first = traces ? firstValueFrom(race(request, this.seen(traces))) : request;
    const answer = await this.requests.told(first, words, what);
    this.forgetInvoices();
    return answer;
  }

  /** Emits the result if the server has done what was requested, even if its answer got lost. */
  private seen<M extends Writing>(traces: Traces<M>): Observable<Reply<M>> {
    return timer(DOUBT, DOUBT).pipe(
      exhaustMap(() => this.lookUp(traces)),
      filter((found) => found !== undefined),
    );
  }

  private async lookUp<M extends Writing>({ ask, find }: Traces<M>): Promise<Reply<M> | undefined> {
    const invoices = await this.requests.quietly(ask());
    return invoices ? find(invoices) : undefined;
  }

  private async askDueOf(payer: number | number[]): Promise<Invoice[]> {
    return (await this.askPaymentsDue(payer, true)).paymentsDue;
  }

  private async askHistoryOf(payer: number): Promise<Invoice[]> {
    const fields = { productTypeKeys: [], ...this.whoPays(payer) };
    return (await this.wss.request('getPaymentHistory', fields)).stripeInvoices;
  }

  private async askInvoicesOf(eventFixtureId: number): Promise<Invoice[]> {
    const fields = { livemode: this.livemode, eventFixtureId };
    return (await this.wss.request('allEventFixtureInvoices', fields)).stripeInvoices;
  }

  /** No payments are needed for automated browsers, or in the club of Brivel's support team. */
  private hasPayments(): boolean {
    const { club, addressBookId } = this.clubs.getCurrentClub();
    return !this.publishing.showPuppet() && addressBookId > 0 && club !== SUPPORT_CLUB;
  }

  private askPaymentsDue(who: number | number[], force: boolean): Promise<Reply<'getPaymentsDue'>> {
    const payers = this.whoPays(who);
    const fields = { livemode: this.livemode, ...payers };
    return this.requests.shared('getPaymentsDue', fields, JSON.stringify(payers), force ? 0 : SHARED);
  }

  private async countPaymentsDue(force: boolean): Promise<void> {
    if (!this.hasPayments() || !(this.ownId > 0)) return;
    const answer = await this.requests.quietly(this.askPaymentsDue(0, force));
    if (answer) {
      await this.updatePaymentsDueCount(answer.paymentsDue);
    }
  }

  private async updatePaymentsDueCount(paymentsDue: Invoice[]): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const takesPart = await this.settlement.gotAutoPay(club, paymentsDue);
    if (this.clubs.getCurrentClub().club !== club.club) return;
    const late = paymentsDue.filter(
      (invoice) =>
        isOwed(invoice) &&
        invoice.paymentDueTimestamp < Date.now() &&
        !isPaymentExpected(invoice) &&
        !(takesPart && this.settlement.isAutoPayable(invoice, club)),
    );
    this.dueCount.next(late.length);
  }

  private async readReport(asked: MembershipFilter, full: boolean): Promise<Invoice[] | false> {
    if (!(await this.requests.isConnected())) return false;

    const { userAccountIds, ...season } = asked;
    const key = JSON.stringify(season);
    // If the whole list is already cached, only its changes are requested.
    const filter = this.reports.value?.has(key) ? season : asked;
    // Coaches only get the invoices of their own members. Their list can't be cached, because a new member also brings
    // older invoices.
    const isWhole = this.rights().canManagePayments && !(userAccountIds && filter === asked);
    const before = full || !isWhole ? undefined : this.reports.value?.get(key);
    const answer = await this.requests.quietly(
      this.wss.request('getMembershipInvoiceReport', {
        ...filter,
        ...(before && { syncTimestamp: before.edited }),
      }),
    );
    if (!answer) return false;

    const invoices = before ? mergedInvoices(before.invoices, answer.stripeInvoices) : answer.stripeInvoices;
    const reports = this.reports.value ?? new Map<string, KeptReport>();
    // Uses the server's time. If the clock of the device is fast, it would miss later payments.
    const edited = answer.stripeInvoices.reduce(
      (latest, { editedTimestamp }) => Math.max(latest, editedTimestamp),
      before?.edited ?? -1,
    );
    if (isWhole) {
      reports.set(key, { invoices, edited });
    }
    if (!this.reports.value) {
      this.reports.next(reports);
    }
    return [...invoices];
  }

  private async treasurerSummary(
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
const FEW = 200;

/** The filter for the invoices of these members. */
export const onlyFor = (members: readonly Pick<Contact, 'userAccountId'>[]) =>
  members.length <= FEW ? { userAccountIds: members.map(({ userAccountId }) => userAccountId) } : {};

/**
 * Finds out from the list of invoices whether the server has done something after its answer got lost. Otherwise, it
 * might be done twice.
 */
interface Traces<M extends Writing> {
  ask: () => Promise<Invoice[]>;
  find: (invoices: Invoice[]) => Reply<M> | undefined | Promise<Reply<M> | undefined>;
}

/** The largest expected difference between the clocks of the device and the server. */
const SKEW = 120_000;

const isAsked = ({ stripeInvoiceItems: items }: Invoice, { invoiceItems }: CreateInvoicesRequest): boolean =>
  items.length === invoiceItems.length &&
  invoiceItems.every(
    (asked, at) => !!items[at] && isPricedAs(items[at], asked) && items[at].notes === asked.notes,
  );

interface Fee {
  userAccountId: number;
  stripeInvoiceProductId: number;
}

const isPricedAs = ({ userAccountId, stripeInvoiceProduct: price }: InvoiceItem, fee: Fee) =>
  userAccountId === fee.userAccountId && price.stripeInvoiceProductId === fee.stripeInvoiceProductId;

const isAskedFor =
  (fee: Fee) =>
  ({ stripeInvoiceItems }: Invoice) =>
    stripeInvoiceItems.some((item) => isPricedAs(item, fee));

type Writing =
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

const nothingInvoiced: EventInvoiceSummary = {
  paidUserAccountIds: [],
  paidInvoices: [],
  owingUserAccountIds: [],
  owingInvoices: [],
};
