import { isPaid, receivingAccounts } from '@common/invoices';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import { DAY_MS } from '@common/time';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type { Session } from '../../handlers';
import { clubAccountsOf } from '../accounts/club-accounts';
import type { StoredInvoice } from './ledger';

/**
 * The total of deferred invoices for each receiving account. If the club has set no time limit, they have no due date.
 */
export function deferredBalances(invoices: readonly StoredInvoice[], session: Session): DeferredBalance[] {
  const balances = new Map<string, DeferredBalance>();
  const { deferredPaymentDays = 0 } = session.clubRecord;
  for (const invoice of invoices.filter((one) => !isPaid(one))) {
    const { amount, deferred = 0, goCardlessMandateId = 0 } = invoice;
    const account = goCardlessMandateId > 1 ? debitAccountOf(invoice, session) : {};
    const paymentType = goCardlessMandateId > 1 ? 'GOCARDLESS' : 'STRIPE';
    const accounts = receivingAccounts(invoice, session.clubRecord);
    const key = [paymentType, account.goCardlessAccountId, ...Object.values(accounts)].join(' ');
    const known = balances.get(key);
    const oldestDeferment = Math.min(known?.oldestDeferment ?? Infinity, deferred);
    balances.set(key, {
      balance: fromMinorUnits(toMinorUnits(known?.balance ?? 0) + toMinorUnits(amount)),
      deferredDueDate: deferredPaymentDays > 0 ? oldestDeferment + deferredPaymentDays * DAY_MS : -1,
      oldestDeferment,
      paymentType,
      accounts,
      ...account,
    });
  }
  return [...balances.values()];
}

function debitAccountOf(
  { invoiceProducts: [line] }: StoredInvoice,
  session: Session,
): Pick<DeferredBalance, 'goCardlessAccountId' | 'title'> {
  const goCardlessAccountId = line?.goCardlessAccountId || session.clubRecord.goCardlessAccountId || 0;
  const { debitAccounts } = clubAccountsOf(session.world).ofClub(session.club);
  const account = debitAccounts.find((one) => one.goCardlessAccountId === goCardlessAccountId);
  return { goCardlessAccountId, ...(account && { title: account.email }) };
}
