/*
 * Runs the membership assignment of the client against a simulated server whose ledger and shop
 * the tests can read and change directly. Each test starts with `setUp()`, which signs in, enters
 * the club and returns the world, the season and a price option. A test then puts an invoice or
 * product into the state it needs, calls `assignToMembers` or `assignToMember`, and checks the
 * ledger, the returned map of member ids to invoices, or the spied dialogs. Spies on
 * `AlertsService` must be in place before the call that would open a dialog, as they supply the
 * user's answer.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import { expect, it, vi } from 'vitest';
import { ledgerOf } from '../../../../../../server/src/payments/invoices/ledger';
import { shopOf } from '../../../../../../server/src/payments/products/shop';
import { signIn } from '../../../../../../server/src/testing/device';
import { ClubProductsService } from '../../products/data/club-products.service';
import { priceOptionsOf } from './membership-options';
import { MembershipStatusService } from './membership-status.service';
import { SetMembershipService } from './set-membership.service';

/** Signs in a treasurer who can assign an adult membership. */
async function setUp() {
  const { enter, world } = await signIn('Bo Li');
  // The tests pass the same club key to `ledgerOf(world)` and `shopOf(world)`, so they look at the
  // data of the club that was entered here.
  enter('saltmarsh');
  // Stands in for the progress display: it handles people one after the other, in the given order.
  // An error thrown by `work` ends the loop and reaches the caller, and `true` is returned only
  // after everybody was handled.
  vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(async (_, people, work) => {
    for (const one of people) {
      await work(one);
    }
    return true;
  });
  const clubProducts = TestBed.inject(ClubProductsService);
  const season = await clubProducts.getLatestClubSeason();
  if (!season) throw new Error('The club has no season');
  const products = (await clubProducts.getProducts(season.clubSeasonId, false, true)) || [];
  const adult = products.find(({ title }) => title === 'Adult membership')!;
  const options = priceOptionsOf(adult, true);
  // One product can have several price options. The option with the product's own id is the full
  // price, 180 in these tests, while the concession found next costs 90.
  const option = options.find(({ stripeProductId }) => stripeProductId === adult.stripeProductId)!;
  const studentOption = options.find(({ concession }) => concession)!;
  return { world, option, studentOption, season };
}

it('replaces the unpaid memberships of several members', async () => {
  const { world, option, season } = await setUp();
  // Reads the ledger afresh on each call, so it can be compared before and after an assignment. It
  // gives one pair for each membership item, with the amount of the whole invoice, such as
  // ['Junior membership', 95].
  const memberships = (userAccountId: number) =>
    ledgerOf(world)('saltmarsh')
      .findInvoices((invoice) =>
        invoice.stripeInvoiceItems.some((item) => item.userAccountId === userAccountId),
      )
      .flatMap(({ amount, stripeInvoiceItems }) =>
        stripeInvoiceItems
          .filter(
            ({ stripeInvoiceProduct }) => stripeInvoiceProduct.stripeProductTypeId === ProductType.Membership,
          )
          .map(({ stripeInvoiceProduct }) => [stripeInvoiceProduct.title, amount]),
      );
  // A `paidTimestamp` of -1 marks an unpaid invoice. Those with a `goCardlessStatus` are left out,
  // because a bank payment already under way would take the assignment down another path.
  const [junior] = ledgerOf(world)('saltmarsh').findInvoices(
    (invoice) =>
      invoice.paidTimestamp === -1 &&
      !invoice.goCardlessStatus &&
      invoice.stripeInvoiceItems[0]?.stripeInvoiceProduct.title === 'Junior membership',
  );
  const { userAccountId } = junior!.stripeInvoiceItems[0]!;
  expect(memberships(userAccountId)).toEqual([['Junior membership', 95]]);
  const person = { userAccountId, firstName: 'Urszula', lastName: 'Sharma' };
  const set = (shown?: Set<number>) =>
    TestBed.inject(SetMembershipService).assignToMembers(option, [person], season.clubSeasonId, false, shown);
  // Somebody else may have just assigned this one. It wasn't in the list, so it is only replaced after a confirmation.
  const asked = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  // Without `shown`, the invoice counts as one that the treasurer hasn't seen. The confirmation is
  // declined, so the 95 invoice has to stay.
  await set();
  expect(asked).toHaveBeenCalledOnce();
  expect(memberships(userAccountId)).toEqual([['Junior membership', 95]]);
  // Now the invoice id is among those shown, so no confirmation is needed. The spy isn't reset in
  // between, so a total of one call proves that this second run didn't ask.
  const made = await set(new Set([junior!.stripeInvoiceId]));
  expect(asked).toHaveBeenCalledOnce();

  expect(made.get(userAccountId)?.map(({ amount }) => amount)).toEqual([180]);
  // The comparison covers the whole list, so it also fails if the junior membership is still there
  // beside the new one.
  expect(memberships(userAccountId)).toEqual([['Adult membership', 180]]);
});

