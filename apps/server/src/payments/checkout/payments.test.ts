/*
 * Runs whole payment stories against a simulated club: cards, direct debits, cash, bank transfers,
 * deferral, event places and team membership. Most tests take their helpers from `shoppers`, save
 * a card, create invoices with `charge` and send the payment request with `pay`. The requests, the
 * provider and the ledger all hang on the same `world`, so a test can act as the bank and then
 * read the stored invoice with `kept`. Deferred payments and direct debits move on when the
 * world's clock is advanced, so those tests pay first, then advance it and look again.
 */
import { deferralStatus } from '@common/auto-pay';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { Invoice } from '@common/wire/payments/invoices';
import { expect, it, vi } from 'vitest';
import { clockOf } from '../../clock';
import { calendarOf } from '../../events/state';
import { Session } from '../../handlers';
import { administrator, setUp, treasurer } from '../../testing/club-money';
import { completeRequest } from '../../testing/whole';
import { World } from '../../world';
import { clubAccountsOf } from '../accounts/club-accounts';
import { mandatesOf } from '../accounts/mandates';
import { ledgerOf } from '../invoices/ledger';
import { pushInvoiceChanges } from '../invoices/telling';
import { makePayments } from './payments';
import { providerOf } from './provider';
import { ownWallet } from './wallet';

const usual = '4242424242424242';
/**
 * A payment with this card stops at `requires_action` until `agree` approves it or something
 * cancels it.
 */
const bankAsks = '4000000000003220';
/**
 * Saving this card works, and so does deferring a payment with it. The refusal, "no funds", comes
 * only when money is collected.
 */
const withoutMoney = '4000000000009995';

/**
 * Adds the steps of a paying member to the helpers of `setUp`. They share one `world`, which is
 * why `agree` can find the payments that requests have started.
 */
async function shoppers() {
  const club = await setUp();
  const { world, id, ask } = club;
  const provider = providerOf(world);
  // `fields` is spread last, so a test can add `amounts`, `userTeams` or a mandate, or replace a
  // default. A refused payment rejects the returned promise.
  const pay = (name: string, invoices: Invoice[], fields = {}) =>
    ask(name, 'makePayments', {
      stripeInvoiceIds: invoices.map((one) => one.stripeInvoiceId),
      livemode: true,
      ...fields,
    });
  return {
    ...club,
    pay,
    // Reads the invoice from the ledger again by its id, because the tests want its state after
    // later requests, not the one that `charge` returned.
    kept: ({ stripeInvoiceId }: Invoice) => ledgerOf(world)('saltmarsh').getInvoice(stripeInvoiceId),
    /** Saves a card for this member. If the card’s bank asks for approval, `agree` gives it. */
    card: (name: string, number = usual) =>
      ownWallet({ world, userId: id(name) } as Session).addCard(
        provider.saveCard({ number, expMonth: 3, expYear: 2040, cvc: '123' }),
      ),
    // Plays the bank: approves a payment that still waits, and tells whether it has succeeded.
    // `false` therefore means that the payment can no longer be approved, which the tests use as
    // proof of a cancellation. It changes only the provider's payment, and the club isn't told.
    agree: (transaction = '') => {
      const payment = provider.findIntent(transaction);
      if (payment?.status === 'requires_action') {
        payment.status = 'succeeded';
      }
      return payment?.status === 'succeeded';
    },
    // Plays the payer's device, which reports an approved payment to the club. Call `agree` first,
    // as this doesn't approve anything itself.
    confirm: (name: string, intentId = '') =>
      ask(
        name,
        'confirmPaidViaClient',
        completeRequest('confirmPaidViaClient', { intentId, livemode: true, objectData: { sentTime: 1 } }),
      ),
  };
}

// `as const` keeps the three names as literal types, so that `ask` and `completeRequest` can be
// typed by method.
it.each(['markCashPayment', 'editInvoice', 'deleteStripeInvoice'] as const)(
  'cancels a card payment that awaits the bank’s approval after %s',
  async (method) => {
    const { ask, charge, findProduct, card, pay, agree } = await shoppers();
    card('Wren Ito', bankAsks);
    const invoices = await charge(await findProduct('Water bottle'), 'Wren Ito');
    const { paymentsMade, responseMessage } = await pay('Wren Ito', invoices);
    // A payment that awaits approval doesn't reject the request. It is listed in `paymentsMade`,
    // and its transaction id is what `agree` needs below.
    expect(responseMessage).toContain('further actions');
    const { stripeInvoiceId } = invoices[0]!;
    // For the other two methods `lower` is `false`, and spreading `false` adds no fields.
    const lower = method === 'editInvoice' && { amount: 1, amountCash: 1, notes: '' };
    await ask(treasurer, method, completeRequest(method, { stripeInvoiceId, ...lower }));
    expect(agree(paymentsMade[0]!.stripeTransactionId)).toBe(false);
  },
);

