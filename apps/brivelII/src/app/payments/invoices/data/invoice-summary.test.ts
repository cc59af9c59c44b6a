/*
 * Checks the totals, concession names and adjusted amounts that `invoiceSummary` derives from
 * small invoices built by the `invoice` helper.
 */
import type { Invoice, InvoiceItem } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import { invoiceSummary } from './invoice-summary';

/**
 * `fields` comes last, so a test can replace the amounts of 12 or the empty list of items.
 */
const invoice = (product: object, fields: Partial<Invoice> = {}) =>
  ({
    amount: 12,
    amountCash: 12,
    invoiceProducts: [{ title: 'Membership', ...product }],
    stripeInvoiceItems: [],
    ...fields,
  }) as unknown as Invoice;

it('adds up an order with several prices', () => {
  const [full, less] = [{ cost: 12 }, { cost: 6, concession: { concessionType: 'Child' } }];
  const items = [full, less, full].map((stripeInvoiceProduct) => ({ stripeInvoiceProduct }));
  // The items cost 12 + 6 + 12 = 30. The concession has no display name, so its type is shown.
  const ordered = invoice(full, { amount: 30, amountCash: 30, stripeInvoiceItems: items as InvoiceItem[] });
  expect(invoiceSummary(ordered)).toMatchObject({
    concession: 'Child',
    totals: [{ key: 'totalCost', amount: 30 }],
  });
});

// In the last row, the first instalment costs 40 and two later ones 30 each: 40 + 2 × 30 = 100.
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
])('shows the totals: %s', (_, product, totals) => {
  expect(invoiceSummary(invoice(product)).totals.map(({ key, amount }) => [key, amount])).toEqual(totals);
});

it('shows a changed amount and the reason', () => {
  // A timestamp above 1 marks the amount as changed, and the notes become the reason.
  const changed = invoice(
    { cost: 12 },
    { amount: 9, amountCash: 9, amendedAmountTimestamp: 5, notes: 'Joined late' },
  );
  expect(invoiceSummary(changed).adjusted).toEqual({
    reason: 'Joined late',
    amounts: [{ key: 'totalCost', amount: 9 }],
  });
});
