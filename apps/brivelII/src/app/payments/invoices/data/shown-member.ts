import type { Invoice } from '@common/wire/payments/invoices';

/**
 * Of whom the card of an invoice speaks, by id: who pays, or the one for whom it is alone. Nobody where that goes
 * without saying.
 */
export function shownMember(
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
