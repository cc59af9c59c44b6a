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
import { ProductType } from '@common/product-type';
import type { ServerOnly } from '@common/visibility';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import { areaState } from '../../area-state';
import { inviteGuests } from '../../events/joining-team';
import { eventsOf, sendableEvent } from '../../events/state';
import { refuseUnless, type Session } from '../../handlers';
import type { World } from '../../world';
import { createDemoStatements } from '../accounts/demo-statements';
import { isOnTeam, joinPurchasedTeams, type TeamPlace } from '../checkout/joining';
import { providerOf, type Intent } from '../checkout/provider';
import { createDemoInvoices } from './demo';

/** If one of these fields changes, a card payment that hasn’t been confirmed yet is cancelled. */
const FIELDS_ENDING_PAYMENT: (keyof StoredInvoice)[] = [
  'amount',
  'currency',
  'paidTimestamp',
  'deletedTimestamp',
];

/** An invoice as the server stores it. Use `visibleInvoicesFor` to send it to the app. */
export type StoredInvoice = ServerOnly<Invoice> & {
  /** What has to be restored if the payment is undone: the earlier notes, and the invoice from which the money came. */
  paidFrom?: { invoice?: StoredInvoice; notesBefore?: string };
  /** The amounts before some of the money was moved to other invoices. */
  originalAmounts?: Pick<Invoice, 'amount' | 'amountCash' | 'amountVat' | 'amendedAmountTimestamp'>;
  /** The sum of all part payments and credits, and the full price. */
  partPayments?: { sum: number; price: InvoicePrice };
  /** How much was paid with credits, and the ids of these credits. */
  usedCredits?: { sum: number; creditIds: number[] };
  /** How much was paid until a treasurer undid the payment. If the invoice is then deleted, the member is told. */
  undoneAmount?: number;
  directDebitStartedAt?: number;
  /** Whether the invoice is late, but the member wasn’t reminded, because a monthly payment will take it. */
  awaitsMonthlyPayment?: boolean;
  /**
   * The teams that buyers have joined by paying this invoice. If the club removes a buyer from a team, a later
   * instalment doesn’t add the buyer again.
   */
  joinedTeams?: TeamPlace[];
};

/** A monthly statement as the server stores it. */
export type StoredStatement = Omit<AutoPayStatement, 'stripeInvoices'> & { stripeInvoices: StoredInvoice[] };

/** The price of an invoice online and in cash. */
export type InvoicePrice = Required<Pick<Invoice, 'amount' | 'amountCash'>>;

/** Fields about a payment that hasn’t arrived yet. None of them changes what is owed, or marks the invoice as paid. */
export type PaymentProgress = Partial<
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

/** Invoices by their ids, as they were before a change. New invoices are undefined. */
type EarlierInvoices = Map<number, StoredInvoice | undefined>;

type InvoiceTest = (invoice: StoredInvoice) => boolean;

/** What the provider charges for a card payment: 1.5 per cent of the amount, and 20 pence or cents. */
const CARD_FEE_RATE = 0.015;
const FIXED_CARD_FEE = 20;

/** All invoices of a club. Only this class can change them, because its methods return copies. */
export class Ledger {
  private readonly currentInvoices: StoredInvoice[];
  /** Invoices that are only paid with a monthly statement, so members don’t see them among their open payments. */
  private readonly monthlyInvoices: StoredInvoice[] = [];
  private readonly deletedInvoices: StoredInvoice[] = [];
  private lastEditedAt = 0;
  /** By the id of the person who has changed them: see `takeEarlierInvoices`. */
  private readonly earlierInvoices = new Map<number, EarlierInvoices>();
  /** `takeChangedUserIds` has already reported all changes up to this time. */
  private reportedUntil = Date.now() - 1;

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {
    this.currentInvoices = createDemoInvoices(world, club);
  }

  /**
   * Finds invoices, except deleted ones and those for cancelled events. The results contain their events. The stored
   * invoices that `test` gets don’t.
   */
  findInvoices(test: InvoiceTest = () => true): StoredInvoice[] {
    return this.findInvoicesAlsoForCancelledEvents(test).filter((invoice) => !isForCancelledEvent(invoice));
  }

  /**
   * Like `findInvoices`, but also finds invoices for cancelled events. These invoices are due again if the event takes
   * place after all.
   */
  findInvoicesAlsoForCancelledEvents(test: InvoiceTest): StoredInvoice[] {
    return this.currentInvoices.filter(test).map((invoice) => this.copyWithEvent(invoice));
  }