it('updates unpaid invoices to a new price, and notifies the members', async () => {
  const { world, option, season } = await setUp();
  const ledger = ledgerOf(world)('saltmarsh');
  // The amount of 180 picks a full-price invoice, because concessions for the same product have
  // the same title but cost 90.
  const invoice = ledger.findInvoices(
    ({ amount, goCardlessStatus, invoiceProducts: [line], paidTimestamp }) =>
      amount === 180 && paidTimestamp === -1 && !goCardlessStatus && line?.title === 'Adult membership',
  )[0]!;
  const { products, nextPriceId } = shopOf(world)('saltmarsh');
  const mended = { cost: 150, costCash: 150, currentStripeInvoiceProductId: nextPriceId() };
  // The shop and the option passed below get the same cost and price id, so client and server
  // agree on the new price of 150.
  products.set(option.stripeProductId, { ...products.get(option.stripeProductId)!, ...mended });
  const person = world.personNamed('Noor Haddad');
  // The invoice was found by its price and not by its member, so this makes sure that it belongs
  // to the person who is assigned below.
  expect(invoice.userAccountId).toBe(person.userAccountId);
  const setting = TestBed.inject(SetMembershipService);
  // Letters may already be in the outbox. Their number is copied before the assignments, so that
  // `slice(length)` leaves only the new ones.
  const { length } = world.outbox.letters;
  const set = () => setting.assignToMembers({ ...option, ...mended }, [person], season.clubSeasonId, true);
  await set();
  // The invoice already has the new price, so no second email is sent.
  await set();
  // Looks up the original invoice id, which shows that the invoice was updated in place from 180
  // to 150 and not replaced by another one.
  expect(ledger.getInvoice(invoice.stripeInvoiceId).amount).toBe(150);
  expect(world.outbox.letters.slice(length).map(({ text }) => text)).toEqual([
    expect.stringContaining('£150.00'),
  ]);
});

it('keeps the concessions of students when many members get the full price', async () => {
  const { world, option, season } = await setUp();
  const ledger = ledgerOf(world)('saltmarsh');
  const { stripeInvoiceId, userAccountId } = ledger.findInvoices(
    ({ amount, goCardlessStatus, invoiceProducts: [line], paidTimestamp }) =>
      amount === 90 && paidTimestamp === -1 && !goCardlessStatus && line?.title === 'Adult membership',
  )[0]!;
  const told = vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue(undefined);
  const person = { userAccountId, firstName: 'Saoirse', lastName: 'Llewellyn' };
  // The second person matters: a concession is kept only when several members are assigned
  // together. With one person, as at the end of this test, the full price is applied.
  const others = [person, world.personNamed('Maëlle Kowalczyk')];
  const setting = TestBed.inject(SetMembershipService);
  const made = await setting.assignToMembers(option, others, season.clubSeasonId, false);
  // The skipped student is missing from the result, keeps the 90 invoice, and is the reason for
  // the single message.
  expect(made.has(userAccountId)).toBe(false);
  expect(ledger.getInvoice(stripeInvoiceId).amount).toBe(90);
  expect(told).toHaveBeenCalledOnce();
  // A single member is changed to the full price.
  await setting.assignToMembers(option, [person], season.clubSeasonId, false);
  expect(ledger.getInvoice(stripeInvoiceId).amount).toBe(180);
});

