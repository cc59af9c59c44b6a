import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import { administrator, setUp, treasurer } from '../../testing/club-money';
import { ledgerOf } from './ledger';

/** Sami Haddad was entered a second time, as another member. */
async function twice() {
  const club = await setUp();
  const { ask, charge, id, save, world } = club;
  const [stays, twin] = ['Sami Haddad', 'Wren Ito'];
  const { firstName, lastName, dob } = world.accounts.get(id(stays))!;
  const ids = [id(stays), id(twin)] as const;
  const ledger = ledgerOf(world)('saltmarsh');
  const isTheirs = (one: { userAccountId: number }) => ids.includes(one.userAccountId);
  for (const one of ledger.findInvoices(isTheirs)) {
    ledger.deleteInvoice(one.stripeInvoiceId, { userId: 0 });
  }
  const membership = await save(
    { title: 'For juniors', stripeProductTypeId: ProductType.Membership, cost: 95 },
    [{ displayname: null, stripeConcessionId: -1, concessionType: 'Sibling', cost: 60 }],
  );
  const bill = async (product: Parameters<typeof charge>[0], who: string) =>
    (await charge(product, who, { by: treasurer })) as [Invoice, ...Invoice[]];
  return {
    ...club,
    ledger,
    membership,
    stays: (product = membership) => bill(product, stays),
    twin: (product = membership) => bill(product, twin),
    pay: ({ stripeInvoiceId }: Invoice) => ask(treasurer, 'paidByBACS', { stripeInvoiceId, collectorId: 0 }),
    merge: async () => {
      Object.assign(world.accounts.get(ids[1])!, { firstName, lastName, dob });
      await ask(administrator, 'deleteContact', { targetUserAccountId: ids[1], sameAs: ids[0] });
      const all = ledger.findInvoices((one) => isTheirs(one) || one.stripeInvoiceItems.some(isTheirs));
      expect(all.filter((one) => JSON.stringify(one.stripeInvoiceItems).includes(`${ids[1]}`))).toEqual([]);
      return all.map(({ amount, paidTimestamp }) => [amount, paidTimestamp > 0 ? 'paid' : 'owed']);
    },
  };
}

it('keeps the unpaid invoices of a child who was entered twice, and every hoodie that was ordered', async () => {
  const { merge, findProduct, stays, twin } = await twice();
  await stays();
  const hoodie = await findProduct('Club hoodie');
  for (const order of [stays, twin]) {
    await order(hoodie);
  }
  expect(await merge()).toEqual([
    [95, 'owed'],
    [32, 'owed'],
    [32, 'owed'],
  ]);
});

it('charges a membership only once if both entries have it, and not at all if one of them is paid', async () => {
  const both = await twice();
  await both.stays();
  await both.twin();
  expect(await both.merge()).toEqual([[95, 'owed']]);

  const paidThere = await twice();
  await paidThere.stays();
  const { concessionaryProducts } = paidThere.membership;
  const [cheaper] = await paidThere.twin({ ...paidThere.membership, ...concessionaryProducts[0]! });
  await paidThere.pay(cheaper);
  expect(await paidThere.merge()).toEqual([[60, 'paid']]);

  const paidHere = await twice();
  await paidHere.pay((await paidHere.stays())[0]);
  await paidHere.twin();
  expect(await paidHere.merge()).toEqual([[95, 'paid']]);
});

it('charges nothing that the club waived for one of the entries, and keeps the plan with less left to pay', async () => {
  const { ask, merge, stays, twin } = await twice();
  await stays();
  const [{ stripeInvoiceId }] = await twin();
  await ask(treasurer, 'recordPartPayment', {
    stripeInvoiceId,
    existingStripeInvoiceId: -1,
    amount: 95,
    clubIncome: -1,
    notes: 'Helps at the bar',
  });
  expect(await merge()).toEqual([[95, 'paid']]);

  const parts = await twice();
  const plan = await parts.save({
    title: 'In parts',
    stripeProductTypeId: ProductType.Membership,
    cost: 30,
    instalmentCount: 3,
    instalmentCost: 30,
    instalmentPeriodType: 'MONTHS',
  });
  await parts.stays(plan);
  await parts.pay((await parts.twin(plan))[0]);
  expect((await parts.merge()).map(([, state]) => state).sort()).toEqual(['owed', 'owed', 'paid']);
});
