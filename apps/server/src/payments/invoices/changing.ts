import { allowsMonthlyPayment, isSameCurrency } from '@common/auto-pay';
import {
  amountDue,
  canWithdrawOrder,
  chargedAmount,
  displayedAmounts,
  includedTax,
  instalmentNumber,
  invoiceLines,
  isCredit,
  isOpenInvoice,
  isPaid,
  isPaymentReceived,
  isSettledByCredit,
  receivingAccounts,
} from '@common/invoices';
import { fromMinorUnits, isValidPrice, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import { websiteLanguage } from '@common/site-pages';
import type { InvoiceProduct, InvoicesMethods, ShownSum } from '@common/wire/payments/invoices';
import { isDeepStrictEqual } from 'node:util';
import {
  allow,
  refuseUnless,
  type HandlerRequest,
  type Handlers,
  type Session,
  type UntrustedId,
} from '../../handlers';
import { isMissingId, matchesId } from '../../record-access';
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { removeFromStatements } from '../accounts/statements';
import { checkRequestedTeams } from '../checkout/joining';
import { checkAndPriceItems, type SaleLine } from '../products/offer';
import { shopOf } from '../products/shop';
import { openInvoice, openPayer } from '../record-access';
import { ledgerOf, productTypeOf, type StoredInvoice } from './ledger';
import { createBlankInvoice, createInvoices, instalmentFields, newDueDates, nextInvoiceId } from './making';
import { withdrawIfDeclined } from './not-joining';
import { reservePlaces } from './places';
import {
  canCollectFromEverybody,
  canCollectInvoice,
  isResponsibleFor,
  refuseUnlessTreasurer,
  visibleInvoice,
  visibleInvoicesFor,
} from './rights';
import { invoiceName, sendPaymentRequest } from './telling';

/**
 * Handlers with which treasurers and managers change invoices. The signed-in person counts as the collector, whatever
 * the request says.
 */
export const invoiceChangeHandlers: Handlers<InvoicesMethods> = {
  markCashPayment: (asked, session) => ({
    markedPaid: visibleInvoice(session, recordPayment(asked, 'CASH', session)),
  }),
  paidByPOS: (asked, session) => ({
    stripeInvoice: visibleInvoice(session, recordPayment(asked, 'POS', session)),
  }),
  paidByBACS: (asked, session) => ({
    stripeInvoice: visibleInvoice(session, recordPayment(asked, 'BACS', session)),
  }),

  clearPaymentData: ({ stripeInvoiceId: named }, session) => {
    const { ledger, invoice } = openInvoiceToCollect(named, session);
    refuseUnless(isPaid(invoice), 'This hasn’t been paid');
    const isOnline = invoice.paymentType === 'STRIPE' || invoice.paymentType === 'GOCARDLESS';
    const { paidFrom, stripeInvoiceId } = invoice;
    refuseUnless(!isOnline || paidFrom?.invoice, 'This was paid online. Refund it instead.');
    refuseUnless(amountDue(invoice) && !isCredit(invoice), 'There’s nothing to pay for this');
    refuseUnless(
      paidFrom?.invoice || !invoice.usedCredits?.sum,
      'This was paid with a credit that has been used up',
    );
    refuseIfMoneyMoved(invoice, session);
    returnMovedMoney(invoice, session);
    const fields = {
      ...UNPAID_FIELDS,
      ...currentReceivingAccounts(invoice, session),
      ...changedTax(chargedAmount(invoice), invoice.amount, invoice),
      // The reason why the invoice was paid no longer applies, so the earlier notes return.
      ...(paidFrom && { notes: paidFrom.notes }),
    };
    const cleared = ledger.changeInvoice(stripeInvoiceId, fields, session);
    withdrawIfDeclined(cleared, session);
    return { stripeInvoice: visibleInvoice(session, cleared) };
  },

  editInvoice: ({ stripeInvoiceId: named, ...typed }, session) => {
    const { ledger, invoice } = openInvoiceToCollect(named, session);
    const { amount, amountCash, notes } = mergeWithCurrentInvoice(typed, invoice);
    // If an invoice was reduced to 0 by mistake, the amount can still be changed.
    const isFree = isSettledByCredit(invoice) && !amountDue(invoice);
    if (!isFree) {
      refuseUnlessOwed(invoice);
    }
    refuseUnless(isValidPrice(amount) && isValidPrice(amountCash), 'Please enter an amount of 0 or more');
    const isWaiving = !amount && !amountCash;
    if (isWaiving) {
      reserveEventPlace(invoice, session);
    }
    const isAmended = amount !== invoice.amount || amountCash !== invoice.amountCash;
    const { partPayments } = invoice;
    const whole = (left: number) => sumAmounts([left, partPayments?.sum ?? 0]);
    const price = { amount: whole(amount), amountCash: whole(amountCash) };
    const isDearer = amount > invoice.amount || amountCash > (invoice.amountCash ?? invoice.amount);
    if (isDearer && !canCollectFromEverybody(session, invoice)) {
      refuseAboveClubPrice(invoice, price);
    }
    const fields: Partial<StoredInvoice> = {
      amount,
      amountCash,
      notes: String(notes).slice(0, 2000),
      amountVat: includedTax(amount, invoice.invoiceProducts[0]?.vat),
      ...(isAmended && { amendedAmountTimestamp: Date.now(), ...(isFree && UNPAID_FIELDS) }),
      ...(isAmended && partPayments && { partPayments: { ...partPayments, price } }),
      ...(isWaiving && paidFields(invoice, 'CREDIT')),
    };
    return {
      updatedInvoice: visibleInvoice(session, ledger.changeInvoice(invoice.stripeInvoiceId, fields, session)),
    };
  },

  // People who want to join pay before the club accepts them, and can also cancel their order.
  deleteStripeInvoice: allow('waiting', ({ stripeInvoiceId: named, before }, session) => {
    const ledger = ledgerOf(session.world)(session.club);
    const invoice = openInvoice(session, named, 'see');
    refuseIfAmountChanged(invoice, before);
    const { stripeInvoiceId } = invoice;
    if (canCollectInvoice(session, invoice)) {
      if (invoice.creditedInvoiceId) {
        cancelCredit(invoice, session);
      } else {
        refuseIfPaid(invoice);
      }
      withdrawInvoice(invoice, session);
      return { deletedStripeInvoiceId: stripeInvoiceId };
    }

    const isOwn =
      isResponsibleFor(session, invoice.userAccountId) && canWithdrawOrder(invoice, session.userId);
    refuseUnless(isOwn, 'Only people who collect money for the club can do this');
    const plan = ledger.instalmentsOf(invoice);
    for (const one of plan) {
      refuseIfPaid(one);
    }
    // Otherwise, money that was already paid or credited for it would be lost.
    refuseUnless(!plan.some(({ partPayments }) => partPayments), PARTLY_PAID_MESSAGE);
    for (const one of plan) {
      ledger.deleteInvoice(one.stripeInvoiceId, session);
    }
    return { deletedStripeInvoiceId: stripeInvoiceId };
  }),
  transferInvoicesProduct: allow('waiting', (wish, session) => ({
    updatedInvoices: visibleInvoicesFor(session)(replaceInvoiceProduct(wish, session)),
  })),

  recordPartPayment: (wish, session) => {
    refuseUnlessTreasurer(session);
    const changed: CreditResult = isMissingId(wish.stripeInvoiceId)
      ? createMemberCredit(wish, session)
      : isMissingId(wish.existingStripeInvoiceId)
        ? recordCredit(wish, session)
        : moveMoneyFromInvoice(wish, session);
    const { stripeInvoice, existingStripeInvoice, creditStripeInvoice } = changed;
    return {
      stripeInvoice: visibleInvoice(session, stripeInvoice),
      ...(existingStripeInvoice && {
        existingStripeInvoice: visibleInvoice(session, existingStripeInvoice),
      }),
      ...(creditStripeInvoice && { creditStripeInvoice: visibleInvoice(session, creditStripeInvoice) }),
    };
  },

  invoiceFulfilled: ({ stripeInvoiceId: named }, session) => {
    const { ledger, invoice } = openInvoiceToCollect(named, session);
    if ((invoice.orderFulfilled ?? -1) > 0) return { stripeInvoice: visibleInvoice(session, invoice) };
    const fields = { fulfilledById: session.userId, orderFulfilled: Date.now() };
    return {
      stripeInvoice: visibleInvoice(session, ledger.changeInvoice(invoice.stripeInvoiceId, fields, session)),
    };
  },
};

/**
 * Deletes an invoice. Credits and money from other invoices are returned. Money that the club received for this invoice
 * stays in its books.
 */
export function withdrawInvoice(invoice: StoredInvoice, session: Session): void {
  const ledger = ledgerOf(session.world)(session.club);
  const { stripeInvoiceId } = invoice;
  ledger.cancelPayment(invoice);
  const isGivenBack = (one: StoredInvoice) => !isPaymentReceived(one) || !!one.paidFrom;
  const parts = ledger.findInvoices((one) => one.creditedInvoiceId === stripeInvoiceId);
  for (const credit of parts.filter(isGivenBack)) {
    returnMovedMoney(credit, session);
    ledger.deleteInvoice(credit.stripeInvoiceId, session);
  }
  ledger.deleteInvoice(stripeInvoiceId, session);
}

/** Refuses a change if the amounts have changed since the person saw the invoice. */
function refuseIfAmountChanged(invoice: StoredInvoice, before?: ShownSum): void {
  const isSame = !before || isDeepStrictEqual(displayedAmounts(before), displayedAmounts(invoice));
  refuseUnless(isSame, 'Somebody has just changed this amount. Please check it again.');
}

/**
 * Merges the form with what others have changed since it was opened. Their changes stay, unless the person has changed
 * the same field.
 */
function mergeWithCurrentInvoice(
  { before, ...typed }: Omit<HandlerRequest<'editInvoice'>, 'stripeInvoiceId'>,
  invoice: StoredInvoice,
) {
  if (!before) return typed;

  const { notes = '' } = invoice;
  const isPriced = !isDeepStrictEqual(displayedAmounts(typed), displayedAmounts(before));
  if (isPriced) {
    refuseIfAmountChanged(invoice, before);
  }
  const added = notes.startsWith(before.notes) ? notes.slice(before.notes.length) : '';
  const isNoted = typed.notes !== before.notes;
  const both = [typed.notes, added.trim()].filter(Boolean).join('\n');
  return { ...displayedAmounts(isPriced ? typed : invoice), notes: isNoted ? both : notes };
}

/** The invoices that change when a credit or another invoice pays for one. */
interface CreditResult {
  stripeInvoice: StoredInvoice;
  existingStripeInvoice?: StoredInvoice;
  creditStripeInvoice?: StoredInvoice;
}

function openInvoiceToCollect(named: UntrustedId, session: Session) {
  return { ledger: ledgerOf(session.world)(session.club), invoice: openInvoice(session, named, 'collect') };
}

/** Refuses to change an invoice that is paid, or whose payment is on its way. */
function refuseIfPaid(invoice: StoredInvoice): void {
  refuseUnless(invoice.paidTimestamp === -1, 'This has already been paid');
  refuseUnless(isOpenInvoice(invoice), 'A payment for this is on its way');
}

/**
 * Refuses to change a payment while a part of it pays for another invoice. Otherwise, nobody could tell how much to
 * return.
 */
function refuseIfMoneyMoved({ stripeInvoiceId }: StoredInvoice, { world, club }: Session): void {
  const [other] = ledgerOf(world)(club).findInvoices(
    (one) => one.paidFrom?.invoice?.stripeInvoiceId === stripeInvoiceId,
  );
  refuseUnless(!other, 'Some of this money was moved to another invoice. Take it back from there first.');
}

/**
 * Refuses an invoice that nobody has to pay, because it is a credit or already paid. A credit belongs to the member.
 */
function refuseUnlessOwed(invoice: StoredInvoice): void {
  refuseUnless(!isCredit(invoice), 'This is a credit, so there’s nothing to pay');
  refuseIfPaid(invoice);
}

/** Refuses a price above the club’s own. Managers of an event can’t ask guests from other teams for more. */
function refuseAboveClubPrice(
  invoice: StoredInvoice,
  { amount, amountCash }: Record<'amount' | 'amountCash', number>,
) {
  const { stripeInvoiceItems, userAccountId } = invoice;
  const clubs = instalmentFields(stripeInvoiceItems, userAccountId, instalmentNumber(invoice) - 1);
  const isClubs =
    amount <= (clubs.amount ?? 0) && amountCash <= Math.max(clubs.amount ?? 0, clubs.amountCash ?? 0);
  refuseUnless(isClubs, 'People from other teams pay the club’s price');
}

const UNPAID_FIELDS: Partial<StoredInvoice> = {
  paidTimestamp: -1,
  paymentType: null,
  paidById: 0,
  collectedById: 0,
  clubIncome: 0,
  goCardlessStatus: null,
  goCardlessMandateId: 0,
  paidFrom: undefined,
  usedCredits: undefined,
  stripeTransactionId: undefined,
  stripePaymentIntentId: undefined,
};

function paidFields(
  invoice: StoredInvoice,
  paymentType: NonNullable<StoredInvoice['paymentType']>,
): Partial<StoredInvoice> {
  return {
    paymentType,
    paidById: invoice.userAccountId,
    paidTimestamp: Date.now(),
    goCardlessStatus: null,
    deferred: 0,
    deferredById: 0,
    clubIncome: paymentType === 'CREDIT' ? 0 : chargedAmount({ ...invoice, paymentType }),
  };
}

/**
 * Reserves a place for somebody who pays before the event. After it has begun, people have paid at the door and have
 * their place already. `isMoneyReceived` means that the club has the money, as for a bank transfer.
 */
function reserveEventPlace(invoice: StoredInvoice, session: Session, { isMoneyReceived = false } = {}): void {
  if ((invoice.invoiceEvent?.startDate ?? 0) > Date.now()) {
    reservePlaces([invoice], session, { isMoneyReceived });
  }
}

function recordPayment(
  { stripeInvoiceId, amount }: { stripeInvoiceId: UntrustedId; amount?: number },
  paymentType: 'CASH' | 'POS' | 'BACS',
  session: Session,
): StoredInvoice {
  const { ledger, invoice } = openInvoiceToCollect(stripeInvoiceId, session);
  refuseUnlessOwed(invoice);
  const isAsked = amount === undefined || amount === chargedAmount({ ...invoice, paymentType });
  refuseUnless(isAsked, 'Somebody has just changed this amount. Please check it again.');
  reserveEventPlace(invoice, session, { isMoneyReceived: paymentType === 'BACS' });
  return ledger.changeInvoice(
    invoice.stripeInvoiceId,
    collectedFields(invoice, paymentType, session),
    session,
  );
}

const collectedFields = (
  invoice: StoredInvoice,
  paymentType: 'CASH' | 'POS' | 'BACS',
  { userId }: Session,
): Partial<StoredInvoice> => ({
  ...paidFields(invoice, paymentType),
  collectedById: userId,
  ...changedTax(invoice.amount, chargedAmount({ ...invoice, paymentType }), invoice),
});

/** The tax, if the amount has changed. In cash, the price may be another one. */
const changedTax = (before: number, now: number, { invoiceProducts: [line] }: StoredInvoice) =>
  before === now ? {} : { amountVat: includedTax(now, line?.vat) };

const PARTLY_PAID_MESSAGE = 'Conflict: part of this has already been paid';

/** Applies a new price to an invoice from which parts were already paid or credited. Only the rest is left to pay. */
function subtractPartPayments(asked: Partial<StoredInvoice>, invoice: StoredInvoice): Partial<StoredInvoice> {
  const { partPayments } = invoice;
  if (!partPayments) return asked;

  const { amount = 0, amountCash = amount, invoiceProducts = [] } = asked;
  const price = { amount, amountCash };
  refuseUnless(partPayments.sum <= amountDue(price), PARTLY_PAID_MESSAGE);
  const left = subtractFromPrice(price, toMinorUnits(partPayments.sum), invoiceProducts);
  return { ...asked, ...left, ...(!left.amount && !left.amountCash && paidFields(invoice, 'CREDIT')) };
}

/** Subtracts an amount from a price, in the currency’s smallest unit. */
function subtractFromPrice(
  price: NonNullable<StoredInvoice['partPayments']>['price'],
  minor: number,
  [line]: StoredInvoice['invoiceProducts'],
) {
  const left = (asked: number) => fromMinorUnits(Math.max(0, toMinorUnits(asked) - minor));
  const amount = left(price.amount);
  // If cash is cheaper, only the cash price may be covered. Then the rest of the other price is due, also in cash.
  const amountCash = left(price.amountCash) || (price.amountCash && amount);
  return {
    amount,
    amountCash,
    amountVat: includedTax(amount, line?.vat),
    partPayments: minor ? { sum: fromMinorUnits(minor), price } : undefined,
  };
}

/**
 * Changes what an invoice is for, or only its price. A plan with the same number of instalments keeps its invoices.
 * Only people who collect the club’s money can do this after some instalments were paid.
 */
function replaceInvoiceProduct(
  wish: HandlerRequest<'transferInvoicesProduct'>,
  session: Session,
): StoredInvoice[] {
  const { stripeInvoiceProductId, notifyUser } = wish;
  const ledger = ledgerOf(session.world)(session.club);
  const invoice = openInvoice(session, wish.stripeInvoiceId, 'see');
  refuseIfAmountChanged(invoice, wish.before);
  const { userAccountId, eventFixtureId, clubSeasonId } = invoice;
  // Members can choose another membership for themselves, but can’t replace other invoices with something cheaper.
  const isCollector = canCollectInvoice(session, invoice);
  const mayChange = isCollector || productTypeOf(invoice) === ProductType.Membership;
  refuseUnless(mayChange, 'Only people who collect money for the club can do this');
  refuseUnless(matchesId(wish.targetUserAccountId, userAccountId), 'This belongs to another member');
  refuseUnless(!isCredit(invoice), 'This is a credit, so there’s nothing to pay');
  const plan = ledger.instalmentsOf(invoice);
  const isUntouched = plan.every(isOpenInvoice);
  refuseUnless(isUntouched || (isCollector && isOpenInvoice(invoice)), PARTLY_PAID_MESSAGE);
  const [first = invoice] = plan;
  const wanted = first.stripeInvoiceItems.map((item) => ({
    stripeInvoiceProductId,
    userAccountId: item.userAccountId,
    notes: item.notes ?? '',
  }));
  const event = first.invoiceEvent ?? undefined;
  const replaced = plan.map(({ stripeInvoiceId }) => stripeInvoiceId);
  const sale = { payer: userAccountId, event, clubSeasonId, isEventManager: isCollector, replaced };
  const lines = checkAndPriceItems(wanted, sale, session);
  const [{ product, stripeInvoiceProduct }] = lines;
  const isSameKind = product.stripeProductTypeId === productTypeOf(invoice);
  refuseUnless(isSameKind || isCollector, 'You can only change this to something of the same kind');
  // The club may have deleted some instalments of the plan. These stay deleted.
  const instalments = Math.max(...invoiceLines(first).map(({ instalmentCount = 1 }) => instalmentCount));
  const isSamePlan = stripeInvoiceProduct.instalmentCount === instalments;
  refuseUnless(
    isSamePlan || (isUntouched && !plan.some(({ partPayments }) => partPayments)),
    PARTLY_PAID_MESSAGE,
  );
  // Members who choose another price for themselves don’t need a note that the amount was changed.
  const amendedAmountTimestamp = session.canActFor(userAccountId) ? -1 : Date.now();
  const before = invoiceLines(plan.find(isOpenInvoice) ?? first);
  // A description that is only the name of the old product would be misleading.
  const description = before.some(({ title }) => title === invoice.description) ? '' : invoice.description;
  const former = invoiceName(invoice);
  const isRate = isOnlyPriceChange(before, lines, session);
  const firstDay = firstDueDate(first, lines[0], isRate);
  const offers = selectableTeamIds(lines.map((line) => line.stripeInvoiceProduct));
  // If the new product offers other teams, the buyer has to choose again.
  const hasSameTeams = isDeepStrictEqual(selectableTeamIds(before), offers);

  if (isSamePlan) {
    const items = lines.map(({ userAccountId: id, notes, stripeInvoiceProduct: price }) => ({
      userAccountId: id,
      notes,
      stripeInvoiceProduct: price,
    }));
    const days = isRate ? undefined : newDueDates(product, plan, firstDay, session.clubRecord.timezone);
    // The club may have changed its currency since.
    const currency = session.clubRecord.currency.toLowerCase();
    const isOther = (one: StoredInvoice) => !isSameCurrency(one.currency, currency);
    refuseUnless(
      !plan.some((one) => one.partPayments && isOpenInvoice(one) && isOther(one)),
      PARTLY_PAID_MESSAGE,
    );
    const fieldsOf = {
      currency,
      clubSeasonId: product.clubSeasonId,
      description,
      amendedAmountTimestamp,
      ...receivingAccounts(product, session.clubRecord),
      ...(!hasSameTeams && { userTeams: undefined }),
      ...checkRequestedTeams(wish.userTeams, session),
    };
    const changes = plan.flatMap((one) => {
      if (!isOpenInvoice(one)) return [];
      const left = subtractPartPayments(
        instalmentFields(items, userAccountId, instalmentNumber(one) - 1),
        one,
      );
      const paymentDueTimestamp = days?.get(one.stripeInvoiceId) ?? one.paymentDueTimestamp;
      return { id: one.stripeInvoiceId, fields: { ...left, ...fieldsOf, paymentDueTimestamp } };
    });
    const changed = changes.map(({ id, fields }) => ledger.changeInvoice(id, fields, session));
    const month = monthlyPaymentRules(session.world, session.club);
    const isLeaving = (one: StoredInvoice) =>
      (days && one.paymentDueTimestamp > Date.now()) || (month && !allowsMonthlyPayment(one, month));
    removeFromStatements(changed.filter(isLeaving), session);
    if (notifyUser) {
      sendPaymentRequest(changed, session, former);
    }
    return changed.map(({ stripeInvoiceId }) => ledger.getInvoice(stripeInvoiceId));
  }

  const request = {
    targetUserAccountId: userAccountId,
    eventFixtureId,
    description,
    sendNotification: false,
    userTeams: wish.userTeams ?? (hasSameTeams ? first.userTeams : undefined),
    paymentDueDate: firstDay,
    invoiceItems: lines.map(({ userAccountId: id, notes = '' }) => ({
      stripeInvoiceProductId,
      userAccountId: id,
      notes,
    })),
  };
  const made = createInvoices(request, session, { replaced });
  for (const id of replaced) {
    ledger.deleteInvoice(id, session);
  }
  if (notifyUser) {
    sendPaymentRequest(made, session, former);
  }
  return made;
}

/**
 * The first due date after a product was replaced. If an invoice is late and can now be paid in instalments, only the
 * first one is due today.
 */
function firstDueDate(
  { paymentDueTimestamp }: StoredInvoice,
  { product, stripeInvoiceProduct }: SaleLine,
  isRate: boolean,
): number {
  const { paymentDueDateTimestamp = -1 } = product;
  if (!isRate && paymentDueDateTimestamp > Date.now()) return paymentDueDateTimestamp;
  const isPlan = (stripeInvoiceProduct.instalmentCount ?? 1) > 1;
  return Math.max(paymentDueTimestamp, isPlan ? Date.now() : 0);
}

/**
 * Whether only the price changes, and the product and its instalment terms stay the same. Then the due dates stay, too.
 */
function isOnlyPriceChange(
  before: readonly InvoiceProduct[],
  lines: readonly SaleLine[],
  { world, club }: Session,
): boolean {
  const termsOf = ({ instalmentCount = 1, instalmentPeriod, instalmentPeriodType }: InvoiceProduct) =>
    instalmentCount > 1 ? [instalmentPeriod, instalmentPeriodType] : [];
  const shop = shopOf(world)(club);
  return lines.every(({ product, stripeInvoiceProduct: now }) =>
    before.every(
      (was) =>
        shop.findSoldProduct(was.stripeProductId)?.stripeProductId === product.stripeProductId &&
        isDeepStrictEqual(termsOf(was), termsOf(now)),
    ),
  );
}

/** The teams from which the buyer of these products can choose. */
const selectableTeamIds = (products: readonly InvoiceProduct[]): number[] =>
  [...new Set(products.flatMap(({ boughtContactLabelIds = [] }) => boughtContactLabelIds))].sort(
    (one, other) => one - other,
  );

/**
 * The accounts that receive the money if an invoice is paid now. The club may have replaced the accounts since the
 * invoice was created.
 */
function currentReceivingAccounts(
  { invoiceProducts: [line] }: StoredInvoice,
  { world, club, clubRecord }: Session,
) {
  const product = line && shopOf(world)(club).findSoldProduct(line.stripeProductId);
  return receivingAccounts(product ?? line ?? {}, clubRecord);
}

/**
 * Uses the payment of one invoice to pay another one of the same member. Money is moved before credits, which are no
 * income for the club.
 */
function moveMoneyFromInvoice(wish: HandlerRequest<'recordPartPayment'>, session: Session) {
  const { ledger, invoice } = openInvoiceToCollect(wish.stripeInvoiceId, session);
  const { invoice: existing } = openInvoiceToCollect(wish.existingStripeInvoiceId, session);
  const { stripeInvoiceId } = invoice;
  refuseUnlessOwed(invoice);
  refuseIfAmountChanged(invoice, wish.before);
  refuseUnless(isPaid(existing), 'The other invoice hasn’t been paid');
  refuseUnless(
    existing.userAccountId === invoice.userAccountId,
    'The other invoice belongs to another member',
  );
  refuseUnless(
    isSameCurrency(existing.currency, invoice.currency),
    'The other invoice is in another currency',
  );
  // A credit already pays for a part of another invoice, so it would be spent twice.
  refuseUnless(existing.paymentType !== 'CREDIT' && !isCredit(existing), 'A credit can’t be moved');
  const paymentType = existing.paymentType ?? 'CASH';
  const there = toMinorUnits(chargedAmount(existing));
  const wanted = toMinorUnits(chargedAmount({ ...invoice, paymentType }));
  const moved = Math.min(there, wanted);
  refuseUnless(moved, 'There’s nothing to pay for this');
  if (moved === wanted) {
    reserveEventPlace(invoice, session);
  }
  const { sum: credit = 0, creditIds = [] } = existing.usedCredits ?? {};
  const brought = there - toMinorUnits(credit);
  const money = Math.min(brought, moved);
  const credited = (minor: number) => (minor ? { sum: fromMinorUnits(minor), creditIds } : undefined);
  const worth = { clubIncome: fromMinorUnits(money), usedCredits: credited(moved - money) };
  const { goCardlessStatus, goCardlessMandateId, stripeTransactionId, stripePaymentIntentId } = existing;
  const { collectedById, paidTimestamp, stripeConnectedAccountId, goCardlessAccountId } = existing;
  // The money is already in these accounts, whichever accounts new payments go to.
  const accounts = { stripeConnectedAccountId, goCardlessAccountId };
  const stripeInvoice =
    moved === wanted
      ? ledger.changeInvoice(
          stripeInvoiceId,
          {
            ...paidFields(invoice, paymentType),
            ...worth,
            ...accounts,
            goCardlessStatus,
            goCardlessMandateId,
            stripeTransactionId,
            stripePaymentIntentId,
            ...changedTax(invoice.amount, fromMinorUnits(wanted), invoice),
            // The club has had the money since the first payment, and it was part of that month’s payout.
            paidTimestamp,
            collectedById,
            notes: appendNotes(invoice, wish.notes),
            paidFrom: { invoice: existing, notes: invoice.notes },
          },
          session,
        )
      : ledger.changeInvoice(stripeInvoiceId, reducedFields(invoice, moved, wish.notes), session);
  const rest = fromMinorUnits(there - moved);
  const { amount, amountCash, amountVat, amendedAmountTimestamp } = existing;
  const whole = existing.originalAmounts ?? { amount, amountCash, amountVat, amendedAmountTimestamp };
  // The provider has kept its fee.
  const clubIncome = fromMinorUnits(brought - money - toMinorUnits(existing.stripeFee ?? 0));
  const left = { usedCredits: credited(toMinorUnits(credit) - moved + money), originalAmounts: whole };
  const existingStripeInvoice = ledger.changeInvoice(
    existing.stripeInvoiceId,
    rest
      ? {
          ...left,
          amount: rest,
          amountCash: rest,
          clubIncome,
          amendedAmountTimestamp: Date.now(),
          amountVat: includedTax(rest, existing.invoiceProducts[0]?.vat),
        }
      : { refundedTimestamp: Date.now(), isMoved: true, clubIncome: 0, amountVat: 0, ...left },
    session,
  );
  if (moved === wanted) return { stripeInvoice, existingStripeInvoice };

  // This part counts as paid, because the club already has the money.
  const part = { paymentType, paidTimestamp, ...worth, ...accounts, paidFrom: { invoice: existing } };
  const [creditStripeInvoice] = ledger.addInvoices([
    createCreditNote(invoice, moved, wish.notes, session, part),
  ]);
  return { stripeInvoice, existingStripeInvoice, creditStripeInvoice };
}

/**
 * Returns money that was moved from another invoice. That invoice still exists, because `clearPaymentData` refuses to
 * clear it before.
 */
function returnMovedMoney(invoice: StoredInvoice, session: Session): void {
  const before = invoice.paidFrom?.invoice;
  if (!before) return;

  const ledger = ledgerOf(session.world)(session.club);
  const from = ledger.getInvoice(before.stripeInvoiceId);
  const isEmpty = from.refundedTimestamp > -1;
  const amount = sumAmounts([chargedAmount(invoice), isEmpty ? 0 : chargedAmount(from)]);
  // Credits that had reduced the payment aren’t income.
  const credits = [invoice, from].flatMap(({ usedCredits }) => usedCredits ?? []);
  const sum = sumAmounts(credits.map((credit) => credit.sum));
  const isWhole = from.originalAmounts && amount === chargedAmount({ ...from, ...from.originalAmounts });
  const asked = isWhole
    ? { ...from.originalAmounts, originalAmounts: undefined }
    : { amount, amountCash: amount, amountVat: includedTax(amount, from.invoiceProducts[0]?.vat) };
  const clubIncome = sumAmounts([amount, -sum, -(from.stripeFee ?? 0)]);
  const credited = credits[0] && { ...credits[0], sum };
  ledger.changeInvoice(
    from.stripeInvoiceId,
    { ...asked, refundedTimestamp: -1, isMoved: false, clubIncome, usedCredits: credited },
    session,
  );
}

/** Cancels a credit, so that the member owes the amount again. */
function cancelCredit(credit: StoredInvoice, session: Session): void {
  refuseUnlessTreasurer(session);
  const ledger = ledgerOf(session.world)(session.club);
  const invoice = ledger.findInvoice(credit.creditedInvoiceId ?? 0);
  if (!invoice) return returnMovedMoney(credit, session);

  const { partPayments, notes = '', invoiceProducts, refundedTimestamp } = invoice;
  const isFree = isSettledByCredit(invoice) && !amountDue(invoice);
  const isLeft = isFree || isOpenInvoice(invoice) || refundedTimestamp > -1;
  refuseUnless(isLeft && partPayments, 'The rest has also been paid. Undo that payment first.');
  refuseIfMoneyMoved(invoice, session);
  const said = notes.split('\n');
  const reason = said.lastIndexOf(credit.notes ?? '');
  const owed = subtractFromPrice(
    partPayments.price,
    toMinorUnits(partPayments.sum) - toMinorUnits(credit.amount),
    invoiceProducts,
  );
  const before = said.filter((_, at) => at !== reason).join('\n');
  const fields = { ...owed, notes: before, ...(isFree && UNPAID_FIELDS) };
  ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
  returnMovedMoney(credit, session);
}

function recordCredit(wish: HandlerRequest<'recordPartPayment'>, session: Session) {
  const { amount, clubIncome, notes } = wish;
  const { ledger, invoice } = openInvoiceToCollect(wish.stripeInvoiceId, session);
  const { stripeInvoiceId } = invoice;
  refuseUnlessOwed(invoice);
  refuseIfAmountChanged(invoice, wish.before);
  refuseUnless(isValidPrice(amount) && amount > 0, 'Please enter an amount');
  // The amount was either waived or paid in cash, where the price may differ.
  const isCash = clubIncome > 0;
  refuseUnless(!isCash || clubIncome === amount, 'Please enter an amount');
  const owed = isCash ? chargedAmount({ ...invoice, paymentType: 'CASH' }) : amountDue(invoice);
  refuseUnless(amount <= owed, 'This is more than the member owes');
  if (amount === owed) {
    reserveEventPlace(invoice, session);
    const paidFrom = { notes: invoice.notes };
    const paid = isCash ? collectedFields(invoice, 'CASH', session) : paidFields(invoice, 'CREDIT');
    const fields = { ...paid, notes: appendNotes(invoice, notes), paidFrom };
    return { stripeInvoice: ledger.changeInvoice(stripeInvoiceId, fields, session) };
  }

  const stripeInvoice = ledger.changeInvoice(
    stripeInvoiceId,
    reducedFields(invoice, toMinorUnits(amount), notes),
    session,
  );
  const cash = { paymentType: 'CASH', clubIncome: amount, collectedById: session.userId } as const;
  const [creditStripeInvoice] = ledger.addInvoices([
    createCreditNote(invoice, toMinorUnits(amount), notes, session, isCash ? cash : undefined),
  ]);
  return { stripeInvoice, creditStripeInvoice };
}

/** Creates a credit that reduces the member’s next monthly payment. */
function createMemberCredit(wish: HandlerRequest<'recordPartPayment'>, session: Session) {
  const { amount, notes } = wish;
  const { world, club } = session;
  const { userAccountId } = openPayer(session, wish.targetUserAccountId, 'know');
  refuseUnless(isValidPrice(amount) && amount > 0, 'Please enter an amount');
  const member = { ...createBlankInvoice(session, 0), userAccountId, reference: '' };
  const { clubSeasonId = -1 } = shopOf(world)(club).currentSeason(true) ?? {};
  const credit = createCreditNote({ ...member, clubSeasonId }, toMinorUnits(amount), notes, session);
  const waiting = { paidTimestamp: -1, clubIncome: 0, description: credit.invoiceProducts[0]?.title ?? '' };
  const [stripeInvoice] = ledgerOf(world)(club).addInvoices([{ ...credit, ...waiting }]);
  refuseUnless(stripeInvoice, 'The credit couldn’t be saved');
  return { stripeInvoice };
}

const appendNotes = (invoice: StoredInvoice, notes: string) =>
  [invoice.notes, notes].filter(Boolean).join('\n');

function reducedFields(invoice: StoredInvoice, minor: number, notes: string): Partial<StoredInvoice> {
  const { amount, amountCash = amount, partPayments, invoiceProducts } = invoice;
  const { sum, price } = partPayments ?? { sum: 0, price: { amount, amountCash } };
  return {
    ...subtractFromPrice(price, toMinorUnits(sum) + minor, invoiceProducts),
    notes: appendNotes(invoice, notes),
    amendedAmountTimestamp: Date.now(),
  };
}

const creditTexts = {
  en: {
    credit: 'Credit',
    part: (title: string) => `Part payment: ${title}`,
    for: (of: string) => `Credit for ${of}`,
  },
  es: {
    credit: 'Abono',
    part: (title: string) => `Pago parcial: ${title}`,
    for: (of: string) => `Abono para ${of}`,
  },
};

/** Creates an invoice that documents a part payment or a credit. */
function createCreditNote(
  invoice: StoredInvoice,
  minor: number,
  notes: string,
  session: Session,
  /** Only set if the club received money. Otherwise, the amount was waived. */
  money?: Partial<StoredInvoice>,
): StoredInvoice {
  const amount = fromMinorUnits(minor);
  const words = creditTexts[websiteLanguage(session.clubRecord)];
  const { title: of = '', stripeProductId, stripeProductTypeId, vat } = invoice.invoiceProducts[0] ?? {};
  const title = money ? words.part(of) : words.credit;
  const line = {
    stripeInvoiceProductId: -1,
    stripeProductId: -1,
    stripeProductTypeId: ProductType.Credit,
    title,
    cost: amount,
    costCash: amount,
    ...(money && { vat }),
  };
  const { userAccountId, clubSeasonId, eventFixtureId, currency, stripeInvoiceItems } = invoice;
  const [{ userAccountId: first = 0 } = {}] = stripeInvoiceItems;
  return {
    ...createBlankInvoice(session, nextInvoiceId(session.world)),
    userAccountId,
    clubSeasonId,
    eventFixtureId,
    currency,
    amount,
    amountCash: amount,
    notes,
    ...paidFields(invoice, 'CREDIT'),
    // A part payment is taxed like the rest.
    ...(money && {
      ...money,
      creditedTypeId: stripeProductTypeId,
      creditedProductId: stripeProductId,
      amountVat: includedTax(amount, vat),
    }),
    description: words.for(invoice.reference),
    creditedInvoiceId: invoice.stripeInvoiceId,
    invoiceProducts: [line],
    // A parent may have paid for a child, so this names the same person as the invoice.
    stripeInvoiceItems: [
      { userAccountId: first > 0 ? first : userAccountId, notes, stripeInvoiceProduct: line },
    ],
  };
}
