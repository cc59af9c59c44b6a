import { Environment } from '@common/environment';
import { ProductType } from '@common/product-type';
import type { Request } from '@common/wire/wire';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import { clockOf } from '../../clock';
import { eventsOf } from '../../events/state';
import { type Named, Session } from '../../handlers';
import { notificationsOf } from '../../newsfeed/notifications';
import { asking } from '../../testing/asking';
import { whole } from '../../testing/whole';
import { World } from '../../world';
import { ledgerOf } from '../invoices/ledger';
import { sendTemplate } from '../invoices/mails';
import { createInvoices } from '../invoices/making';
import { shopOf } from '../products/shop';
import { statementsOf } from './statements';

it('takes what members owe on the fifth, and tells them before and after', () => {
  const world = new World();
  const club = 'tern';
  const zone = world.clubs.get(club)?.timezone;
  statementsOf(world);
  const ledger = ledgerOf(world)(club);
  const treasurer = world.members(club).find(({ administrator }) => administrator)!;
  const session = new Session(world, treasurer.userAccountId, club);
  const water = [...shopOf(world)(club).products.values()].find(({ title }) => title === 'Water bottle')!;
  expect(water.stripeProductTypeId).toBe(ProductType.Merchandise);
  const ask = (userAccountId: number) => {
    const item = { stripeInvoiceProductId: water.currentStripeInvoiceProductId, userAccountId, notes: '' };
    const wish = { eventFixtureId: -1, description: '', paymentDueDate: -1, invoiceItems: [item] };
    return createInvoices({ ...wish, targetUserAccountId: userAccountId }, session)[0]!.stripeInvoiceId;
  };
  const told = (userAccountId: number) =>
    notificationsOf(world)
      .of(userAccountId)
      .filter(({ dravoVoucher }) => dravoVoucher?.club === club)
      .map(({ contentType, interactionType }) => [contentType, interactionType.name]);
  const { userAccountId: noor } = world.personNamed('Noor Haddad');
  // Agreed, but has no card any more.
  const { userAccountId: other } = world
    .members(club)
    .find(({ userAccountId: id, guardianIds }) => id !== noor && id % 5 && !guardianIds.length)!;
  const [paid, failed] = [ask(noor), ask(other)];
  // Nobody is reminded of what will be taken.
  const mail = { templateId: Environment.paymentOverdueTemplate, name: '', email: '', dataMap: {} };
  sendTemplate({ ...mail, targetUserAccountId: noor as unknown as Named }, session);
  const { text } = world.outbox.letters.at(-1)!;
  expect([text.includes('Adult membership'), text.includes('Water bottle')]).toEqual([true, false]);

  const before = told(noor).length;
  const first = DateTime.now().setZone(zone).startOf('month').plus({ months: 1 });

  clockOf(world).goTo(first.plus({ days: 1 }).toMillis());
  expect(ledger.find(paid)).toMatchObject({ paidTimestamp: -1, autoPayStatementId: expect.any(Number) });
  clockOf(world).goTo(first.plus({ days: 5 }).toMillis());
  expect(ledger.find(paid)).toMatchObject({ paymentType: 'STRIPE' });
  expect(ledger.find(failed)).toMatchObject({ paidTimestamp: -1, goCardlessStatus: 'FAILED' });
  expect(told(noor).length - before).toBe(2);
  expect(told(other)).toContainEqual(['StripeInvoice', 'overdue']);
});

it('writes to nobody about a match whose monthly payment will take the fee', async () => {
  const world = new World();
  const club = 'tern';
  statementsOf(world);
  const session = new Session(world, world.personNamed('Wren Ito').userAccountId, club);
  const fee = [...shopOf(world)(club).products.values()].find(({ title }) => title === 'Match fee')!;
  const match = [...eventsOf(world)(club).values()].find(({ eventType }) => eventType === 'Fixture')!;
  const { eventFixtureId } = match;
  const players = world.members(club).filter(({ guardianIds }) => !guardianIds.length);
  // Every fifth has agreed to nothing.
  const monthly = players.find(({ userAccountId: id }) => id % 5)!.userAccountId;
  const byHand = players.find(({ userAccountId: id }) => id % 5 === 0)!.userAccountId;
  for (const userAccountId of [monthly, byHand]) {
    const item = { stripeInvoiceProductId: fee.currentStripeInvoiceProductId, userAccountId, notes: '' };
    const wish = { eventFixtureId, description: '', paymentDueDate: -1, invoiceItems: [item] };
    createInvoices({ ...wish, targetUserAccountId: userAccountId }, session);
  }
  const filter = whole<Request<'treasurerMatchFeeSummary'>>('treasurerMatchFeeSummary', {
    clubSeasonId: -1,
    startDate: 0,
    endDate: 9e12,
  });
  const { summary } = await asking(world)('Wren Ito', 'treasurerMatchFeeSummary', filter, { club });
  const rows = (summary ?? []).filter(({ event }) => event.eventFixtureId === eventFixtureId);
  const told = rows.flatMap(({ owingUserAccountIds }) => owingUserAccountIds);
  expect([told.includes(monthly), told.includes(byHand)]).toEqual([false, true]);
});