  /** Finds invoices that were changed or deleted since a certain time. */
  findChangedInvoices(since: number, test: InvoiceTest): StoredInvoice[] {
    return [...this.currentInvoices, ...this.deletedInvoices]
      .filter((invoice) => invoice.editedTimestamp >= since && test(invoice))
      .map((invoice) => this.copyWithEvent(invoice));
  }

  /** Returns the ids of the people whose invoices have changed since the last call. */
  takeChangedUserIds(): Set<number> {
    if (this.lastEditedAt <= this.reportedUntil) return new Set();

    const changedInvoices = [...this.undeletedInvoices(), ...this.deletedInvoices].filter(
      (invoice) => invoice.editedTimestamp > this.reportedUntil,
    );
    this.reportedUntil = this.lastEditedAt;
    return new Set(
      changedInvoices.flatMap(({ userAccountId, stripeInvoiceItems }) => [
        userAccountId,
        ...stripeInvoiceItems.map((item) => item.userAccountId),
      ]),
    );
  }

  /** Returns the invoices that a person has changed since the last call, as they were before. */
  takeEarlierInvoices(userId: number): EarlierInvoices {
    const invoices = this.earlierInvoices.get(userId);
    this.earlierInvoices.delete(userId);
    return invoices ?? new Map();
  }

  /** Remembers what an invoice was like before somebody changed it. Leave out `invoice` if it is new. */
  private rememberEarlierInvoice(userId: number, stripeInvoiceId: number, invoice?: StoredInvoice): void {
    if (!userId) return;

    const invoices = this.earlierInvoices.get(userId) ?? new Map();
    this.earlierInvoices.set(userId, invoices);
    if (!invoices.has(stripeInvoiceId)) {
      invoices.set(stripeInvoiceId, invoice && this.copyWithEvent(invoice));
    }
  }

  /** How much of an invoice was already paid in parts. This doesn’t include amounts that the club has waived. */
  sumOfPartPayments(invoice: StoredInvoice): number {
    const partlyPaidInvoices = [invoice, ...this.deletedInstalmentsShownWith(invoice)].filter(
      ({ partPayments }) => partPayments,
    );
    if (!partlyPaidInvoices.length) return 0;

    const invoiceIds = partlyPaidInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
    const partPayments = this.findInvoices(
      (other) => invoiceIds.includes(other.creditedInvoiceId ?? 0) && isPaymentReceived(other),
    );
    return sumAmounts(partPayments.map(({ amount }) => amount));
  }

  /**
   * If the club deletes a partly paid instalment, the app shows the paid part with the plan’s first remaining
   * instalment. Returns the deleted instalments whose paid parts are shown with this invoice.
   */
  private deletedInstalmentsShownWith(invoice: StoredInvoice): StoredInvoice[] {
    const deletedInstalments = this.deletedInvoices.filter(
      (other) => other.partPayments && planId(other) === planId(invoice),
    );
    if (!deletedInstalments.length) return [];

    const [firstRemainingInstalment] = this.instalmentsOf(invoice);
    const areShownWithThis = firstRemainingInstalment?.stripeInvoiceId === invoice.stripeInvoiceId;
    return areShownWithThis ? deletedInstalments : [];
  }

  /** Returns an invoice, or refuses the request if there is none with this id. */
  getInvoice(stripeInvoiceId: number): StoredInvoice {
    return this.copyWithEvent(this.getStoredInvoice(stripeInvoiceId));
  }

  /** Finds an invoice that isn’t deleted. */
  findInvoice(stripeInvoiceId: number): StoredInvoice | undefined {
    const invoice = this.undeletedInvoices().find((other) => other.stripeInvoiceId === stripeInvoiceId);
    return invoice && this.copyWithEvent(invoice);
  }

  findInvoiceOrDeleted(stripeInvoiceId: number): StoredInvoice | undefined {
    const invoice = [...this.undeletedInvoices(), ...this.deletedInvoices].find(
      (other) => other.stripeInvoiceId === stripeInvoiceId,
    );
    return invoice && this.copyWithEvent(invoice);
  }

  /** All instalments of the plan to which an invoice belongs, in their order. */
  instalmentsOf(invoice: StoredInvoice): StoredInvoice[] {
    const instalments = this.findInvoicesAlsoForCancelledEvents((other) => planId(other) === planId(invoice));
    return instalments.sort((a, b) => a.stripeInvoiceId - b.stripeInvoiceId);
  }

