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

/** With a change of these, nobody may agree any more to a payment about which a bank still asks. */
const ends: (keyof KeptInvoice)[] = ['amount', 'currency', 'paidTimestamp', 'deletedTimestamp'];

/** What somebody was asked to pay, as the club keeps it. `billsFor` says who may see it. */
export type KeptInvoice = ServerOnly<Invoice> & {
  /** The invoice whose money this one has, if any, and what this one's notes said, as it was before. Nothing here is sent. */
  paidFrom?: { invoice?: KeptInvoice; notes?: string };
  /** What it asked before some of its money went to other invoices. */
  whole?: Pick<Invoice, 'amount' | 'amountCash' | 'amountVat' | 'amendedAmountTimestamp'>;
  /** What credits, and the money of other invoices, took off which price. */
  takenOff?: { sum: number; price: Required<Pick<Invoice, 'amount' | 'amountCash'>> };
  /** How much less came for it, since these credits went with it. */
  credited?: { sum: number; by: number[] };
  /** When a bank was told to collect it, whatever was noted of it since. */
  collectedSince?: number;
  /** It is late, and a month was to take it: who owes it hasn't been reminded of it. */
  awaitsMonth?: boolean;
  /** Whom paying it has put on which team, or found there. */
  joined?: JoinedTeam[];
};

/** How far a payment is. None of it says what is owed, or that it is paid. */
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

/** What a club's members were asked to pay. Only the ledger writes it: all others get copies. */
export class Ledger {
  private readonly standing: KeptInvoice[];
  /** Those that only a monthly payment takes: in no list of what is due. */
  private readonly monthly: KeptInvoice[] = [];
  /** Those that the club took back. */
  private readonly deleted: KeptInvoice[] = [];
  private lastEdit = 0;
  private told = Date.now() - 1;

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {
    this.standing = demoInvoices(world, club);
  }

  /** All that stand, as the app gets them. */
  live(test: (invoice: KeptInvoice) => boolean = () => true): KeptInvoice[] {
    return this.kept(test).filter((invoice) => !isForCancelledEvent(invoice));
  }

  /** Also those for events that are cancelled: nobody pays them now, but they are owed again once the event is on. */
  kept(test: (invoice: KeptInvoice) => boolean): KeptInvoice[] {
    return this.standing.filter(test).map((invoice) => this.show(invoice));
  }

  /** With the deleted ones. */
  changedSince(time: number, test: (invoice: KeptInvoice) => boolean): KeptInvoice[] {
    return [...this.standing, ...this.deleted]
      .filter((invoice) => invoice.editedTimestamp >= time && test(invoice))
      .map((invoice) => this.show(invoice));
  }

  /** Whom the invoices concern that were written since this was asked before. */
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

  /** What came of it in parts. What a credit let the member off is none of it. */
  partPaid(invoice: KeptInvoice): number {
    const asked = [invoice, ...this.goneBeside(invoice)].filter(({ takenOff }) => takenOff);
    const ids = asked.map(({ stripeInvoiceId }) => stripeInvoiceId);
    const parts = ids.length ? this.live((one) => ids.includes(one.creditedInvoiceId ?? 0)) : [];
    return sumAmounts(parts.filter(isPaymentReceived).map(({ amount }) => amount));
  }

  /** Cash that came for an instalment stays when that is deleted. The first one left stands for it. */
  private goneBeside(invoice: KeptInvoice): KeptInvoice[] {
    const gone = this.deleted.filter((one) => one.takenOff && planId(one) === planId(invoice));
    const isFirst = gone.length && this.planOf(invoice)[0]?.stripeInvoiceId === invoice.stripeInvoiceId;
    return isFirst ? gone : [];
  }

  find(stripeInvoiceId: number): KeptInvoice {
    return this.show(this.record(stripeInvoiceId));
  }

  /** One that stands. */
  known(stripeInvoiceId: number): KeptInvoice | undefined {
    const invoice = this.all().find((one) => one.stripeInvoiceId === stripeInvoiceId);
    return invoice && this.show(invoice);
  }

  /** Also when it was deleted since. */
  latest(stripeInvoiceId: number): KeptInvoice | undefined {
    const known = [...this.all(), ...this.deleted].find((one) => one.stripeInvoiceId === stripeInvoiceId);
    return known && this.show(known);
  }

