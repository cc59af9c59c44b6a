import { isOnlyFor, isOpenInvoice } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Session } from '../../handlers';
import { removeFromStatements } from '../accounts/statements';
import { addPlayerToTeam, isOnTeam } from '../checkout/joining';
import { shopOf } from '../products/shop';
import {
  deferringUserId,
  isForMember,
  isPaidOrOwed,
  ledgerOf,
  productTypeOf,
  type StoredInvoice,
} from './ledger';
import { withdrawInvoice } from './part-payments';

/**
 * If a member is in the club twice, moves the invoices of one record to the other. If both records have an invoice for
 * the same membership, only one of these invoices stays.
 */
export function moveInvoicesToMember(session: Session, oldUserId: number, newUserId: number): void {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const findInvoicesOf = (userId: number) =>
    ledger.findInvoicesAlsoForCancelledEvents(
      (invoice) => invoice.userAccountId === userId || isForMember(invoice, userId),
    );
  const allInvoices = [...findInvoicesOf(oldUserId), ...findInvoicesOf(newUserId)];
  const invoiceIds = new Set(allInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  // Cancel card payments that haven’t been confirmed yet. If one has succeeded in the meantime, its invoice is marked
  // as paid.
  ledger.cancelPayments(({ stripeInvoiceId }) => invoiceIds.has(stripeInvoiceId));
  removeDuplicateMemberships(session, oldUserId, newUserId);

  const invoicesToMove = findInvoicesOf(oldUserId);
  // The member has only agreed to monthly payments with the old record, so these invoices have to be paid in another
  // way.
  removeFromStatements(invoicesToMove.filter(isOpenInvoice), session);
  for (const { stripeInvoiceId } of invoicesToMove) {
    const invoice = ledger.getInvoice(stripeInvoiceId);
    for (const place of invoice.joinedTeams ?? []) {
      const hasPlace = place.userAccountId === oldUserId && isOnTeam(world, club, place);
      if (hasPlace) {
        addPlayerToTeam(world, club, { ...place, userAccountId: newUserId });
      }
    }
    const fields = replaceMember(invoice, oldUserId, newUserId);
    const isDeferred = deferringUserId(invoice) === oldUserId;
    if (isDeferred) {
      // Don’t defer the payment any more, because it would be taken from the card of the old record.
      Object.assign(fields, { goCardlessStatus: null, deferred: 0, deferredById: 0 });
    }
    ledger.changeInvoice(stripeInvoiceId, fields, session);
  }
}

/**
 * If both records of a member have open invoices for the same membership, deletes those of one record. The record that
 * has less left to pay keeps its invoices.
 */
function removeDuplicateMemberships(session: Session, oldUserId: number, newUserId: number): void {
  const { world, club } = session;
  const shop = shopOf(world)(club);
  const productIdOf = ({ invoiceProducts: [product] }: StoredInvoice) =>
    product && shop.findSoldProduct(product.stripeProductId)?.stripeProductId;
  const findMembershipsOf = (userId: number) =>
    ledgerOf(world)(club).findInvoicesAlsoForCancelledEvents(
      (invoice) =>
        productTypeOf(invoice) === ProductType.Membership &&
        isPaidOrOwed(invoice) &&
        isOnlyFor(invoice, userId),
    );
  const oldMemberships = findMembershipsOf(oldUserId);
  const newMemberships = findMembershipsOf(newUserId);

  for (const productId of new Set(oldMemberships.map(productIdOf))) {
    const isForProduct = (invoice: StoredInvoice) => productIdOf(invoice) === productId;
    const oldInvoices = oldMemberships.filter(isForProduct);
    const newInvoices = newMemberships.filter(isForProduct);
    if (!productId || !newInvoices.length) continue;

    const hasOldLessToPay = unpaidAmountOf(oldInvoices) < unpaidAmountOf(newInvoices);
    const duplicates = hasOldLessToPay ? newInvoices : oldInvoices;
    for (const invoice of duplicates.filter(isOpenInvoice)) {
      withdrawInvoice(invoice, session);
    }
  }
}

const unpaidAmountOf = (invoices: readonly StoredInvoice[]): number =>
  sumAmounts(invoices.filter(isOpenInvoice).map(({ amount }) => amount));

/** Returns the fields of an invoice that contain ids of people, with one id replaced by another. */
function replaceMember(invoice: StoredInvoice, oldUserId: number, newUserId: number): Partial<StoredInvoice> {
  const replaceId = (userId = 0) => (userId === oldUserId ? newUserId : userId);
  const withReplacedId = <Row extends { userAccountId: number }>(row: Row): Row => ({
    ...row,
    userAccountId: replaceId(row.userAccountId),
  });
  return {
    userAccountId: replaceId(invoice.userAccountId),
    creatorId: replaceId(invoice.creatorId),
    paidById: replaceId(invoice.paidById),
    stripeInvoiceItems: invoice.stripeInvoiceItems.map(withReplacedId),
    userTeams: invoice.userTeams?.map(withReplacedId),
    joinedTeams: invoice.joinedTeams?.map(withReplacedId),
  };
}
