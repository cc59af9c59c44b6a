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
import { isOnTeam, joinPurchasedTeams, type TeamPlace } from '../checkout/joining';
import { providerOf, type Intent } from '../checkout/provider';
import { createDemoInvoices } from './demo';

/** If one of these fields changes, a payment that still waits for the bank must be cancelled. */
const FIELDS_ENDING_PAYMENT: (keyof StoredInvoice)[] = [
  'amount',
  'currency',
  'paidTimestamp',
  'deletedTimestamp',
];

/** An invoice as the server stores it. `visibleInvoicesFor` decides who may see it. */
export type StoredInvoice = ServerOnly<Invoice> & {
  /**
   * If money was moved here from another invoice, that invoice. `notes` are the notes of this one before the payment.
   * Neither is sent to the app.
   */
  paidFrom?: { invoice?: StoredInvoice; notes?: string };
  /** The original amounts, before some of the money was moved to other invoices. */
  originalAmounts?: Pick<Invoice, 'amount' | 'amountCash' | 'amountVat' | 'amendedAmountTimestamp'>;
  /** How much was paid or credited in parts, and the price before that. */
  partPayments?: { sum: number; price: Required<Pick<Invoice, 'amount' | 'amountCash'>> };
  /** By how much credits reduced the payment, and the ids of these credits. */
  usedCredits?: { sum: number; creditIds: number[] };
  /** When a direct debit was started. Later changes of the invoice don’t change this. */
  directDebitStartedAt?: number;
  /** Whether the invoice is late, but nobody was reminded because a monthly payment should take it. */
  awaitsMonthlyPayment?: boolean;
  /** The teams that people have joined by paying this invoice, also if they were on them before. */
  joinedTeams?: TeamPlace[];
};

/** Fields about the progress of a payment. None of them changes what is owed, or marks the invoice as paid. */
type PaymentProgress = Partial<
  Pick<
    StoredInvoice,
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
    | 'awaitsMonthlyPayment'
    | 'userTeams'
  >
>;

/** All invoices of a club. Only this class changes them. Everybody else gets copies. */
export class Ledger {
  private readonly currentInvoices: StoredInvoice[];
  /** Invoices that only a monthly payment can take. They don’t appear among the payments that are due. */
  private readonly monthlyInvoices: StoredInvoice[] = [];
  /** Invoices that the club has deleted. */
  private readonly deletedInvoices: StoredInvoice[] = [];
  private lastEdit = 0;
  private reportedUntil = Date.now() - 1;

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {
    this.currentInvoices = createDemoInvoices(world, club);
  }

  /** All current invoices, without those for cancelled events. */
  findInvoices(test: (invoice: StoredInvoice) => boolean = () => true): StoredInvoice[] {
    return this.findInvoicesEvenIfCancelled(test).filter((invoice) => !isForCancelledEvent(invoice));
  }

  /**
   * Like `findInvoices`, but with invoices for cancelled events. Nobody has to pay these now, but they are due again if the
   * event takes place after all.
   */
  findInvoicesEvenIfCancelled(test: (invoice: StoredInvoice) => boolean): StoredInvoice[] {
    return this.currentInvoices.filter(test).map((invoice) => this.copyWithEvent(invoice));
  }

  /** The invoices that were changed since this time, also deleted ones. */
  findChangedInvoices(time: number, test: (invoice: StoredInvoice) => boolean): StoredInvoice[] {
    return [...this.currentInvoices, ...this.deletedInvoices]
      .filter((invoice) => invoice.editedTimestamp >= time && test(invoice))
      .map((invoice) => this.copyWithEvent(invoice));
  }

  /** The people whose invoices have changed since the last call. */
  takeChangedUserIds(): Set<number> {
    if (this.lastEdit <= this.reportedUntil) return new Set();
    const written = [...this.undeletedInvoices(), ...this.deletedInvoices].filter(
      (one) => one.editedTimestamp > this.reportedUntil,
    );
    this.reportedUntil = this.lastEdit;
    return new Set(
      written.flatMap(({ userAccountId, stripeInvoiceItems }) => [
        userAccountId,
        ...stripeInvoiceItems.map((item) => item.userAccountId),
      ]),
    );
  }

