/*
 * Drives the app's payment services as a signed-in user and compares their answers with what the
 * server's ledger and shop hold. Most tests begin with `open`, which signs in, enters a club and
 * returns shortcuts for buying and looking up. The returned `world` is the link between both
 * sides: a test changes invoices, products or seasons there and then asks the services again. Time
 * is faked, so a test has to move the clock itself before it can see what happens later.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { HOUR_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import { beforeEach, expect, it, vi } from 'vitest';
import { ledgerOf, statementsOf } from '../../../../../../server/src/payments/invoices/ledger';
import { shopOf } from '../../../../../../server/src/payments/products/shop';
import { signIn } from '../../../../../../server/src/testing/device';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { StripeAccountService } from '../../accounts/data/stripe-account.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import { ClubInvoicesService } from './club-invoices.service';
import { MembershipStatusService } from './membership-status.service';
import { PayerInvoicesService } from './payer-invoices.service';
import { PaymentUtilsService } from './payment-utils.service';

// The last test switches back to real timers for itself; this hook fakes them again before each
// test.
beforeEach(() => vi.useFakeTimers());

/**
 * Signs in and enters the club before it reads the products, because `named` and `buy` search the
 * list that was loaded here. Products that a test changes later in the shop don't alter that list.
 */
async function open(name: string, world?: Awaited<ReturnType<typeof signIn>>['world']) {
  const device = await signIn(name, { world });
  const book = TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  // With faked timers, anything the app does after a delay waits until the clock is moved.
  await vi.advanceTimersByTimeAsync(6000);
  const clubProducts = TestBed.inject(ClubProductsService);
  const utils = TestBed.inject(PaymentUtilsService);
  const products = (await clubProducts.getCurrentClubSeasonProducts()) || [];
  // The cast hides a missing title: `named` then returns undefined, and `buy` throws when it reads
  // the product id.
  const named = (title: string) => products.find((product) => product.title === title) as Product;
  // Orders one product for one account, which is both the target of the invoice and the person on
  // its single item. The result is a list of invoices, or false if the purchase is turned down.
  const buy = (userAccountId: number, title: string) =>
    TestBed.inject(ClubInvoicesService).createInvoices({
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description: '',
      paymentDueDate: -1,
      invoiceItems: [
        { stripeInvoiceProductId: named(title).currentStripeInvoiceProductId, userAccountId, notes: '' },
      ],
    });
  const me = () => book.getContactSync(device.userAccountId) as Contact;
  return { ...device, book, utils, named, buy, me };
}

it('shows a parent the family’s payments, and whom they are for', async () => {
  const { buy, utils, world } = await open('Noor Haddad');
  const { userAccountId: sami } = world.personNamed('Sami Haddad');
  await buy(sami, 'Water bottle');
  const summary = await utils.getPaymentsDue();
  // The summary may be false instead of an object, so it is turned into undefined for the optional
  // chaining.
  const bottle = (summary || undefined)?.dueInvoices.find(({ userAccountId }) => userAccountId === sami);
  expect(bottle).toMatchObject({ amount: 6.5, showRelative: { contact: { firstName: 'Sami' } } });
  // Matches a title such as 2024/25.
  expect(bottle?.season?.title).toMatch(/^\d{4}\/\d\d$/);
});

