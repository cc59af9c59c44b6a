import {
  hasBankPayment,
  isCredit,
  isDeferredInvoice,
  isForCancelledEvent,
  isOpenInvoice,
  isPaid,
  isPaymentReceived,
  planId,
} from '@common/invoices';
import { fromMinorUnits, roundToPayableAmount, sumAmounts, toMinorUnits } from '@common/money';
import type { ServerOnly } from '@common/visibility';
import type { Invoice } from '@common/wire/payments/invoices';
import { eventsOf, told } from '../../events/state';
import { Refusal, refuseUnless, type Session } from '../../handlers';
import { areaState, type World } from '../../world';
import { statementsOf } from '../accounts/statements';
import { isOnTeam, joinTeams, type JoinedTeam } from '../checkout/joining';
import { providerOf, type Intent } from '../checkout/provider';
import { demoInvoices } from './demo';

/** If one of these fields changes, a payment that still waits for the bank must be cancelled. */
const ends: (keyof KeptInvoice)[] = ['amount', 'currency', 'paidTimestamp', 'deletedTimestamp'];

/** An invoice as the server stores it. `billsFor` decides who may see it. */
export type KeptInvoice = ServerOnly<Invoice> & {
  /**
   * If money was moved here from another invoice, that invoice. `notes` are the notes of this one before the payment.
   * Neither is sent to the app.
   */
  paidFrom?: { invoice?: KeptInvoice; notes?: string };
  /** The original amounts, before some of the money was moved to other invoices. */
  whole?: Pick<Invoice, 'amount' | 'amountCash' | 'amountVat' | 'amendedAmountTimestamp'>;
  /** How much was paid or credited in parts, and the price before that. */
  takenOff?: { sum: number; price: Required<Pick<Invoice, 'amount' | 'amountCash'>> };
  /** By how much credits reduced the payment, and the ids of these credits. */
  credited?: { sum: number; by: number[] };
  /** When a direct debit was started. Later changes of the invoice don’t change this. */
  collectedSince?: number;
  /** Whether the invoice is late, but nobody was reminded because a monthly payment should take it. */
  awaitsMonth?: boolean;
  /** The teams that people have joined by paying this invoice, also if they were on them before. */
  joined?: JoinedTeam[];
};

/** Fields about the progress of a payment. None of them changes what is owed, or marks the invoice as paid. */
type Progress = Partial<
  Pick<
    KeptInvoice,
    | 'goCardlessStatus'
    | 'goCardlessMandateId'
    | 'stripeTransactionId'
    | 'stripeChargeError'
    | 'handlerChargeError'
    | 'stripeConnectedAccountId'
    | 'goCardlessAccountId'
    | 'autoPayStatementId'
    | 'deferred'
    | 'deferredById'
    | 'overdueScanned'
    | 'awaitsMonth'
    | 'userTeams'
  >
>;

/** All invoices of a club. Only this class changes them. Everybody else gets copies. */
export class Ledger {
  private readonly standing: KeptInvoice[];
  /** Invoices that only a monthly payment can take. They don’t appear among the payments that are due. */
  private readonly monthly: KeptInvoice[] = [];
  /** Invoices that the club has deleted. */
  private readonly deleted: KeptInvoice[] = [];
  private lastEdit = 0;
  private told = Date.now() - 1;

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {
    this.standing = demoInvoices(world, club);
  }

  /** All current invoices, without those for cancelled events. */
  live(test: (invoice: KeptInvoice) => boolean = () => true): KeptInvoice[] {
    return this.kept(test).filter((invoice) => !isForCancelledEvent(invoice));
  }

  /**
   * Like `live`, but with invoices for cancelled events. Nobody has to pay these now, but they are due again if the
   * event takes place after all.
   */
  kept(test: (invoice: KeptInvoice) => boolean): KeptInvoice[] {
    return this.standing.filter(test).map((invoice) => this.show(invoice));
  }

  /** The invoices that were changed since this time, also deleted ones. */
  changedSince(time: number, test: (invoice: KeptInvoice) => boolean): KeptInvoice[] {
    return [...this.standing, ...this.deleted]
      .filter((invoice) => invoice.editedTimestamp >= time && test(invoice))
      .map((invoice) => this.show(invoice));
  }

