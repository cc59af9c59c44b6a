import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import type { Invoice } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import { signIn } from '../../../../../../server/src/testing/device';
import { EditInvoiceModalComponent } from './edit-invoice.page';

it('updates the fields that the user hasn’t edited if somebody else changes the invoice', async () => {
  await signIn('Bo Li');
  const invoice = { amount: 32, amountCash: 30, notes: 'For Sami', currency: 'gbp' } as Invoice;
  const latest = signal(invoice);
  const form = TestBed.createComponent(EditInvoiceModalComponent).componentInstance;
  Object.assign(form, { invoice: () => invoice, currentInvoice: () => latest });
  const typed = () => [form['typedPrices'](), form['notes']()];
  form['setPrice']('cardCost', '25');
  form['notes'].set('Came late');
  latest.set({ ...invoice, amount: 20, amountCash: 18, notes: 'For Sami, too' });
  expect(typed()).toEqual([{ cardCost: '25', cashCost: '18.00' }, 'Came late']);
});