  /** How much of an invoice was paid in parts. Amounts that the club has waived don’t count. */
  sumOfPartPayments(invoice: StoredInvoice): number {
    const asked = [invoice, ...this.deletedPartPaidInstalments(invoice)].filter(
      ({ partPayments }) => partPayments,
    );
    const ids = asked.map(({ stripeInvoiceId }) => stripeInvoiceId);
    const parts = ids.length ? this.findInvoices((one) => ids.includes(one.creditedInvoiceId ?? 0)) : [];
    return sumAmounts(parts.filter(isPaymentReceived).map(({ amount }) => amount));
  }

  /**
   * Deleted instalments that were partly paid in cash. That money is shown with the first remaining instalment of the
   * plan.
   */
  private deletedPartPaidInstalments(invoice: StoredInvoice): StoredInvoice[] {
    const gone = this.deletedInvoices.filter((one) => one.partPayments && planId(one) === planId(invoice));
    const isFirst =
      gone.length && this.instalmentsOf(invoice)[0]?.stripeInvoiceId === invoice.stripeInvoiceId;
    return isFirst ? gone : [];
  }

  getInvoice(stripeInvoiceId: number): StoredInvoice {
    return this.copyWithEvent(this.getRecord(stripeInvoiceId));
  }

  /** Finds an invoice that isn’t deleted. */
  findInvoice(stripeInvoiceId: number): StoredInvoice | undefined {
    const invoice = this.undeletedInvoices().find((one) => one.stripeInvoiceId === stripeInvoiceId);
    return invoice && this.copyWithEvent(invoice);
  }

  /** Finds an invoice, even if it was deleted. */
  findInvoiceOrDeleted(stripeInvoiceId: number): StoredInvoice | undefined {
    const known = [...this.undeletedInvoices(), ...this.deletedInvoices].find(
      (one) => one.stripeInvoiceId === stripeInvoiceId,
    );
    return known && this.copyWithEvent(known);
  }

  /** All instalments of a plan, with the first one first. */
  instalmentsOf(invoice: StoredInvoice): StoredInvoice[] {
    return this.findInvoicesEvenIfCancelled((one) => planId(one) === planId(invoice)).sort(
      (one, other) => one.stripeInvoiceId - other.stripeInvoiceId,
    );
  }

  addInvoices(invoices: StoredInvoice[], { monthly = false } = {}): StoredInvoice[] {
    const editedTimestamp = this.nextEditTime();
    const list = monthly ? this.monthlyInvoices : this.currentInvoices;
    const added = invoices.map((invoice) => ({ ...invoice, ...roundedTax(invoice), editedTimestamp }));
    list.push(...added);
    // Free products count as paid at once.
    for (const invoice of added.filter(isPaid)) {
      this.addToTeams(invoice);
    }
    return invoices.map(({ stripeInvoiceId }) => this.getInvoice(stripeInvoiceId));
  }

  changeInvoice(
    stripeInvoiceId: number,
    fields: Partial<StoredInvoice>,
    { userId }: Pick<Session, 'userId'>,
  ): StoredInvoice {
    const invoice = this.getRecord(stripeInvoiceId);
    if (invoice.paidTimestamp < 1 && FIELDS_ENDING_PAYMENT.some((name) => name in fields)) {
      this.cancelPayment(invoice);
    }
    // Only a changed amount is an amendment. Paying an invoice isn’t.
    const isAmended = (fields.amendedAmountTimestamp ?? -1) > 0;
    const wasPaid = isPaid(invoice);
    // People who defer a payment have only agreed to that amount. If it becomes higher, it is no longer deferred.
    const isDearer = deferringUserId(invoice) > 0 && (fields.amount ?? 0) > invoice.amount;
    Object.assign(invoice, isDearer && { goCardlessStatus: null, deferred: 0, deferredById: 0 }, fields);
    if (wasPaid && !isPaid(invoice) && invoice.paidTimestamp === -1) {
      this.markAsUnpaid(invoice);
      this.forgetJoinedTeams(invoice);
    }
    Object.assign(invoice, isAmended && { amendById: userId }, { editedTimestamp: this.nextEditTime() });
    Object.assign(invoice, roundedTax(invoice));
    if (!wasPaid && isPaid(invoice)) {
      this.addToTeams(invoice);
    }
    return this.copyWithEvent(invoice);
  }