  /** The people whose invoices have changed since the last call. */
  news(): Set<number> {
    if (this.lastEdit <= this.told) return new Set();
    const written = [...this.all(), ...this.deleted].filter((one) => one.editedTimestamp > this.told);
    this.told = this.lastEdit;
    return new Set(
      written.flatMap(({ userAccountId, stripeInvoiceItems }) => [
        userAccountId,
        ...stripeInvoiceItems.map((item) => item.userAccountId),
      ]),
    );
  }

  /** How much of an invoice was paid in parts. Amounts that the club has waived don’t count. */
  partPaid(invoice: KeptInvoice): number {
    const asked = [invoice, ...this.goneBeside(invoice)].filter(({ takenOff }) => takenOff);
    const ids = asked.map(({ stripeInvoiceId }) => stripeInvoiceId);
    const parts = ids.length ? this.live((one) => ids.includes(one.creditedInvoiceId ?? 0)) : [];
    return sumAmounts(parts.filter(isPaymentReceived).map(({ amount }) => amount));
  }

  /**
   * Deleted instalments that were partly paid in cash. That money is shown with the first remaining instalment of the
   * plan.
   */
  private goneBeside(invoice: KeptInvoice): KeptInvoice[] {
    const gone = this.deleted.filter((one) => one.takenOff && planId(one) === planId(invoice));
    const isFirst = gone.length && this.planOf(invoice)[0]?.stripeInvoiceId === invoice.stripeInvoiceId;
    return isFirst ? gone : [];
  }

  find(stripeInvoiceId: number): KeptInvoice {
    return this.show(this.record(stripeInvoiceId));
  }

  /** Finds an invoice that isn’t deleted. */
  known(stripeInvoiceId: number): KeptInvoice | undefined {
    const invoice = this.all().find((one) => one.stripeInvoiceId === stripeInvoiceId);
    return invoice && this.show(invoice);
  }

  /** Finds an invoice, even if it was deleted. */
  latest(stripeInvoiceId: number): KeptInvoice | undefined {
    const known = [...this.all(), ...this.deleted].find((one) => one.stripeInvoiceId === stripeInvoiceId);
    return known && this.show(known);
  }

  /** All instalments of a plan, with the first one first. */
  planOf(invoice: KeptInvoice): KeptInvoice[] {
    return this.kept((one) => planId(one) === planId(invoice)).sort(
      (one, other) => one.stripeInvoiceId - other.stripeInvoiceId,
    );
  }

  add(invoices: KeptInvoice[], { monthly = false } = {}): KeptInvoice[] {
    const editedTimestamp = this.now();
    const list = monthly ? this.monthly : this.standing;
    const added = invoices.map((invoice) => ({ ...invoice, ...taxOf(invoice), editedTimestamp }));
    list.push(...added);
    // Free products count as paid at once.
    for (const invoice of added.filter(isPaid)) {
      this.join(invoice);
    }
    return invoices.map(({ stripeInvoiceId }) => this.find(stripeInvoiceId));
  }

  change(
    stripeInvoiceId: number,
    fields: Partial<KeptInvoice>,
    { userId }: Pick<Session, 'userId'>,
  ): KeptInvoice {
    const invoice = this.record(stripeInvoiceId);
    if (invoice.paidTimestamp < 1 && ends.some((name) => name in fields)) {
      this.endPayment(invoice);
    }
    // Only a changed amount is an amendment. Paying an invoice isn’t.
    const isAmended = (fields.amendedAmountTimestamp ?? -1) > 0;
    const wasPaid = isPaid(invoice);
    // People who defer a payment have only agreed to that amount. If it becomes higher, it is no longer deferred.
    const isDearer = putOffBy(invoice) > 0 && (fields.amount ?? 0) > invoice.amount;
    Object.assign(invoice, isDearer && { goCardlessStatus: null, deferred: 0, deferredById: 0 }, fields);
    if (wasPaid && !isPaid(invoice) && invoice.paidTimestamp === -1) {
      this.oweAgain(invoice);
      this.forgetPlaces(invoice);
    }
    Object.assign(invoice, isAmended && { amendById: userId }, { editedTimestamp: this.now() });
    Object.assign(invoice, taxOf(invoice));
    if (!wasPaid && isPaid(invoice)) {
      this.join(invoice);
    }
    return this.show(invoice);
  }