it('charges no more than the member agreed to, even if the club has just raised the amount', async () => {
  const { ask, charge, findProduct, card, pay } = await shoppers();
  card('Wren Ito');
  const [bottle] = await charge(await findProduct('Water bottle'), 'Wren Ito');
  const { stripeInvoiceId, amount } = bottle!;
  // Sets the same price for card and cash, so that the edit is a plain change of the amount.
  const make = (price: number) =>
    ask(treasurer, 'editInvoice', { stripeInvoiceId, amount: price, amountCash: price, notes: '' });
  await make(60);
  const agreed = { amounts: [amount] };
  // The member agreed to the original amount. At 60 the payment is refused, while the later
  // reduction to 5 needs no new consent and 5 is charged.
  await expect(pay('Wren Ito', [bottle!], agreed)).rejects.toThrow('changed this amount');
  await make(5);
  expect((await pay('Wren Ito', [bottle!], agreed)).paymentsMade).toMatchObject([{ amount: 5 }]);
});

// The test never adds a card, so `defaultCard` can only come from the demo data. The wallet is
// opened after the name was changed, and would be empty if it looked for the cards by the current
// name.
it('finds the demo cards of a member who has changed their name', () => {
  const world = new World();
  const noor = world.personNamed('Noor Haddad');
  noor.lastName = 'Osei';
  expect(ownWallet({ world, userId: noor.userAccountId } as Session).defaultCard).toBeDefined();
});

it('recognises a payment that the bank has approved before it can be recorded as cash, even if no device reported it', async () => {
  const { ask, charge, findProduct, card, pay, agree, kept } = await shoppers();
  card('Wren Ito', bankAsks);
  const invoices = await charge(await findProduct('Water bottle'), 'Wren Ito');
  const { paymentsMade } = await pay('Wren Ito', invoices);
  // The approval is now known to the provider only. `confirm` is left out on purpose, so the cash
  // request has to discover the payment by itself.
  expect(agree(paymentsMade[0]!.stripeTransactionId)).toBe(true);
  const cash = { stripeInvoiceId: invoices[0]!.stripeInvoiceId, collectorId: 0 };
  await expect(ask(treasurer, 'markCashPayment', cash)).rejects.toThrow('already been paid');
  // The card payment is recorded even though the cash request was refused. Of the price of 6.5 the
  // club receives 6.2, whereas a direct debit for the same bottle brings in the full 6.5.
  expect(kept(invoices[0]!)).toMatchObject({ paymentType: 'STRIPE', clubIncome: 6.2 });
});

it('sells the last ticket only once, even while a bank’s approval is pending, and again after its payment was moved', async () => {
  const { world, ask, id, findProduct, card, pay, agree, confirm, charge } = await shoppers();
  const { events } = calendarOf(world, 'saltmarsh');
  const ball = [...events.values()].find(({ title }) => title === 'Winter ball')!;
  const { eventFixtureId } = ball;
  const summary = { eventFixtureId, refresh: true };
  const sold = (await ask(treasurer, 'getEventInvoiceSummary', summary)).summary[0]!.spacesTaken!;
  // Leaves exactly one free place, whatever number of tickets the demo data has already sold.
  events.set(eventFixtureId, { ...ball, spacesAvailable: sold + 1 });
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Winter ball ticket');
  const buyers = ['Wren Ito', 'Tomasz Quill', 'Noor Haddad'];
  const tickets = [];
  // All three orders succeed although one place is left: an unpaid invoice doesn't take a place.
  // The limit applies when somebody pays.
  for (const name of buyers) {
    card(name, name === 'Wren Ito' ? bankAsks : usual);
    const wish = { targetUserAccountId: id(name), eventFixtureId, description: '', paymentDueDate: -1 };
    const invoiceItems = [{ stripeInvoiceProductId, userAccountId: id(name), notes: '' }];
    tickets.push(
      (await ask(name, 'createInvoices', { ...wish, invoiceItems, livemode: true })).stripeInvoices,
    );
  }
  const [first, second, third] = tickets as [Invoice[], Invoice[], Invoice[]];
  // Wren's payment isn't approved yet, but already holds the last place. Otherwise two people
  // could pay for it, and Tomasz is refused both by card and in cash.
  const asked = (await pay('Wren Ito', first)).paymentsMade[0]!.stripeTransactionId;
  await expect(pay('Tomasz Quill', second)).rejects.toThrow('enough places');
  const cash = { stripeInvoiceId: second[0]!.stripeInvoiceId, collectorId: 0 };
  await expect(ask(treasurer, 'markCashPayment', cash)).rejects.toThrow('enough places');
  agree(asked);
  await confirm('Wren Ito', asked);
  await expect(pay('Tomasz Quill', second)).rejects.toThrow('enough places');

  const [membership] = await charge(await findProduct('Adult membership'), 'Wren Ito');
  // Moves the payment from the ticket to a membership invoice. The ticket then counts as unpaid,
  // its place is free again, and Tomasz can pay.
  const from = { existingStripeInvoiceId: first[0]!.stripeInvoiceId, amount: -1, clubIncome: -1 };
  const to = { stripeInvoiceId: membership!.stripeInvoiceId, notes: 'Can’t come' };
  await ask(treasurer, 'recordPartPayment', { ...from, ...to });
  expect((await pay('Tomasz Quill', second)).paymentsMade).toHaveLength(1);

  // People who were let in at the door have still paid.
  const atDoor = { stripeInvoiceId: third[0]!.stripeInvoiceId, collectorId: 0 };
  await expect(ask(treasurer, 'markCashPayment', atDoor)).rejects.toThrow('enough places');
  // The ball is still full, but has now begun a millisecond ago. From then on the number of places
  // no longer prevents recording cash.
  events.set(eventFixtureId, { ...ball, spacesAvailable: sold + 1, startDate: Date.now() - 1 });
  expect((await ask(treasurer, 'markCashPayment', atDoor)).markedPaid.paidTimestamp).toBeGreaterThan(0);
});

