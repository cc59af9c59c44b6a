import type { Invoice } from '@common/wire/payments/invoices';

/**
 * Returns the id of the member whose name is shown on an invoice: the payer, or the only person that it is for. Returns
 * undefined if that is obvious.
 */
export function memberShownOnInvoice(
  { userAccountId: payer, stripeInvoiceItems: [line, another] }: Invoice,
  {
    target,
    me,
    hasDependants,
    adminView,
  }: { target: number; me: number; hasDependants: boolean; adminView: boolean },
): number | undefined {
  const isFor = line && !another && line.userAccountId > 0 ? line.userAccountId : payer;
  if (target !== payer) return isFor;
  if (isFor !== target) return isFor;
  return (target === me && hasDependants) || payer !== me || adminView ? payer : undefined;
}