  delete(stripeInvoiceId: number, session: Pick<Session, 'userId'>): void {
    this.change(stripeInvoiceId, { deletedTimestamp: Date.now() }, session);
    const invoice = this.record(stripeInvoiceId);
    const list = this.monthly.includes(invoice) ? this.monthly : this.standing;
    list.splice(list.indexOf(invoice), 1);
    this.deleted.push(invoice);
    // If this was a part payment, the rest of its plan has changed, too.
    const [left] = this.planOf(this.latest(invoice.creditedInvoiceId ?? 0) ?? invoice);
    if (left) {
      this.note(left.stripeInvoiceId, {});
    }
  }

  /** Restores the deleted instalments of a plan that nobody has paid. They are due today at the earliest. */
  restoreRest(paid: KeptInvoice): KeptInvoice[] {
    const rest = this.deleted.filter((one) => planId(one) === planId(paid) && one.paidTimestamp === -1);
    for (const invoice of rest) {
      const paymentDueTimestamp = Math.max(invoice.paymentDueTimestamp, Date.now());
      const owed = { deletedTimestamp: -1, overdueScanned: false, paymentDueTimestamp };
      this.deleted.splice(this.deleted.indexOf(invoice), 1);
      this.standing.push(Object.assign(invoice, owed, { editedTimestamp: this.now() }));
    }
    return rest.map((invoice) => this.show(invoice));
  }

  /** Stores the progress of a payment that hasn’t arrived yet. */
  note(stripeInvoiceId: number, progress: Progress): KeptInvoice {
    const invoice = this.record(stripeInvoiceId);
    Object.assign(invoice, progress, { editedTimestamp: this.now() });
    return this.show(invoice);
  }

  /** Removes an invoice from its monthly statement. A later statement can take it, or it can be paid by hand. */
  relist(stripeInvoiceId: number): KeptInvoice {
    const invoice = this.record(stripeInvoiceId);
    const at = this.monthly.indexOf(invoice);
    if (at >= 0) {
      this.standing.push(...this.monthly.splice(at, 1));
    }
    invoice.autoPayStatementId = 0;
    if (isOpenInvoice(invoice)) {
      this.oweAgain(invoice);
    }
    return this.note(stripeInvoiceId, {});
  }

  /** Starts a direct debit from somebody’s account, which takes the bank some days. */
  collect(
    stripeInvoiceId: number,
    goCardlessMandateId: number,
    paidById: number,
    credited?: KeptInvoice['credited'],
  ): KeptInvoice {
    const invoice = this.record(stripeInvoiceId);
    this.endPayment(invoice);
    const fields = { paymentType: 'GOCARDLESS', goCardlessStatus: 'PENDING', goCardlessMandateId } as const;
    const time = this.now();
    Object.assign(invoice, fields, { paidById, credited, collectedSince: time, editedTimestamp: time });
    this.join(invoice);
    return this.show(invoice);
  }

  /** Marks a direct debit as paid, because the money has arrived. */
  receive(stripeInvoiceId: number, paidTimestamp: number): void {
    const invoice = this.record(stripeInvoiceId);
    const clubIncome = sumAmounts([invoice.amount, -(invoice.credited?.sum ?? 0)]);
    const paid = { goCardlessStatus: 'PAID', paidTimestamp, clubIncome };
    Object.assign(invoice, paid, { editedTimestamp: this.now() });
  }

  /**
   * Ends all open direct debits of a cancelled mandate. The credits that had reduced them can be used again. Returns
   * the invoices that are due again.
   */
  endDebits(goCardlessMandateId: number): KeptInvoice[] {
    const due: KeptInvoice[] = [];
    for (const invoice of this.all()) {
      const isComing = hasBankPayment(invoice) && invoice.paidTimestamp < 1;
      if (!isComing || invoice.goCardlessMandateId !== goCardlessMandateId) continue;
      const { by = [] } = invoice.credited ?? {};
      for (const credit of this.all().filter((one) => by.includes(one.stripeInvoiceId))) {
        Object.assign(credit, { paidTimestamp: -1, editedTimestamp: this.now() });
      }
      const before = { paymentType: null, goCardlessMandateId: 0, paidById: 0, credited: undefined } as const;
      // A monthly payment may have used another account than a payment by hand.
      const goCardlessAccountId = invoice.invoiceProducts[0]?.goCardlessAccountId;
      const failed = { ...before, goCardlessAccountId, goCardlessStatus: 'FAILED' };
      Object.assign(invoice, failed, { editedTimestamp: this.now() });
      this.forgetPlaces(invoice);
      due.push(this.show(invoice));
    }
    return due;
  }