it('keeps the place of a deferred ticket if its card is refused, even if a bank transfer took the last place', async () => {
  const { world, ask, id, findProduct, card, pay, kept } = await shoppers();
  // Changes the club in place, so that the requests below see the limit of 50 and the period of 30
  // days.
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 50, deferredPaymentDays: 30 });
  const { events } = calendarOf(world, 'saltmarsh');
  const ball = [...events.values()].find(({ title }) => title === 'Winter ball')!;
  const { eventFixtureId } = ball;
  const summary = { eventFixtureId, refresh: true };
  const sold = (await ask(treasurer, 'getEventInvoiceSummary', summary)).summary[0]!.spacesTaken!;
  // The ball starts long after the deferral period of 30 days, so the collection is tried well
  // before the event.
  const startDate = Date.now() + 60 * DAY_MS;
  events.set(eventFixtureId, { ...ball, startDate, spacesAvailable: sold + 1 });
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Winter ball ticket');
  const order = async (name: string) => {
    const invoiceItems = [{ stripeInvoiceProductId, userAccountId: id(name), notes: '' }];
    const wish = { targetUserAccountId: id(name), eventFixtureId, invoiceItems };
    return (await ask(name, 'createInvoices', completeRequest('createInvoices', wish))).stripeInvoices;
  };
  const [first, second] = [await order('Wren Ito'), await order('Tomasz Quill')];
  card('Wren Ito', withoutMoney);
  card('Tomasz Quill');
  // This succeeds with a card without money, because the ticket is deferred and nothing is charged
  // yet.
  await pay('Wren Ito', first);
  // One day more than the deferral period, so the card is charged and refused. The error is kept
  // on the invoice.
  clockOf(world).advanceBy(31 * DAY_MS);
  expect(kept(first[0]!).handlerChargeError).toBeTruthy();
  // The refused ticket still holds the last place, so a card payment by Tomasz fails.
  await expect(pay('Tomasz Quill', second)).rejects.toThrow('enough places');
  const { stripeInvoiceId } = second[0]!;
  // A bank transfer is accepted without a free place, unlike cash before the event in the test
  // above. The ball now has one ticket too many.
  expect(
    (await ask(treasurer, 'paidByBACS', { stripeInvoiceId, collectorId: 0 })).stripeInvoice.paymentType,
  ).toBe('BACS');
  card('Wren Ito');
  // Wren took the place when the ticket was deferred, so paying it now isn't checked against the
  // places as a new sale would be.
  expect((await pay('Wren Ito', first)).paymentsMade).toHaveLength(1);
});

