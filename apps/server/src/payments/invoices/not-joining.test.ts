import type { Invoice } from '@common/wire/payments/invoices';
import { afterEach, expect, it, vi } from 'vitest';
import { administrator, setUp, treasurer } from '../../testing/club-money';
import { ledgerOf } from './ledger';

const priyanka = 'Priyanka Venkataraghavan';

afterEach(() => vi.useRealTimers());

/** She waits to be let in, owes a plan, and has paid its first part. */
async function applicant() {
  const club = await setUp();
  const { ask, charge, id, named, world } = club;
  vi.useFakeTimers({ now: Date.now() + 1000 });
  const plan = await charge(await named('Adult membership in instalments'), priyanka);
  const [first, second] = plan as [Invoice, Invoice];
  const { stripeInvoiceId } = first;
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId, collectorId: 0 });
  const decide = (waitingData: { declinedById?: number }) =>
    ask(administrator, 'updateProfile', {
      targetUserAccountId: id(priyanka),
      addressId: -1,
      addressBookId: -1,
      updateFields: { address: { waitingData } },
    });
  const emailOf = (name: string) => world.accounts.get(id(name))!.email;
  return {
    ...club,
    stripeInvoiceId,
    decline: () => decide({ declinedById: id(administrator) }),
    putBack: () => decide({}),
    isOwed: () => !!ledgerOf(world)('saltmarsh').known(second.stripeInvoiceId),
    isPaid: () => ledgerOf(world)('saltmarsh').known(stripeInvoiceId)?.paidTimestamp,
    told: (name: string) =>
      world.outbox.letters.filter(({ to, text }) => to === emailOf(name) && text.includes(first.reference)),
  };
}

it('asks nobody for money whom the club has declined, and tells who keeps its money what was paid', async () => {
  const { charge, decline, isOwed, isPaid, named, putBack, told } = await applicant();
  await decline();
  // Somebody tapped beside the right button.
  vi.advanceTimersByTime(3000);
  await putBack();
  vi.advanceTimersByTime(20_000);
  expect([isOwed(), told(treasurer).length]).toEqual([true, 0]);

  await decline();
  expect(isOwed()).toBe(true);
  vi.advanceTimersByTime(9000);
  expect(isOwed()).toBe(false);
  expect(isPaid()).toBeGreaterThan(0);
  expect(told(treasurer)).toMatchObject([{ subject: expect.stringContaining('£60.00 was paid') }]);
  expect(told(priyanka)).toEqual([]);
  await expect(charge(await named('Adult membership'), priyanka)).rejects.toThrow('has declined');
});

it('asks who may join after all for nothing by itself, nor for what was given back', async () => {
  const { ask, decline, isOwed, isPaid, putBack, stripeInvoiceId, told } = await applicant();
  await decline();
  vi.advanceTimersByTime(3000);
  await putBack();
  vi.advanceTimersByTime(1000);
  // Each decision has time for second thoughts of its own.
  await decline();
  vi.advanceTimersByTime(6000);
  expect(isOwed()).toBe(true);
  vi.advanceTimersByTime(9000);
  await putBack();
  expect([isOwed(), told(treasurer).length]).toEqual([false, 1]);
  await decline();
  vi.advanceTimersByTime(9000);
  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  vi.advanceTimersByTime(70_000);
  expect(isPaid()).toBeUndefined();
});

it('does the same with who is taken off the list of those who wait', async () => {
  const { ask, id, isOwed, isPaid, stripeInvoiceId, told } = await applicant();
  await ask(administrator, 'deleteContact', { targetUserAccountId: id(priyanka) });
  expect([isOwed(), told(treasurer).length]).toEqual([false, 1]);
  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  vi.advanceTimersByTime(70_000);
  expect(isPaid()).toBeUndefined();
});

it('leaves what somebody has had already, and what is for others, too', async () => {
  const { ask, charge, decline, id, named, world } = await applicant();
  const ledger = ledgerOf(world)('saltmarsh');
  const [bottle] = (await charge(await named('Water bottle'), priyanka)) as [Invoice];
  await ask(treasurer, 'invoiceFulfilled', {
    stripeInvoiceId: bottle.stripeInvoiceId,
    targetUserAccountId: id(priyanka),
  });
  const [hoodies] = (await charge(await named('Club hoodie'), priyanka)) as [Invoice];
  const [item] = hoodies.stripeInvoiceItems;
  const items = [item!, { ...item!, userAccountId: id('Wren Ito') }];
  ledger.change(hoodies.stripeInvoiceId, { stripeInvoiceItems: items }, { userId: 0 });
  await decline();
  vi.advanceTimersByTime(9000);
  const owed = ledger.live((one) => one.userAccountId === id(priyanka) && one.paidTimestamp === -1);
  expect(owed.map((one) => one.stripeInvoiceId)).toEqual([bottle.stripeInvoiceId, hoodies.stripeInvoiceId]);
});

it('asks who is let in later for the rest of what they had begun to pay, if a treasurer wants it', async () => {
  const { ask, clubSeasonId, decline, id, isOwed, isPaid, named, putBack, world } = await applicant();
  const { currentStripeInvoiceProductId } = await named('Adult membership in instalments');
  const userAccountId = id(priyanka);
  const confirm = (asksForRest: boolean) =>
    ask(treasurer, 'confirmMembership', {
      confirmMembershipJson: [{ userAccountId, stripeInvoiceProductId: currentStripeInvoiceProductId }],
      notifyUser: true,
      clubSeasonId,
      asksForRest,
      livemode: true,
    });
  await decline();
  vi.advanceTimersByTime(9000);
  await putBack();
  const { length } = world.outbox.letters;
  await confirm(false);
  expect(isOwed()).toBe(false);
  const { invoices } = await confirm(true);
  expect(invoices[userAccountId]).toHaveLength(3);
  expect([isOwed(), isPaid()]).toEqual([true, expect.any(Number)]);
  expect(world.outbox.letters.length).toBe(length + 1);
});