it('offers passes to a family until all of them have one', async () => {
  const { buy, utils, me, world, trouble } = await open('Noor Haddad');
  const treasurer = { userId: world.personNamed('Bo Li').userAccountId };
  const { ledgerOf } = await import('../../../../../../server/src/payments/invoices/ledger');
  // Lets four seconds pass before asking, so that timers due by then have run.
  const offers = async () => {
    await vi.advanceTimersByTimeAsync(4000);
    const products = await utils.getProductsToDisplay(me(), 'membershipOptions');
    return products.map(({ title }) => title);
  };
  expect(await offers()).toEqual(['10-session training pass', '5-session training pass']);
  // If the request fails, it isn't known whether they have a pass.
  trouble('getUsersHaveProduct', { refuse: 'Not today' });
  expect(await utils.findMembersWithProduct([me().userAccountId], [6])).toBeUndefined();
  const family = ['Noor', 'Sami', 'Laila'].map((name) => world.personNamed(`${name} Haddad`).userAccountId);
  // Each round buys and pays the pass for one of three relatives. It must still be offered at the
  // start of every round, since at least one of them has none yet, and disappear only after the
  // third.
  for (const [index, userAccountId] of family.entries()) {
    expect(await offers()).toContain('10-session training pass');
    const [invoice] = (await buy(userAccountId, '10-session training pass')) || [];
    // The pass is ordered, but not paid yet.
    expect(await offers()).toHaveLength(2);
    const paid = { paidTimestamp: Date.now(), paymentType: 'CASH' } as const;
    // The payment is entered in the server's ledger and not through the app's services, so the
    // invoices are refreshed before the app is asked about it.
    ledgerOf(world)('saltmarsh').changeInvoice(invoice!.stripeInvoiceId, paid, treasurer);
    TestBed.inject(PayerInvoicesService).refreshInvoices();
    // Only the first round is about the signed-in user; the other two are about relatives.
    if (!index) {
      expect(await utils.userHasProduct(userAccountId, [6])).toMatchObject(paid);
    }
  }
  expect(await offers()).toEqual(['5-session training pass']);
});

it('offers a parent the products for their child’s section, and sells them', async () => {
  const { buy, utils, me, world } = await open('Noor Haddad');
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Juniors')!;
  const { products } = shopOf(world)('saltmarsh');
  // Replacing the value of an existing key while iterating over a Map is fine: the key keeps its
  // place and isn't visited twice.
  for (const [id, product] of products) {
    if (/^(Water bottle|10-session training pass)$/.test(product.title)) {
      products.set(id, { ...product, contactLabelIds: [teamId] });
    }
  }
  await vi.advanceTimersByTimeAsync(4000);
  const offers = await utils.getProductsToDisplay(me(), 'newsfeed');
  // Other products may be offered too, and the order doesn't matter here.
  expect(offers.map(({ title }) => title)).toEqual(
    expect.arrayContaining(['Water bottle', '10-session training pass']),
  );
  expect(await buy(me().userAccountId, 'Water bottle')).toHaveLength(1);
  // A pass can only be bought for a member of the section.
  expect(await buy(me().userAccountId, '10-session training pass')).toBe(false);
});

it('offers the products of the next season from its first day without a restart', async () => {
  const { utils, named, me, world } = await open('Noor Haddad');
  const { seasons, products } = shopOf(world)('saltmarsh');
  const [now] = seasons.values();
  const [bottle, hoodie] = [named('Water bottle'), named('Club hoodie')];
  // Not the real midnight, but one hour after the present faked time. The seasons and the hoodie's
  // last moment are set relative to it.
  const midnight = Date.now() + HOUR_MS;
  // The current season ends one millisecond before the next one starts, so no moment belongs to
  // both.
  seasons.set(now!.clubSeasonId, { ...now!, endTimestamp: midnight - 1 });
  const next = { ...now!, clubSeasonId: 9000, startTimestamp: midnight, endTimestamp: -1 };
  seasons.set(next.clubSeasonId, next);
  // The same bottle for the next season. It needs its own id, because the shop's map is keyed by
  // it and the old bottle has to stay.
  const copy = { ...bottle, clubSeasonId: next.clubSeasonId, stripeProductId: 900 };
  products.set(copy.stripeProductId, copy);
  // The hoodie is available for the first 30 of the 60 minutes.
  products.set(hoodie.stripeProductId, { ...hoodie, availableUntilTimestamp: midnight - 1_800_000 });
  // Returns ids and not titles, as both bottles have the same title.
  const offers = async () => {
    await vi.advanceTimersByTimeAsync(4000);
    const offered = await utils.getProductsToDisplay(me(), 'paymentPage');
    return offered.map(({ stripeProductId }) => stripeProductId);
  };
  expect(await offers()).toEqual([hoodie.stripeProductId, bottle.stripeProductId]);
  // Moves on 45 minutes. With the four seconds of each `offers` call, the next check is at 45:08,
  // after the hoodie's end but before the new season.
  await vi.advanceTimersByTimeAsync(2_700_000);
  expect(await offers()).toEqual([bottle.stripeProductId]);
  // Another 15 minutes bring the next check to 60:12, just inside the new season. The services are
  // the same ones as before, so they have to notice the change themselves.
  await vi.advanceTimersByTimeAsync(900_000);
  expect(await offers()).toEqual([copy.stripeProductId]);
});