it('counts all instalments of a ticket as the same place', async () => {
  const { world, ask, id, findProduct, save, card, pay } = await shoppers();
  const { stripeProductId } = await findProduct('Winter ball ticket');
  // The ticket costs 10, split into two instalments of 5, which makes two invoices for one place.
  const part = { cost: 10, costCash: 10, instalmentCost: 5, instalmentCostCash: 5 };
  await save({ stripeProductId, ...part, instalmentCount: 2, instalmentPeriod: 1 });
  const { events } = calendarOf(world, 'saltmarsh');
  const ball = [...events.values()].find(({ title }) => title === 'Winter ball')!;
  const { eventFixtureId } = ball;
  const sold = async () =>
    (await ask(treasurer, 'getEventInvoiceSummary', { eventFixtureId, refresh: true })).summary[0]!
      .spacesTaken!;
  const before = await sold();
  events.set(eventFixtureId, { ...ball, spacesAvailable: before + 1 });
  // Looked up again after `save`, so that the order uses the product with its instalments.
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Winter ball ticket');
  const { stripeInvoices } = await ask('Wren Ito', 'createInvoices', {
    targetUserAccountId: id('Wren Ito'),
    eventFixtureId,
    description: '',
    paymentDueDate: -1,
    invoiceItems: [{ stripeInvoiceProductId, userAccountId: id('Wren Ito'), notes: '' }],
    livemode: true,
  });
  card('Wren Ito');
  // Pays the instalments one by one. The first takes the only free place, so the second would be
  // refused with "enough places" if it counted as another ticket.
  for (const invoice of stripeInvoices) {
    await pay('Wren Ito', [invoice]);
  }
  expect(stripeInvoices).toHaveLength(2);
  expect(await sold()).toBe(before + 1);
});

it('charges an invoice in its own currency, even if the club has changed its currency since', async () => {
  const { world, charge, findProduct, card, pay, kept } = await shoppers();
  card('Wren Ito');
  const invoices = await charge(await findProduct('Water bottle'), 'Wren Ito');
  world.clubs.set('saltmarsh', { ...world.clubs.get('saltmarsh')!, currency: 'HUF' });
  await pay('Wren Ito', invoices);
  // Looks at the provider's payment rather than the invoice, because this is what the card is
  // really charged: 6.5 in pounds, although the club now uses forints.
  const payment = providerOf(world).findIntent(kept(invoices[0]!).stripeTransactionId!)?.payment;
  expect(payment).toMatchObject({ amount: 6.5, currency: 'gbp' });
  const later = await charge(await findProduct('Water bottle'), 'Wren Ito');
  const both = [...(await charge(await findProduct('Club hoodie'), 'Wren Ito')), ...later];
  expect(both.map(({ currency }) => currency)).toEqual(['huf', 'huf']);
});

it('adds a paying member to the team and its planned events, and leaves a coach’s role unchanged', async () => {
  const { world, id, save, charge, card, pay } = await shoppers();
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!.teamId;
  const pass = { stripeProductTypeId: ProductType.Membership, cost: 10, boughtContactLabelIds: [team] };
  const joins = await save({ ...pass, title: 'Join us' });
  const roleOf = (name: string) =>
    world.membership('saltmarsh', id(name))!.roles.find(({ teamId }) => teamId === team)?.name;
  const calendar = calendarOf(world, 'saltmarsh');
  // Collected before anyone joins, so these are events that existed already and to which a new
  // player has to be added afterwards.
  const planned = [...calendar.events.values()].filter(
    ({ startDate, contactLabelIds }) => startDate > Date.now() && contactLabelIds.includes(team),
  );
  const buy = async (name: string) => {
    card(name);
    // Also asks for team 1, which the product doesn't offer. `joinPurchasedTeams` must skip it, or
    // members could put themselves on any team by changing the request.
    const userTeams = [{ userAccountId: id(name), teams: [team, 1] }];
    await pay(name, await charge(joins, name), { userTeams });
  };
  expect(roleOf('Maëlle Kowalczyk')).toBe('Manager');
  await buy('Maëlle Kowalczyk');
  // `addPlayerToTeam` returns early for somebody who is already on the team in a role other than
  // guardian. Without this, buying the membership would give the coach the role of a player.
  expect(roleOf('Maëlle Kowalczyk')).toBe('Manager');
  expect(roleOf('Tomasz Quill')).toBeUndefined();
  await buy('Tomasz Quill');
  expect(roleOf('Tomasz Quill')).toBe('Player');
  const isAsked = planned.every((event) => calendar.inviteesOf(event).has(id('Tomasz Quill')));
  // `every` is true for an empty list, so the length is checked too. Otherwise the test would pass
  // without any planned event.
  expect(planned.length > 0 && isAsked).toBe(true);
  expect(world.membership('saltmarsh', id('Tomasz Quill'))!.roles.some(({ teamId }) => teamId === 1)).toBe(
    false,
  );
});

