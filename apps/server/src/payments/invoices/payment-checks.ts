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

/** Finds an invoice, and refuses the request unless the person may collect the money for it. */
export function openInvoiceToCollect(stripeInvoiceId: UntrustedId, session: Session) {
  const ledger = ledgerOf(session.world)(session.club);
  return { ledger, invoice: openInvoice(session, stripeInvoiceId, 'collect') };
}

/** Refuses the request if an invoice is paid, or if the payment is on its way. */
export function refuseIfPaid(invoice: StoredInvoice): void {
  refuseUnless(invoice.paidTimestamp === -1, 'This has already been paid');
  refuseUnless(isOpenInvoice(invoice), 'A payment for this is on its way');
}

/** Refuses to undo a payment while some of its money is used for another invoice. */
export function refuseIfMoneyMoved({ stripeInvoiceId }: StoredInvoice, { world, club }: Session): void {
  const invoicesPaidFromThis = ledgerOf(world)(club).findInvoices(
    ({ paidFrom }) => paidFrom?.invoice?.stripeInvoiceId === stripeInvoiceId,
  );
  refuseUnless(
    !invoicesPaidFromThis.length,
    'Some of this money was moved to another invoice. Take it back from there first.',
  );
}

/** Refuses the request if nobody has to pay this invoice, because it is a credit or already paid. */
export function refuseUnlessOwed(invoice: StoredInvoice): void {
  refuseUnless(!isCredit(invoice), 'This is a credit, so there’s nothing to pay');
  refuseIfPaid(invoice);
}

/**
 * Reserves a place at an event, unless the event has already begun. With `isMoneyReceived`, this works even if the
 * event is full.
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
