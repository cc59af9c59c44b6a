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
export function moveInvoicesToMember(session: Session, oldUserId: number, newUserId: number): void {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const findInvoicesOf = (userId: number) =>
    ledger.findInvoicesEvenIfCancelled(
      (invoice) => invoice.userAccountId === userId || isForMember(invoice, userId),
    );
  const allInvoices = [...findInvoicesOf(oldUserId), ...findInvoicesOf(newUserId)];
  const invoiceIds = new Set(allInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  // Payments that still wait for a bank are cancelled. If a bank has just confirmed one, the invoice counts as paid.
  ledger.cancelPayments(({ stripeInvoiceId }) => invoiceIds.has(stripeInvoiceId));
  removeDuplicateMemberships(session, oldUserId, newUserId);

  const invoicesToMove = findInvoicesOf(oldUserId);
  // The new payer hasn’t agreed to monthly payments for these invoices.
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
      // A deferred payment would be taken from a card of the old account.
      Object.assign(fields, { goCardlessStatus: null, deferred: 0, deferredById: 0 });
    }
    ledger.changeInvoice(stripeInvoiceId, fields, session);
  }
}

/** If both records have invoices for the same membership, those with less left to pay stay. */
function removeDuplicateMemberships(session: Session, oldUserId: number, newUserId: number): void {
  const { world, club } = session;
  const shop = shopOf(world)(club);
  const productIdOf = ({ invoiceProducts: [product] }: StoredInvoice) =>
    product && shop.findSoldProduct(product.stripeProductId)?.stripeProductId;
  const findMembershipsOf = (userId: number) =>
    ledgerOf(world)(club).findInvoicesEvenIfCancelled(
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

/** Returns all fields of an invoice that name people, with one member replaced by another. */
function replaceMember(invoice: StoredInvoice, oldUserId: number, newUserId: number): Partial<StoredInvoice> {
  const replaceId = (userId = 0) => (userId === oldUserId ? newUserId : userId);
  const replaceIn = <Row extends { userAccountId: number }>(row: Row): Row => ({
    ...row,
    userAccountId: replaceId(row.userAccountId),
  });
  return {
    userAccountId: replaceId(invoice.userAccountId),
    creatorId: replaceId(invoice.creatorId),
    paidById: replaceId(invoice.paidById),
    stripeInvoiceItems: invoice.stripeInvoiceItems.map(replaceIn),
    userTeams: invoice.userTeams?.map(replaceIn),
    joinedTeams: invoice.joinedTeams?.map(replaceIn),
  };
}