it('also adds new team members to the group above if the product says so, even at a reduced price', async () => {
  const { world, id, save, charge, card, pay } = await shoppers();
  const { teamId, parentId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
  const teams = [teamId, parentId];
  const join = async (name: string, title: string, joinParentGroup: boolean) => {
    card(name);
    const pass = { stripeProductTypeId: ProductType.Membership, cost: 10, boughtContactLabelIds: [teamId] };
    const displayOptions = { joinOnPurchase: { joinParentGroup } };
    const student = { displayname: null, stripeConcessionId: -1, concessionType: 'Student', cost: 5 };
    const product = await save({ ...pass, title, displayOptions }, [student]);
    const [lower] = product.concessionaryProducts;
    // The fields of the reduced price replace those of the product, so the invoice is for the
    // student price of 5. `offeredTeamIds` must still find `joinParentGroup` for it.
    await pay(name, await charge({ ...product, ...lower }, name), {
      userTeams: [{ userAccountId: id(name), teams }],
    });
    const { roles } = world.membership('saltmarsh', id(name))!;
    // Gives one answer for the team and one for the group above it, in this order.
    return teams.map((team) => roles.some((role) => role.teamId === team));
  };
  // Both buyers ask for both teams. With `joinParentGroup` off, the group isn't among the offered
  // teams and is left out, hence `[true, false]`. The second run uses another member, because the
  // first one is already on the team.
  expect(await join('Tomasz Quill', 'Team alone', false)).toEqual([true, false]);
  expect(await join('Wren Ito', 'Team and section', true)).toEqual([true, true]);
});

it('also adds members to the team who pay the club directly or have nothing to pay', async () => {
  const { world, ask, id, save, charge } = await shoppers();
  const [seconds, veterans] = ['Men’s 2nds', 'Veterans'].map(
    (name) => world.teamsOf('saltmarsh').find((team) => team.name === name)!.teamId,
  ) as [number, number];
  const isOn = (name: string, team: number) =>
    world.membership('saltmarsh', id(name))!.roles.some(({ teamId }) => teamId === team);
  const kind = { stripeProductTypeId: ProductType.Membership };
  // With exactly one team on offer, the buyer needn't choose: `teamsWithoutChoice` finds it. That
  // is why no request for this product contains `userTeams`.
  const one = await save({ ...kind, title: 'One team', cost: 10, boughtContactLabelIds: [seconds] });
  const [invoice] = await charge(one, 'Tomasz Quill');
  // Creating the invoice isn't enough to join. The member is added once the treasurer records the
  // cash.
  expect(isOn('Tomasz Quill', seconds)).toBe(false);
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId: invoice!.stripeInvoiceId, collectorId: 0 });
  expect(isOn('Tomasz Quill', seconds)).toBe(true);

  const free = await save({
    ...kind,
    title: 'A taster',
    cost: 0,
    boughtContactLabelIds: [seconds, veterans],
  });
  // Nobody pays afterwards: an invoice with nothing to pay adds the member as soon as it is
  // created. The product offers two teams, so `userTeams` has to name one, and only that one is
  // joined.
  await ask('Wren Ito', 'createInvoices', {
    targetUserAccountId: id('Wren Ito'),
    eventFixtureId: -1,
    description: '',
    paymentDueDate: -1,
    userTeams: [{ userAccountId: id('Wren Ito'), teams: [veterans] }],
    livemode: true,
    invoiceItems: [
      {
        stripeInvoiceProductId: free.currentStripeInvoiceProductId,
        userAccountId: id('Wren Ito'),
        notes: '',
      },
    ],
  });
  expect([seconds, veterans].map((team) => isOn('Wren Ito', team))).toEqual([false, true]);
});

it('collects a direct debit after several days, unless its owner has cancelled the mandate', async () => {
  const { world, ask, charge, id, findProduct, pay, kept } = await shoppers();
  const mandates = mandatesOf(world);
  // Every call signs a new mandate, and `at(-1)` picks the latest. The two orders thus have
  // separate mandates, and cancelling one leaves the other intact.
  const sign = () => {
    mandates.activateMandate(mandates.createMandate(id('Wren Ito'), 'Joint account'));
    return mandates.ofUser(id('Wren Ito')).at(-1)!.goCardlessMandateId;
  };
  const order = async () => {
    const goCardlessMandateId = sign();
    const [bottle] = await charge(await findProduct('Water bottle'), 'Wren Ito');
    await pay('Wren Ito', [bottle!], { goCardlessMandateId });
    // A direct debit isn't paid when it is ordered. It stays `PENDING` with a `paidTimestamp` of
    // -1 until the bank has collected it.
    expect(kept(bottle!)).toMatchObject({ goCardlessStatus: 'PENDING', paidTimestamp: -1 });
    return { bottle: bottle!, goCardlessMandateId };
  };
  const [first, second] = [await order(), await order()];
  await ask('Wren Ito', 'deleteGoCardlessMandate', second);
  clockOf(world).advanceBy(3 * DAY_MS);
  expect(kept(first.bottle).paidTimestamp).toBe(-1);
  // Handing over the item on the third day does not stop the payment.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3 * DAY_MS });
  // Only `Date` is replaced, so real timers still run and the request can be awaited as usual. The
  // handler sees a date three days ahead, in line with the world's clock.
  const { stripeInvoiceId, userAccountId } = first.bottle;
  await ask(treasurer, 'invoiceFulfilled', { stripeInvoiceId, targetUserAccountId: userAccountId });
  // The real date must be back before the world's clock moves on, or the shift would also affect
  // the rest of the test.
  vi.useRealTimers();
  // Makes five days in total. The payment was still open after three, and is now collected.
  clockOf(world).advanceBy(2 * DAY_MS);
  expect(kept(first.bottle)).toMatchObject({ goCardlessStatus: 'PAID', clubIncome: 6.5 });
  expect(kept(first.bottle).paidTimestamp).toBeGreaterThan(0);
  expect(kept(second.bottle)).toMatchObject({ goCardlessStatus: 'FAILED', paidTimestamp: -1 });
  // A failed direct debit doesn't block the invoice: it can still be paid in cash, and this
  // request must not be refused.
  await ask(treasurer, 'markCashPayment', { ...second.bottle, collectorId: 0 });
});

