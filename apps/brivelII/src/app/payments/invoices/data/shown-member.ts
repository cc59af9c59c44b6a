import type { Invoice } from '@common/wire/payments/invoices';

interface InvoiceListView {
  /** The id of the member whose payments are listed. */
  target: number;
  /** The id of the user. */
  me: number;
  hasDependants: boolean;
  adminView: boolean;
}

/**
 * Returns the id of the member whose name is shown on an invoice: the payer, or the only person that it is for. Returns
 * undefined if that is obvious, because users only see their own payments.
 */
export function memberShownOnInvoice(invoice: Invoice, view: InvoiceListView): number | undefined {
  const payerId = invoice.userAccountId;
  const [firstItem, secondItem] = invoice.stripeInvoiceItems;
  const isForOneMember = !!firstItem && !secondItem && firstItem.userAccountId > 0;
  const recipientId = isForOneMember ? firstItem.userAccountId : payerId;
  const concernsOthers = payerId !== view.target || recipientId !== view.target;
  if (concernsOthers) return recipientId;

  const isObvious = payerId === view.me && !view.hasDependants && !view.adminView;
  return isObvious ? undefined : payerId;
}