  /** All instalments of the same thing, the first one first. */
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
    // What costs nothing is paid at once.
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
    // Who pays or takes the money has changed nothing of what is asked.
    const isAmended = (fields.amendedAmountTimestamp ?? -1) > 0;
    const wasPaid = isPaid(invoice);
    // Who pays something later has agreed to that sum, and to no higher one.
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
    // What came for it is told with what is left of its plan.
    const [left] = this.planOf(this.latest(invoice.creditedInvoiceId ?? 0) ?? invoice);
    if (left) {
      this.note(left.stripeInvoiceId, {});
    }
  }

  /** The instalments of a plan that the club took back and nobody paid are owed again, and none of them is late. */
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

  /** Notes what became of a payment before it is there. */
  note(stripeInvoiceId: number, progress: Progress): KeptInvoice {
    const invoice = this.record(stripeInvoiceId);
    Object.assign(invoice, progress, { editedTimestamp: this.now() });
    return this.show(invoice);
  }

  /** It leaves its month: the next one takes it, or who owes it pays by hand, unless that is done or under way. */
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

  /** From now on a bank collects it from somebody's account, which takes some days. */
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

  /** The money that a bank was to take is there. */
  receive(stripeInvoiceId: number, paidTimestamp: number): void {
    const invoice = this.record(stripeInvoiceId);
    const clubIncome = sumAmounts([invoice.amount, -(invoice.credited?.sum ?? 0)]);
    const paid = { goCardlessStatus: 'PAID', paidTimestamp, clubIncome };
    Object.assign(invoice, paid, { editedTimestamp: this.now() });
  }

  /** What a bank hasn't taken yet it never will, since its owner has withdrawn the mandate. Credits are theirs again. */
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
      // A month may have sent it elsewhere than it goes by hand.
      const goCardlessAccountId = invoice.invoiceProducts[0]?.goCardlessAccountId;
      const failed = { ...before, goCardlessAccountId, goCardlessStatus: 'FAILED' };
      Object.assign(invoice, failed, { editedTimestamp: this.now() });
      this.forgetPlaces(invoice);
      due.push(this.show(invoice));
    }
    return due;
  }

  /** Marks all that was paid with a payment which the provider has. A second time it changes nothing. */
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
      // A credit made the payment less, and brought the club nothing.
      const credited = isMoney ? Math.min(credit, toMinorUnits(invoice.amount)) : 0;
      const amount = isMoney ? toMinorUnits(invoice.amount) - credited : 0;
      credit -= credited;
      // The provider keeps a part of each, and the fixed part once.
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

  /** Nobody may agree any more to what a bank still asks about; what it has agreed to is paid. */
  endPayment(invoice: Pick<KeptInvoice, 'stripeTransactionId'>): void {
    if (this.isPaidAfterAll(invoice)) throw new Refusal('This has already been paid');
  }

  /** The same of many, whose reason is gone. What was paid just before is no reason to stop. */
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

  /** Nobody has paid it after all: it stands as its month has left it, and is free for the next one if that is paid. */
  private oweAgain(invoice: KeptInvoice): void {
    const { autoPayStatementId = 0 } = invoice;
    const month = autoPayStatementId > 0 && statementsOf(this.world).get(autoPayStatementId);
    if (month && month.paid > 0) {
      invoice.autoPayStatementId = 0;
    }
    const hasFailed = month && month.failed > month.paid;
    invoice.goCardlessStatus = hasFailed ? 'FAILED' : putOffBy(invoice) ? 'DEFERRED' : null;
  }

  /** All payments of a plan lead onto a team once, also when one of them was undone or deleted since. */
  private join(invoice: KeptInvoice): void {
    const plan = [...this.all(), ...this.deleted].filter((one) => planId(one) === planId(invoice));
    const known = plan.flatMap(({ joined = [] }) => joined);
    const places = joinTeams(this.world, this.club, invoice, known);
    if (places.length) {
      invoice.joined = [...(invoice.joined ?? []), ...places];
    }
  }

  /** Who loses a place while nobody has paid for it gets it with the payment. Who was taken off before stays off. */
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
    refuseUnless(invoice, 'There is no such invoice');
    return invoice;
  }

  /** Changes of the same moment are still told apart. */
  private now(): number {
    this.lastEdit = Math.max(Date.now(), this.lastEdit + 1);
    return this.lastEdit;
  }

  private show(invoice: KeptInvoice): KeptInvoice {
    const event = eventsOf(this.world)(this.club).get(invoice.eventFixtureId);
    // What its managers note is for who is invited.
    return { ...invoice, invoiceEvent: event ? { ...told(event), notes: '' } : null };
  }
}

const taxOf = ({ amountVat = 0, currency }: KeptInvoice) => ({
  amountVat: roundToPayableAmount(amountVat, currency),
});

/** What is taken for some of them at once, less the credits among them. */
export function totalOf(invoices: readonly KeptInvoice[]): { amount: number; currency: string } {
  const [currency = '', ...others] = new Set(invoices.map((invoice) => invoice.currency.toLowerCase()));
  refuseUnless(!others.length, 'These are in different currencies. Please pay them one by one.');
  return { amount: sumAmounts(invoices.map((one) => (isCredit(one) ? -one.amount : one.amount))), currency };
}

/** By their club. */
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

/** Those into which somebody has looked, by their club. */
export const knownLedgers = (world: World): ReadonlyMap<string, Ledger> => ledgersOf(world).ledgers;

/** Who pays it later, as the club lets them; 0 for nobody. Parents do so with what their children were asked for, too. */
export const putOffBy = (invoice: KeptInvoice): number =>
  isDeferredInvoice(invoice) ? (invoice.deferredById ?? 0) : 0;

/** It stands for a place, a membership or a thing that somebody has or will have. */
export const counts = (invoice: KeptInvoice) => isPaid(invoice) || invoice.paidTimestamp === -1;

export const kindOf = ({ invoiceProducts }: Pick<KeptInvoice, 'invoiceProducts'>) =>
  invoiceProducts[0]?.stripeProductTypeId ?? 0;

/** Parents pay for their children, so who pays isn't always who has it. */
export const isForMember = (
  { stripeInvoiceItems, userAccountId: payer }: KeptInvoice,
  userAccountId: number,
) =>
  stripeInvoiceItems.length
    ? stripeInvoiceItems.some((item) => item.userAccountId === userAccountId)
    : payer === userAccountId;