it('collects deferred payments, including a child’s, at the end of the club’s deferral period', async () => {
  const { world, ask, id, save, charge, card, pay, kept } = await shoppers();
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 50, deferredPaymentDays: 30 });
  const kind = { stripeProductTypeId: ProductType.Merchandise, canDefer: true, autoPay: true };
  const ball = await save({ ...kind, title: 'Ball', cost: 10 });
  // Tells whether an invoice still waits for its collection, by the rule that `deferralStatus`
  // applies to the stored invoice.
  const waits = (one: Invoice) => deferralStatus(kept(one), world.clubs.get('saltmarsh')!, false).isDeferred;
  card('Noor Haddad');
  card('Wren Ito', withoutMoney);
  const [own] = await charge(ball, 'Noor Haddad');
  const [childs] = await charge(ball, 'Sami Haddad', { by: treasurer });
  const [other] = await charge(ball, 'Wren Ito');
  // Noor pays for herself and for Sami, so both amounts of 10 count towards her balance of 20,
  // which is below the limit of 50.
  await pay('Noor Haddad', [own!, childs!]);
  await pay('Wren Ito', [other!]);
  const asked = { userAccountIds: [id('Noor Haddad')] };
  const { deferredBalances } = await ask('Noor Haddad', 'deferredBalances', asked);
  expect(deferredBalances).toMatchObject([{ balance: 20 }]);
  clockOf(world).advanceBy(29 * DAY_MS);
  expect(kept(own!)).toMatchObject({ goCardlessStatus: 'DEFERRED', paidTimestamp: -1 });
  // Nobody is asked for deferred payments in the meantime.
  expect([own!, childs!, other!].filter(waits)).toHaveLength(3);
  // Comes to 31 days after the payment, past the period of 30. On day 29 everything was still
  // deferred.
  clockOf(world).advanceBy(2 * DAY_MS);
  for (const invoice of [own!, childs!]) {
    expect(kept(invoice)).toMatchObject({ paymentType: 'STRIPE' });
  }
  // After a refusal the status stays `DEFERRED`, and only the error shows what happened. `waits`
  // must therefore look at more than the status, so that the member is asked to pay again.
  const failed = { goCardlessStatus: 'DEFERRED', handlerChargeError: 'Your card has no funds.' };
  expect(kept(other!)).toMatchObject({ ...failed, paidTimestamp: -1 });
  expect(waits(other!)).toBe(false);
});

it('leaves deferred payments unchanged if a card is refused, and defers nothing new', async () => {
  const { world, save, charge, card, pay, kept } = await shoppers();
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 50, deferredPaymentDays: 30 });
  const kind = { stripeProductTypeId: ProductType.Merchandise, cost: 20 };
  const ball = await save({ ...kind, title: 'Ball', canDefer: true });
  const scarf = await save({ ...kind, title: 'Scarf' });
  const wren = 'Wren Ito';
  card(wren, withoutMoney);
  const [first, second, now] = await Promise.all([ball, ball, scarf].map((one) => charge(one, wren)));
  await pay(wren, first!);
  // Remembers the deferral details as they were, so that the failed payments below can be compared
  // with them.
  const putOff = { goCardlessStatus: 'DEFERRED', deferred: kept(first![0]!).deferred };

  // When asked again, the member pays only for the scarf and not for the ball.
  await expect(pay(wren, [...second!, ...now!])).rejects.toThrow('no funds');
  // The ball could be deferred, but it was in the same request as the refused scarf. A failed
  // request must not leave one half of it done.
  expect(kept(second![0]!).goCardlessStatus).not.toBe('DEFERRED');
  // Paying a deferred invoice again charges it now instead of deferring it once more. The refusal
  // puts it back exactly as it was.
  await expect(pay(wren, first!)).rejects.toThrow('no funds');
  expect(kept(first![0]!)).toMatchObject(putOff);

  // The payment still counts towards the club’s limit while a bank’s approval is pending or its owner pays in another
  // way.
  card(wren, bankAsks);
  await pay(wren, first!);
  // The first ball still counts while its approval is pending: 20 + 20 = 40 is within the limit of
  // 50, so the second one is deferred and no payment is made. The third would bring the total to
  // 60 and isn't deferred.
  const { paymentsMade } = await pay(wren, second!);
  expect(paymentsMade).toHaveLength(0);
  const [third] = await charge(ball, wren);
  const { deferredInvoices } = await pay(wren, [third!]);
  expect(deferredInvoices).toBeUndefined();
});