  /** Adds new invoices. With `onlyMonthly`, they are only paid with a monthly statement. */
  addInvoices(invoices: StoredInvoice[], { onlyMonthly = false } = {}): StoredInvoice[] {
    const editedTimestamp = this.nextEditTime();
    const newInvoices = invoices.map((invoice) => ({
      ...invoice,
      amountVat: roundedTaxOf(invoice),
      editedTimestamp,
    }));
    const list = onlyMonthly ? this.monthlyInvoices : this.currentInvoices;
    list.push(...newInvoices);
    for (const { creatorId = 0, stripeInvoiceId } of newInvoices) {
      this.rememberEarlierInvoice(creatorId, stripeInvoiceId);
    }
    // Invoices for free products count as paid from the beginning.
    for (const invoice of newInvoices.filter(isPaid)) {
      this.admitBuyers(invoice);
    }
    return invoices.map(({ stripeInvoiceId }) => this.getInvoice(stripeInvoiceId));
  }

  changeInvoice(
    stripeInvoiceId: number,
    fields: Partial<StoredInvoice>,
    { userId }: Pick<Session, 'userId'>,
  ): StoredInvoice {
    const invoice = this.getStoredInvoice(stripeInvoiceId);
    this.rememberEarlierInvoice(userId, stripeInvoiceId, invoice);
    const endsPayment = FIELDS_ENDING_PAYMENT.some((name) => name in fields);
    if (invoice.paidTimestamp < 1 && endsPayment) {
      this.cancelPayment(invoice);
    }

    const wasPaid = isPaid(invoice);
    // Members who have deferred a payment have only agreed to its amount at that time. If the amount rises, the payment
    // isn’t deferred any more.
    const isAboveDeferredAmount = deferringUserId(invoice) > 0 && (fields.amount ?? 0) > invoice.amount;
    if (isAboveDeferredAmount) {
      Object.assign(invoice, { goCardlessStatus: null, deferred: 0, deferredById: 0 });
    }
    Object.assign(invoice, fields);

    const isUnpaidAgain = wasPaid && !isPaid(invoice) && invoice.paidTimestamp === -1;
    if (isUnpaidAgain) {
      this.markAsUnpaid(invoice);
      this.resetUnpaidPlan(invoice);
    }
    const isAmended = (fields.amendedAmountTimestamp ?? -1) > 0;
    if (isAmended) {
      invoice.amendById = userId;
    }
    invoice.editedTimestamp = this.nextEditTime();
    invoice.amountVat = roundedTaxOf(invoice);
    if (!wasPaid && isPaid(invoice)) {
      this.admitBuyers(invoice);
    }
    return this.copyWithEvent(invoice);
  }

  deleteInvoice(stripeInvoiceId: number, session: Pick<Session, 'userId'>): void {
    this.changeInvoice(stripeInvoiceId, { deletedTimestamp: Date.now() }, session);
    const invoice = this.getStoredInvoice(stripeInvoiceId);
    const isOnlyPaidMonthly = this.monthlyInvoices.includes(invoice);
    const previousList = isOnlyPaidMonthly ? this.monthlyInvoices : this.currentInvoices;
    previousList.splice(previousList.indexOf(invoice), 1);
    this.deletedInvoices.push(invoice);

    // Deleting a part payment raises what is left to pay for the invoice that it had reduced, so the apps have to load
    // that invoice again.
    const partlyPaidInvoice = this.findInvoiceOrDeleted(invoice.creditedInvoiceId ?? 0);
    this.markPlanAsEdited(partlyPaidInvoice ?? invoice);
  }

  /**
   * Restores the unpaid instalments that the club has deleted from a plan. They are due today at the earliest, so that
   * the member isn’t late at once.
   */
  restoreDeletedInstalments(otherInstalment: StoredInvoice): StoredInvoice[] {
    const restoredInstalments = this.deletedInvoices.filter(
      (invoice) => planId(invoice) === planId(otherInstalment) && invoice.paidTimestamp === -1,
    );
    for (const invoice of restoredInstalments) {
      this.deletedInvoices.splice(this.deletedInvoices.indexOf(invoice), 1);
      this.currentInvoices.push(invoice);
      invoice.deletedTimestamp = -1;
      invoice.overdueScanned = 0;
      invoice.paymentDueTimestamp = Math.max(invoice.paymentDueTimestamp, Date.now());
      invoice.editedTimestamp = this.nextEditTime();
    }
    return restoredInstalments.map((invoice) => this.copyWithEvent(invoice));
  }

