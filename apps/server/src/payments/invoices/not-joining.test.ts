/*
 * Tests what happens to the invoices of a person in the waiting room who is declined, put back,
 * deleted or accepted later. Each test starts with `applicant`, which leaves a plan with a paid
 * first instalment and an unpaid rest. Declining takes effect after a delay, so the tests move a
 * fake clock by hand and look at the ledger and the outbox before and after. In these tests, 6
 * seconds is too short for the invoices to disappear and 9 seconds is enough.
 */
import type { Invoice } from '@common/wire/payments/invoices';
import { afterEach, expect, it, vi } from 'vitest';
import { administrator, setUp, treasurer } from '../../testing/club-money';
import { ledgerOf } from './ledger';

const priyanka = 'Priyanka Venkataraghavan';

// The fake clock is global, so without this the next test would run its `setUp` on it.
afterEach(() => vi.useRealTimers());

/** Sets up a person in the waiting room who has paid the first instalment of a plan. */
async function applicant() {
  const club = await setUp();
  const { ask, charge, id, findProduct, world } = club;
  // From here on, time stands still until a test advances it, and new records are later than those
  // from `setUp`.
  vi.useFakeTimers({ now: Date.now() + 1000 });
  const plan = await charge(await findProduct('Adult membership in instalments'), priyanka);
  const [first, second] = plan as [Invoice, Invoice];
  const { stripeInvoiceId } = first;
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId, collectorId: 0 });
  // A `declinedById` declines the person, and empty waiting data takes that back.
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
    // Looks at whether the second instalment still exists, not at its payment status.
    isOwed: () => !!ledgerOf(world)('saltmarsh').findInvoice(second.stripeInvoiceId),
    // Gives the payment time, or undefined once the ledger no longer has the invoice.
    isPaid: () => ledgerOf(world)('saltmarsh').findInvoice(stripeInvoiceId)?.paidTimestamp,
    // Matches the reference of the first instalment, so that other letters to the same person
    // don’t count.
    told: (name: string) =>
      world.outbox.letters.filter(({ to, text }) => to === emailOf(name) && text.includes(first.reference)),
  };
}

it('deletes the unpaid invoices of a declined person, and tells the treasurer what was paid', async () => {
  const { charge, decline, isOwed, isPaid, findProduct, putBack, told } = await applicant();
  await decline();
  // The administrator pressed the wrong button.
  vi.advanceTimersByTime(3000);
  await putBack();
  // Much longer than the delay, which shows that putting the person back cancels the deletion
  // instead of postponing it.
  vi.advanceTimersByTime(20_000);
  expect([isOwed(), told(treasurer).length]).toEqual([true, 0]);

  await decline();
  expect(isOwed()).toBe(true);
  vi.advanceTimersByTime(9000);
  expect(isOwed()).toBe(false);
  expect(isPaid()).toBeGreaterThan(0);
  expect(told(treasurer)).toMatchObject([{ subject: expect.stringContaining('£60.00 has been paid') }]);
  // The treasurer hears about the money, but the declined person gets no letter about it.
  expect(told(priyanka)).toEqual([]);
  await expect(charge(await findProduct('Adult membership'), priyanka)).rejects.toThrow('has declined');
});

it('does not restore deleted invoices or refunded payments if the person is accepted after all', async () => {
  const { ask, decline, isOwed, isPaid, putBack, stripeInvoiceId, told } = await applicant();
  await decline();
  vi.advanceTimersByTime(3000);
  await putBack();
  vi.advanceTimersByTime(1000);
  // Each decision can be undone for its own period of time.
  await decline();
  // This is 10 seconds after the first decision but 6 after the second. The invoice still exists,
  // so the first countdown didn’t carry on.
  vi.advanceTimersByTime(6000);
  expect(isOwed()).toBe(true);
  vi.advanceTimersByTime(9000);
  await putBack();
  // Accepting the person now is too late: the invoice stays deleted, and the treasurer has had one
  // letter.
  expect([isOwed(), told(treasurer).length]).toEqual([false, 1]);
  await decline();
  vi.advanceTimersByTime(9000);
  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  vi.advanceTimersByTime(70_000);
  expect(isPaid()).toBeUndefined();
});

it('does the same if a person is deleted from the waiting room', async () => {
  const { ask, id, isOwed, isPaid, stripeInvoiceId, told } = await applicant();
  await ask(administrator, 'deleteContact', { targetUserAccountId: id(priyanka) });
  // The clock hasn’t moved, so a deletion takes effect at once, unlike declining.
  expect([isOwed(), told(treasurer).length]).toEqual([false, 1]);
  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  vi.advanceTimersByTime(70_000);
  expect(isPaid()).toBeUndefined();
});

it('keeps invoices for items that the person has already received or that are also for other people', async () => {
  const { ask, charge, decline, id, findProduct, world } = await applicant();
  const ledger = ledgerOf(world)('saltmarsh');
  const [bottle] = (await charge(await findProduct('Water bottle'), priyanka)) as [Invoice];
  await ask(treasurer, 'invoiceFulfilled', {
    stripeInvoiceId: bottle.stripeInvoiceId,
    targetUserAccountId: id(priyanka),
  });
  const [hoodies] = (await charge(await findProduct('Club hoodie'), priyanka)) as [Invoice];
  const [item] = hoodies.stripeInvoiceItems;
  const items = [item!, { ...item!, userAccountId: id('Wren Ito') }];
  // Changes the ledger directly, so that one invoice holds items for two people.
  ledger.changeInvoice(hoodies.stripeInvoiceId, { stripeInvoiceItems: items }, { userId: 0 });
  await decline();
  vi.advanceTimersByTime(9000);
  const owed = ledger.findInvoices((one) => one.userAccountId === id(priyanka) && one.paidTimestamp === -1);
  // The exact list also proves that the unpaid rest of the plan is gone.
  expect(owed.map((one) => one.stripeInvoiceId)).toEqual([bottle.stripeInvoiceId, hoodies.stripeInvoiceId]);
});

it('charges the rest of a plan to a person who is accepted later, if a treasurer chooses so', async () => {
  const { ask, clubSeasonId, decline, id, isOwed, isPaid, findProduct, putBack, world } = await applicant();
  const { currentStripeInvoiceProductId } = await findProduct('Adult membership in instalments');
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
  // Without `asksForRest`, confirming the membership leaves the deleted instalments deleted.
  await confirm(false);
  expect(isOwed()).toBe(false);
  const { invoices } = await confirm(true);
  expect(invoices[userAccountId]).toHaveLength(3);
  // The second instalment is found under its old id again, and the first is still paid.
  expect([isOwed(), isPaid()]).toEqual([true, expect.any(Number)]);
  // `length` was read before both confirmations, so together they sent one letter, although both
  // set `notifyUser`.
  expect(world.outbox.letters.length).toBe(length + 1);
});