it('gives somebody who has paid another price only after a refund, and says so', async () => {
  const { world, studentOption, season } = await setUp();
  const person = world.personNamed('Wren Ito');
  const told = vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue(undefined);
  const set = () =>
    TestBed.inject(SetMembershipService).assignToMembers(studentOption, [person], season.clubSeasonId, false);
  // A refusal gives an empty map and doesn't throw, so callers learn the reason only from the
  // message.
  expect(await set()).toEqual(new Map());
  expect(told.mock.calls).toEqual([['payments.memberships.hasPaid', 'payments.memberships.refundFirst']]);
  const ledger = ledgerOf(world)('saltmarsh');
  const [paid] = ledger.findInvoices(
    ({ userAccountId, invoiceProducts: [line] }) =>
      userAccountId === person.userAccountId && line?.title === 'Adult membership',
  );
  const treasurer = { userId: world.personNamed('Bo Li').userAccountId };
  // The refund is entered directly in the ledger, in the treasurer's name. Nothing else changes
  // before the same call is repeated, so the refund alone makes the concession of 90 possible.
  ledger.changeInvoice(paid!.stripeInvoiceId, { refundedTimestamp: Date.now() }, treasurer);
  const made = await set();
  expect(made.get(person.userAccountId)?.map(({ amount }) => amount)).toEqual([90]);
});

it('counts the members for whom the answer got lost', async () => {
  const { world, option, season } = await setUp();
  const socket = TestBed.inject(WebsocketService);
  // Keeps the real method before the spy replaces it, since calling `socket.request` inside the
  // mock would call the mock again without end. Binding keeps `this` pointing to the socket.
  const request = socket.request.bind(socket);
  vi.spyOn(socket, 'request').mockImplementation(async (method, ...others) => {
    // The real request is completed first, and the error comes afterwards. The server has
    // therefore already handled the membership when the client sees a failure.
    const answer = await request(method, ...others);
    if (method === 'confirmMembership') throw new RequestError('The answer got lost', 'lost');
    return answer;
  });
  const { userAccountId, firstName, lastName } = world.personNamed('Maëlle Kowalczyk');
  const [person, stranger] = [
    { userAccountId, firstName, lastName },
    { userAccountId: 1, firstName: 'Al', lastName: '' },
  ];
  const setting = TestBed.inject(SetMembershipService);
  vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue(undefined);
  const made = await setting.assignToMembers(option, [person, stranger], season.clubSeasonId, false);
  // Only the real member may be counted. The person with id 1 must be missing, so the result has
  // to separate those who got a membership from those who didn't.
  expect([...made.keys()]).toEqual([userAccountId]);
});