  /** Stores the progress of a payment that hasn’t arrived yet. */
  saveProgress(stripeInvoiceId: number, progress: PaymentProgress): StoredInvoice {
    const invoice = this.getStoredInvoice(stripeInvoiceId);
    Object.assign(invoice, progress, { editedTimestamp: this.nextEditTime() });
    return this.copyWithEvent(invoice);
  }

  /**
   * The first invoice of a plan shows what was already paid for the whole plan. Marks this invoice as edited, so that
   * the apps load it again.
   */
  private markPlanAsEdited(invoice: StoredInvoice): void {
    const [firstInstalment] = this.instalmentsOf(invoice);
    if (firstInstalment) {
      this.saveProgress(firstInstalment.stripeInvoiceId, {});
    }
  }

  /** Removes an invoice from its monthly statement. The member can pay it by hand, or with a later statement. */
  removeFromStatement(stripeInvoiceId: number): StoredInvoice {
    const invoice = this.getStoredInvoice(stripeInvoiceId);
    const isOnlyPaidMonthly = this.monthlyInvoices.includes(invoice);
    if (isOnlyPaidMonthly) {
      this.monthlyInvoices.splice(this.monthlyInvoices.indexOf(invoice), 1);
      this.currentInvoices.push(invoice);
    }
    invoice.autoPayStatementId = 0;
    if (isOpenInvoice(invoice)) {
      this.markAsUnpaid(invoice);
    }
    invoice.editedTimestamp = this.nextEditTime();
    return this.copyWithEvent(invoice);
  }

  /** Starts a direct debit. The invoice only counts as paid when the money has arrived, some days later. */
  startDirectDebit(
    stripeInvoiceId: number,
    goCardlessMandateId: number,
    paidById: number,
    usedCredits?: StoredInvoice['usedCredits'],
  ): StoredInvoice {
    const invoice = this.getStoredInvoice(stripeInvoiceId);
    this.cancelPayment(invoice);
    const startedAt = this.nextEditTime();
    Object.assign(invoice, {
      paymentType: 'GOCARDLESS',
      goCardlessStatus: 'PENDING',
      goCardlessMandateId,
      paidById,
      usedCredits,
      directDebitStartedAt: startedAt,
      editedTimestamp: startedAt,
    });
    this.admitBuyers(invoice);
    return this.copyWithEvent(invoice);
  }

  /** Marks a direct debit as paid, because the money has arrived. */
  completeDirectDebit(stripeInvoiceId: number, paidTimestamp: number): void {
    const invoice = this.getStoredInvoice(stripeInvoiceId);
    const creditAmount = invoice.usedCredits?.sum ?? 0;
    invoice.goCardlessStatus = 'PAID';
    invoice.paidTimestamp = paidTimestamp;
    invoice.clubIncome = sumAmounts([invoice.amount, -creditAmount]);
    invoice.editedTimestamp = this.nextEditTime();
  }

  /**
   * Ends the open direct debits of a mandate that was cancelled. Returns their invoices, which have to be paid in
   * another way.
   */
  cancelDirectDebits(goCardlessMandateId: number): StoredInvoice[] {
    const invoicesDueAgain: StoredInvoice[] = [];
    for (const invoice of this.undeletedInvoices()) {
      const isOnItsWay = hasBankPayment(invoice) && invoice.paidTimestamp < 1;
      if (!isOnItsWay || invoice.goCardlessMandateId !== goCardlessMandateId) continue;

      this.restoreUsedCredits(invoice);
      Object.assign(invoice, {
        paymentType: null,
        goCardlessMandateId: 0,
        paidById: 0,
        goCardlessStatus: 'FAILED',
        // The monthly payment may have set another account, so go back to the account of the product.
        goCardlessAccountId: invoice.invoiceProducts[0]?.goCardlessAccountId,
        editedTimestamp: this.nextEditTime(),
      });
      this.resetUnpaidPlan(invoice);
      invoicesDueAgain.push(this.copyWithEvent(invoice));
    }
    return invoicesDueAgain;
  }