  deleteInvoice(stripeInvoiceId: number, session: Pick<Session, 'userId'>): void {
    this.changeInvoice(stripeInvoiceId, { deletedTimestamp: Date.now() }, session);
    const invoice = this.getRecord(stripeInvoiceId);
    const list = this.monthlyInvoices.includes(invoice) ? this.monthlyInvoices : this.currentInvoices;
    list.splice(list.indexOf(invoice), 1);
    this.deletedInvoices.push(invoice);
    // If this was a part payment, the rest of its plan has changed, too.
    const [left] = this.instalmentsOf(this.findInvoiceOrDeleted(invoice.creditedInvoiceId ?? 0) ?? invoice);
    if (left) {
      this.saveProgress(left.stripeInvoiceId, {});
    }
  }

  /** Restores the deleted instalments of a plan that nobody has paid. They are due today at the earliest. */
  restoreInstalments(paid: StoredInvoice): StoredInvoice[] {
    const rest = this.deletedInvoices.filter(
      (one) => planId(one) === planId(paid) && one.paidTimestamp === -1,
    );
    for (const invoice of rest) {
      const paymentDueTimestamp = Math.max(invoice.paymentDueTimestamp, Date.now());
      const owed = { deletedTimestamp: -1, overdueScanned: false, paymentDueTimestamp };
      this.deletedInvoices.splice(this.deletedInvoices.indexOf(invoice), 1);
      this.currentInvoices.push(Object.assign(invoice, owed, { editedTimestamp: this.nextEditTime() }));
    }
    return rest.map((invoice) => this.copyWithEvent(invoice));
  }

  /** Stores the progress of a payment that hasn’t arrived yet. */
  saveProgress(stripeInvoiceId: number, progress: PaymentProgress): StoredInvoice {
    const invoice = this.getRecord(stripeInvoiceId);
    Object.assign(invoice, progress, { editedTimestamp: this.nextEditTime() });
    return this.copyWithEvent(invoice);
  }

  /** Removes an invoice from its monthly statement. A later statement can take it, or it can be paid by hand. */
  removeFromStatement(stripeInvoiceId: number): StoredInvoice {
    const invoice = this.getRecord(stripeInvoiceId);
    const at = this.monthlyInvoices.indexOf(invoice);
    if (at >= 0) {
      this.currentInvoices.push(...this.monthlyInvoices.splice(at, 1));
    }
    invoice.autoPayStatementId = 0;
    if (isOpenInvoice(invoice)) {
      this.markAsUnpaid(invoice);
    }
    return this.saveProgress(stripeInvoiceId, {});
  }

  /** Starts a direct debit from somebody’s account, which takes the bank some days. */
  startDirectDebit(
    stripeInvoiceId: number,
    goCardlessMandateId: number,
    paidById: number,
    credited?: StoredInvoice['usedCredits'],
  ): StoredInvoice {
    const invoice = this.getRecord(stripeInvoiceId);
    this.cancelPayment(invoice);
    const fields = { paymentType: 'GOCARDLESS', goCardlessStatus: 'PENDING', goCardlessMandateId } as const;
    const time = this.nextEditTime();
    Object.assign(invoice, fields, {
      paidById,
      usedCredits: credited,
      directDebitStartedAt: time,
      editedTimestamp: time,
    });
    this.addToTeams(invoice);
    return this.copyWithEvent(invoice);
  }

  /** Marks a direct debit as paid, because the money has arrived. */
  completeDirectDebit(stripeInvoiceId: number, paidTimestamp: number): void {
    const invoice = this.getRecord(stripeInvoiceId);
    const clubIncome = sumAmounts([invoice.amount, -(invoice.usedCredits?.sum ?? 0)]);
    const paid = { goCardlessStatus: 'PAID', paidTimestamp, clubIncome };
    Object.assign(invoice, paid, { editedTimestamp: this.nextEditTime() });
  }

