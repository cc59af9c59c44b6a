import { instalmentNumber, isCredit, isOpen, isReceived, isUnderWay, planId } from '@common/invoices';
import { sumOf } from '@common/money';
import { ProductType } from '@common/product-type';
import type { InvoiceItem } from '@common/wire/payments/invoices';
import type { Session } from '../../handlers';
import { leaveMonths } from '../accounts/statements';
import { isOnTeam, putOnTeam } from '../checkout/joining';
import { shopOf } from '../products/shop';
import { withdraw } from './changing';
import { counts, isForMember, kindOf, ledgerOf, putOffBy, type KeptInvoice } from './ledger';
import { amounts } from './making';

/**
 * Of somebody who is in the club twice, or goes on with another account: what one has paid or owes is the other's. Where both
 * were asked for the same, they owe it once.
 */
export function handOnPayments(session: Session, from: number, to: number): void {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const theirs = (id: number) => ledger.kept((one) => one.userAccountId === id || isForMember(one, id));
  // What a bank has agreed to just now is paid.
  const both = new Set([...theirs(from), ...theirs(to)].map((one) => one.stripeInvoiceId));
  ledger.endPayments((one) => both.has(one.stripeInvoiceId));

  const asOne = (invoice: KeptInvoice) => forOther(invoice, from, to);
  const known = plansOf(theirs(to));
  for (const plan of plansOf(theirs(from))) {
    const thing = onceFor(asOne(plan[0]), session);
    const isSame = ([first]: Plan) =>
      planId(first) !== planId(plan[0]) && onceFor(asOne(first), session) === thing;
    const same = thing && known.find(isSame);
    if (!same) continue;
    const [kept, dropped] = broughtBy(plan) > broughtBy(same) ? [plan, same] : [same, plan];
    for (const one of dropped) if (isOpen(one)) withdraw(one, session);
    // Who has paid a part of both has paid the next one, too.
    const next = kept.filter((one) => isOpen(one) && !one.takenOff);
    for (const { amount } of dropped.filter((one) => !isOpen(one)))
      if (next[0] && next[0].amount <= amount) withdraw(next.shift()!, session);
  }

  const handedOn = theirs(from);
  // Who gets them hasn't agreed to pay them every month.
  leaveMonths(handedOn.filter(isOpen), session);
  for (const { stripeInvoiceId } of handedOn) {
    const invoice = ledger.find(stripeInvoiceId);
    for (const place of invoice.joined ?? []) {
      const isTheirs = place.userAccountId === from && isOnTeam(world, club, place);
      if (isTheirs) putOnTeam(world, club, { ...place, userAccountId: to });
    }
    const once = withoutTwin(invoice, from, to, session);
    const { userAccountId, creatorId, paidById, stripeInvoiceItems, userTeams, joined } = asOne({
      ...invoice,
      ...once,
    });
    const fields = {
      ...once,
      ...{ userAccountId, creatorId, paidById, stripeInvoiceItems, userTeams, joined },
      // It would be taken from a card of the account that they gave up.
      ...(putOffBy(invoice) === from && { goCardlessStatus: null, deferred: 0, deferredById: 0 }),
    };
    ledger.change(stripeInvoiceId, fields, session);
  }
}

type Plan = readonly [KeptInvoice, ...KeptInvoice[]];

function plansOf(invoices: readonly KeptInvoice[]): Plan[] {
  const plans = new Map<number, [KeptInvoice, ...KeptInvoice[]]>();
  for (const one of invoices.filter((invoice) => counts(invoice) && !isCredit(invoice))) {
    const plan = plans.get(planId(one));
    if (plan) plan.push(one);
    else plans.set(planId(one), [one]);
  }
  return [...plans.values()];
}

/** With all that it says of the one, said of the other. */
function forOther(invoice: KeptInvoice, from: number, to: number): KeptInvoice {
  const other = (id = 0) => (id === from ? to : id);
  const ofOther = <One extends { userAccountId: number }>(one: One): One => ({
    ...one,
    userAccountId: other(one.userAccountId),
  });
  return {
    ...invoice,
    userAccountId: other(invoice.userAccountId),
    creatorId: other(invoice.creatorId),
    paidById: other(invoice.paidById),
    stripeInvoiceItems: invoice.stripeInvoiceItems.map(ofOther),
    userTeams: invoice.userTeams?.map(ofOther),
    joined: invoice.joined?.map(ofOther),
  };
}

/** A membership, or a place at an event. Of hoodies somebody may want two. */
function isOnce(invoice: KeptInvoice): boolean {
  const kind = kindOf(invoice);
  const isPlace = kind === ProductType.Ticket || kind === ProductType.MatchFee;
  return kind === ProductType.Membership || (isPlace && invoice.eventFixtureId > 0);
}

/** What nobody needs twice, at whatever price, and for whom. */
function onceFor(invoice: KeptInvoice, session: Session): string | undefined {
  if (!isOnce(invoice)) return undefined;
  const { clubSeasonId, eventFixtureId, stripeInvoiceItems } = invoice;
  const lines = stripeInvoiceItems.map((item) => lineFor(item, session)).sort();
  return JSON.stringify([clubSeasonId, eventFixtureId, lines]);
}

/** Guests are known by their names. */
function lineFor({ userAccountId, notes, stripeInvoiceProduct }: InvoiceItem, { world, club }: Session) {
  const { stripeProductId } = stripeInvoiceProduct;
  const sold = shopOf(world)(club).soldAs(stripeProductId)?.stripeProductId ?? stripeProductId;
  return `${sold} ${userAccountId > 0 ? userAccountId : notes}`;
}

/** A parent may have been asked for both in one invoice. What a treasurer has made of its price stays. */
function withoutTwin(invoice: KeptInvoice, from: number, to: number, session: Session): Partial<KeptInvoice> {
  const { stripeInvoiceItems: items, amount, userAccountId, takenOff } = invoice;
  if (!isOnce(invoice) || !isOpen(invoice) || takenOff) return {};
  const known = items.flatMap((one) => (one.userAccountId === to ? lineFor(one, session) : []));
  const isTwin = (item: InvoiceItem) =>
    item.userAccountId === from && known.includes(lineFor({ ...item, userAccountId: to }, session));
  const left = items.filter((item) => !isTwin(item));
  const priceOf = (some: InvoiceItem[]) => amounts(some, userAccountId, instalmentNumber(invoice) - 1);
  return left.length < items.length && priceOf(items).amount === amount ? priceOf(left) : {};
}

/** What came for it so far, or is on its way. Of what is settled nothing is missing, also where the club let them off. */
const broughtBy = (plan: Plan): number =>
  !plan.some(isOpen)
    ? Infinity
    : sumOf(plan.map((one) => (isReceived(one) || isUnderWay(one) ? one.amount : (one.takenOff?.sum ?? 0))));