it('collects deferred payments together with a new one only if they go to the same account', async () => {
  const { world, ask, id, save, charge, card, pay, kept } = await shoppers();
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 50, deferredPaymentDays: 30 });
  const { cardAccounts } = clubAccountsOf(world).ofClub('saltmarsh');
  const juniors = cardAccounts[0]!.stripeConnectedAccountId + 1000;
  // Gives the club a second card account, which is a copy of the first with another id. The
  // products differ only in the account that receives the money.
  cardAccounts.push({ ...cardAccounts[0]!, stripeConnectedAccountId: juniors });
  const kind = { stripeProductTypeId: ProductType.Merchandise, cost: 20, canDefer: true };
  const ball = await save({ ...kind, title: 'Ball' });
  const kit = await save({ ...kind, title: 'Kit', stripeConnectedAccountId: juniors });
  const wren = 'Wren Ito';
  card(wren);
  const [own, others, last] = await Promise.all([ball, kit, ball].map((one) => charge(one, wren)));
  await pay(wren, own!);
  await pay(wren, others!);
  const { deferredBalances } = await ask(wren, 'deferredBalances', { userAccountIds: [id(wren)] });
  // The balances are kept apart by account, so there are two of 20 and not one of 40.
  expect(deferredBalances.map(({ balance }) => balance)).toEqual([20, 20]);
  // All three together come to 60, above the limit of 50, so the last ball is paid now. The
  // deferred ball goes to the same account and is collected with it, which makes two payments. The
  // kit belongs to the other account and stays deferred.
  expect((await pay(wren, last!)).paymentsMade).toHaveLength(2);
  expect(kept(others![0]!)).toMatchObject({ goCardlessStatus: 'DEFERRED', paidTimestamp: -1 });
});

it('defers no more than the club’s limit while a bank’s approval is pending', async () => {
  const { world, save, charge, card, pay, kept } = await shoppers();
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 50, deferredPaymentDays: 30 });
  const kind = { stripeProductTypeId: ProductType.Merchandise, canDefer: true };
  const ball = await save({ ...kind, title: 'Ball', cost: 40 });
  const wren = 'Wren Ito';
  card(wren, bankAsks);
  const [first] = await charge(ball, wren);
  await pay(wren, [first!]);
  const [second] = await charge(ball, wren);
  // The first ball is now being paid, and its approval is pending. Its 40 must still count,
  // because the payment may fail and become deferred again: 40 + 40 would exceed the limit of 50.
  const { deferredInvoices } = await pay(wren, [first!, second!]);
  expect(deferredInvoices).toBeUndefined();
  // Cancelling the payment returns the first ball to its deferral. Had the second been deferred in
  // the meantime, the member would now owe 80 later.
  ledgerOf(world)('saltmarsh').cancelPayment(kept(first!));
  // Turns a missing status into `null`, so that the comparison doesn't depend on which of the two
  // is stored.
  const states = [first!, second!].map((one) => kept(one).goCardlessStatus ?? null);
  expect(states).toEqual(['DEFERRED', null]);
});