  /** After a payment has failed, makes the credits that had reduced it available again. */
  private restoreUsedCredits(invoice: StoredInvoice): void {
    const { creditIds = [] } = invoice.usedCredits ?? {};
    const credits = this.undeletedInvoices().filter(({ stripeInvoiceId }) =>
      creditIds.includes(stripeInvoiceId),
    );
    for (const credit of credits) {
      credit.paidTimestamp = -1;
      credit.editedTimestamp = this.nextEditTime();
    }
    invoice.usedCredits = undefined;
  }

  /** Marks all invoices of a successful card payment as paid. It does no harm to call this twice. */
  settlePayment(payment: Intent): StoredInvoice[] {
    refuseUnless(payment.status === 'succeeded', 'The bank has not agreed to this payment');
    const invoices = this.undeletedInvoices().filter(
      ({ stripeTransactionId }) => stripeTransactionId === payment.id,
    );
    const unpaidInvoices = invoices.filter(({ paidTimestamp }) => paidTimestamp < 1);
    if (unpaidInvoices.length) {
      const { currency, amount } = paymentTotalOf(unpaidInvoices);
      const isSameAmount = payment.payment?.currency === currency && payment.payment.amount === amount;
      refuseUnless(
        isSameAmount,
        'This payment was for something else. Please ask the treasurer of your club.',
      );
      this.markAsPaidByCard(unpaidInvoices, payment.userAccountId);
    }
    return invoices.map((invoice) => this.copyWithEvent(invoice));
  }

  /**
   * Marks the invoices of a card payment as paid. The part that was paid with credits is no income for the club, and
   * the provider takes no fee for it.
   */
  private markAsPaidByCard(invoices: readonly StoredInvoice[], payerId: number): void {
    const credits = invoices.filter(isCredit);
    const creditIds = credits.map(({ stripeInvoiceId }) => stripeInvoiceId);
    let unusedCredit = toMinorUnits(sumAmounts(credits.map(({ amount }) => amount)));
    let fixedFee = FIXED_CARD_FEE;

    for (const invoice of invoices) {
      if (isCredit(invoice)) {
        this.markAsPaid(invoice, payerId, { paymentType: 'CREDIT', stripeFee: 0, clubIncome: 0 });
        continue;
      }

      const amount = toMinorUnits(invoice.amount);
      const usedCredit = Math.min(unusedCredit, amount);
      unusedCredit -= usedCredit;
      const paidAmount = amount - usedCredit;
      const exactFee = fromMinorUnits(paidAmount * CARD_FEE_RATE + fixedFee);
      const fee = Math.min(paidAmount, toMinorUnits(roundToPayableAmount(exactFee, invoice.currency)));
      if (paidAmount) {
        fixedFee = 0;
      }
      if (usedCredit) {
        invoice.usedCredits = { sum: fromMinorUnits(usedCredit), creditIds };
      }
      this.markAsPaid(invoice, payerId, {
        paymentType: 'STRIPE',
        stripeFee: fromMinorUnits(fee),
        clubIncome: fromMinorUnits(paidAmount - fee),
      });
    }
  }

  private markAsPaid(
    invoice: StoredInvoice,
    payerId: number,
    payment: Pick<StoredInvoice, 'paymentType' | 'stripeFee' | 'clubIncome'>,
  ): void {
    const paidAt = this.nextEditTime();
    Object.assign(invoice, payment, {
      paidTimestamp: paidAt,
      editedTimestamp: paidAt,
      paidById: payerId,
      goCardlessStatus: null,
      stripeChargeError: undefined,
    });
    this.admitBuyers(invoice);
  }

  /** Cancels a card payment that hasn’t been confirmed yet. Refuses the request if it has already succeeded. */
  cancelPayment(invoice: Pick<StoredInvoice, 'stripeTransactionId'>): void {
    const isPaidAlready = this.cancelOrSettlePayment(invoice);
    refuseUnless(!isPaidAlready, 'This has already been paid');
  }

  /**
   * Cancels card payments that haven’t been confirmed yet. If one has already succeeded, its invoices are marked as
   * paid.
   */
  cancelPayments(isAffected: InvoiceTest): void {
    for (const invoice of this.undeletedInvoices()) {
      if (invoice.paidTimestamp < 1 && isAffected(invoice)) {
        this.cancelOrSettlePayment(invoice);
      }
    }
  }

