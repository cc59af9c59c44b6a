/*
 * Moves the clock of an example world through one or more months and checks which invoices the
 * monthly payments collect, leave to the member or remind of. Most tests follow the same calendar:
 * an invoice is put on a statement when the month begins, which sets its `autoPayStatementId`, and
 * is collected on the fifth. What a test changes between those two days decides the outcome. Each
 * test builds its own world, so no state passes from one to the next. The later tests share
 * `owing`, which clears the member’s old debts first, so that only the invoices it creates count.
 */
import { Environment } from '@common/environment';
import { ProductType } from '@common/product-type';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Method, Request } from '@common/wire/wire';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import { clockOf } from '../../clock';
import { eventsOf } from '../../events/state';
import { type UntrustedId, Session } from '../../handlers';
import { notificationsOf } from '../../newsfeed/notifications';
import { requestSender } from '../../testing/asking';
import { completeRequest } from '../../testing/whole';
import { World } from '../../world';
import { providerOf } from '../checkout/provider';
import { ownWallet } from '../checkout/wallet';
import { ledgerOf, statementsOf } from '../invoices/ledger';
import { sendTemplateMail } from '../invoices/mails';
import { createInvoices } from '../invoices/making';
import { shopOf } from '../products/shop';
import { monthlyPaymentRules, monthlyPaymentSetting } from './monthly-payment';

it('collects the monthly payments on the fifth, and notifies members before and after', () => {
  const world = new World();
  const club = 'tern';
  // The month begins at midnight in the club’s time zone, so the dates below are worked out in
  // that zone.
  const zone = world.clubs.get(club)?.timezone;
  // Called only for its effect, as the result is dropped, and before the clock first moves. The
  // other tests do the same.
  statementsOf(world);
  const ledger = ledgerOf(world)(club);
  const treasurer = world.members(club).find(({ isAdministrator }) => isAdministrator)!;
  const session = new Session(world, treasurer.userAccountId, club);
  const water = [...shopOf(world)(club).products.values()].find(({ title }) => title === 'Water bottle')!;
  expect(water.stripeProductTypeId).toBe(ProductType.Merchandise);
  // Asks one member for one water bottle and returns the id of the invoice. An `eventFixtureId` of
  // -1 means that the invoice belongs to no event.
  const ask = (userAccountId: number) => {
    const item = { stripeInvoiceProductId: water.currentStripeInvoiceProductId, userAccountId, notes: '' };
    const wish = { eventFixtureId: -1, description: '', paymentDueDate: -1, invoiceItems: [item] };
    return createInvoices({ ...wish, targetUserAccountId: userAccountId }, session)[0]!.stripeInvoiceId;
  };
  // News about matches is left out, because days passing can bring some and would change the count
  // below.
  const otherNewsFor = (userAccountId: number) =>
    notificationsOf(world)
      .visibleFor(userAccountId)
      .filter(
        ({ dravoVoucher, contentType }) => dravoVoucher?.club === club && contentType !== 'EventFixture',
      )
      .map(({ contentType, interactionType }) => [contentType, interactionType.name]);
  const { userAccountId: noor } = world.personNamed('Noor Haddad');
  // This member has agreed, but no longer has a card.
  const { userAccountId: other } = world
    .members(club)
    .find(({ userAccountId: id, guardianIds }) => id !== noor && id % 5 && !guardianIds.length)!;
  // Both invoices are for the same product, so the different outcomes come from the members and
  // not from what they bought.
  const [paid, failed] = [ask(noor), ask(other)];
  // Members are not reminded of payments that will be collected.
  const mail = { templateId: Environment.paymentOverdueTemplate, name: '', email: '', dataMap: {} };
  // The handler expects an id as it arrives in a request, which has a type of its own. The test
  // has a plain number and therefore casts it.
  sendTemplateMail({ ...mail, targetUserAccountId: noor as unknown as UntrustedId }, session);
  const { text } = world.outbox.letters.at(-1)!;
  // The membership shows that the letter does list what is owed. Without it, a letter with no list
  // at all would pass as well.
  expect([text.includes('Adult membership'), text.includes('Water bottle')]).toEqual([true, false]);

  // Counted before the clock moves, so that only news from the monthly payment is in the
  // difference.
  const before = otherNewsFor(noor).length;
  const first = DateTime.now().setZone(zone).startOf('month').plus({ months: 1 });

  // One day after the first is the start of the second: the invoice is on a statement by then, but
  // not yet paid.
  clockOf(world).advanceTo(first.plus({ days: 1 }).toMillis());
  expect(ledger.getInvoice(paid)).toMatchObject({
    paidTimestamp: -1,
    autoPayStatementId: expect.any(Number),
  });
  // Five days after the first is the start of the sixth, so the whole of the fifth has passed.
  clockOf(world).advanceTo(first.plus({ days: 5 }).toMillis());
  expect(ledger.getInvoice(paid)).toMatchObject({ paymentType: 'STRIPE' });
  // A failed collection leaves the invoice open and marks it, and the member then gets a reminder
  // to pay.
  expect(ledger.getInvoice(failed)).toMatchObject({ paidTimestamp: -1, goCardlessStatus: 'FAILED' });
  // One notification comes before the collection and one after it.
  expect(otherNewsFor(noor).length - before).toBe(2);
  expect(otherNewsFor(other)).toContainEqual(['StripeInvoice', 'overdue']);
});