it('assigns a free membership, and names those who have paid for another one', async () => {
  const { world, option, season } = await setUp();
  const { products } = shopOf(world)('saltmarsh');
  const product = products.get(option.stripeProductId)!;
  // Only the product in the shop becomes free. It is replaced by a copy, so `option` still has the
  // price from `setUp()`.
  products.set(option.stripeProductId, { ...product, cost: 0, costCash: 0 });
  const setting = TestBed.inject(SetMembershipService);
  const told = vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue(undefined);
  const person = world.personNamed('Maëlle Kowalczyk');
  const made = await setting.assignToMembers(option, [person], season.clubSeasonId, false);
  expect(made.size).toBe(1);
  const contact = { userAccountId: person.userAccountId, addressLabels: [] } as Partial<Contact> as Contact;
  const check = () => TestBed.inject(MembershipStatusService).checkMembershipStatusNow(contact, []);
  // This runs before the ledger is changed below, so it shows that a free membership counts
  // without any payment.
  expect(await check()).toMatchObject({ hasMembership: true });

  const { stripeInvoiceId } = made.get(person.userAccountId)![0]!;
  const paid = { amount: 95, paymentType: 'BACS' } as const;
  // Turns the free invoice into one of 95 paid by BACS, so the member now has a payment that
  // doesn't match the price of the product.
  ledgerOf(world)('saltmarsh').changeInvoice(stripeInvoiceId, paid, { userId: person.userAccountId });
  // Shows that the free assignment gave no message, so the one counted below must come from
  // `assignToMember`.
  expect(told).not.toHaveBeenCalled();
  await setting.assignToMember(option, person, { clubSeasonId: season.clubSeasonId, notify: false });
  expect(told).toHaveBeenCalledOnce();
});

it('says that a payment is still being processed by the bank', async () => {
  const { world, option, season } = await setUp();
  const ledger = ledgerOf(world)('saltmarsh');
  const person = world.personNamed('Noor Haddad');
  const { stripeInvoiceId } = ledger.findInvoices(
    ({ invoiceProducts: [line], paidTimestamp, userAccountId }) =>
      userAccountId === person.userAccountId && paidTimestamp === -1 && line?.title === 'Adult membership',
  )[0]!;
  // The invoice has to be found before this step, while the search for an unpaid one is certain to
  // match the state it was created in.
  ledger.startDirectDebit(stripeInvoiceId, 1, person.userAccountId);
  const told = vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue(undefined);
  const setting = TestBed.inject(SetMembershipService);
  const others = [person, world.personNamed('Maëlle Kowalczyk')];
  // Covers both ways in, a group and a single member. Each must give the message once, and the
  // second member of the group must not add another.
  await setting.assignToMembers(option, others, season.clubSeasonId, false);
  await setting.assignToMember(option, person, { clubSeasonId: season.clubSeasonId, notify: false });
  const text = 'payments.memberships.isPaying';
  expect(told.mock.calls.map(([, said]) => said)).toEqual([text, text]);
});

it('assigns a full membership after a paid trial month, if the treasurer confirms it', async () => {
  const { world, option, season } = await setUp();
  const { products } = shopOf(world)('saltmarsh');
  const trial = [...products.values()].find(({ title }) => title === 'Junior membership')!;
  const ledger = ledgerOf(world)('saltmarsh');
  const person = world.personNamed('Maëlle Kowalczyk');
  const setting = TestBed.inject(SetMembershipService);
  const give = (wanted: typeof option) =>
    setting.assignToMembers(wanted, [person], season.clubSeasonId, false);
  // Assigns the junior membership through the service, then marks its invoice as paid in cash.
  // This happens before the confirmation is spied on, because the member has nothing to confirm
  // yet.
  const first = (await give(priceOptionsOf(trial, true)[0]!)).get(person.userAccountId)![0]!;
  const paid = { paymentType: 'CASH', paidTimestamp: Date.now(), paidById: person.userAccountId } as const;
  ledger.changeInvoice(first.stripeInvoiceId, paid, { userId: person.userAccountId });

  const asked = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  // Declining leaves the result empty. The same spy then switches to accepting, so the two runs
  // differ only in the treasurer's answer.
  expect((await give(option)).size).toBe(0);
  asked.mockResolvedValue(true);
  const made = (await give(option)).get(person.userAccountId);
  // The paid invoice stays in the result beside the new one. The 95 isn't deducted from the full
  // price: the new invoice is for 180 and still unpaid.
  expect(made?.map(({ amount, paidTimestamp }) => [amount, paidTimestamp > 0])).toEqual([
    [95, true],
    [180, false],
  ]);
});
