/*
 * Checks how `splitByLimit` orders invoices, fills a limit of 30 and adds up the totals.
 */
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { expect, test } from 'vitest';
import { splitByLimit } from './auto-pay-outstanding';

/**
 * A negative amount makes a credit, stored as positive because `amountToTotal` applies the sign.
 * The position serves as age.
 */
const invoices = (amounts: number[]) =>
  amounts.map((amount, index) => ({
    amount: Math.abs(amount),
    createdTimestamp: index,
    invoiceProducts: [{ stripeProductTypeId: amount < 0 ? ProductType.Credit : ProductType.MatchFee }],
  })) as unknown as Invoice[];

// In the first case 20 fits, 15 would make 35 and waits, then 10 reaches exactly 30, which still
// fits.
test.each([
  ['takes a smaller invoice that still fits after a larger one', [20, 15, 10], [20, 10], [15], 45],
  ['takes credits first, because they make room', [20, 15, -5], [5, 20, 15], [], 30],
  ['fills the limit to the penny', [10.1, 19.9, 0.01], [10.1, 19.9], [0.01], 30.01],
])('%s', (_, amounts, now, later, total) => {
  const { currentOutstanding, overflowOutstanding, outstandingTotal } = splitByLimit(invoices(amounts), 30);
  expect(currentOutstanding.stripeInvoices.map(({ amount }) => amount)).toEqual(now);
  expect(overflowOutstanding.stripeInvoices.map(({ amount }) => amount)).toEqual(later);
  expect(outstandingTotal).toBe(total);
});