  /**
   * Ends all open direct debits of a cancelled mandate. The credits that had reduced them can be used again. Returns
   * the invoices that are due again.
   */
  cancelDirectDebits(goCardlessMandateId: number): StoredInvoice[] {
    const due: StoredInvoice[] = [];
    for (const invoice of this.undeletedInvoices()) {
      const isComing = hasBankPayment(invoice) && invoice.paidTimestamp < 1;
      if (!isComing || invoice.goCardlessMandateId !== goCardlessMandateId) continue;
      const { creditIds = [] } = invoice.usedCredits ?? {};
      for (const credit of this.undeletedInvoices().filter((one) =>
        creditIds.includes(one.stripeInvoiceId),
      )) {
        Object.assign(credit, { paidTimestamp: -1, editedTimestamp: this.nextEditTime() });
      }
      const before = {
        paymentType: null,
        goCardlessMandateId: 0,
        paidById: 0,
        usedCredits: undefined,
      } as const;
      // A monthly payment may have used another account than a payment by hand.
      const goCardlessAccountId = invoice.invoiceProducts[0]?.goCardlessAccountId;
      const failed = { ...before, goCardlessAccountId, goCardlessStatus: 'FAILED' };
      Object.assign(invoice, failed, { editedTimestamp: this.nextEditTime() });
      this.forgetJoinedTeams(invoice);
      due.push(this.copyWithEvent(invoice));
    }
    return due;
  }

  /** Marks all invoices of a successful payment as paid. Calling it again changes nothing. */
  settlePayment(payment: Intent): StoredInvoice[] {
    refuseUnless(payment.status === 'succeeded', 'The bank has not agreed to this payment');
    const invoices = this.undeletedInvoices().filter(
      ({ stripeTransactionId }) => stripeTransactionId === payment.id,
    );
    const open = invoices.filter(({ paidTimestamp }) => paidTimestamp < 1);
    if (open.length) {
      const { currency, amount } = paymentTotalOf(open);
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
      const now = this.nextEditTime();
      Object.assign(invoice, {
        ...(credited && { usedCredits: { sum: fromMinorUnits(credited), creditIds: credits } }),
        paymentType: isMoney ? 'STRIPE' : 'CREDIT',
        paidTimestamp: now,
        editedTimestamp: now,
        paidById: payment.userAccountId,
        goCardlessStatus: null,
        stripeChargeError: undefined,
        stripeFee: fromMinorUnits(fee),
        clubIncome: fromMinorUnits(amount - fee),
      });
      this.addToTeams(invoice);
    }
    return invoices.map((invoice) => this.copyWithEvent(invoice));
  }

  /** Cancels a payment that still waits for the bank. Throws if the payment has already succeeded. */
  cancelPayment(invoice: Pick<StoredInvoice, 'stripeTransactionId'>): void {
    if (this.cancelOrSettle(invoice)) throw new Refusal('This has already been paid');
  }

  /** Cancels several payments that are no longer needed. Payments that have already succeeded are stored as paid. */
  cancelPayments(isMeant: (invoice: StoredInvoice) => boolean): void {
    for (const one of this.undeletedInvoices()) {
      if (one.paidTimestamp < 1 && isMeant(one)) {
        this.cancelOrSettle(one);
      }
    }
  }

  private cancelOrSettle({ stripeTransactionId = '' }: Pick<StoredInvoice, 'stripeTransactionId'>): boolean {
    const payment = providerOf(this.world).cancelPayment(stripeTransactionId);
    if (!payment) return false;
    if (payment.status === 'succeeded') {
      this.settlePayment(payment);
      return true;
    }
    for (const invoice of this.undeletedInvoices()) {
      if (invoice.stripeTransactionId !== stripeTransactionId) continue;
      this.markAsUnpaid(invoice);
      const before = { stripeTransactionId: undefined, stripeChargeError: undefined };
      Object.assign(invoice, before, { editedTimestamp: this.nextEditTime() });
    }
    return false;
  }