it('shows who has paid for a membership, as far as the user may know', async () => {
  const { book } = await open('Gwenllian Prys-Abercrombie');
  const status = TestBed.inject(MembershipStatusService);
  const members = await status.checkTeamListMemberships(book.getViewAddressBook());
  const checked = (name: string) => members.find(({ firstName }) => firstName === name)?.checkedMembership;
  expect(checked('Wren')).toMatchObject({ hasMembership: true, notRequired: false });
  expect(checked('Noor')).toMatchObject({ hasMembership: false, overdue: true });
  // Members without a team don't need a membership.
  const guest = { ...(members[0] as Contact), userAccountId: 5, addressLabels: [] };
  expect(await status.checkMembershipStatusNow(guest, [])).toMatchObject({
    hasMembership: false,
    notRequired: true,
  });
});

it('pays an invoice only once, even if asked twice, and returns the result to both', async () => {
  const { buy, utils, world } = await open('Noor Haddad');
  const { userAccountId } = world.personNamed('Noor Haddad');
  const [bottle] = (await buy(userAccountId, 'Water bottle')) || [];
  const answers: unknown[] = [];
  // Subscribed before the first payment, so that no result is missed. Undefined is skipped because
  // it isn't a result.
  utils.getPaymentSuccess().subscribe((result) => result !== undefined && answers.push(result));
  // An action sheet that closes at once, as if the user had chosen to pay by card.
  const sheet = { present: async () => undefined, onDidDismiss: async () => ({ data: 'card' }) };
  vi.spyOn(TestBed.inject(ActionSheetController), 'create').mockResolvedValue(sheet as never);
  const pay = vi.spyOn(TestBed.inject(StripeAccountService), 'checkCardsAndPay');
  // The first payment asks for a reload and the second one fails, which shows which payment an
  // answer came from.
  pay.mockResolvedValueOnce({ needsReload: true } as never).mockResolvedValueOnce(false);
  // Both calls start before either has finished. They share one payment, so both get the first
  // result.
  expect(await Promise.all([utils.payNow(bottle!), utils.payNow(bottle!)])).toEqual(['reload', 'reload']);
  expect(pay).toHaveBeenCalledTimes(1);
  expect(pay).toHaveBeenCalledWith([bottle], userAccountId, undefined, false);
  // The shared payment is over by now, so this call starts a new one and gets the second result.
  expect(await utils.payNow(bottle!)).toBe(false);
  // The two simultaneous calls add one entry, not two.
  expect(answers).toEqual(['reload', false]);
});

it('knows already on the first visit which invoices are paid monthly', async () => {
  vi.useRealTimers();
  // Signs in directly, since `open` enters another club and moves a faked clock.
  const { enter, userAccountId, world } = await signIn('Noor Haddad');
  // Creates the statements of the previous months first.
  statementsOf(world);
  const ledger = ledgerOf(world)('tern');
  const all = ledger.findInvoices();
  const [known] = all;
  // Taken from an existing invoice before the ledger is emptied, then marked for automatic
  // payment.
  const line = { ...known!.invoiceProducts[0]!, autoPay: true };
  const owed = { paidTimestamp: -1, refundedTimestamp: -1, paymentType: null, goCardlessStatus: null };
  for (const { stripeInvoiceId } of all) {
    ledger.deleteInvoice(stripeInvoiceId, { userId: 0 });
  }
  // Leaves one invoice in the ledger. Later fields override earlier ones, so the copied invoice
  // becomes unpaid, and a due time of 1 lies far in the past.
  ledger.addInvoices([
    {
      ...known!,
      ...owed,
      userAccountId,
      amount: 8,
      eventFixtureId: -1,
      paymentDueTimestamp: 1,
      invoiceProducts: [line],
      stripeInvoiceId: 1,
    },
  ]);
  // Enters the club only now, so that its first load already finds the prepared invoice.
  enter('tern');
  const club = TestBed.inject(ClubService).getCurrentClub();
  const due = await TestBed.inject(PaymentUtilsService).getPaymentsDue();
  const [invoice] = (due || undefined)?.dueInvoices ?? [];
  // If no invoice was found, the expression is undefined and the test fails.
  expect(invoice && TestBed.inject(AutoPayService).isInvoiceAutoPayAble(club, invoice)).toBe(true);
});
