/*
 * Plays one long scenario in a simulated world: a donor registers, signs the declaration, pays by
 * direct debit and declares donations, while the treasurer edits and refunds invoices. Time passes
 * only when the clock is advanced, and the evidence for a claim is a letter in the outbox. The
 * steps build on one another, so their order and the amounts matter.
 */
import { DAY_MS } from '@common/time';
import type { Request } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { clockOf } from '../clock';
import { mandatesOf } from '../payments/accounts/mandates';
import { ledgerOf } from '../payments/invoices/ledger';
import { setUp, treasurer } from '../testing/club-money';
import { completeRequest } from '../testing/whole';

it('claims tax on a donation only once, after the payment has arrived', async () => {
  const { world, id, ask, findProduct, charge } = await setUp();
  const charityId = 'AB12345';
  await ask(treasurer, 'setCharityId', completeRequest('setCharityId', { charityId }));
  // The set merges equal subjects, so a letter to several readers counts once. Withdrawals begin
  // with the same words and are included too.
  const claims = () =>
    new Set(world.outbox.letters.flatMap(({ subject }) => (subject.startsWith('Gift Aid') ? subject : [])));
  const wren = 'Wren Ito';
  const details = { email: 'donor@mail.example', lastName: 'Donor', addressLine1: '1 Quay Lane' };
  const { donorId } = await ask(wren, 'createDonor', completeRequest('createDonor', details));
  await ask(wren, 'setDonorActiveAuth', completeRequest('setDonorActiveAuth', { ...details, donorId }));
  mandatesOf(world).activateMandate(mandatesOf(world).createMandate(id(wren), 'Joint account'));
  const { goCardlessMandateId } = mandatesOf(world).ofUser(id(wren))[0]!;

  // Charges the product and pays for it, but leaves the declaration to the caller by returning it
  // as a function. Before the payment, the same declaration has to be refused.
  const pay = async (title: string, amount: number) => {
    const [invoice] = await charge(await findProduct(title), wren, { amount });
    const { stripeInvoiceId } = invoice!;
    const declare = () =>
      ask(wren, 'makeDonation', completeRequest('makeDonation', { charityId, donorId, stripeInvoiceId }));
    await expect(declare()).rejects.toThrow('isn’t your donation');
    await ask(wren, 'makePayments', {
      stripeInvoiceIds: [stripeInvoiceId],
      goCardlessMandateId,
      livemode: true,
    });
    return declare;
  };
  // A bottle has no donation share, so its declaration is refused even after the payment.
  await expect((await pay('Water bottle', 0))()).rejects.toThrow('isn’t your donation');
  const declare = await pay('New floodlights', 40);
  await declare();
  // This invoice has a donation and a bottle, and the treasurer reduces it to £1. Tax can only be claimed on the
  // donation’s share.
  const [gift, bottle] = await Promise.all(['New floodlights', 'Water bottle'].map(findProduct));
  const invoiceItems = [gift!, bottle!].map(({ currentStripeInvoiceProductId }, place) => ({
    stripeInvoiceProductId: currentStripeInvoiceProductId,
    userAccountId: id(wren),
    notes: '',
    ...(!place && { amount: 1_000_000 }),
  }));
  const both = completeRequest<Request<'createInvoices'>>('createInvoices', {
    targetUserAccountId: id(wren),
    eventFixtureId: -1,
    paymentDueDate: -1,
    invoiceItems,
  });
  const [{ stripeInvoiceId } = { stripeInvoiceId: 0 }] = (await ask(treasurer, 'createInvoices', both))
    .stripeInvoices;
  await ask(treasurer, 'editInvoice', { stripeInvoiceId, amount: 1, amountCash: 1, notes: '' });
  await ask(wren, 'makePayments', {
    stripeInvoiceIds: [stripeInvoiceId],
    goCardlessMandateId,
    livemode: true,
  });
  await ask(wren, 'makeDonation', completeRequest('makeDonation', { charityId, donorId, stripeInvoiceId }));
  // Both donations are declared by now, but the payments are still on their way.
  expect(claims().size).toBe(0);
  clockOf(world).advanceBy(5 * DAY_MS);
  // A quarter of £40 is £10.00. The edited invoice counts as a £1 donation, because the reduced
  // total is below the donation’s price, and a quarter of it is £0.25.
  expect([...claims()]).toEqual(['Gift Aid: £10.00', 'Gift Aid: £0.25']);
  const letters = world.outbox.letters.length;
  await declare();
  clockOf(world).advanceBy(DAY_MS);
  expect(world.outbox.letters.slice(letters).filter(({ subject }) => subject.startsWith('Gift'))).toEqual([]);

  // The treasurer gives a donation back on the payment provider’s website.
  const refund = { refundedTimestamp: Date.now(), editedTimestamp: Date.now() };
  ledgerOf(world)('saltmarsh').changeInvoice(stripeInvoiceId, refund, { userId: id(wren) });
  clockOf(world).advanceBy(2 * DAY_MS);
  // A set keeps the order of insertion, so skipping the first two subjects leaves only what the
  // refund caused.
  expect([...claims()].slice(2)).toEqual(['Gift Aid withdrawn: £0.25']);
  // The money arrives after all.
  ledgerOf(world)('saltmarsh').changeInvoice(
    stripeInvoiceId,
    { refundedTimestamp: -1 },
    { userId: id(wren) },
  );
  clockOf(world).advanceBy(DAY_MS);
  // The renewed claim has the same subject as the earlier one and would vanish in the set, so this
  // looks at the full list of letters.
  const claimSubjects = world.outbox.letters.flatMap(({ subject }) => subject.match(/^Gift Aid.*/) ?? []);
  expect(claimSubjects.at(-1)).toBe('Gift Aid: £0.25');

  // The next payment fails, so there is no claim.
  await (
    await pay('New floodlights', 80)
  )();
  await ask(wren, 'deleteGoCardlessMandate', { goCardlessMandateId });
  clockOf(world).advanceBy(6 * DAY_MS);
  // The three are the claims for £10.00 and £0.25 and the withdrawal. A claim for the £80 donation
  // would have added £20.00 as a fourth.
  expect(claims().size).toBe(3);
});