  /** Marks all invoices of a successful payment as paid. Calling it again changes nothing. */
  settle(payment: Intent): KeptInvoice[] {
    refuseUnless(payment.status === 'succeeded', 'The bank has not agreed to this payment');
    const invoices = this.all().filter(({ stripeTransactionId }) => stripeTransactionId === payment.id);
    const open = invoices.filter(({ paidTimestamp }) => paidTimestamp < 1);
    if (open.length) {
      const { currency, amount } = totalOf(open);
      const isSame = payment.payment?.currency === currency && payment.payment.amount === amount;
      refuseUnless(isSame, 'This payment was for something else. Please ask the treasurer of your club.');
    }
    let fixed = 20;
    let credit = toMinorUnits(sumAmounts(open.filter(isCredit).map(({ amount }) => amount)));
    const credits = open.filter(isCredit).map(({ stripeInvoiceId }) => stripeInvoiceId);
    for (const invoice of open) {
      const isMoney = !isCredit(invoice);
      // Credits have reduced the payment, and aren’t income for the club.
      const credited = isMoney ? Math.min(credit, toMinorUnits(invoice.amount)) : 0;
      const amount = isMoney ? toMinorUnits(invoice.amount) - credited : 0;
      credit -= credited;
      // The provider takes a percentage of each invoice, and a fixed fee once.
      const part = roundToPayableAmount(fromMinorUnits(amount * 0.015 + fixed), invoice.currency);
      const fee = Math.min(amount, toMinorUnits(part));
      if (amount) {
        fixed = 0;
      }
      const now = this.now();
      Object.assign(invoice, {
        ...(credited && { credited: { sum: fromMinorUnits(credited), by: credits } }),
        paymentType: isMoney ? 'STRIPE' : 'CREDIT',
        paidTimestamp: now,
        editedTimestamp: now,
        paidById: payment.userAccountId,
        goCardlessStatus: null,
        stripeChargeError: undefined,
        stripeFee: fromMinorUnits(fee),
        clubIncome: fromMinorUnits(amount - fee),
      });
      this.join(invoice);
    }
    return invoices.map((invoice) => this.show(invoice));
  }

  /** Cancels a payment that still waits for the bank. Throws if the payment has already succeeded. */
  endPayment(invoice: Pick<KeptInvoice, 'stripeTransactionId'>): void {
    if (this.isPaidAfterAll(invoice)) throw new Refusal('This has already been paid');
  }

  /** Cancels several payments that are no longer needed. Payments that have already succeeded are stored as paid. */
  endPayments(isMeant: (invoice: KeptInvoice) => boolean): void {
    for (const one of this.all()) {
      if (one.paidTimestamp < 1 && isMeant(one)) {
        this.isPaidAfterAll(one);
      }
    }
  }

  private isPaidAfterAll({ stripeTransactionId = '' }: Pick<KeptInvoice, 'stripeTransactionId'>): boolean {
    const payment = providerOf(this.world).giveUp(stripeTransactionId);
    if (!payment) return false;
    if (payment.status === 'succeeded') {
      this.settle(payment);
      return true;
    }
    for (const invoice of this.all()) {
      if (invoice.stripeTransactionId !== stripeTransactionId) continue;
      this.oweAgain(invoice);
      const before = { stripeTransactionId: undefined, stripeChargeError: undefined };
      Object.assign(invoice, before, { editedTimestamp: this.now() });
    }
    return false;
  }

  /**
   * Marks an invoice as unpaid again. If its monthly statement has failed, the invoice shows that. If the statement was
   * paid, a later one can take the invoice.
   */
  private oweAgain(invoice: KeptInvoice): void {
    const { autoPayStatementId = 0 } = invoice;
    const month = autoPayStatementId > 0 && statementsOf(this.world).get(autoPayStatementId);
    if (month && month.paid > 0) {
      invoice.autoPayStatementId = 0;
    }
    const hasFailed = month && month.failed > month.paid;
    invoice.goCardlessStatus = hasFailed ? 'FAILED' : putOffBy(invoice) ? 'DEFERRED' : null;
  }

