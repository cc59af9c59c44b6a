import { isOnlyFor, isOpenInvoice } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Session } from '../../handlers';
import { removeFromStatements } from '../accounts/statements';
import { addPlayerToTeam, isOnTeam } from '../checkout/joining';
import { shopOf } from '../products/shop';
import { withdrawInvoice } from './changing';
import {
  deferringUserId,
  isForMember,
  isPaidOrOwed,
  ledgerOf,
  productTypeOf,
  type StoredInvoice,
} from './ledger';

/**
 * Moves everything that one member has paid or owes to another record of the same person. If both were asked to pay the
 * same membership, only one invoice stays.
 */
export function moveInvoicesToMember(session: Session, from: number, to: number): void {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const theirs = (id: number) =>
    ledger.findInvoicesEvenIfCancelled((one) => one.userAccountId === id || isForMember(one, id));
  // If a bank has just confirmed a payment, the invoice counts as paid.
  const both = new Set([...theirs(from), ...theirs(to)].map((one) => one.stripeInvoiceId));
  ledger.cancelPayments((one) => both.has(one.stripeInvoiceId));
  removeDuplicateMemberships(session, from, to);

  const handedOn = theirs(from);
  // The new payer hasn’t agreed to monthly payments for these invoices.
  removeFromStatements(handedOn.filter(isOpenInvoice), session);
  for (const { stripeInvoiceId } of handedOn) {
    const invoice = ledger.getInvoice(stripeInvoiceId);
    for (const place of invoice.joinedTeams ?? []) {
      const isTheirs = place.userAccountId === from && isOnTeam(world, club, place);
      if (isTheirs) {
        addPlayerToTeam(world, club, { ...place, userAccountId: to });
      }
    }
    const fields = {
      ...replaceMember(invoice, from, to),
      // A deferred payment would be taken from a card of the old account.
      ...(deferringUserId(invoice) === from && { goCardlessStatus: null, deferred: 0, deferredById: 0 }),
    };
    ledger.changeInvoice(stripeInvoiceId, fields, session);
  }
}

/** If both records have a membership invoice, the one with less left to pay stays. */
function removeDuplicateMemberships(session: Session, from: number, to: number): void {
  const { world, club } = session;
  const soldAs = ({ invoiceProducts: [line] }: StoredInvoice) =>
    line && shopOf(world)(club).findSoldProduct(line.stripeProductId)?.stripeProductId;
  const membershipsOf = (id: number) =>
    ledgerOf(world)(club).findInvoicesEvenIfCancelled(
      (one) => productTypeOf(one) === ProductType.Membership && isPaidOrOwed(one) && isOnlyFor(one, id),
    );
  const [theirs, own] = [membershipsOf(from), membershipsOf(to)];
  for (const product of new Set(theirs.map(soldAs))) {
    const isIt = (one: StoredInvoice) => soldAs(one) === product;
    const [twin, known] = [theirs.filter(isIt), own.filter(isIt)];
    if (!product || !known.length) continue;
    const left = (asked: StoredInvoice[]) =>
      sumAmounts(asked.filter(isOpenInvoice).map(({ amount }) => amount));
    const dropped = left(twin) < left(known) ? known : twin;
    for (const one of dropped.filter(isOpenInvoice)) {
      withdrawInvoice(one, session);
    }
  }
}

/** Replaces one person by another in all fields of an invoice. */
function replaceMember(invoice: StoredInvoice, from: number, to: number): Partial<StoredInvoice> {
  const other = (id = 0) => (id === from ? to : id);
  const ofOther = <One extends { userAccountId: number }>(one: One): One => ({
    ...one,
    userAccountId: other(one.userAccountId),
  });
  return {
    userAccountId: other(invoice.userAccountId),
    creatorId: other(invoice.creatorId),
    paidById: other(invoice.paidById),
    stripeInvoiceItems: invoice.stripeInvoiceItems.map(ofOther),
    userTeams: invoice.userTeams?.map(ofOther),
    joinedTeams: invoice.joinedTeams?.map(ofOther),
  };
}