it('collects no more than the payer agreed to, and refuses payments from someone who only views the app as the payer', async () => {
  const { world, id, ask, save, charge, card, pay, kept } = await shoppers();
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 50, deferredPaymentDays: 7 });
  const kind = { stripeProductTypeId: ProductType.Merchandise, canDefer: true };
  const ball = await save({ ...kind, title: 'Ball', cost: 10 });
  const wren = 'Wren Ito';
  card(wren);
  const [first, second, third] = (
    await Promise.all([ball, ball, ball].map((one) => charge(one, wren)))
  ).flat();
  await pay(wren, [first!, second!]);
  const edit = ({ stripeInvoiceId }: Invoice, amount: number) =>
    ask(treasurer, 'editInvoice', { stripeInvoiceId, amount, amountCash: amount, notes: 'New' });
  // The payer deferred 10 for each ball. One price now rises far above this, the other falls to 8.
  await edit(first!, 9999);
  await edit(second!, 8);
  const pass = { purpose: 'assume', club: 'saltmarsh', userAccountId: id(wren) } as const;
  // This session has Wren's user id, but was opened with a pass for viewing the app as another
  // person. Wren has a saved card, and the session must not be able to use it.
  const guest = new Session(world, id(wren), 'saltmarsh', undefined, 'link', pass as never);
  const wish = { stripeInvoiceIds: [third!.stripeInvoiceId], livemode: true } as never;
  // Wrapped in a function because `makePayments` throws at once here, instead of returning a
  // rejected promise.
  expect(() => makePayments(wish, guest)).toThrow('add a card');
  clockOf(world).advanceBy(8 * DAY_MS);
  // The raised invoice isn't collected at all, not even up to the agreed 10. It loses its deferral
  // and becomes an ordinary unpaid invoice, while the cheaper one is collected at its new price.
  expect(kept(first!)).toMatchObject({ amount: 9999, goCardlessStatus: null, paidTimestamp: -1 });
  expect(kept(second!)).toMatchObject({ amount: 8, paymentType: 'STRIPE' });
  expect(kept(third!).paidTimestamp).toBe(-1);
});

it('cancels pending card payments for a match that is cancelled or deleted', async () => {
  const { world, ask, id, findProduct, card, pay, agree, kept } = await shoppers();
  card('Wren Ito', bankAsks);
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Match fee');
  const matches = [...calendarOf(world, 'saltmarsh').events.values()].filter(
    ({ eventType, startDate, cancelledDate }) =>
      eventType === 'Fixture' && startDate > Date.now() && cancelledDate < 1,
  );
  // Creates a match fee and starts its payment, which then waits for the bank's approval.
  const owed = async (eventFixtureId: number) => {
    const userAccountId = id('Wren Ito');
    const { stripeInvoices } = await ask(treasurer, 'createInvoices', {
      targetUserAccountId: userAccountId,
      eventFixtureId,
      description: '',
      paymentDueDate: -1,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }],
      livemode: true,
    });
    return { invoice: stripeInvoices[0]!, payment: (await pay('Wren Ito', stripeInvoices)).paymentsMade[0]! };
  };
  // The type assertion checks nothing at run time: the demo data must contain at least three
  // coming matches.
  const [first, second, third] = matches.map(({ eventFixtureId }) => eventFixtureId) as [
    number,
    number,
    number,
  ];
  const [asked, agreed, other] = [await owed(first), await owed(first), await owed(second)];
  const ofTeam = await owed(third);
  // One payment has already been approved, which does not prevent the cancellation.
  agree(agreed.payment.stripeTransactionId);
  // Each of the three requests removes a match in a different way: by cancelling it, deleting it,
  // or deleting its team.
  await ask(administrator, 'cancelEventFixture', { eventFixtureId: first, notifyAll: false });
  await ask(administrator, 'deleteEvent', { eventFixtureId: second });
  await ask(administrator, 'deleteContactLabel', { contactLabelId: matches[2]!.contactLabelIds[0]! });
  // The payment approved at the bank is recorded as paid and not lost, even though no device
  // reported it before the match was cancelled.
  expect(kept(agreed.invoice)).toMatchObject({ paymentType: 'STRIPE' });
  for (const { payment } of [asked, other, ofTeam]) {
    expect(agree(payment.stripeTransactionId)).toBe(false);
  }
});

it('tells only the family and the treasurers that something was paid', async () => {
  const { world, id, ask, charge, findProduct } = await shoppers();
  const pushed: Parameters<World['sendPush']>[0][] = [];
  world.sendPush = (push) => pushed.push(push);
  const session = new Session(world, id(treasurer), 'saltmarsh');
  // Sends the changes that are left from the setup, which are then dropped from `pushed`. Only
  // what happens afterwards is counted.
  pushInvoiceChanges(session);
  pushed.length = 0;
  const [invoice] = await charge(await findProduct('Water bottle'), 'Sami Haddad', { by: treasurer });
  pushInvoiceChanges(session);
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId: invoice!.stripeInvoiceId, collectorId: 0 });
  pushInvoiceChanges(session);
  // Nothing has changed since the previous call, so this one must send nothing. The new invoice
  // and its payment make two messages in total.
  pushInvoiceChanges(session);
  expect(pushed).toHaveLength(2);
  for (const { method, userIds } of pushed) {
    expect(method).toBe('invoicesChanged');
    for (const name of ['Sami Haddad', 'Noor Haddad', administrator]) {
      expect(userIds).toContain(id(name));
    }
    expect(userIds).not.toContain(id('Wren Ito'));
  }
});
