import type { Invoice } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import { invoiceSummary } from './invoice-summary';

const invoice = (product: object, fields: Partial<Invoice> = {}) =>
  ({
    amount: 12,
    amountCash: 12,
    invoiceProducts: [{ title: 'Membership', ...product }],
    ...fields,
  }) as Invoice;

it.each([
  ['one price', { cost: 12, costCash: 12 }, [['totalCost', 12]]],
  [
    'less in cash',
    { cost: 12, costCash: 10 },
    [
      ['totalCardCost', 12],
      ['totalCashCost', 10],
    ],
  ],
  [
    'in instalments',
    { cost: 40, costCash: 40, instalmentCount: 3, instalmentCost: 30 },
    [['totalCost', 100]],
  ],
])('says what is paid altogether: %s', (_, product, totals) => {
  expect(invoiceSummary(invoice(product)).totals.map(({ key, amount }) => [key, amount])).toEqual(totals);
});

it('says what was changed, and why', () => {
  const changed = invoice(
    { cost: 12 },
    { amount: 9, amountCash: 9, amendedAmountTimestamp: 5, notes: 'Joined late' },
  );
  expect(invoiceSummary(changed).adjusted).toEqual({
    reason: 'Joined late',
    amounts: [{ key: 'totalCost', amount: 9 }],
  });
});