it('only collects donations that somebody has promised, and never reminds of the others', () => {
  const world = new World();
  const club = 'tern';
  statementsOf(world);
  const ledger = ledgerOf(world)(club);
  const { userAccountId: noor } = world.personNamed('Noor Haddad');
  const treasurer = world.members(club).find(({ isAdministrator }) => isAdministrator)!.userAccountId;
  const donation = [...shopOf(world)(club).products.values()].find(
    ({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Donation,
  )!;
  // Changes the stored product, so that every order below makes three invoices of 10 that could be
  // collected monthly.
  Object.assign(donation, { autoPay: true, instalmentCount: 3, instalmentCost: 10 });
  // The donation is for the same member each time, and only the person who orders it differs. That
  // decides whether it counts as a promise or as a suggestion.
  const orderAs = (userId: number) => {
    const item = {
      stripeInvoiceProductId: donation.currentStripeInvoiceProductId,
      userAccountId: noor,
      notes: '',
    };
    const order = { eventFixtureId: -1, description: '', paymentDueDate: -1, invoiceItems: [item] };
    const session = new Session(world, userId, club);
    return createInvoices({ ...order, targetUserAccountId: noor }, session).map((one) => one.stripeInvoiceId);
  };
  // The treasurer’s two orders are alike at this point. Only the payment below turns the last one
  // into a promise.
  const [suggested, promised, accepted] = [orderAs(treasurer), orderAs(noor), orderAs(treasurer)];
  // Noor gives the first instalment, and so promises the others.
  const payment = { paidTimestamp: Date.now(), paymentType: 'CASH' as const };
  ledger.changeInvoice(accepted[0]!, payment, { userId: treasurer });

  // Five months are more than three instalments need, so an invoice that is still open was left
  // out and isn’t just waiting for its turn.
  clockOf(world).advanceTo(DateTime.now().plus({ months: 5 }).toMillis());
  const paidCount = (ids: number[]) => ids.filter((id) => ledger.getInvoice(id).paidTimestamp > 0).length;
  // The 3 for the accepted donation includes the instalment marked as paid in cash, so two were
  // collected.
  expect([suggested, promised, accepted].map(paidCount)).toEqual([0, 3, 3]);
  const reminders = notificationsOf(world)
    .visibleFor(noor)
    .filter(({ interactionType }) => interactionType.name === 'overdue');
  const remindedIds = reminders.map(({ stripeInvoice }) => stripeInvoice?.stripeInvoiceId);
  expect(remindedIds).not.toContain(suggested[0]);
});

it('does not ask members for a match fee that their monthly payment will collect', async () => {
  const world = new World();
  const club = 'tern';
  statementsOf(world);
  const session = new Session(world, world.personNamed('Wren Ito').userAccountId, club);
  const fee = [...shopOf(world)(club).products.values()].find(({ title }) => title === 'Match fee')!;
  const match = [...eventsOf(world)(club).values()].find(({ eventType }) => eventType === 'Fixture')!;
  const { eventFixtureId } = match;
  const players = world.members(club).filter(({ guardianIds }) => !guardianIds.length);
  // Every fifth member has not agreed to monthly payments.
  const monthly = players.find(({ userAccountId: id }) => id % 5)!.userAccountId;
  const byHand = players.find(({ userAccountId: id }) => id % 5 === 0)!.userAccountId;
  // Both members owe the same fee for the same match, so only their agreement to monthly payments
  // can make the summary treat them differently.
  for (const userAccountId of [monthly, byHand]) {
    const item = { stripeInvoiceProductId: fee.currentStripeInvoiceProductId, userAccountId, notes: '' };
    const wish = { eventFixtureId, description: '', paymentDueDate: -1, invoiceItems: [item] };
    createInvoices({ ...wish, targetUserAccountId: userAccountId }, session);
  }
  // The dates take in everything: 9e12 milliseconds after 1970 is in the year 2255.
  const filter = completeRequest<Request<'treasurerMatchFeeSummary'>>('treasurerMatchFeeSummary', {
    clubSeasonId: -1,
    startDate: 0,
    endDate: 9e12,
  });
  const { summary } = await requestSender(world)('Wren Ito', 'treasurerMatchFeeSummary', filter, { club });
  // The summary can also have rows for other matches, in which these members may owe something
  // else.
  const rows = (summary ?? []).filter(({ event }) => event.eventFixtureId === eventFixtureId);
  const told = rows.flatMap(({ owingUserAccountIds }) => owingUserAccountIds);
  expect([told.includes(monthly), told.includes(byHand)]).toEqual([false, true]);
});

it('leaves payments for limited places to the members, and reminds them only once', () => {
  const world = new World();
  const club = 'tern';
  statementsOf(world);
  const session = new Session(world, world.personNamed('Wren Ito').userAccountId, club);
  const fee = [...shopOf(world)(club).products.values()].find(({ title }) => title === 'Match fee')!;
  const events = eventsOf(world)(club);
  const match = [...events.values()].find(({ eventType }) => eventType === 'Fixture')!;
  // Stores a copy of the match with a number of spaces, which makes its places limited. Without
  // this, the monthly payment could take the fee.
  events.set(match.eventFixtureId, { ...match, spacesAvailable: 30 });
  // This member has agreed to monthly payments, but these don’t take payments for limited places.
  const player = world.members(club).find((member) => !member.guardianIds.length && member.userAccountId % 5);
  const { userAccountId } = player!;
  const request = {
    targetUserAccountId: userAccountId,
    eventFixtureId: match.eventFixtureId,
    description: '',
    paymentDueDate: -1,
    invoiceItems: [{ stripeInvoiceProductId: fee.currentStripeInvoiceProductId, userAccountId, notes: '' }],
  };
  const [invoice] = createInvoices(request, session);

  const ownInvoice = () => ledgerOf(world)(club).getInvoice(invoice!.stripeInvoiceId);
  // Three days are enough for the invoice to be checked for a reminder, which `overdueScanned`
  // records.
  clockOf(world).advanceTo(Date.now() + 3 * DAY_MS);
  expect(ownInvoice().overdueScanned).toBe(1);
  const mail = { templateId: Environment.paymentOverdueTemplate, name: '', email: '', dataMap: {} };
  sendTemplateMail({ ...mail, targetUserAccountId: userAccountId as unknown as UntrustedId }, session);
  // In contrast to the water bottle in the first test, the fee is in the letter, because the
  // member has to pay it.
  expect(world.outbox.letters.at(-1)?.text).toContain('Match fee');

  // It takes at most 31 days to reach the next first and a few more to pass the fifth, so 45 days
  // include a whole round of collection on any starting date.
  clockOf(world).advanceTo(Date.now() + 45 * DAY_MS);
  // The invoice may have no statement id at all or a 0; both mean that no statement has taken it.
  expect(ownInvoice().autoPayStatementId ?? 0).toBeLessThan(1);
});

it('subtracts a credit in the next month if this month’s invoices were paid by hand', async () => {
  const world = new World();
  const club = 'tern';
  statementsOf(world);
  const ledger = ledgerOf(world)(club);
  const { userAccountId: noor } = world.personNamed('Noor Haddad');
  const ask = requestSender(world);
  const order = async () => {
    const bottle = [...shopOf(world)(club).products.values()].find(({ title }) => title === 'Water bottle')!;
    const item = { stripeInvoiceProductId: bottle.currentStripeInvoiceProductId, userAccountId: noor };
    const wish = { targetUserAccountId: noor, eventFixtureId: -1, paymentDueDate: -1, invoiceItems: [item] };
    const { stripeInvoices } = await ask(
      'Wren Ito',
      'createInvoices',
      completeRequest('createInvoices', wish),
      {
        club,
      },
    );
    return stripeInvoices[0]!.stripeInvoiceId;
  };
  const first = await order();
  const wish = { targetUserAccountId: noor, amount: 3, clubIncome: -1, notes: 'Helped at the bar' };
  // The credit is tied to no invoice, so it stays open until a monthly payment can subtract it.
  const none = { stripeInvoiceId: -1, existingStripeInvoiceId: -1 };
  const { stripeInvoice: credit } = await ask(
    'Wren Ito',
    'recordPartPayment',
    { ...wish, ...none },
    { club },
  );
  const month = DateTime.now().setZone(world.clubs.get(club)?.timezone).startOf('month').plus({ months: 1 });
  clockOf(world).advanceTo(month.plus({ days: 1 }).toMillis());
  const lines = [first, credit.stripeInvoiceId].map((id) => ledger.getInvoice(id).autoPayStatementId);
  // The second entry is compared with the first, because the invoice and the credit have to be on
  // the same statement.
  expect(lines).toEqual([expect.any(Number), lines[0]]);
  // Pays everything on the statement except the credit. Nothing is then left from which the credit
  // could be subtracted this month.
  for (const { stripeInvoiceId } of ledger.findInvoices((one) => one.autoPayStatementId === lines[0])) {
    const cash = { stripeInvoiceId, collectorId: 0 };
    if (stripeInvoiceId !== credit.stripeInvoiceId) {
      await ask('Wren Ito', 'markCashPayment', cash, { club });
    }
  }
  // Ordered after this month’s statement was made, so it belongs to the next one.
  const next = await order();
  clockOf(world).advanceTo(month.plus({ days: 6 }).toMillis());
  // Once the fifth has passed, the credit has left its statement and is still unused. If it stayed
  // on the old statement, the next month could not take it.
  expect(ledger.getInvoice(credit.stripeInvoiceId)).toMatchObject({
    autoPayStatementId: 0,
    paidTimestamp: -1,
  });
  clockOf(world).advanceTo(month.plus({ months: 1, days: 5 }).toMillis());
  expect(ledger.getInvoice(next)).toMatchObject({ paymentType: 'STRIPE' });
  // A credit counts as paid once it has been subtracted, here together with the bottle that the
  // card paid for.
  expect(ledger.getInvoice(credit.stripeInvoiceId).paidTimestamp).toBeGreaterThan(0);
});

it('does not collect the fee for a cancelled match until the match is reinstated', () => {
  const world = new World();
  const club = 'tern';
  statementsOf(world);
  const ledger = ledgerOf(world)(club);
  const session = new Session(world, world.personNamed('Wren Ito').userAccountId, club);
  const { userAccountId } = world.personNamed('Noor Haddad');
  const fee = [...shopOf(world)(club).products.values()].find(({ title }) => title === 'Match fee')!;
  const events = eventsOf(world)(club);
  const match = [...events.values()].find(({ eventType }) => eventType === 'Fixture')!;
  const item = { stripeInvoiceProductId: fee.currentStripeInvoiceProductId, userAccountId, notes: '' };
  const wish = { eventFixtureId: match.eventFixtureId, description: '', paymentDueDate: -1 };
  const asked = { ...wish, targetUserAccountId: userAccountId, invoiceItems: [item] };
  // The default is there for the type, as the list could be empty. An id of 0 would then make the
  // checks below fail.
  const [{ stripeInvoiceId } = { stripeInvoiceId: 0 }] = createInvoices(asked, session);
  const month = DateTime.now().setZone(world.clubs.get(club)?.timezone).startOf('month').plus({ months: 1 });
  clockOf(world).advanceTo(month.plus({ days: 1 }).toMillis());
  // Makes sure that the fee was on a statement before the cancellation. Otherwise the test would
  // only show that it was not picked up.
  expect(ledger.getInvoice(stripeInvoiceId).autoPayStatementId).toBeGreaterThan(0);
  // Stores a copy, so that `match` itself stays without a cancellation and can be put back below.
  events.set(match.eventFixtureId, { ...match, cancelledDate: Date.now() });
  clockOf(world).advanceTo(month.plus({ days: 6 }).toMillis());
  // The fifth passed while the match was cancelled, so the fee is still open.
  expect(ledger.getInvoice(stripeInvoiceId).paidTimestamp).toBe(-1);
  events.set(match.eventFixtureId, match);
  // The fee isn’t collected at once when the match is back, but with the payments of the following
  // month.
  clockOf(world).advanceTo(month.plus({ months: 1, days: 6 }).toMillis());
  expect(ledger.getInvoice(stripeInvoiceId)).toMatchObject({ paymentType: 'STRIPE' });
});

/** Sets up what Noor owes in a club that collects up to 60 a month, and the days of the next month. */
function owing(...titles: string[]) {
  const world = new World();
  const club = 'tern';
  statementsOf(world);
  const ledger = ledgerOf(world)(club);
  const { userAccountId: noor } = world.personNamed('Noor Haddad');
  const session = new Session(world, world.personNamed('Wren Ito').userAccountId, club);
  // Removes what the member already owes in the example data. Otherwise those invoices would use
  // up part of the monthly limit and change the totals.
  for (const { stripeInvoiceId } of ledger.findInvoices((one) => one.userAccountId === noor)) {
    if (ledger.getInvoice(stripeInvoiceId).paidTimestamp === -1) {
      ledger.deleteInvoice(stripeInvoiceId, session);
    }
  }
  // The ids keep the order of the titles, and `states` keeps it too, so a result such as ['due',
  // 'paid'] can be read against the arguments.
  const ids = titles.map((title) => {
    const product = [...shopOf(world)(club).products.values()].find((one) => one.title === title)!;
    const item = { stripeInvoiceProductId: product.currentStripeInvoiceProductId, userAccountId: noor };
    const wish = { targetUserAccountId: noor, eventFixtureId: -1, description: '', paymentDueDate: -1 };
    return createInvoices({ ...wish, invoiceItems: [{ ...item, notes: '' }] }, session)[0]!.stripeInvoiceId;
  });
  const month = DateTime.utc().startOf('month').plus({ months: 1 });
  // Goes to noon UTC on the given day, counted from 1: `goTo(2)` is the second of next month, and
  // `goTo(6, 1)` the sixth of the month after. At noon, time zones less than twelve hours away
  // have the same date.
  const goTo = (days: number, months = 0) =>
    clockOf(world).advanceTo(month.plus({ months, days: days - 1, hours: 12 }).toMillis());
  const ask = (name: string, ...[method, fields]: [Method, object]) =>
    requestSender(world)(name, method, completeRequest(method, fields) as never, { club });
  const states = () =>
    ids.map((id) => {
      const one = ledger.getInvoice(id);
      if (one.paidTimestamp > 0) return 'paid';
      // The rules are fetched again for each invoice, so a change to the club or the member shows
      // at once. A club without monthly payments has no rules, and its unpaid invoices are all
      // 'due'.
      return monthlyPaymentRules(world, club)?.willTake(one) ? 'monthly' : 'due';
    });
  return { ask, club, goTo, ids, ledger, month, noor, states, world };
}

// Each row has the change, the total that the pending statement then shows, and the states of the
// hoodie and the bottle after the fifth. Both together make 3850 and the bottle alone 650, so the
// hoodie is 3200, or 32 in the unit of the limits.
it.each([
  ['a bill was made dearer than a month may be', 650, ['due', 'paid']],
  ['the club takes less by now', 650, ['due', 'paid']],
  ['she has stopped it', 0, ['due', 'due']],
  ['the club has ended it', 3850, ['due', 'due']],
] as const)(
  'collects on the fifth only what it still may, and marks nothing else as failed: %s',
  async (what, shown, after) => {
    const { ask, club, goTo, ids, ledger, noor, states, world } = owing('Club hoodie', 'Water bottle');
    // The statement has to exist before anything changes, because the test is about invoices that
    // are already on one.
    goTo(2);
    const [hoodie = 0] = ids;
    if (what.startsWith('a bill')) {
      // 70 is above the 60 that the member has agreed to, so the hoodie no longer fits while the
      // bottle still does.
      ledger.changeInvoice(hoodie, { amount: 70, amountCash: 70 }, { userId: 0 });
    }
    if (what.endsWith('less by now')) {
      // The hoodie at 32 is above the new limit of 30, and the bottle at 6.50 is below it.
      world.clubs.get(club)!.autoPayLimit = 30;
    }
    if (what.endsWith('ended it')) {
      monthlyPaymentSetting(world, world.clubs.get(club)!)!.value = '';
    }
    const clubData = { autoPay: { paymentMethod: null } };
    const stop = { targetUserAccountId: noor, updateFields: { address: { clubData } } };
    if (what.startsWith('she')) {
      // The member stops the payments through her own profile, as she would in the app, while the
      // club’s changes above are made directly in the stored data.
      await ask('Noor Haddad', 'updateProfile', stop);
    }
    const asked = { targetUserAccountId: noor, onlyPending: true };
    const { autoPayStatements } = (await ask('Noor Haddad', 'autoPayStatements', asked)) as {
      autoPayStatements: AutoPayStatement[];
    };
    // Checked before the fifth: the member already sees the reduced total, and not only after the
    // collection.
    expect(autoPayStatements.map(({ invoiceTotal }) => invoiceTotal)).toEqual([shown]);
    goTo(6);
    expect(states()).toEqual(after);
    // The hoodie was taken off its statement and has no failed status, because nobody tried to
    // collect it.
    expect(ledger.getInvoice(hoodie)).toMatchObject({ autoPayStatementId: 0, goCardlessStatus: null });
    const told = notificationsOf(world)
      .visibleFor(noor)
      .find((one) => one.interactionType.name === 'overdue' && one.stripeInvoice?.stripeInvoiceId === hoodie);
    // Since the hoodie won’t be collected any more, the member has to hear that it is due.
    expect(told).toBeDefined();
  },
);

it.each([
  ['deletes her only card', 20],
  ['stops it', 3],
  ['is in a club that ends it', 20],
] as const)(
  'reminds a member only once that a payment is due by hand again when she %s on day %i',
  async (what, day) => {
    const { ask, club, goTo, ids, ledger, month, noor, world } = owing('Club hoodie');
    const [hoodie = 0] = ids;
    const told = () =>
      notificationsOf(world)
        .visibleFor(noor)
        .filter(
          (one) => one.interactionType.name === 'overdue' && one.stripeInvoice?.stripeInvoiceId === hoodie,
        );
    // The due date is seven and a half days before the day of the change. For day 20 that is the
    // start of the 13th, and for day 3 it is five days before the first.
    const paymentDueTimestamp = month.plus({ days: day - 8 }).toMillis();
    ledger.changeInvoice(hoodie, { paymentDueTimestamp }, { userId: 0 });
    goTo(day);
    // The invoice is past its due date, but there is no reminder while a monthly payment is
    // expected to take it.
    expect(told()).toEqual([]);
    if (what.startsWith('deletes')) {
      for (const { stripeCardId } of ownWallet(new Session(world, noor, club)).cards) {
        // Goes through the handler and doesn’t empty the wallet directly, because the monthly
        // payments have to end together with the last card.
        await ask('Noor Haddad', 'deleteUsersCard', { stripeCardId });
      }
    }
    const clubData = { autoPay: { paymentMethod: null } };
    const stop = { targetUserAccountId: noor, updateFields: { address: { clubData } } };
    if (what.startsWith('stops')) {
      await ask('Noor Haddad', 'updateProfile', stop);
    }
    if (what.endsWith('ends it')) {
      monthlyPaymentSetting(world, world.clubs.get(club)!)!.value = '';
    }
    goTo(day + 1);
    expect(told()).toHaveLength(1);
    // Goes past the next month’s collection day as well, where a second reminder could otherwise
    // appear.
    goTo(6, 1);
    expect(told()).toHaveLength(1);
  },
);

it('shows monthly payments to a treasurer who is not an administrator, but not to other members', async () => {
  const { ask, club, noor, world } = owing('Water bottle');
  const place = world.membership(club, world.personNamed('Wren Ito').userAccountId)!;
  // A manager’s role could give access of its own, so these roles are taken away. What remains
  // depends on whether the person is treasurer.
  const roles = place.roles.filter(({ isManager }) => !isManager);
  const told = async (treasurer: boolean) => {
    // Sets all three fields on every call, so the second call doesn’t depend on what the first one
    // left.
    Object.assign(place, { isAdministrator: false, isTreasurer: treasurer, roles });
    const { contacts } = (await ask('Wren Ito', 'getMembers', {})) as { contacts: Contact[] };
    return contacts.find(({ userAccountId }) => userAccountId === noor)!;
  };
  const agreed = {
    autoPayerId: noor,
    autoPayAgreed: { upTo: 60 },
    clubData: { autoPay: { paymentMethod: 'STRIPE' } },
  };
  // The treasurer sees the agreement but not the email address, so access to payments doesn’t open
  // the other contact details.
  expect(await told(true)).toMatchObject({ email: '', address: agreed });
  const { address } = await told(false);
  // Checks each field by itself, because the rest of the address may contain other things that
  // this test isn’t about.
  expect([address.autoPayerId, address.autoPayAgreed, address.clubData?.autoPay]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});

it('starts each month only once, however the club changes its time zone around the first', () => {
  // A hoodie costs 32 and the limit is 60, so one monthly payment has room for one hoodie, as two
  // would make 64. Every extra start of the month would therefore show up as another paid invoice.
  const { club, month, states, world } = owing(...Array<string>(4).fill('Club hoodie'));
  // Ordered by when the month begins there, from the earliest zone to the latest. After each
  // change, the club’s local date is back before the first.
  for (const timezone of ['Pacific/Kiritimati', 'Asia/Tokyo', 'Europe/London', 'Pacific/Honolulu']) {
    // Keeps the wall time and changes the zone, which gives midnight on the first in that zone.
    const begins = month.setZone(timezone, { keepLocalTime: true }).toMillis();
    clockOf(world).advanceTo(begins - 1000);
    // Changed one second before the month begins in the new zone, so the next step crosses the
    // first again, four times in all.
    world.clubs.get(club)!.timezone = timezone;
    clockOf(world).advanceTo(begins + MINUTE_MS);
  }
  // By the start of the seventh in UTC, the fifth is over in Honolulu too, where it is then still
  // the sixth.
  clockOf(world).advanceTo(month.plus({ days: 6 }).toMillis());
  expect(states().filter((state) => state === 'paid')).toHaveLength(1);
});

it('leaves out an invoice that was changed to a product with another account', async () => {
  const { ask, club, goTo, ids, noor, states, world } = owing('Water bottle');
  const { products } = shopOf(world)(club);
  const hoodie = [...products.values()].find(({ title }) => title === 'Club hoodie')!;
  // Gives the hoodie a card account other than the one that receives the club’s monthly payments.
  products.set(hoodie.stripeProductId, { ...hoodie, stripeConnectedAccountId: 1002 });
  goTo(2);
  expect(states()).toEqual(['monthly']);
  // The invoice is already on the statement when its product changes, so the account has to be
  // checked again at the collection.
  await ask('Wren Ito', 'transferInvoicesProduct', {
    stripeInvoiceId: ids[0],
    stripeInvoiceProductId: hoodie.currentStripeInvoiceProductId,
    targetUserAccountId: noor,
  });
  goTo(6);
  expect(states()).toEqual(['due']);
});

it('collects nothing before the fifth, whatever day a treasurer chooses', async () => {
  const { ask, goTo, ids, ledger, states } = owing('Water bottle');
  goTo(2);
  // Can only be read now, because the invoice gets its statement when the month begins.
  const { autoPayStatementId } = ledger.getInvoice(ids[0]!);
  // The treasurer asks for the payment to be due at once, on the second.
  await ask('Wren Ito', 'resolveAutoPayStatement', { autoPayStatementId, paymentDue: Date.now() });
  goTo(4);
  // Two days after the chosen date, the invoice is still waiting for the fifth.
  expect(states()).toEqual(['monthly']);
  goTo(6);
  expect(states()).toEqual(['paid']);
});

it('collects an invoice next month if its cash payment was a mistake, but not one whose collection failed', async () => {
  const { ask, goTo, ids, ledger, noor, states, world } = owing('Club hoodie', 'Water bottle');
  goTo(2);
  const [stripeInvoiceId = 0] = ids;
  // The hoodie is already on the statement but counts as paid on the fifth, so only the bottle is
  // collected.
  await ask('Wren Ito', 'markCashPayment', { stripeInvoiceId, collectorId: 0 });
  goTo(6);
  await ask('Wren Ito', 'clearPaymentData', { stripeInvoiceId });
  // With the cash payment cleared, the hoodie is open again. No collection of it has failed, so
  // the next monthly payment may take it.
  expect(states()).toEqual(['monthly', 'paid']);
  const wallet = ownWallet(new Session(world, noor, 'tern'));
  const card = (number: string) =>
    wallet.addCard(providerOf(world).saveCard({ number, expMonth: 3, expYear: 2040, cvc: '' }));
  // A test card that is declined, so the next collection has to fail.
  card('4000000000009995');
  goTo(6, 1);
  // After the failed collection, the hoodie is left for the member to pay and doesn’t wait for
  // another month.
  expect(states()).toEqual(['due', 'paid']);
  // Noor’s bank asks for approval, and then she decides not to pay by hand.
  card('4000002760003220');
  await ask('Noor Haddad', 'makePayments', { stripeInvoiceIds: [stripeInvoiceId], livemode: true });
  // Ends the payment that is still waiting for approval. This must not wipe out that the
  // collection failed, or the invoice would become 'monthly' again.
  ledger.cancelPayment(ledger.getInvoice(stripeInvoiceId));
  expect(states()).toEqual(['due', 'paid']);
});

it('collects nothing from a member without a card until they agree again', async () => {
  const { ask, noor, states, world } = owing('Water bottle');
  // Shows that the bottle would have been collected, so the change below can only come from the
  // missing card.
  expect(states()).toEqual(['monthly']);
  for (const { stripeCardId } of ownWallet(new Session(world, noor, 'tern')).cards) {
    await ask('Noor Haddad', 'deleteUsersCard', { stripeCardId });
  }
  // The clock hasn’t moved, so the agreement ends with the last card and not at the next
  // collection.
  expect(states()).toEqual(['due']);
});
