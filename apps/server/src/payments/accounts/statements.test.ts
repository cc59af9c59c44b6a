import type { AutoPayStatement } from '@common/wire/payments/accounts';
import { expect, it } from 'vitest';
import { Answering } from '../../answering';
import { World } from '../../world';

it('asks a member for what a treasurer left on their monthly payment', async () => {
  const world = new World();
  const answering = new Answering(world);
  const { userAccountId: userId } = world.personNamed('Bo Li');
  const ask = async (method: string, fields: object) => {
    const request = { method, club: 'saltmarsh', metadata: { uuid: crypto.randomUUID() }, ...fields };
    return JSON.parse((await answering.answer(request, { userId })) ?? '').responseData;
  };
  const disputed = async (): Promise<AutoPayStatement> => {
    const wish = { targetUserAccountId: -1, includeDependants: true, onlyPending: false, onlyPaid: false };
    return (await ask('autoPayStatements', { ...wish, onlyDisputed: true })).autoPayStatements[0];
  };
  const [hoodie, membership] = (await disputed()).stripeInvoices.map((line) => line.stripeInvoiceId);
  await ask('editInvoice', { stripeInvoiceId: membership, amount: 10.5, amountCash: 10.5, notes: '' });
  expect(await disputed()).toMatchObject({ invoiceTotal: 4250 });
  await ask('deleteStripeInvoice', { stripeInvoiceId: hoodie });
  const { invoiceTotal, stripeInvoices } = await disputed();
  expect([invoiceTotal, stripeInvoices[0]?.deleted === -1]).toEqual([1050, false]);
  await ask('markCashPayment', { stripeInvoiceId: membership, paymentType: 'CASH' });
  expect(await disputed()).toMatchObject({ invoiceTotal: 0 });
});
