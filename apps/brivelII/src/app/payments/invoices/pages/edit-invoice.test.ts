/*
 * Checks how the invoice form combines the user's edits with the stored invoice. The tests set
 * plain functions as inputs, then drive the form through its non-public members without rendering
 * the template.
 */
import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import type { Invoice } from '@common/wire/payments/invoices';
import { expect, it, vi } from 'vitest';
import { signIn } from '../../../../../../server/src/testing/device';
import { EditInvoiceModalComponent } from './edit-invoice.page';

it('updates the fields that the user hasn’t edited if somebody else changes the invoice', async () => {
  await signIn('Bo Li');
  const invoice = { amount: 32, amountCash: 30, notes: 'For Sami', currency: 'gbp' } as Invoice;
  const latest = signal(invoice);
  const form = TestBed.createComponent(EditInvoiceModalComponent).componentInstance;
  // Must happen before the first read, since a required input without a value throws. The current
  // invoice is a signal inside an input, hence the nested function.
  Object.assign(form, { invoice: () => invoice, currentInvoice: () => latest });
  const typed = () => [form['typedPrices'](), form['reason']()];
  // The prices differ (32 and 30), so the cash price doesn't follow the card price and counts as
  // unedited.
  form['setPrice']('cardCost', '25');
  form['reason'].set('Came late');
  latest.set({ ...invoice, amount: 20, amountCash: 18, notes: 'For Sami, too' });
  expect(typed()).toEqual([{ cardCost: '25', cashCost: '18.00' }, 'Came late']);
});

it('doesn’t take the note of a new invoice for a reason, and keeps it if no reason is entered', async () => {
  await signIn('Bo Li');
  const note = 'Sold by Bo Li';
  const invoice = { amount: 10, notes: note, description: note, currency: 'gbp' } as Invoice;
  const form = TestBed.createComponent(EditInvoiceModalComponent).componentInstance;
  // Answering false keeps the form open, so it can be confirmed twice.
  const save = vi.fn<() => Promise<boolean>>().mockResolvedValue(false);
  Object.assign(form, { invoice: () => invoice, currentInvoice: () => () => invoice, save: () => save });
  expect(form['reason']()).toBe('');
  // Without a cash amount both prices start at 10.00, so the 7 goes into both fields.
  form['setPrice']('cardCost', '7');
  await form['confirm'].run();
  form['reason'].set('Came late');
  await form['confirm'].run();
  const prices = { cardCost: '7.00', cashCost: '7.00' };
  expect(save.mock.calls).toEqual([[{ ...prices, notes: note }], [{ ...prices, notes: 'Came late' }]]);
});
