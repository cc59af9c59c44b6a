import { displayedAmounts, isCredit, isOpenInvoice } from '@common/invoices';
import type { ShownSum } from '@common/wire/payments/invoices';
import { isDeepStrictEqual } from 'node:util';
import { refuseUnless, type Session, type UntrustedId } from '../../handlers';
import { openInvoice } from '../record-access';
import { ledgerOf, type StoredInvoice } from './ledger';
import { reservePlaces } from './places';

/** Refuses a change if the amounts have changed since the person saw the invoice. */
export function refuseIfAmountChanged(invoice: StoredInvoice, amountsBefore?: ShownSum): void {
  if (!amountsBefore) return;

  const isSameAmount = isDeepStrictEqual(displayedAmounts(amountsBefore), displayedAmounts(invoice));
  refuseUnless(isSameAmount, 'Somebody has just changed this amount. Please check it again.');
}

/** Opens an invoice for somebody who collects money from the member. */
export function openInvoiceToCollect(stripeInvoiceId: UntrustedId, session: Session) {
  const ledger = ledgerOf(session.world)(session.club);
  return { ledger, invoice: openInvoice(session, stripeInvoiceId, 'collect') };
}

/** Refuses to change an invoice that is paid, or whose payment is on its way. */
export function refuseIfPaid(invoice: StoredInvoice): void {
  refuseUnless(invoice.paidTimestamp === -1, 'This has already been paid');
  refuseUnless(isOpenInvoice(invoice), 'A payment for this is on its way');
}

/**
 * Refuses to change a payment while a part of it pays for another invoice. Otherwise, nobody could tell how much to
 * return.
 */
export function refuseIfMoneyMoved({ stripeInvoiceId }: StoredInvoice, { world, club }: Session): void {
  const invoicesPaidFromThis = ledgerOf(world)(club).findInvoices(
    ({ paidFrom }) => paidFrom?.invoice?.stripeInvoiceId === stripeInvoiceId,
  );
  refuseUnless(
    !invoicesPaidFromThis.length,
    'Some of this money was moved to another invoice. Take it back from there first.',
  );
}

/**
 * Refuses an invoice that nobody has to pay, because it is a credit or already paid. A credit belongs to the member.
 */
export function refuseUnlessOwed(invoice: StoredInvoice): void {
  refuseUnless(!isCredit(invoice), 'This is a credit, so there’s nothing to pay');
  refuseIfPaid(invoice);
}

/**
 * Reserves a place for somebody who pays before the event. After it has begun, people have paid at the door and have
 * their place already. `isMoneyReceived` means that the club already has the money, so it is too late to refuse it.
 */
export function reserveEventPlace(
  invoice: StoredInvoice,
  session: Session,
  { isMoneyReceived = false } = {},
): void {
  const isBeforeEvent = (invoice.invoiceEvent?.startDate ?? 0) > Date.now();
  if (isBeforeEvent) {
    reservePlaces([invoice], session, { isMoneyReceived });
  }
}