  /**
   * Cancels a card payment that hasn’t been confirmed yet. If it has already succeeded, marks its invoices as paid and
   * returns true.
   */
  private cancelOrSettlePayment({
    stripeTransactionId = '',
  }: Pick<StoredInvoice, 'stripeTransactionId'>): boolean {
    const payment = providerOf(this.world).cancelPayment(stripeTransactionId);
    if (!payment) return false;

    if (payment.status === 'succeeded') {
      this.settlePayment(payment);
      return true;
    }
    for (const invoice of this.undeletedInvoices()) {
      if (invoice.stripeTransactionId !== stripeTransactionId) continue;

      this.markAsUnpaid(invoice);
      invoice.stripeTransactionId = undefined;
      invoice.stripeChargeError = undefined;
      invoice.editedTimestamp = this.nextEditTime();
    }
    return false;
  }

  /**
   * Marks an invoice as unpaid again. If its monthly payment had failed before, or its payment was deferred, the app
   * shows this again.
   */
  private markAsUnpaid(invoice: StoredInvoice): void {
    const { autoPayStatementId = 0 } = invoice;
    const statement = autoPayStatementId > 0 ? statementsOf(this.world).get(autoPayStatementId) : undefined;
    const isStatementPaid = !!statement && statement.paid > 0;
    if (isStatementPaid) {
      // Allow a later monthly statement to take this invoice.
      invoice.autoPayStatementId = 0;
    }
    const hasStatementFailed = !!statement && statement.failed > statement.paid;
    if (hasStatementFailed) {
      invoice.goCardlessStatus = 'FAILED';
    } else {
      invoice.goCardlessStatus = deferringUserId(invoice) ? 'DEFERRED' : null;
    }
  }

  private admitBuyers(invoice: StoredInvoice): void {
    this.addBuyersToTeams(invoice);
    this.inviteTicketHolders(invoice);
    if (invoice.isSuggestedDonation) {
      this.markLaterInstalmentsAsPromised(invoice);
    }
  }

  /** If somebody pays the first instalment of a donation that the club has suggested, they promise the others. */
  private markLaterInstalmentsAsPromised(paidInvoice: StoredInvoice): void {
    for (const invoice of this.undeletedInvoices()) {
      if (invoice !== paidInvoice && planId(invoice) === planId(paidInvoice)) {
        invoice.isSuggestedDonation = false;
        invoice.editedTimestamp = this.nextEditTime();
      }
    }
  }

  /** Invites people who have bought a ticket. Otherwise, they wouldn’t hear that the event was moved or cancelled. */
  private inviteTicketHolders({ eventFixtureId, userAccountId: payerId, stripeInvoiceItems }: StoredInvoice) {
    const tickets = stripeInvoiceItems.filter(
      ({ stripeInvoiceProduct }) => stripeInvoiceProduct.stripeProductTypeId === ProductType.Ticket,
    );
    // A ticket for somebody from outside the club has no member’s id, so its buyer is invited.
    const holderIds = tickets.map(({ userAccountId }) => (userAccountId > 0 ? userAccountId : payerId));
    inviteGuests(this.world, this.club, eventFixtureId, holderIds);
  }

  /**
   * Adds people to the teams that come with an invoice. If it is paid in instalments, only the first payment does this.
   */
  private addBuyersToTeams(invoice: StoredInvoice): void {
    const instalments = [...this.undeletedInvoices(), ...this.deletedInvoices].filter(
      (other) => planId(other) === planId(invoice),
    );
    const earlierPlaces = instalments.flatMap(({ joinedTeams = [] }) => joinedTeams);
    const newPlaces = joinPurchasedTeams(this.world, this.club, invoice, earlierPlaces);
    if (newPlaces.length) {
      invoice.joinedTeams = [...(invoice.joinedTeams ?? []), ...newPlaces];
    }
  }

  /**
   * After all payments of a plan were undone, lets a new payment add the buyers to their teams again. Buyers whom the
   * club has removed from a team aren’t added again. If the plan was a suggested donation, it is one again.
   */
  private resetUnpaidPlan(invoice: StoredInvoice): void {
    const instalments = this.undeletedInvoices().filter((other) => planId(other) === planId(invoice));
    const hasPayment = instalments.some((instalment) => isPaid(instalment) || hasBankPayment(instalment));
    if (hasPayment) return;

    const wasRemovedByClub = (place: TeamPlace) => !isOnTeam(this.world, this.club, place);
    for (const instalment of instalments) {
      instalment.joinedTeams = instalment.joinedTeams?.filter(wasRemovedByClub);
      instalment.isSuggestedDonation ||= invoice.isSuggestedDonation;
    }
  }

