/*
 * Supplies an id for a new invoice and an unpaid record with no buyer, price or products yet,
 * which the caller has to fill in.
 */
import type { Session } from '../../handlers';
import type { World } from '../../world';
import type { StoredInvoice } from './ledger';

export function createBlankInvoice(
  { userId, clubRecord }: Pick<Session, 'userId' | 'clubRecord'>,
  stripeInvoiceId: number,
): StoredInvoice {
  // Read the clock once, so that the due, created and edited times are exactly equal.
  const now = Date.now();
  // Write out all fields, because this is the fastest way, and the demo creates thousands of invoices.
  return {
    stripeInvoiceId,
    reference: `M${stripeInvoiceId}`,
    userAccountId: 0,
    creatorId: userId,
    description: '',
    amount: 0,
    amountCash: 0,
    amountVat: 0,
    currency: clubRecord.currency.toLowerCase(),
    paymentType: null,
    goCardlessStatus: null,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    paymentDueTimestamp: now,
    createdTimestamp: now,
    editedTimestamp: now,
    clubSeasonId: -1,
    eventFixtureId: -1,
    firstInstalmentInvoiceId: 0,
    deferred: 0,
    deferredById: 0,
    overdueScanned: 0,
    unseen: true,
    deletedTimestamp: -1,
    invoiceProducts: [],
    stripeInvoiceItems: [],
  };
}

/**
 * The counter value is added to the offset: 7 gives 900007, and the reference above becomes
 * M900007.
 */
export const nextInvoiceId = (world: World): number => 900000 + world.nextId('invoice');
