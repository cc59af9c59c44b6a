import { isPaid, receivingAccounts } from '@common/invoices';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import { DAY_MS } from '@common/time';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type { Session } from '../../handlers';
import { clubAccountsOf } from '../accounts/club-accounts';
import type { StoredInvoice } from './ledger';

/**
 * The total that a member has deferred, for each account that receives the money. The totals only have a due date if
 * the club has set a time limit.
 */
export function deferredBalances(invoices: readonly StoredInvoice[], session: Session): DeferredBalance[] {
  const { clubRecord } = session;
  const { deferredPaymentDays = 0 } = clubRecord;
  const balances = new Map<string, DeferredBalance>();

  for (const invoice of invoices) {
    if (isPaid(invoice)) continue;

    const { amount, deferred = 0, goCardlessMandateId = 0 } = invoice;
    const isDirectDebit = goCardlessMandateId > 1;
    const paymentType = isDirectDebit ? 'GOCARDLESS' : 'STRIPE';
    const debitAccount = isDirectDebit ? debitAccountOf(invoice, session) : {};
    const accounts = receivingAccounts(invoice, clubRecord);
    const key = [paymentType, debitAccount.goCardlessAccountId, ...Object.values(accounts)].join(' ');
    const earlierBalance = balances.get(key);
    const balance = toMinorUnits(earlierBalance?.balance ?? 0) + toMinorUnits(amount);
    const oldestDeferment = Math.min(earlierBalance?.oldestDeferment ?? Infinity, deferred);
    const hasTimeLimit = deferredPaymentDays > 0;
    balances.set(key, {
      balance: fromMinorUnits(balance),
      deferredDueDate: hasTimeLimit ? oldestDeferment + deferredPaymentDays * DAY_MS : -1,
      oldestDeferment,
      paymentType,
      accounts,
      ...debitAccount,
    });
  }
  return [...balances.values()];
}

/** The account that receives the direct debit for an invoice. The account’s title is its owner’s email address. */
function debitAccountOf(
  { invoiceProducts }: StoredInvoice,
  { world, club, clubRecord }: Session,
): Pick<DeferredBalance, 'goCardlessAccountId' | 'title'> {
  const accountOfProduct = invoiceProducts[0]?.goCardlessAccountId;
  const goCardlessAccountId = accountOfProduct || clubRecord.goCardlessAccountId || 0;
  const { debitAccounts } = clubAccountsOf(world).ofClub(club);
  const account = debitAccounts.find((other) => other.goCardlessAccountId === goCardlessAccountId);
  return account ? { goCardlessAccountId, title: account.email } : { goCardlessAccountId };
}