  private undeletedInvoices(): StoredInvoice[] {
    return [...this.currentInvoices, ...this.monthlyInvoices];
  }

  /** Returns the stored invoice itself, so that a method can change it. */
  private getStoredInvoice(stripeInvoiceId: number): StoredInvoice {
    const invoice = this.undeletedInvoices().find((other) => other.stripeInvoiceId === stripeInvoiceId);
    refuseUnless(invoice, 'We can’t find this invoice');
    return invoice;
  }

  /**
   * Returns the time for a change. Each change gets a later time than the one before, even within the same millisecond.
   */
  private nextEditTime(): number {
    this.lastEditedAt = Math.max(Date.now(), this.lastEditedAt + 1);
    return this.lastEditedAt;
  }

  private copyWithEvent(invoice: StoredInvoice): StoredInvoice {
    const event = eventsOf(this.world)(this.club).get(invoice.eventFixtureId);
    // An event’s notes are only for invited people.
    const invoiceEvent = event ? { ...sendableEvent(event), notes: '' } : null;
    return { ...invoice, invoiceEvent };
  }
}

const roundedTaxOf = ({ amountVat = 0, currency }: StoredInvoice): number =>
  roundToPayableAmount(amountVat, currency);

/** What has to be paid for some invoices, minus the credits among them. */
export function paymentTotalOf(invoices: readonly StoredInvoice[]): { amount: number; currency: string } {
  const currencies = new Set(invoices.map((invoice) => invoice.currency.toLowerCase()));
  refuseUnless(currencies.size <= 1, 'These are in different currencies. Please pay them one by one.');
  const [currency = ''] = currencies;
  const amounts = invoices.map((invoice) => (isCredit(invoice) ? -invoice.amount : invoice.amount));
  return { amount: sumAmounts(amounts), currency };
}

const ledgersOf = areaState((world) => {
  const ledgers = new Map<string, Ledger>();
  const getOrCreate = (club: string): Ledger => {
    const ledger = ledgers.get(club) ?? new Ledger(world, club);
    ledgers.set(club, ledger);
    return ledger;
  };
  return { ledgers, getOrCreate };
});

export const ledgerOf = (world: World) => ledgersOf(world).getOrCreate;

/** The ledgers that are already in memory, by club. */
export const loadedLedgers = (world: World): ReadonlyMap<string, Ledger> => ledgersOf(world).ledgers;

/** All monthly statements, by id. */
export const statementsOf = areaState((world) => {
  const statements = createDemoStatements(world, ledgerOf(world));
  // Creating the demo’s statements has changed some invoices. Discard the list of these changes, so that nobody is
  // notified of them.
  for (const ledger of loadedLedgers(world).values()) {
    ledger.takeChangedUserIds();
  }
  return new Map(statements.map((statement) => [statement.autoPayStatementId, statement]));
});

/** The id of the person who has deferred the payment, or 0. A parent can defer the payment of a child. */
export const deferringUserId = (invoice: StoredInvoice): number =>
  isDeferredInvoice(invoice) ? (invoice.deferredById ?? 0) : 0;

/** Whether an invoice is paid or still has to be paid. Refunded invoices are neither. */
export const isPaidOrOwed = (invoice: StoredInvoice): boolean =>
  isPaid(invoice) || invoice.paidTimestamp === -1;

/** The type of an invoice’s first product, which says what kind of invoice this is. */
export const productTypeOf = ({ invoiceProducts }: Pick<StoredInvoice, 'invoiceProducts'>): number =>
  invoiceProducts[0]?.stripeProductTypeId ?? 0;

/** The id of the first person for whom an invoice is. A guest has no id, so this is the payer’s id. */
export function firstBuyerIdOf({
  userAccountId: payerId,
  stripeInvoiceItems,
}: Pick<StoredInvoice, 'userAccountId' | 'stripeInvoiceItems'>): number {
  const buyerId = stripeInvoiceItems[0]?.userAccountId ?? 0;
  return buyerId > 0 ? buyerId : payerId;
}

/** Whether an invoice is for this member. The payer may be somebody else, such as a parent. */
export function isForMember(invoice: StoredInvoice, userAccountId: number): boolean {
  const { stripeInvoiceItems, userAccountId: payerId } = invoice;
  if (!stripeInvoiceItems.length) return payerId === userAccountId;

  return stripeInvoiceItems.some((item) => item.userAccountId === userAccountId);
}