it('takes a credit off the next month when what it was to make less was paid by hand', async () => {
  const world = new World();
  const club = 'tern';
  statementsOf(world);
  const ledger = ledgerOf(world)(club);
  const { userAccountId: noor } = world.personNamed('Noor Haddad');
  const ask = asking(world);
  const order = async () => {
    const bottle = [...shopOf(world)(club).products.values()].find(({ title }) => title === 'Water bottle')!;
    const item = { stripeInvoiceProductId: bottle.currentStripeInvoiceProductId, userAccountId: noor };
    const wish = { targetUserAccountId: noor, eventFixtureId: -1, paymentDueDate: -1, invoiceItems: [item] };
    const { stripeInvoices } = await ask('Wren Ito', 'createInvoices', whole('createInvoices', wish), {
      club,
    });
    return stripeInvoices[0]!.stripeInvoiceId;
  };
  const first = await order();
  const wish = { targetUserAccountId: noor, amount: 3, clubIncome: -1, notes: 'Helped at the bar' };
  const none = { stripeInvoiceId: -1, existingStripeInvoiceId: -1 };
  const { stripeInvoice: credit } = await ask(
    'Wren Ito',
    'recordPartPayment',
    { ...wish, ...none },
    { club },
  );
  const month = DateTime.now().setZone(world.clubs.get(club)?.timezone).startOf('month').plus({ months: 1 });
  clockOf(world).goTo(month.plus({ days: 1 }).toMillis());
  const lines = [first, credit.stripeInvoiceId].map((id) => ledger.find(id).autoPayStatementId);
  expect(lines).toEqual([expect.any(Number), lines[0]]);
  for (const { stripeInvoiceId } of ledger.live((one) => one.autoPayStatementId === lines[0])) {
    const cash = { stripeInvoiceId, collectorId: 0 };
    if (stripeInvoiceId !== credit.stripeInvoiceId) await ask('Wren Ito', 'markCashPayment', cash, { club });
  }
  const next = await order();
  clockOf(world).goTo(month.plus({ days: 6 }).toMillis());
  expect(ledger.find(credit.stripeInvoiceId)).toMatchObject({ autoPayStatementId: 0, paidTimestamp: -1 });
  clockOf(world).goTo(month.plus({ months: 1, days: 5 }).toMillis());
  expect(ledger.find(next)).toMatchObject({ paymentType: 'STRIPE' });
  expect(ledger.find(credit.stripeInvoiceId).paidTimestamp).toBeGreaterThan(0);
});

it('takes nothing for a match that was cancelled since the month was drawn up, until it is on again', () => {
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
  const [{ stripeInvoiceId } = { stripeInvoiceId: 0 }] = createInvoices(asked, session);
  const month = DateTime.now().setZone(world.clubs.get(club)?.timezone).startOf('month').plus({ months: 1 });
  clockOf(world).goTo(month.plus({ days: 1 }).toMillis());
  expect(ledger.find(stripeInvoiceId).autoPayStatementId).toBeGreaterThan(0);
  events.set(match.eventFixtureId, { ...match, cancelledDate: Date.now() });
  clockOf(world).goTo(month.plus({ days: 6 }).toMillis());
  expect(ledger.find(stripeInvoiceId).paidTimestamp).toBe(-1);
  events.set(match.eventFixtureId, match);
  clockOf(world).goTo(month.plus({ months: 1, days: 6 }).toMillis());
  expect(ledger.find(stripeInvoiceId)).toMatchObject({ paymentType: 'STRIPE' });
});