  /**
   * Adds people to the teams that come with an invoice. All instalments of a plan together do this only once, even if
   * one of them is undone or deleted.
   */
  private join(invoice: KeptInvoice): void {
    const plan = [...this.all(), ...this.deleted].filter((one) => planId(one) === planId(invoice));
    const known = plan.flatMap(({ joined = [] }) => joined);
    const places = joinTeams(this.world, this.club, invoice, known);
    if (places.length) {
      invoice.joined = [...(invoice.joined ?? []), ...places];
    }
  }

  /**
   * If no payment of a plan is left, forgets the teams on which its members still are. So if they lose that place, a
   * new payment restores it. Teams from which they were removed before stay remembered, and aren’t joined again.
   */
  private forgetPlaces(invoice: KeptInvoice): void {
    const plan = this.all().filter((one) => planId(one) === planId(invoice));
    if (plan.some((one) => isPaid(one) || hasBankPayment(one))) return;
    for (const one of plan) {
      one.joined = one.joined?.filter((place) => !isOnTeam(this.world, this.club, place));
    }
  }

  private all(): KeptInvoice[] {
    return [...this.standing, ...this.monthly];
  }

  private record(stripeInvoiceId: number): KeptInvoice {
    const invoice = this.all().find((one) => one.stripeInvoiceId === stripeInvoiceId);
    refuseUnless(invoice, 'We can’t find this invoice');
    return invoice;
  }

  /** A time for the next change. It is later than that of every earlier change, so that they can be told apart. */
  private now(): number {
    this.lastEdit = Math.max(Date.now(), this.lastEdit + 1);
    return this.lastEdit;
  }

  private show(invoice: KeptInvoice): KeptInvoice {
    const event = eventsOf(this.world)(this.club).get(invoice.eventFixtureId);
    // An event’s notes are only for invited people.
    return { ...invoice, invoiceEvent: event ? { ...told(event), notes: '' } : null };
  }
}

const taxOf = ({ amountVat = 0, currency }: KeptInvoice) => ({
  amountVat: roundToPayableAmount(amountVat, currency),
});

/** The total of some invoices, minus the credits among them. */
export function totalOf(invoices: readonly KeptInvoice[]): { amount: number; currency: string } {
  const [currency = '', ...others] = new Set(invoices.map((invoice) => invoice.currency.toLowerCase()));
  refuseUnless(!others.length, 'These are in different currencies. Please pay them one by one.');
  return { amount: sumAmounts(invoices.map((one) => (isCredit(one) ? -one.amount : one.amount))), currency };
}

/** The ledgers of all clubs. */
const ledgersOf = areaState((world) => {
  const ledgers = new Map<string, Ledger>();
  const of = (club: string): Ledger => {
    const ledger = ledgers.get(club) ?? new Ledger(world, club);
    ledgers.set(club, ledger);
    return ledger;
  };
  return { ledgers, of };
});

export const ledgerOf = (world: World) => ledgersOf(world).of;

/** The ledgers that somebody has used since the start, by club. */
export const knownLedgers = (world: World): ReadonlyMap<string, Ledger> => ledgersOf(world).ledgers;

/** The person who has deferred the payment, or 0. This may be a parent of the person who was asked to pay. */
export const putOffBy = (invoice: KeptInvoice): number =>
  isDeferredInvoice(invoice) ? (invoice.deferredById ?? 0) : 0;

/** Whether an invoice is paid or still due. Refunded ones don’t count. */
export const counts = (invoice: KeptInvoice) => isPaid(invoice) || invoice.paidTimestamp === -1;

export const kindOf = ({ invoiceProducts }: Pick<KeptInvoice, 'invoiceProducts'>) =>
  invoiceProducts[0]?.stripeProductTypeId ?? 0;

/** Whether an invoice is for this member. The payer may be somebody else, such as a parent. */
export const isForMember = (
  { stripeInvoiceItems, userAccountId: payer }: KeptInvoice,
  userAccountId: number,
) =>
  stripeInvoiceItems.length
    ? stripeInvoiceItems.some((item) => item.userAccountId === userAccountId)
    : payer === userAccountId;