  /**
   * Marks an invoice as unpaid again. If its monthly statement has failed, the invoice shows that. If the statement was
   * paid, a later one can take the invoice.
   */
  private markAsUnpaid(invoice: StoredInvoice): void {
    const { autoPayStatementId = 0 } = invoice;
    const month = autoPayStatementId > 0 && statementsOf(this.world).get(autoPayStatementId);
    if (month && month.paid > 0) {
      invoice.autoPayStatementId = 0;
    }
    const hasFailed = month && month.failed > month.paid;
    invoice.goCardlessStatus = hasFailed ? 'FAILED' : deferringUserId(invoice) ? 'DEFERRED' : null;
  }

  /**
   * Adds people to the teams that come with an invoice. All instalments of a plan together do this only once, even if
   * one of them is undone or deleted.
   */
  private addToTeams(invoice: StoredInvoice): void {
    const plan = [...this.undeletedInvoices(), ...this.deletedInvoices].filter(
      (one) => planId(one) === planId(invoice),
    );
    const known = plan.flatMap(({ joinedTeams = [] }) => joinedTeams);
    const places = joinPurchasedTeams(this.world, this.club, invoice, known);
    if (places.length) {
      invoice.joinedTeams = [...(invoice.joinedTeams ?? []), ...places];
    }
  }

  /**
   * If no payment of a plan is left, forgets the teams on which its members still are. So if they lose that place, a
   * new payment restores it. Teams from which they were removed before stay remembered, and aren’t joined again.
   */
  private forgetJoinedTeams(invoice: StoredInvoice): void {
    const plan = this.undeletedInvoices().filter((one) => planId(one) === planId(invoice));
    if (plan.some((one) => isPaid(one) || hasBankPayment(one))) return;
    for (const one of plan) {
      one.joinedTeams = one.joinedTeams?.filter((place) => !isOnTeam(this.world, this.club, place));
    }
  }

  private undeletedInvoices(): StoredInvoice[] {
    return [...this.currentInvoices, ...this.monthlyInvoices];
  }

  private getRecord(stripeInvoiceId: number): StoredInvoice {
    const invoice = this.undeletedInvoices().find((one) => one.stripeInvoiceId === stripeInvoiceId);
    refuseUnless(invoice, 'We can’t find this invoice');
    return invoice;
  }

  /** A time for the next change. It is later than that of every earlier change, so that they can be told apart. */
  private nextEditTime(): number {
    this.lastEdit = Math.max(Date.now(), this.lastEdit + 1);
    return this.lastEdit;
  }

  private copyWithEvent(invoice: StoredInvoice): StoredInvoice {
    const event = eventsOf(this.world)(this.club).get(invoice.eventFixtureId);
    // An event’s notes are only for invited people.
    return { ...invoice, invoiceEvent: event ? { ...told(event), notes: '' } : null };
  }
}

const roundedTax = ({ amountVat = 0, currency }: StoredInvoice) => ({
  amountVat: roundToPayableAmount(amountVat, currency),
});

/** The total of some invoices, minus the credits among them. */
export function paymentTotalOf(invoices: readonly StoredInvoice[]): { amount: number; currency: string } {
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
export const loadedLedgers = (world: World): ReadonlyMap<string, Ledger> => ledgersOf(world).ledgers;

/** The person who has deferred the payment, or 0. This may be a parent of the person who was asked to pay. */
export const deferringUserId = (invoice: StoredInvoice): number =>
  isDeferredInvoice(invoice) ? (invoice.deferredById ?? 0) : 0;

/** Whether an invoice is paid or still due. Refunded ones don’t count. */
export const isPaidOrOwed = (invoice: StoredInvoice) => isPaid(invoice) || invoice.paidTimestamp === -1;

export const productTypeOf = ({ invoiceProducts }: Pick<StoredInvoice, 'invoiceProducts'>) =>
  invoiceProducts[0]?.stripeProductTypeId ?? 0;

/** Whether an invoice is for this member. The payer may be somebody else, such as a parent. */
export const isForMember = (
  { stripeInvoiceItems, userAccountId: payer }: StoredInvoice,
  userAccountId: number,
) =>
  stripeInvoiceItems.length
    ? stripeInvoiceItems.some((item) => item.userAccountId === userAccountId)
    : payer === userAccountId;
