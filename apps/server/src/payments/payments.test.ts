import { Environment } from '@common/environment';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Concession, Product, ProductGroup, SentProduct } from '@common/wire/payments/products';
import { expect, it, vi } from 'vitest';
import { directoryOf } from '../contacts/state';
import { inviteesWithoutAnswer } from '../events/reminders';
import { calendarOf } from '../events/state';
import type { Session } from '../handlers';
import { notificationsOf } from '../newsfeed/notifications';
import { administrator, coach, setUp, treasurer } from '../testing/club-money';
import { completeRequest } from '../testing/whole';
import type { World } from '../world';
import { providerOf } from './checkout/provider';
import { ownWallet } from './checkout/wallet';
import { ledgerOf } from './invoices/ledger';
import { remindOfNextInstalments, remindOfOverdueInvoices } from './invoices/overdue';
import { shopOf } from './products/shop';

const one = (invoices: Invoice[]) => invoices[0] as Invoice;

/** Deletes all invoices of the demo data. */
function empty(world: World) {
  const ledger = ledgerOf(world)('saltmarsh');
  for (const { stripeInvoiceId } of ledger.findInvoices()) {
    ledger.deleteInvoice(stripeInvoiceId, { userId: 0 });
  }
}

it('creates a new price when a product is changed, and keeps existing invoices', async () => {
  const { save, charge, findProduct, ask } = await setUp();
  const made = await save(
    { title: ' Scarf ', stripeProductTypeId: ProductType.Merchandise, cost: 12.1, vat: 0.2 },
    [{ displayname: null, stripeConcessionId: -1, concessionType: 'Under 10', cost: 6 }],
  );
  expect(made).toMatchObject({ title: 'Scarf', costCash: 12.1, concessionaryProducts: [{ cost: 6 }] });
  const before = one(await charge(made, 'Wren Ito'));
  expect(before).toMatchObject({ amount: 12.1, amountVat: 2.02, paidTimestamp: -1 });

  const dearer = await save({ stripeProductId: made.stripeProductId, cost: 14, costCash: 14 });
  expect(dearer.currentStripeInvoiceProductId).not.toBe(made.currentStripeInvoiceProductId);
  expect(dearer.concessionaryProducts).toEqual(made.concessionaryProducts);
  await expect(charge(made, 'Wren Ito')).rejects.toThrow('Somebody has just changed “Scarf”');
  const { paymentsDue } = await ask('Wren Ito', 'getPaymentsDue', {
    targetUserAccountId: before.userAccountId,
    livemode: true,
  });
  expect(paymentsDue).toContainEqual(expect.objectContaining({ reference: before.reference, amount: 12.1 }));

  await expect(save({ title: 'scarf', stripeProductTypeId: 1042, cost: 1 })).rejects.toThrow(
    /duplicate key.*stripe_product_title_sk/,
  );
  const cup = { title: 'Cup', stripeProductTypeId: 1042, cost: 1, instalmentCost: 1 };
  await expect(save({ ...cup, instalmentCount: 3_000_000 })).rejects.toThrow('number of instalments');
  const eras = { instalmentPeriodType: 'ERAS' as 'DAYS' };
  await expect(save({ ...cup, ...eras })).rejects.toThrow('instalmentPeriodType');
  for (const cost of [-1, 1.005]) {
    await expect(save({ title: 'Hat', stripeProductTypeId: 1042, cost })).rejects.toThrow('value for Cost');
  }
  expect((await findProduct('Scarf')).cost).toBe(14);
});

it('names a size that has just been removed', async () => {
  const { ask, charge, findProduct } = await setUp();
  const hoodie = await findProduct('Club hoodie');
  const [small] = hoodie.concessionaryProducts;
  const stripeProductIds = [small!.stripeProductId];
  await ask(treasurer, 'markProductsDeletedField', { stripeProductIds, delete: true });
  await expect(charge({ ...hoodie, ...small! }, 'Wren Ito')).rejects.toThrow(
    '“Club hoodie (Small)” isn’t on sale',
  );
});

it('shows a treasurer what others owe, even if the app still lists a former member', async () => {
  const { ask, id, world, charge, findProduct } = await setUp();
  const [gone, owes] = [id('Sami Haddad'), id('Wren Ito')];
  await charge(await findProduct('Water bottle'), 'Wren Ito');
  world.leaveClub('saltmarsh', gone);
  const asked = { userAccountIds: [gone, owes], livemode: true };
  expect((await ask(treasurer, 'getPaymentsDue', asked)).paymentsDue).not.toEqual([]);
});

it('allows no two concessions with the same name', async () => {
  const { ask } = await setUp();
  const [first, second] = (await ask(treasurer, 'getStripeConcessions', {})).stripeConcessions;
  const rename = (concessionType: string) =>
    ask(treasurer, 'editConcession', { ...first!, concessionType, delete: false });
  await expect(rename(second!.concessionType.toUpperCase())).rejects.toThrow('has this name');
  const renamed = await rename(first!.concessionType.toUpperCase());
  expect(renamed.stripeConcession.concessionType).toBe(first!.concessionType.toUpperCase());
});

it('assigns a reduced price to another concession, and keeps a concession that was deleted in the meantime', async () => {
  const { ask, save } = await setUp();
  const price = { displayname: null, cost: 6 };
  const made = await save({ title: 'Ball', stripeProductTypeId: ProductType.Merchandise, cost: 9 }, [
    { ...price, stripeConcessionId: -1, concessionType: 'Student' },
  ]);
  const { stripeProductId, concessionaryProducts } = made;
  const [{ concession, stripeProductId: id }] = concessionaryProducts as [Concession];
  const change = async (type: { stripeConcessionId: number; concessionType: string }) => {
    const { concessionaryProducts: rows } = await save({ stripeProductId }, [
      { ...price, ...type, stripeProductId: id },
    ]);
    return rows.map((row) => row.concession);
  };
  await ask(treasurer, 'editConcession', { ...concession, delete: true });
  expect(await change({ stripeConcessionId: -1, concessionType: 'Student' })).toEqual([concession]);
  expect(await change({ stripeConcessionId: -1, concessionType: 'Under 16' })).toMatchObject([
    { concessionType: 'Under 16' },
  ]);
});

it('names the buyer of several items only once, and names every guest', async () => {
  const { ask, id, findProduct } = await setUp();
  const notesOf = async (title: string, ...lines: [userAccountId: number, notes: string][]) => {
    const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct(title);
    const { stripeInvoices } = await ask('Wren Ito', 'createInvoices', {
      targetUserAccountId: id('Wren Ito'),
      eventFixtureId: -1,
      description: '',
      paymentDueDate: -1,
      invoiceItems: lines.map(([userAccountId, notes]) => ({ stripeInvoiceProductId, userAccountId, notes })),
      livemode: true,
    });
    return one(stripeInvoices).notes;
  };
  const bottle: [number, string] = [id('Wren Ito'), 'Purchased by Wren Ito'];
  expect(await notesOf('Water bottle', bottle, bottle, bottle)).toBe('Purchased by Wren Ito');
  expect(await notesOf('Winter ball ticket', [-1, 'Tom'], [-1, 'Tom'])).toBe('Tom, Tom');
});

it('lets members delete their own orders, but not the club’s charges', async () => {
  const { ask, charge, findProduct, save, id, world } = await setUp();
  const hoodie = await findProduct('Club hoodie');
  const remove = ({ stripeInvoiceId }: Invoice) =>
    ask('Wren Ito', 'deleteStripeInvoice', { stripeInvoiceId });
  await remove(one(await charge(hoodie, 'Wren Ito')));
  const ball = [...calendarOf(world, 'saltmarsh').events.values()].find(
    ({ title }) => title === 'Winter ball',
  )!;
  const { currentStripeInvoiceProductId: ticket } = await findProduct('Winter ball ticket');
  const booking = await ask('Wren Ito', 'createInvoices', {
    targetUserAccountId: id('Wren Ito'),
    eventFixtureId: ball.eventFixtureId,
    description: '',
    paymentDueDate: -1,
    livemode: true,
    // A guest can also be a member.
    invoiceItems: [-1, id('Noor Haddad')].map((userAccountId) => ({
      stripeInvoiceProductId: ticket,
      userAccountId,
      notes: 'A guest',
    })),
  });
  const booked = one(booking.stripeInvoices);
  // A ticket can also be deleted while the ball is cancelled. Otherwise, it would be owed again once the ball is
  // reinstated.
  calendarOf(world, 'saltmarsh').events.set(ball.eventFixtureId, { ...ball, cancelledDate: Date.now() });
  await remove(booked);
  expect(ledgerOf(world)('saltmarsh').findInvoice(booked.stripeInvoiceId)).toBeUndefined();

  // Members can’t delete orders that the club has partly credited or handed over, or single instalments.
  const helped = one(await charge(hoodie, 'Wren Ito'));
  await ask(treasurer, 'recordPartPayment', {
    stripeInvoiceId: helped.stripeInvoiceId,
    existingStripeInvoiceId: -1,
    amount: 5,
    clubIncome: -1,
    notes: 'Helped',
  });
  await expect(remove(helped)).rejects.toThrow('part of this');
  const had = one(await charge(hoodie, 'Wren Ito'));
  const given = { stripeInvoiceId: had.stripeInvoiceId, targetUserAccountId: id('Wren Ito') };
  await ask(treasurer, 'invoiceFulfilled', given);
  await expect(remove(had)).rejects.toThrow('Only people');
  const parts = { cost: 10, instalmentCount: 3, instalmentCost: 10, instalmentPeriod: 1 };
  const kit = await save({ title: 'Kit', stripeProductTypeId: ProductType.Merchandise, ...parts });
  const [first, second] = (await charge(kit, 'Wren Ito')) as [Invoice, Invoice];
  await expect(remove(second)).rejects.toThrow('Only people');
  await remove(first);
  expect(ledgerOf(world)('saltmarsh').findInvoice(second.stripeInvoiceId)).toBeUndefined();
  await expect(remove(one(await charge(hoodie, 'Wren Ito', { by: treasurer })))).rejects.toThrow(
    'Only people',
  );
});

it('lets treasurers create products, but only administrators change them', async () => {
  const { ask, findProduct } = await setUp();
  const goods = { displayname: null, title: 'Scarf', stripeProductTypeId: ProductType.Merchandise, cost: 5 };
  const save = (name: string, stripeProduct: Partial<SentProduct>) =>
    ask(name, 'saveStripeProduct', {
      stripeProduct: { displayname: null, ...stripeProduct },
      concessions: [],
      clubMediaIds: [],
      livemode: true,
    });
  await expect(save('Wren Ito', goods)).rejects.toThrow('Only treasurers');
  const { stripeProductId } = (await save(treasurer, goods)).stripeProduct;
  await expect(save(treasurer, { stripeProductId, cost: 1 })).rejects.toThrow('Only administrators');
  await save(administrator, { stripeProductId, cost: 6 });
  expect((await findProduct('Scarf')).cost).toBe(6);
});

it('does not let anyone send the club’s money to another club’s account', async () => {
  const { save, findProduct, world } = await setUp();
  const own = world.clubs.get('saltmarsh')!.stripeConnectedAccountId!;
  const others = [...world.clubs.values()].find(
    ({ club }) => club !== 'saltmarsh',
  )!.stripeConnectedAccountId!;
  const goods = { stripeProductTypeId: ProductType.Merchandise, cost: 5 };
  const foreign = { ...goods, title: 'Scarf', stripeConnectedAccountId: others };
  await expect(save(foreign)).rejects.toThrow('no such account');
  const made = await save({ ...foreign, stripeConnectedAccountId: own });
  const { stripeProductId } = made;
  for (const stripeConnectedAccountId of [others, 0]) {
    await expect(save({ stripeProductId, stripeConnectedAccountId })).rejects.toThrow('still active');
  }
  expect(await save({ stripeProductId, cost: 6 })).toMatchObject({ stripeConnectedAccountId: own });
  expect((await findProduct('Scarf')).cost).toBe(6);
});

it('copies only products that the next season does not have, and keeps the order of their options', async () => {
  const { ask, findProduct, save, products, clubSeasonId, world, id } = await setUp();
  const fee = await findProduct('Match fee');
  const [student] = fee.concessionaryProducts;
  const displayOrder = [student!.stripeProductId, fee.stripeProductId];
  await save({ stripeProductId: fee.stripeProductId, displayOptions: { displayOrder } });
  const startDate = Date.now();
  const season = { clubSeasonId: -1, startDate, endDate: -1, live: false, description: '' };
  await expect(ask(coach, 'createClubSeason', season)).rejects.toThrow('Only treasurers');
  const next = (await ask(treasurer, 'createClubSeason', season)).clubSeason;
  // Until the next season is live, everyone stays in the current one, including the treasurer who prepares it.
  for (const name of ['Wren Ito', treasurer]) {
    expect((await ask(name, 'latestClubSeason', {})).clubSeason?.clubSeasonId).toBe(clubSeasonId);
  }

  const copy = { oldClubSeasonId: clubSeasonId, clubSeasonId: next.clubSeasonId };
  world.clubs.get('saltmarsh')!.requireOptInSeasonId = clubSeasonId;
  expect(await ask(treasurer, 'archiveSeason', { ...copy, copy: true })).toEqual({ skippedProducts: [] });
  expect(world.clubs.get('saltmarsh')!.requireOptInSeasonId).toBe(-1);
  // A coach who managed a team only in the past season can no longer see its members’ details.
  const { contactLabels } = await ask(treasurer, 'getContactLabels', {});
  const otters = contactLabels.filter(({ name }) => name === 'Under 12 Otters');
  const [kept, now] = [clubSeasonId, 0].map((season) => otters.find((one) => one.archiveSeasonId === season));
  expect(kept).toMatchObject({ newSeasonId: now?.contactLabelId, displayTeam: true });
  expect(now?.sitesData?.public && !kept?.sitesData).toBe(true);
  const sami = world.membership('saltmarsh', id('Sami Haddad'))!;
  expect(sami.roles.map(({ teamId }) => teamId)).toContain(kept?.contactLabelId);
  const former = world.membership('saltmarsh', id(coach))!;
  const reads = async () =>
    (await ask(coach, 'syncAddressBook', { syncTimestamp: -1, timezoneOffset: 0 })).contacts.find(
      ({ userAccountId }) => userAccountId === sami.userAccountId,
    )?.address.postCode;
  expect(await reads()).toBeTruthy();
  former.roles = former.roles.filter(({ teamId }) => teamId !== now?.contactLabelId);
  expect(await reads()).toBeFalsy();
  const reports = { offset: 0, noOneToOnes: false, getBrivelEmailEvents: false };
  await expect(ask(coach, 'getForwardedEmailsReports', reports)).rejects.toThrow('Only managers');

  const copied = (await products(next.clubSeasonId)).find(({ title }) => title === 'Match fee');
  expect(copied?.displayOptions?.displayOrder).toEqual([
    copied?.concessionaryProducts[0]?.stripeProductId,
    copied?.stripeProductId,
  ]);
  const { skippedProducts } = await ask(treasurer, 'copySeasonProducts', copy);
  expect(skippedProducts).toHaveLength((await products(next.clubSeasonId)).length);
});

it('sells members only the products that are meant for them', async () => {
  const { charge, findProduct, save, id, ask } = await setUp();
  const hoodie = await findProduct('Club hoodie');
  const expectNo = (product: Product, reason: string, by = 'Wren Ito') =>
    expect(charge(product, 'Wren Ito', { by })).rejects.toThrow(reason);
  await expectNo(hoodie, 'can’t ask', 'Noor Haddad');
  await expectNo(await findProduct('Junior membership'), 'other teams');
  await expectNo(await findProduct('Red card'), 'can’t ask');
  const { stripeProductId } = hoodie;
  await expectNo(await save({ stripeProductId, availableUntilTimestamp: 1000 }), 'isn’t on sale');
  const ended = await save({ stripeProductId, availableUntilTimestamp: -1, treasurerProduct: true });
  await expectNo(ended, 'Only treasurers');
  await expect(charge(ended, 'Wren Ito', { by: treasurer })).resolves.toHaveLength(1);

  // A fine can have any amount, and parents can see what their children owe.
  const fine = await findProduct('Red card');
  expect(one(await charge(fine, 'Sami Haddad', { by: coach, amount: 3.5 })).amount).toBe(3.5);
  await expect(charge(fine, 'Sami Haddad', { by: coach, amount: -3 })).rejects.toThrow('enter an amount');
  const due = (name: string) =>
    ask(name, 'getPaymentsDue', { userAccountIds: [id('Noor Haddad')], livemode: true });
  expect((await due('Noor Haddad')).paymentsDue.map(({ amount }) => amount)).toContain(3.5);
  await expect(due('Wren Ito')).rejects.toThrow('can’t see');
});

it('lets a mother buy a ticket for a declined son only if the event allows guests', async () => {
  const { ask, id, findProduct, world } = await setUp();
  const { events } = calendarOf(world, 'saltmarsh');
  const social = [...events.values()].find(({ eventType }) => eventType === 'Social')!;
  const { eventFixtureId } = social;
  const [noor, sami] = [id('Noor Haddad'), id('Sami Haddad')];
  const { currentStripeInvoiceProductId, stripeProductId } = await findProduct('Social evening');
  const son = world.membership('saltmarsh', sami)!;
  son.waiting = { since: 1, teamId: 0, message: '' };
  const { addressId } = son;
  const { addresses } = directoryOf(world);
  const waitingData = { registered: 1, message: '', declined: 2, declinedById: id(administrator) };
  addresses.set(addressId, { ...addresses.get(addressId), acceptedById: 0, waitingData });
  const items = [noor, sami].map((userAccountId) => ({
    stripeInvoiceProductId: currentStripeInvoiceProductId,
    userAccountId,
  }));
  const book = (allowGuests: boolean) => {
    const sold = { stripeProductIds: [stripeProductId], spacesAvailable: 0, publishOptions: { allowGuests } };
    events.set(eventFixtureId, { ...social, ...sold });
    const wish = { targetUserAccountId: noor, eventFixtureId, invoiceItems: items };
    return ask('Noor Haddad', 'createInvoices', completeRequest('createInvoices', wish as never));
  };
  await expect(book(false)).rejects.toThrow('has declined');
  expect((await book(true)).stripeInvoices).toHaveLength(1);
});

it('lets a coach fine a guest player in a match, but no other member of another team', async () => {
  const { ask, id, findProduct, world } = await setUp();
  const calendar = calendarOf(world, 'saltmarsh');
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const match = [...calendar.events.values()].find(
    ({ eventType, contactLabelIds }) => eventType === 'Fixture' && contactLabelIds.includes(otters.teamId),
  )!;
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Red card');
  const userAccountId = id('Wren Ito');
  const fine = (targetUserAccountId = userAccountId) =>
    ask(coach, 'createInvoices', {
      targetUserAccountId,
      eventFixtureId: match.eventFixtureId,
      description: 'Boots at home again',
      paymentDueDate: -1,
      sendNotification: true,
      livemode: true,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: 'Came without boots' }],
    });
  await expect(fine()).rejects.toThrow('can’t ask');
  const places = calendar.inviteesOf(match);
  places.set(userAccountId, { ...places.get(id('Sami Haddad'))!, userAccountId });
  const { stripeInvoiceId } = one((await fine()).stripeInvoices);
  const letter = world.outbox.letters.at(-1);
  expect(letter?.text).toContain('Boots at home again');
  expect(letter?.text).toContain(`This email is from ${coach}`);
  await expect(fine(id('Bo Li'))).rejects.toThrow('can’t ask');

  // The coach has chosen the wrong fine, and replaces it.
  const { currentStripeInvoiceProductId: late } = await findProduct('Late for kick-off');
  const { updatedInvoices } = await ask(coach, 'transferInvoicesProduct', {
    stripeInvoiceId,
    stripeInvoiceProductId: late,
    targetUserAccountId: userAccountId,
    notifyUser: false,
    eventFixtureId: match.eventFixtureId,
    livemode: true,
  });
  expect(one(updatedInvoices).invoiceProducts).toMatchObject([{ title: 'Late for kick-off' }]);
});

it('sells no more tickets than there are places', async () => {
  const { world, ask, id, findProduct } = await setUp();
  const { events } = calendarOf(world, 'saltmarsh');
  const ball = [...events.values()].find(({ title }) => title === 'Winter ball')!;
  const { eventFixtureId } = ball;
  const { summary } = await ask(treasurer, 'getEventInvoiceSummary', { eventFixtureId, refresh: true });
  const sold = summary[0]!.paidInvoices.length;
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Winter ball ticket');
  const buy = (guests: number) =>
    ask('Wren Ito', 'createInvoices', {
      targetUserAccountId: id('Wren Ito'),
      eventFixtureId,
      description: '',
      paymentDueDate: -1,
      invoiceItems: Array.from({ length: guests }, () => ({
        stripeInvoiceProductId,
        userAccountId: -1,
        notes: 'A guest',
      })),
      livemode: true,
    });
  events.set(eventFixtureId, { ...ball, spacesAvailable: sold + 2 });
  await expect(buy(3)).rejects.toThrow('enough places');
  const ticket = one((await buy(2)).stripeInvoices);
  expect(ticket.amount).toBe(50);

  // Nobody pays for a cancelled ball until it is reinstated.
  const who = { targetUserAccountId: id('Wren Ito'), livemode: true };
  const isDue = async () =>
    (await ask('Wren Ito', 'getPaymentsDue', who)).paymentsDue.some(
      ({ stripeInvoiceId }) => stripeInvoiceId === ticket.stripeInvoiceId,
    );
  const pay = () =>
    ask(
      'Wren Ito',
      'makePayments',
      completeRequest('makePayments', { stripeInvoiceIds: [ticket.stripeInvoiceId], livemode: true }),
    );
  await ask('Gwenllian Prys-Abercrombie', 'cancelEventFixture', { eventFixtureId });
  expect(await isDue()).toBe(false);
  const payer = world.accounts.get(summary[0]!.paidUserAccountIds[0]!)!;
  const isTheirs = ({ to }: { to: string }) => [payer.email, payer.mobiles[0]?.number].includes(to);
  expect(world.outbox.letters.filter(isTheirs).at(-1)?.text).toMatch(/how to get your £[\d.]+ back/);
  await expect(pay()).rejects.toThrow('cancelled');
  await ask('Gwenllian Prys-Abercrombie', 'reinstateEventFixture', { eventFixtureId });
  expect(await isDue()).toBe(true);

  // If the ball is deleted, only the people who have paid are told.
  world.outbox.letters.length = 0;
  await ask('Gwenllian Prys-Abercrombie', 'deleteEvent', { eventFixtureId });
  const { letters } = world.outbox;
  expect(letters.some(isTheirs)).toBe(true);
  expect(letters.filter(({ text }) => !/how to get your £[\d.]+ back/.test(text))).toEqual([]);
});

it('doesn’t take a guest’s ticket for that of the buyer, whose own money was returned', async () => {
  const { world, ask, id, findProduct } = await setUp();
  const buyer = 'Wren Ito';
  const ball = [...calendarOf(world, 'saltmarsh').events.values()].find(
    ({ title }) => title === 'Winter ball',
  )!;
  const { eventFixtureId } = ball;
  const paidAt = async () => {
    const { eventFixtures } = await ask(buyer, 'syncEvents', { syncTimestamp: -1 });
    return eventFixtures.find((event) => event.eventFixtureId === eventFixtureId)?.eventUserStatus?.paid;
  };
  const ownTicket = ledgerOf(world)('saltmarsh')
    .findInvoices()
    .find((invoice) => invoice.eventFixtureId === eventFixtureId && invoice.userAccountId === id(buyer))!;
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Winter ball ticket');
  const { stripeInvoices } = await ask(buyer, 'createInvoices', {
    targetUserAccountId: id(buyer),
    eventFixtureId,
    description: '',
    paymentDueDate: -1,
    livemode: true,
    invoiceItems: [{ stripeInvoiceProductId, userAccountId: 0, notes: 'Kim' }],
  });
  const collectorId = id(treasurer);
  await ask(treasurer, 'markCashPayment', {
    stripeInvoiceId: one(stripeInvoices).stripeInvoiceId,
    collectorId,
  });
  expect(await paidAt()).toBe(ownTicket.paidTimestamp);

  const { stripeInvoiceId } = ownTicket;
  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  expect(await paidAt()).toBe(0);
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId });
  expect(await paidAt()).toBeUndefined();
});

it('shows everywhere who has paid for a ticket, and then accepts their answer', async () => {
  const { world, ask, id, findProduct } = await setUp();
  const { events } = calendarOf(world, 'saltmarsh');
  const ball = [...events.values()].find(({ title }) => title === 'Winter ball')!;
  events.set(ball.eventFixtureId, { ...ball, requiresPrepayment: true });
  const { eventFixtureId } = ball;
  const buyer = id('Noor Haddad');
  const isInvited = calendarOf(world, 'saltmarsh').inviteesOf(ball);
  const child = world
    .members('saltmarsh')
    .find(
      ({ guardianIds, userAccountId }) => guardianIds.includes(buyer) && isInvited.has(userAccountId),
    )!.userAccountId;
  const refund = { refundedTimestamp: Date.now(), editedTimestamp: Date.now() };
  for (const { stripeInvoiceId, stripeInvoiceItems: items } of ledgerOf(world)('saltmarsh').findInvoices()) {
    if (items.some(({ userAccountId }) => [buyer, child].includes(userAccountId))) {
      ledgerOf(world)('saltmarsh').changeInvoice(stripeInvoiceId, refund, { userId: buyer });
    }
  }
  const places = async (syncTimestamp: number) => {
    const { eventFixtures } = await ask('Noor Haddad', 'syncEvents', { syncTimestamp });
    const { eventUsers } = await ask('Noor Haddad', 'eventFixtureUsers', { eventFixtureId });
    const known = eventFixtures.find((event) => event.eventFixtureId === eventFixtureId);
    const ofChild = eventUsers.find(({ userAccountId }) => userAccountId === child);
    return { taken: known?.spacesTaken ?? 0, own: known?.eventUserStatus?.paid, child: ofChild?.paid };
  };
  const before = await places(-1);
  expect(before).toMatchObject({ own: undefined, child: undefined });
  const answer = { eventFixtureId, targetUserAccountId: child, responseType: 'Yes' } as const;
  await expect(
    ask('Noor Haddad', 'respondToEvent', completeRequest('respondToEvent', answer)),
  ).rejects.toThrow('paid for first');

  const asked = Date.now();
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Winter ball ticket');
  const { stripeInvoices } = await ask('Noor Haddad', 'createInvoices', {
    targetUserAccountId: buyer,
    eventFixtureId,
    description: '',
    paymentDueDate: -1,
    livemode: true,
    invoiceItems: [buyer, child].map((userAccountId) => ({
      stripeInvoiceProductId,
      userAccountId,
      notes: '',
    })),
  });
  const { stripeInvoiceId } = one(stripeInvoices);
  // A member whose invoice is partly credited still owes the rest.
  await ask(treasurer, 'recordPartPayment', {
    stripeInvoiceId,
    existingStripeInvoiceId: -1,
    amount: 5,
    clubIncome: -1,
    notes: 'Helps at the bar',
  });
  expect(await places(-1)).toEqual({ ...before, own: 0, child: 0 });
  isInvited.set(child, { ...isInvited.get(child)!, responseType: null });
  const isChased = () =>
    inviteesWithoutAnswer(calendarOf(world, 'saltmarsh'), ball).some(
      ({ userAccountId }) => userAccountId === child,
    );
  expect(isChased()).toBe(true);
  await ask(treasurer, 'paidByBACS', { stripeInvoiceId, collectorId: id(treasurer) });
  const paid = expect.any(Number);
  expect(await places(asked)).toEqual({ taken: before.taken + 2, own: paid, child: paid });
  expect(isChased()).toBe(false);
  const { eventUser } = await ask('Noor Haddad', 'respondToEvent', completeRequest('respondToEvent', answer));
  expect(eventUser).toMatchObject({ responseType: 'Yes', paid });
});

it('accepts a pass as payment at every event that sells it, wherever it was bought', async () => {
  const { world, ask, charge, id, findProduct } = await setUp();
  const pass = await findProduct('10-session training pass');
  const { events } = calendarOf(world, 'saltmarsh');
  const child = world.membership('saltmarsh', id('Sami Haddad'))!;
  const training = [...events.values()].find(
    (event) =>
      event.eventType === 'Training' &&
      event.startDate > Date.now() + DAY_MS &&
      calendarOf(world, 'saltmarsh').inviteesOf(event).has(child.userAccountId),
  )!;
  const { eventFixtureId } = training;
  events.set(eventFixtureId, {
    ...training,
    requiresPrepayment: true,
    stripeProductIds: [pass.stripeProductId],
  });
  const answer = (responseType: 'Yes' | 'No') =>
    ask(
      'Noor Haddad',
      'respondToEvent',
      completeRequest('respondToEvent', {
        eventFixtureId,
        targetUserAccountId: child.userAccountId,
        responseType,
      }),
    );
  await answer('No');
  const { stripeInvoiceId } = one(await charge(pass, 'Sami Haddad', { by: 'Noor Haddad' }));
  await expect(answer('Yes')).rejects.toThrow('paid for first');
  await ask(treasurer, 'paidByBACS', { stripeInvoiceId, collectorId: 0 });
  expect((await answer('Yes')).eventUser).toMatchObject({ responseType: 'Yes', paid: expect.any(Number) });
});

it('lets people in the waiting room pay for the team that they want to join', async () => {
  const { charge, findProduct, ask, id } = await setUp();
  const membership = await findProduct('Junior membership');
  const target = { by: 'Noor Haddad' };
  expect(await charge(membership, 'Laila Haddad', target)).toMatchObject([{ amount: 95 }]);
  await expect(charge(await findProduct('Adult membership'), 'Laila Haddad', target)).rejects.toThrow(
    'other teams',
  );
  const who = { targetUserAccountId: id('Priyanka Venkataraghavan'), livemode: true };
  expect(await ask('Priyanka Venkataraghavan', 'getPaymentsDue', who)).toEqual({ paymentsDue: [] });

  // Priyanka can choose another membership, delete an additional order, and see her payments.
  const [first] = await charge(await findProduct('Adult membership'), 'Priyanka Venkataraghavan');
  const { updatedInvoices } = await ask('Priyanka Venkataraghavan', 'transferInvoicesProduct', {
    ...who,
    stripeInvoiceId: first!.stripeInvoiceId,
    notifyUser: false,
    stripeInvoiceProductId: (await findProduct('Adult membership in instalments'))
      .currentStripeInvoiceProductId,
  });
  expect(updatedInvoices).toHaveLength(3);
  const [bottle] = await charge(await findProduct('Water bottle'), 'Priyanka Venkataraghavan');
  await ask('Priyanka Venkataraghavan', 'deleteStripeInvoice', { ...bottle! });
  const history = { ...who, productTypeKeys: [] };
  expect(await ask('Priyanka Venkataraghavan', 'getPaymentHistory', history)).toEqual({ stripeInvoices: [] });
  await expect(ask('Priyanka Venkataraghavan', 'invoiceReport', {})).rejects.toThrow('accept you first');
});

it('lets a mother cancel what her child has ordered, but not the child what she has ordered', async () => {
  const { charge, findProduct, ask } = await setUp();
  const bottle = await findProduct('Water bottle');
  const [fromSami] = await charge(bottle, 'Sami Haddad');
  const [fromNoor] = await charge(bottle, 'Sami Haddad', { by: 'Noor Haddad' });

  await expect(ask('Harriet Fitzgerald', 'deleteStripeInvoice', { ...fromSami! })).rejects.toThrow();
  await ask('Noor Haddad', 'deleteStripeInvoice', { ...fromSami! });
  await expect(ask('Sami Haddad', 'deleteStripeInvoice', { ...fromNoor! })).rejects.toThrow();
});

it('creates an invoice for each instalment, one month apart', async () => {
  const { charge, findProduct, save, world } = await setUp();
  const plan = await charge(await findProduct('Adult membership in instalments'), 'Wren Ito');
  const [first, second, third] = plan.map(({ stripeInvoiceId }) => stripeInvoiceId);
  expect([second, third]).toEqual([first! + 1, first! + 2]);
  expect(plan.map(({ firstInstalmentInvoiceId }) => firstInstalmentInvoiceId)).toEqual([0, first, first]);
  const days = plan.map(({ paymentDueTimestamp }) => new Date(paymentDueTimestamp));
  expect((days[1]!.getMonth() - days[0]!.getMonth() + 12) % 12).toBe(1);

  // In the club’s time zone the last day of a month may have begun while the server still has the day before.
  world.clubs.get('saltmarsh')!.timezone = 'Europe/Madrid';
  const fields = { title: 'From the last day', instalmentCount: 3, instalmentCost: 5, cost: 5 };
  const paymentDueDateTimestamp = Date.parse('2030-12-31T00:00+01:00');
  const type = { stripeProductTypeId: ProductType.Membership, paymentDueDateTimestamp };
  const due = (await charge(await save({ ...fields, ...type }), 'Bo Li')).map(
    (one) => one.paymentDueTimestamp,
  );
  const wanted = ['2030-12-31', '2031-01-31', '2031-02-28'].map((day) => Date.parse(`${day}T00:00+01:00`));
  expect(due).toEqual(wanted);
});

it('charges a reduced price in one payment if only the full price has instalments', async () => {
  const { charge, save } = await setUp();
  const plan = await save(
    {
      title: 'In parts',
      stripeProductTypeId: ProductType.Membership,
      cost: 60,
      instalmentCount: 3,
      instalmentCost: 60,
    },
    [
      {
        displayname: null,
        stripeConcessionId: -1,
        concessionType: 'Bar staff',
        cost: 90,
        instalmentCost: 0,
      },
    ],
  );
  expect(await charge(plan, 'Bo Li')).toHaveLength(3);
  const [atOnce] = plan.concessionaryProducts;
  expect(await charge({ ...plan, ...atOnce! }, 'Wren Ito')).toMatchObject([{ amount: 90 }]);
});

it('makes past instalments of a plan with fixed dates due today for members who join later', async () => {
  const { charge, save } = await setUp();
  const [now, ahead] = [Date.now(), Date.parse('2090-01-01')];
  const plan = await save({
    title: 'By the calendar',
    stripeProductTypeId: ProductType.Membership,
    cost: 5,
    instalmentCount: 3,
    instalmentCost: 5,
    displayOptions: { fixedInstalmentDates: [Date.parse('2020-09-01'), Date.parse('2020-10-01'), ahead] },
  });
  const [first, second, third] = (await charge(plan, 'Bo Li')).map((one) => one.paymentDueTimestamp);
  expect(Math.min(first!, second!)).toBeGreaterThanOrEqual(now);
  expect(third).toBe(ahead);
});

it('starts the instalments today if a member’s payment is already late', async () => {
  const { findProduct, ask, id } = await setUp();
  const targetUserAccountId = id('Noor Haddad');
  const { paymentsDue } = await ask('Noor Haddad', 'getPaymentsDue', { targetUserAccountId, livemode: true });
  const late = paymentsDue.find(({ description }) => description === 'Adult membership')!;
  const now = Date.now();
  expect(late.paymentDueTimestamp).toBeLessThan(now);
  const plan = await findProduct('Adult membership in instalments');
  const { updatedInvoices } = await ask(treasurer, 'transferInvoicesProduct', {
    stripeInvoiceId: late.stripeInvoiceId,
    targetUserAccountId,
    notifyUser: false,
    livemode: true,
    stripeInvoiceProductId: plan.currentStripeInvoiceProductId,
  });
  expect(updatedInvoices.filter((one) => one.paymentDueTimestamp >= now)).toHaveLength(3);
});

it('lets members replace only an unpaid membership, and only with another membership', async () => {
  const { charge, findProduct, ask, id } = await setUp();
  const single = await findProduct('Adult membership');
  const plan = await findProduct('Adult membership in instalments');
  const change = (invoice: Invoice, to: Product, by = 'Wren Ito') =>
    ask(by, 'transferInvoicesProduct', {
      stripeInvoiceId: invoice.stripeInvoiceId,
      targetUserAccountId: id('Wren Ito'),
      stripeInvoiceProductId: to.currentStripeInvoiceProductId,
      notifyUser: false,
      livemode: true,
    });
  const first = one(await charge(single, 'Wren Ito'));
  const { updatedInvoices } = await change(first, plan);
  expect(updatedInvoices.map(({ amount }) => amount)).toEqual([60, 60, 60]);
  await expect(change(first, single)).rejects.toThrow('can’t find this invoice');
  await expect(change(one(updatedInvoices), await findProduct('Water bottle'))).rejects.toThrow('same kind');
  await expect(change(one(updatedInvoices), single, 'Noor Haddad')).rejects.toThrow(
    'can’t find this invoice',
  );
  const fine = one(await charge(await findProduct('Red card'), 'Wren Ito', { by: treasurer }));
  await expect(change(fine, await findProduct('Late for kick-off'))).rejects.toThrow(
    'Only people who collect',
  );

  const second = updatedInvoices[1]!.stripeInvoiceId;
  await ask(treasurer, 'paidByBACS', { stripeInvoiceId: second, collectorId: 0 });
  await expect(change(one(updatedInvoices), single)).rejects.toThrow('Conflict');
});

it('continues with the remaining instalments after the first one was deleted', async () => {
  const { charge, ask, id, save, world } = await setUp();
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 14 Herons')!;
  const fields = { stripeProductTypeId: ProductType.Membership, instalmentCount: 3, instalmentCost: 20 };
  const plan = await save({ ...fields, title: 'Plan', cost: 50, boughtContactLabelIds: [teamId] });
  const sibling = await save({ ...fields, title: 'Sibling', cost: 40, instalmentCost: 10 });
  const made = await charge(plan, 'Wren Ito', { by: treasurer });
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId: one(made).stripeInvoiceId });
  const change = async (to: Product) => {
    const { updatedInvoices } = await ask(treasurer, 'transferInvoicesProduct', {
      stripeInvoiceId: made[1]!.stripeInvoiceId,
      targetUserAccountId: id('Wren Ito'),
      stripeInvoiceProductId: to.currentStripeInvoiceProductId,
      notifyUser: false,
      livemode: true,
    });
    return updatedInvoices.map(({ amount }) => amount);
  };
  expect(await change(sibling)).toEqual([10, 10]);
  expect(await change(plan)).toEqual([20, 20]);
  const isOn = () =>
    world.membership('saltmarsh', id('Wren Ito'))!.roles.some((one) => one.teamId === teamId);
  expect(isOn()).toBe(false);
  await ask(treasurer, 'paidByBACS', { stripeInvoiceId: made[1]!.stripeInvoiceId, collectorId: 0 });
  expect(isOn()).toBe(true);
});

it('marks an invoice as changed if someone else changed it, but not if the member chose another price', async () => {
  const { charge, findProduct, ask, id } = await setUp();
  const adult = await findProduct('Adult membership');
  const student = adult.concessionaryProducts[0]!.currentStripeInvoiceProductId;
  const { stripeInvoiceId } = one(await charge(adult, 'Wren Ito'));
  const change = async (by: string, stripeInvoiceProductId: number) => {
    const { updatedInvoices } = await ask(by, 'transferInvoicesProduct', {
      stripeInvoiceId,
      targetUserAccountId: id('Wren Ito'),
      stripeInvoiceProductId,
      notifyUser: false,
      livemode: true,
    });
    const { amount, amendById = 0, amendedAmountTimestamp = -1 } = one(updatedInvoices);
    return { amount, amendById, isAmended: amendedAmountTimestamp > 0 };
  };
  expect(await change('Wren Ito', student)).toEqual({ amount: 90, amendById: 0, isAmended: false });
  const changed = { amount: 180, amendById: id(treasurer), isAmended: true };
  expect(await change(treasurer, adult.currentStripeInvoiceProductId)).toEqual(changed);
  expect(await change('Wren Ito', student)).toMatchObject({ amount: 90, isAmended: false });
});

it('accepts no payment twice, and does not let anyone undo an online payment', async () => {
  const { charge, findProduct, ask, id } = await setUp();
  const bottle = await findProduct('Water bottle');
  const { stripeInvoiceId } = one(await charge(bottle, 'Wren Ito'));
  const asked = { stripeInvoiceId, collectorId: id('Wren Ito') };
  await expect(ask('Wren Ito', 'markCashPayment', asked)).rejects.toThrow('Only people who collect');
  const administrator = 'Gwenllian Prys-Abercrombie';
  await ask(administrator, 'editInvoice', { stripeInvoiceId, amount: 5, amountCash: 5, notes: 'Scratched' });
  const before = ask(treasurer, 'markCashPayment', { ...asked, amount: 8 });
  await expect(before).rejects.toThrow('has just changed this amount');
  const { markedPaid } = await ask(treasurer, 'markCashPayment', { ...asked, amount: 5 });
  const [amendById, collectedById] = [id(administrator), id(treasurer)];
  expect(markedPaid).toMatchObject({ paymentType: 'CASH', amendById, collectedById });
  for (const method of ['markCashPayment', 'paidByPOS', 'paidByBACS'] as const) {
    await expect(ask(treasurer, method, asked)).rejects.toThrow('already been paid');
  }
  await expect(ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId })).rejects.toThrow(
    'already been paid',
  );
  const { stripeInvoice } = await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  expect(stripeInvoice).toMatchObject({ paidTimestamp: -1, paymentType: null, paidById: 0 });

  const filter = { invoiceSearchField: 'paid' };
  const { stripeInvoices } = await ask(treasurer, 'invoiceReport', filter);
  const online = stripeInvoices.find(
    ({ paymentType, refundedTimestamp }) => paymentType === 'STRIPE' && refundedTimestamp === -1,
  );
  await expect(ask(treasurer, 'clearPaymentData', { ...online! })).rejects.toThrow('paid online');
  await expect(ask(coach, 'invoiceReport', filter)).rejects.toThrow('Only treasurers');
});

it.each([
  // The amount of the paid invoice, the fields of the other invoice afterwards, the money that remains, and the credit.
  ['more', 40, { amount: 32, paidTimestamp: expect.any(Number), paymentType: 'BACS' }, 8, undefined],
  ['less', 6.5, { amount: 25.5, paidTimestamp: -1 }, 0, 6.5],
])(
  'moves the money of an invoice that brought %s than the other one costs, exact to the penny',
  async (_, brought, then, rest, credit) => {
    const { charge, findProduct, ask, world } = await setUp();
    const { stripeInvoiceId } = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
    const gift = one(await charge(await findProduct('New floodlights'), 'Wren Ito', { amount: brought }));
    const existingStripeInvoiceId = gift.stripeInvoiceId;
    await ask(treasurer, 'paidByBACS', { stripeInvoiceId: existingStripeInvoiceId, collectorId: 0 });
    const paidTimestamp = Date.now() - 40 * DAY_MS;
    ledgerOf(world)('saltmarsh').changeInvoice(existingStripeInvoiceId, { paidTimestamp }, { userId: 0 });
    const move = { stripeInvoiceId, existingStripeInvoiceId, amount: -1, clubIncome: -1, notes: 'Moved' };
    const moved = await ask(treasurer, 'recordPartPayment', move);
    expect(moved.stripeInvoice).toMatchObject(then);
    expect(moved.existingStripeInvoice?.clubIncome).toBe(rest);
    expect(moved.creditStripeInvoice?.amount).toBe(credit);
    // The payment stays in the month in which it arrived.
    expect((moved.creditStripeInvoice ?? moved.stripeInvoice).paidTimestamp).toBe(paidTimestamp);
    if (!rest) {
      await expect(ask(treasurer, 'recordPartPayment', move)).rejects.toThrow('hasn’t been paid');
    }
  },
);

it('returns moved money to its original invoice when the payment is undone', async () => {
  const { charge, findProduct, ask, world } = await setUp();
  const [cheap, dear] = [
    one(await charge(await findProduct('Water bottle'), 'Wren Ito')),
    one(await charge(await findProduct('Club hoodie'), 'Wren Ito')),
  ];
  const gift = one(await charge(await findProduct('New floodlights'), 'Wren Ito', { amount: 40 }));
  const { stripeInvoiceId: giftId } = gift;
  await ask(treasurer, 'editInvoice', { stripeInvoiceId: giftId, amount: 41, amountCash: 40, notes: '' });
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId: giftId, collectorId: 0 });
  const move = ({ stripeInvoiceId }: Invoice) =>
    ask(treasurer, 'recordPartPayment', {
      stripeInvoiceId,
      existingStripeInvoiceId: giftId,
      amount: -1,
      clubIncome: -1,
      notes: 'Moved',
    });
  const undo = ({ stripeInvoiceId }: Invoice) => ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  const now = ({ stripeInvoiceId }: Invoice) => ledgerOf(world)('saltmarsh').getInvoice(stripeInvoiceId);
  const paid = { refundedTimestamp: -1, paymentType: 'CASH', paidTimestamp: expect.any(Number) };
  const income = () => sumAmounts([cheap, dear, gift].map((one) => now(one).clubIncome ?? 0));

  const whole = { amount: 41, amountCash: 40, clubIncome: 40, ...paid };
  await move(dear);
  const { stripeInvoice } = await undo(dear);
  expect(stripeInvoice).toMatchObject({ paidTimestamp: -1, amount: 32, notes: dear.notes });
  expect(JSON.stringify(stripeInvoice)).not.toContain('paidFrom');
  expect(now(gift)).toMatchObject(whole);

  // All of the money is used, and it can be returned in any order.
  await move(dear);
  await ask(treasurer, 'editInvoice', { ...cheap, amount: 8, amountCash: 8, notes: '' });
  await move(cheap);
  expect(now(gift)).toMatchObject({ isMoved: true, refundedTimestamp: expect.any(Number) });
  await undo(dear);
  expect(now(gift)).toMatchObject({ clubIncome: 32, ...paid });
  await undo(cheap);
  expect(now(gift)).toMatchObject({ clubIncome: 40, ...paid });

  // A payment can’t be undone while part of it is on another invoice.
  await move(dear);
  await expect(undo(gift)).rejects.toThrow('moved to another invoice');
  expect(income()).toBe(40);
});

it('returns credits and moved money, so that every payment can still be used', async () => {
  const { charge, findProduct, ask, world } = await setUp();
  empty(world);
  const ledger = ledgerOf(world)('saltmarsh');
  const hoodie = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
  const { stripeInvoiceId, amount, notes } = hoodie;
  const gift = one(await charge(await findProduct('New floodlights'), 'Wren Ito', { amount: 20 }));
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId: gift.stripeInvoiceId, collectorId: 0 });
  const credit = (from: number, given: number) =>
    ask(treasurer, 'recordPartPayment', {
      stripeInvoiceId,
      existingStripeInvoiceId: from,
      amount: given,
      clubIncome: -1,
      notes: 'Helped',
    });
  const remove = (id: number) => ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId: id });
  const hasGift = () =>
    expect(ledger.getInvoice(gift.stripeInvoiceId)).toMatchObject({ clubIncome: 20, refundedTimestamp: -1 });

  const moved = (await credit(gift.stripeInvoiceId, -1)).creditStripeInvoice!;
  const given = (await credit(-1, 5)).creditStripeInvoice!;
  expect(ledger.getInvoice(stripeInvoiceId).amount).toBe(amount - 25);
  const again = { stripeInvoiceId, existingStripeInvoiceId: moved.stripeInvoiceId };
  await expect(
    ask(treasurer, 'recordPartPayment', { ...again, amount: -1, clubIncome: -1, notes: 'Twice' }),
  ).rejects.toThrow('can’t be moved');

  // A credit can’t be cancelled while the rest of the invoice is paid.
  await ask(treasurer, 'paidByBACS', { stripeInvoiceId, collectorId: 0 });
  await expect(remove(given.stripeInvoiceId)).rejects.toThrow('also been paid');
  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  await expect(ask(coach, 'deleteStripeInvoice', { ...given })).rejects.toThrow();
  await remove(moved.stripeInvoiceId);
  hasGift();
  await remove(given.stripeInvoiceId);
  expect(ledger.getInvoice(stripeInvoiceId)).toMatchObject({ amount, amountCash: hoodie.amountCash, notes });

  await credit(-1, amount);
  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  expect(ledger.getInvoice(stripeInvoiceId)).toMatchObject({ amount, paidTimestamp: -1, notes });

  await credit(gift.stripeInvoiceId, -1);
  await remove(stripeInvoiceId);
  hasGift();
  expect(ledger.findInvoices()).toHaveLength(1);
});

it('restores the full price, however the payment was divided and returned', async () => {
  const { charge, findProduct, ask, world } = await setUp();
  const bottle = await findProduct('Water bottle');
  const { stripeInvoiceId } = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
  const others = [one(await charge(bottle, 'Wren Ito')), one(await charge(bottle, 'Wren Ito'))] as const;
  const price = { amount: 30, amountCash: 24 };
  await ask(treasurer, 'editInvoice', { stripeInvoiceId, ...price, notes: '' });
  const takeCash = () => ask(treasurer, 'markCashPayment', { stripeInvoiceId, collectorId: 0 });
  const undo = (id: number) => ask(treasurer, 'clearPaymentData', { stripeInvoiceId: id });
  const credit = (to: number, from: number, amount = -1) =>
    ask(treasurer, 'recordPartPayment', {
      stripeInvoiceId: to,
      existingStripeInvoiceId: from,
      amount,
      clubIncome: amount,
      notes: 'Part',
    });
  await takeCash();
  for (const other of others) {
    await credit(other.stripeInvoiceId, stripeInvoiceId);
  }
  for (const other of others) {
    await undo(other.stripeInvoiceId);
  }
  await undo(stripeInvoiceId);
  const owed = { ...price, paidTimestamp: -1 };
  expect(ledgerOf(world)('saltmarsh').getInvoice(stripeInvoiceId)).toMatchObject(owed);

  // A part payment can’t be deleted while the rest of the money is on another invoice. Otherwise, the money that comes
  // back later would count as the whole price.
  const part = (await credit(stripeInvoiceId, -1, 20)).creditStripeInvoice!;
  await takeCash();
  await credit(others[0].stripeInvoiceId, stripeInvoiceId);
  const remove = () => ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId: part.stripeInvoiceId });
  await expect(remove()).rejects.toThrow('moved to another invoice');
  const [moved] = ledgerOf(world)('saltmarsh').findInvoices((invoice) => !!invoice.paidFrom?.invoice);
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId: moved!.stripeInvoiceId });
  await undo(stripeInvoiceId);
  await remove();
  expect(ledgerOf(world)('saltmarsh').getInvoice(stripeInvoiceId)).toMatchObject(owed);
});

it('keeps a partial credit when a member changes to another rate', async () => {
  const { charge, findProduct, ask, id } = await setUp();
  const adult = await findProduct('Adult membership');
  const { stripeInvoiceId } = one(await charge(adult, 'Wren Ito'));
  const credit = (amount: number) =>
    ask(treasurer, 'recordPartPayment', {
      stripeInvoiceId,
      existingStripeInvoiceId: -1,
      amount,
      clubIncome: -1,
      notes: 'Helped',
    });
  const change = async ({ currentStripeInvoiceProductId }: { currentStripeInvoiceProductId: number }) =>
    ask('Wren Ito', 'transferInvoicesProduct', {
      stripeInvoiceId,
      targetUserAccountId: id('Wren Ito'),
      notifyUser: false,
      livemode: true,
      stripeInvoiceProductId: currentStripeInvoiceProductId,
    });
  await credit(30);
  const student = adult.concessionaryProducts[0]!;
  expect((await change(student)).updatedInvoices).toMatchObject([{ amount: 60, amountCash: 60 }]);
  expect((await change(adult)).updatedInvoices).toMatchObject([{ amount: 150 }]);
  await expect(change(await findProduct('Adult membership in instalments'))).rejects.toThrow('Conflict');
  await credit(70);
  await expect(change(student)).rejects.toThrow('Conflict');
});

it('lets only a treasurer change the rate of the remaining instalments', async () => {
  const { ask, charge, id, save, world } = await setUp();
  const plan = { instalmentCount: 3, instalmentPeriod: 1, instalmentPeriodType: 'MONTHS' } as const;
  const price = (cost: number) => ({ cost, costCash: cost, instalmentCost: cost, instalmentCostCash: cost });
  const adult = await save(
    { title: 'By the month', stripeProductTypeId: ProductType.Membership, ...plan, ...price(60) },
    [{ displayname: null, stripeConcessionId: -1, concessionType: 'Between jobs', ...price(25) }],
  );
  const [first, second] = (await charge(adult, 'Wren Ito')) as [Invoice, Invoice];
  await ask(treasurer, 'paidByBACS', { stripeInvoiceId: first.stripeInvoiceId, collectorId: 0 });
  const change = (by: string) =>
    ask(by, 'transferInvoicesProduct', {
      stripeInvoiceId: second.stripeInvoiceId,
      targetUserAccountId: id('Wren Ito'),
      stripeInvoiceProductId: adult.concessionaryProducts[0]!.currentStripeInvoiceProductId,
      notifyUser: false,
      livemode: true,
    });
  await expect(change('Wren Ito')).rejects.toThrow('Conflict');
  expect((await change(treasurer)).updatedInvoices).toHaveLength(2);
  const asked = ledgerOf(world)('saltmarsh').instalmentsOf(
    ledgerOf(world)('saltmarsh').getInvoice(first.stripeInvoiceId),
  );
  expect(asked.map(({ amount }) => amount)).toEqual([60, 25, 25]);
});

it('counts a member’s partial payment as the club’s income until it is undone', async () => {
  const { ask, charge, clubSeasonId, findProduct, world } = await setUp();
  const { stripeInvoiceId } = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
  const fees = () => ask(treasurer, 'getOutstandingFees', { clubSeasonId });
  const before = await fees();
  const give = (amount: number, clubIncome = amount) =>
    ask(treasurer, 'recordPartPayment', {
      stripeInvoiceId,
      existingStripeInvoiceId: -1,
      amount,
      clubIncome,
      notes: 'In cash',
    });
  await expect(give(12, 20)).rejects.toThrow('an amount');
  const { stripeInvoice, creditStripeInvoice: part } = await give(12);
  expect(stripeInvoice).toMatchObject({ amount: 20, partPaid: 12, paidTimestamp: -1 });
  expect(part).toMatchObject({ amount: 12, amountVat: 2, paymentType: 'CASH', clubIncome: 12 });
  expect(part?.invoiceProducts[0]?.title).toBe('Part payment: Club hoodie');
  expect((await fees()).paid).toBeCloseTo(before.paid + 12);
  const { creditStripeInvoice: pence } = await give(0.5);
  expect(pence).toMatchObject({ amount: 0.5, paymentType: 'CASH', clubIncome: 0.5 });
  const rest = await give(19.5);
  expect(rest.stripeInvoice).toMatchObject({ paymentType: 'CASH', clubIncome: 19.5 });

  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId: part!.stripeInvoiceId });
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId: pence!.stripeInvoiceId });
  const owed = ledgerOf(world)('saltmarsh').getInvoice(stripeInvoiceId);
  expect(owed).toMatchObject({ amount: 32, paidTimestamp: -1, notes: '' });
});

it('keeps the cash from a partial payment after the rest is deleted, until the payment is undone', async () => {
  const { ask, charge, findProduct, world } = await setUp();
  const { stripeInvoiceId } = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
  const give = (amount: number, clubIncome: number) =>
    ask(treasurer, 'recordPartPayment', {
      stripeInvoiceId,
      existingStripeInvoiceId: -1,
      amount,
      clubIncome,
      notes: 'For now',
    });
  const [cash, credit] = [await give(12, 12), await give(5, -1)].map(
    ({ creditStripeInvoice }) => creditStripeInvoice!.stripeInvoiceId,
  ) as [number, number];
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId });
  const { findInvoice } = ledgerOf(world)('saltmarsh');
  const isThere = (id: number) => !!findInvoice.call(ledgerOf(world)('saltmarsh'), id);
  expect([stripeInvoiceId, cash, credit].map(isThere)).toEqual([false, true, false]);
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId: cash });
  expect(isThere(cash)).toBe(false);
});

it('counts cash for a deleted instalment towards the rest of its plan', async () => {
  const { ask, charge, clubSeasonId, findProduct } = await setUp();
  const [first, second] = await charge(await findProduct('Adult membership in instalments'), 'Wren Ito');
  const filter = { clubSeasonId, invoiceSearchField: 'created' };
  const partOf = async (stripeInvoiceId: number, syncTimestamp?: number) => {
    const request = { ...filter, syncTimestamp };
    const { stripeInvoices } = await ask(treasurer, 'getMembershipInvoiceReport', request);
    return stripeInvoices.find((one) => one.stripeInvoiceId === stripeInvoiceId)?.partPaid;
  };
  const { stripeInvoiceId } = second!;
  const cash = { stripeInvoiceId, existingStripeInvoiceId: -1, amount: 4, clubIncome: 4, notes: 'In cash' };
  const { creditStripeInvoice, stripeInvoice } = await ask(treasurer, 'recordPartPayment', cash);
  expect([await partOf(first!.stripeInvoiceId), await partOf(stripeInvoiceId)]).toEqual([undefined, 4]);

  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId });
  // Devices that already have the list receive this change too.
  expect(await partOf(first!.stripeInvoiceId, stripeInvoice.editedTimestamp + 1)).toBe(4);
  const part = { stripeInvoiceId: creditStripeInvoice!.stripeInvoiceId };
  await ask(treasurer, 'deleteStripeInvoice', part);
  expect(await partOf(first!.stripeInvoiceId)).toBeUndefined();
});

it('refuses to change an invoice that someone else has changed since it was shown', async () => {
  const { ask, charge, findProduct } = await setUp();
  const shown = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
  const { stripeInvoiceId, userAccountId, amount: price } = shown;
  const before = { amount: price, amountCash: price };
  const note = (amount: number) =>
    ask(treasurer, 'recordPartPayment', {
      stripeInvoiceId,
      existingStripeInvoiceId: -1,
      amount,
      clubIncome: amount,
      notes: 'In cash',
      before,
    });
  await note(12);
  const edit = (amount: number, notes: string) =>
    ask(administrator, 'editInvoice', {
      stripeInvoiceId,
      amount,
      amountCash: amount,
      notes,
      before: { ...before, notes: '' },
    });
  const changed = 'just changed this amount';
  // Somebody else has just changed the amount. Both people may be recording the same money.
  await expect(note(12)).rejects.toThrow(changed);
  await expect(edit(30, '')).rejects.toThrow(changed);
  await expect(ask(administrator, 'deleteStripeInvoice', { stripeInvoiceId, before })).rejects.toThrow(
    changed,
  );
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Water bottle');
  const other = { stripeInvoiceId, stripeInvoiceProductId, targetUserAccountId: userAccountId };
  const transfer = { ...other, notifyUser: false, livemode: true, before };
  await expect(ask(administrator, 'transferInvoicesProduct', transfer)).rejects.toThrow(changed);
  // A note alone does not change the amount, so it is saved.
  const { updatedInvoice } = await edit(price, 'Size L');
  expect(updatedInvoice).toMatchObject({ amount: 20, notes: 'Size L\nIn cash' });
});

it('leaves the same rest to pay by card and in cash if a credit is higher than the cash price', async () => {
  const { ask, charge, findProduct } = await setUp();
  const { stripeInvoiceId } = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
  await ask(treasurer, 'editInvoice', { stripeInvoiceId, amount: 32, amountCash: 28, notes: '' });
  const credit = { stripeInvoiceId, existingStripeInvoiceId: -1, amount: 30, clubIncome: -1, notes: '' };
  const { stripeInvoice } = await ask(treasurer, 'recordPartPayment', credit);
  expect(stripeInvoice).toMatchObject({ amount: 2, amountCash: 2 });
});

it('keeps a credit for a member who owes nothing', async () => {
  const { ask, id, world } = await setUp();
  empty(world);
  const target = { targetUserAccountId: id('Wren Ito') };
  const wish = {
    ...target,
    stripeInvoiceId: -1,
    existingStripeInvoiceId: -1,
    clubIncome: -1,
    notes: 'Petrol',
  };
  await expect(ask(treasurer, 'recordPartPayment', { ...wish, amount: -5 })).rejects.toThrow('an amount');
  await expect(ask(coach, 'recordPartPayment', { ...wish, amount: 5 })).rejects.toThrow('Only treasurers');
  await ask(treasurer, 'recordPartPayment', { ...wish, amount: 12.5 });
  const { paymentsDue } = await ask('Wren Ito', 'getPaymentsDue', { ...target, livemode: true });
  const credits = paymentsDue.filter(({ paymentType }) => paymentType === 'CREDIT');
  expect(credits).toMatchObject([{ amount: 12.5, notes: 'Petrol', paidTimestamp: -1 }]);

  // A credit is never overdue.
  const news = () => notificationsOf(world).visibleFor(id('Wren Ito')).length;
  const before = news();
  remindOfOverdueInvoices(world, Date.now(), Date.now() + 3 * DAY_MS);
  expect(news()).toBe(before);

  // The credit belongs to the member, so the club can’t collect it as well.
  const { stripeInvoiceId } = one(credits);
  const asked = { stripeInvoiceId, collectorId: 0 };
  for (const method of ['markCashPayment', 'paidByPOS', 'paidByBACS'] as const) {
    await expect(ask(treasurer, method, asked)).rejects.toThrow('This is a credit');
  }
  const more = { stripeInvoiceId, amount: 99, amountCash: 99, notes: '' };
  await expect(ask(treasurer, 'editInvoice', more)).rejects.toThrow('This is a credit');
  const pay = { stripeInvoiceIds: [stripeInvoiceId], livemode: true };
  await expect(ask('Wren Ito', 'makePayments', pay)).rejects.toThrow('This is a credit');
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId });
});

it('notifies parents of a child’s overdue payment until it is paid', async () => {
  const { ask, charge, id, save, world } = await setUp();
  const socks = await save({ title: 'Socks', stripeProductTypeId: ProductType.Merchandise, cost: 9 });
  const { stripeInvoiceId } = one(await charge(socks, 'Sami Haddad'));
  const late = () =>
    notificationsOf(world)
      .visibleFor(id('Noor Haddad'))
      .filter(({ interactionType, stripeInvoice }) => {
        return interactionType.name === 'overdue' && stripeInvoice?.stripeInvoiceId === stripeInvoiceId;
      });
  remindOfOverdueInvoices(world, Date.now(), Date.now() + 3 * DAY_MS);
  expect(late()).toMatchObject([{ stripeInvoice: { stripeInvoiceId, amount: 9 } }]);
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId, collectorId: 0 });
  expect(late()).toEqual([]);
});

it('reminds a member once of the next instalment, after the first one was paid', async () => {
  const { ask, charge, save, world } = await setUp();
  const instalments = { instalmentCount: 3, instalmentCost: 60, instalmentPeriod: 1 };
  const type = { stripeProductTypeId: ProductType.Membership, instalmentPeriodType: 'MONTHS' } as const;
  const membership = await save({ title: 'Plan', cost: 60, ...type, ...instalments });
  const [first, second] = await charge(membership, 'Wren Ito', { by: treasurer });
  const remindersDaysBefore = (days: number) => {
    const before = world.outbox.letters.length;
    const now = second!.paymentDueTimestamp - days * DAY_MS;
    remindOfNextInstalments(world, now - DAY_MS, now);
    return world.outbox.letters
      .slice(before)
      .map(({ to, text }) => to + (text.includes('£60.00') ? ' £60' : ''));
  };
  expect(remindersDaysBefore(3)).toEqual([]);
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId: first!.stripeInvoiceId, collectorId: 0 });
  expect(remindersDaysBefore(4)).toEqual([]);
  expect(remindersDaysBefore(3)).toEqual(['wren@club.example £60']);
  expect(remindersDaysBefore(2)).toEqual([]);
});

it('still reminds a child’s guardians of what is due after the child has left the club', async () => {
  const { ask, charge, findProduct, id, world } = await setUp();
  const [invoice] = await charge(await findProduct('Water bottle'), 'Sami Haddad', { by: 'Noor Haddad' });
  const dueTime = invoice!.paymentDueTimestamp;
  await ask(administrator, 'deleteContact', { targetUserAccountId: id('Sami Haddad') });
  remindOfOverdueInvoices(world, dueTime, dueTime + 2 * DAY_MS);
  const news = notificationsOf(world).visibleFor(id('Noor Haddad'));
  expect(news.map(({ stripeInvoice }) => stripeInvoice?.stripeInvoiceId)).toContain(invoice!.stripeInvoiceId);
});

it('counts as income what the club received: card payments without fees, and no credits', async () => {
  const { ask, charge, id, findProduct, world } = await setUp();
  empty(world);
  const card = { number: '4242424242424242', expMonth: 3, expYear: 2040, cvc: '123' };
  ownWallet({ world, userId: id('Wren Ito') } as Session).addCard(providerOf(world).saveCard(card));
  const [bottle, hoodie] = [await findProduct('Water bottle'), await findProduct('Club hoodie')];
  const bought = [bottle, hoodie, bottle, bottle].map((product) => charge(product, 'Wren Ito'));
  const [first, second, third, fourth] = (await Promise.all(bought)).map(one) as [
    ...[Invoice, Invoice, Invoice, Invoice],
  ];
  const ids = [first, second].map(({ stripeInvoiceId }) => stripeInvoiceId);
  const { paymentsMade = [] } = await ask('Wren Ito', 'makePayments', {
    stripeInvoiceIds: ids,
    livemode: true,
  });
  const byCard = first.amount + second.amount;
  // 1.5 per cent of each payment, and 20p once.
  const fees = paymentsMade.map(({ stripeFee = 0 }) => stripeFee);
  expect(fees[1]).toBeCloseTo(second.amount * 0.015, 2);
  expect(fees[0]).toBeCloseTo(first.amount * 0.015 + 0.2, 2);
  expect(paymentsMade.map(({ clubIncome = 0 }, at) => sumAmounts([clubIncome, fees[at] ?? 0]))).toEqual([
    first.amount,
    second.amount,
  ]);

  const cash = { amount: third.amount, amountCash: third.amount - 1, notes: '' };
  await ask(treasurer, 'editInvoice', { stripeInvoiceId: third.stripeInvoiceId, ...cash });
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId: third.stripeInvoiceId, collectorId: 0 });
  const { stripeInvoiceId, amount } = fourth;
  const waived = { stripeInvoiceId, existingStripeInvoiceId: -1, amount, clubIncome: -1, notes: '' };
  await ask(treasurer, 'recordPartPayment', waived);
  const { invoiceOverview } = await ask(administrator, 'clubOverview', {});
  expect(invoiceOverview.at(-1)?.income).toBe(byCard + third.amount - 1);
});

it('charges an invoice again that was made free or credited by mistake', async () => {
  const { ask, charge, findProduct } = await setUp();
  const { stripeInvoiceId } = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
  const edit = async (amount: number) => {
    const wish = { stripeInvoiceId, amount, amountCash: amount, notes: '' };
    return (await ask(treasurer, 'editInvoice', wish)).updatedInvoice;
  };
  expect(await edit(0)).toMatchObject({ paymentType: 'CREDIT', paidTimestamp: expect.any(Number) });
  expect(await edit(30)).toMatchObject({ amount: 30, paymentType: null, paidTimestamp: -1 });
  const credit = { existingStripeInvoiceId: -1, amount: 30, clubIncome: -1, notes: 'Helped' };
  await ask(treasurer, 'recordPartPayment', { stripeInvoiceId, ...credit });
  await expect(edit(20)).rejects.toThrow('already been paid');
  const { stripeInvoice } = await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  expect(stripeInvoice).toMatchObject({ amount: 30, paymentType: null, paidTimestamp: -1 });
});

it('charges items that can only be paid in cash, and counts the payment however it arrives', async () => {
  const { ask, charge, id, findProduct, world } = await setUp();
  empty(world);
  const { stripeInvoiceId } = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
  await ask(treasurer, 'editInvoice', { stripeInvoiceId, amount: 0, amountCash: 20, notes: '' });
  const credit = { stripeInvoiceId, existingStripeInvoiceId: -1, clubIncome: -1, notes: 'Helped out' };
  await ask(treasurer, 'recordPartPayment', { ...credit, amount: 5 });
  const mail = { templateId: Environment.paymentOverdueTemplate, name: '', email: '', dataMap: {} };
  await ask(treasurer, 'cmSmartEmail', { ...mail, targetUserAccountId: id('Wren Ito') });
  expect(world.outbox.letters.at(-1)?.text).toMatch(/: £15\.00, due[^]*pay the club directly/);
  const { stripeInvoice } = await ask(treasurer, 'paidByBACS', { stripeInvoiceId, collectorId: 0 });
  expect(stripeInvoice.clubIncome).toBe(15);
});

it('sends a child’s payment reminder to both parents, although the app only names the first one', async () => {
  const { ask, charge, id, findProduct, world } = await setUp();
  const sami = world.membership('saltmarsh', id('Sami Haddad'))!;
  sami.namedGuardianIds = [...sami.guardianIds, id('Wren Ito')];
  await charge(await findProduct('Water bottle'), 'Sami Haddad', { by: treasurer });
  const [noor, wren] = ['Noor Haddad', 'Wren Ito'].map((name) => world.personNamed(name).email);
  world.outbox.letters.length = 0;
  await ask(treasurer, 'cmSmartEmail', {
    templateId: Environment.paymentOverdueTemplate,
    name: '',
    email: noor!,
    targetUserAccountId: sami.userAccountId,
    dataMap: {},
  });
  expect(world.outbox.letters.map(({ to }) => to).sort()).toEqual([noor, wren].sort());
});

it('reminds parents of their own and their children’s payments, whoever was charged', async () => {
  const { ask, charge, id, findProduct, world } = await setUp();
  empty(world);
  const remind = (name: string) =>
    ask(treasurer, 'cmSmartEmail', {
      templateId: Environment.paymentOverdueTemplate,
      name: '',
      email: 'noor@club.example',
      targetUserAccountId: id(name),
      dataMap: {},
    });
  await expect(remind('Sami Haddad')).rejects.toThrow('nothing to pay');
  const bottle = await findProduct('Water bottle');
  await charge(bottle, 'Sami Haddad', { by: treasurer });
  await remind('Noor Haddad');
  expect(world.outbox.letters.at(-1)?.text).toContain('Water bottle, Sami Haddad: £');
  empty(world);
  const item = { userAccountId: id('Sami Haddad'), notes: '' };
  await ask(treasurer, 'createInvoices', {
    targetUserAccountId: id('Noor Haddad'),
    eventFixtureId: -1,
    description: 'Test',
    paymentDueDate: -1,
    invoiceItems: [{ ...item, stripeInvoiceProductId: bottle.currentStripeInvoiceProductId }],
    livemode: true,
  });
  await remind('Sami Haddad');
  expect(world.outbox.letters.at(-1)?.text).toContain('You still have to pay for Sami Haddad');
  // A treasurer who opens the child’s page sees the same.
  const due = { targetUserAccountId: id('Sami Haddad'), livemode: true };
  expect((await ask(treasurer, 'getPaymentsDue', due)).paymentsDue).toHaveLength(1);

  // Nobody is reminded of a payment that the club allows them to defer.
  const ticket = one(await charge(await findProduct('Winter ball ticket'), 'Wren Ito', { by: treasurer }));
  const putOff = { goCardlessStatus: 'DEFERRED', deferred: Date.now(), overdueScanned: 0 };
  ledgerOf(world)('saltmarsh').saveProgress(ticket.stripeInvoiceId, putOff);
  await expect(remind('Wren Ito')).rejects.toThrow('nothing to pay');
});

it('calculates the tax from the cash price, and restores it if the cash payment is undone', async () => {
  const { ask, charge, save } = await setUp();
  const price = { cost: 12, costCash: 6, vat: 0.2 };
  const scarf = await save({ title: 'Scarf', stripeProductTypeId: ProductType.Merchandise, ...price });
  const { stripeInvoiceId } = one(await charge(scarf, 'Wren Ito'));
  const { markedPaid } = await ask(treasurer, 'markCashPayment', { stripeInvoiceId, collectorId: 0 });
  const { stripeInvoice } = await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  expect([markedPaid.amountVat, stripeInvoice.amountVat]).toEqual([1, 2]);
});

it('moves the tax together with the money', async () => {
  const { ask, charge, save, world } = await setUp();
  const price = { cost: 12, costCash: 12, vat: 0.2 };
  const scarf = await save({ title: 'Scarf', stripeProductTypeId: ProductType.Merchandise, ...price });
  const [from, to] = [one(await charge(scarf, 'Wren Ito')), one(await charge(scarf, 'Wren Ito'))];
  const { stripeInvoiceId } = to;
  const existingStripeInvoiceId = from.stripeInvoiceId;
  await ask(treasurer, 'paidByBACS', { stripeInvoiceId: existingStripeInvoiceId, collectorId: 0 });
  const move = { stripeInvoiceId, existingStripeInvoiceId, amount: -1, clubIncome: -1, notes: 'Moved' };
  await ask(treasurer, 'recordPartPayment', move);
  const tax = () => ledgerOf(world)('saltmarsh').getInvoice(existingStripeInvoiceId).amountVat;
  expect(tax()).toBe(0);
  await ask(treasurer, 'clearPaymentData', { stripeInvoiceId });
  expect(tax()).toBe(2);
});

it('shows a team what its members paid for a section’s event, without credited invoices', async () => {
  const { ask, clubSeasonId, id, findProduct, world } = await setUp();
  empty(world);
  const quiz = [...calendarOf(world, 'saltmarsh').events.values()].find(({ title }) => /Quiz/.test(title))!;
  const ticket = (await findProduct('Social evening')).currentStripeInvoiceProductId;
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
  const players = world
    .members('saltmarsh')
    .filter(({ roles, waiting }) => !waiting && roles.some(({ teamId }) => teamId === team.teamId))
    .slice(0, 3);
  const invoices: Invoice[] = [];
  for (const { userAccountId } of players) {
    const { stripeInvoices } = await ask(treasurer, 'createInvoices', {
      targetUserAccountId: userAccountId,
      eventFixtureId: quiz.eventFixtureId,
      description: 'Quiz',
      paymentDueDate: -1,
      livemode: true,
      invoiceItems: [{ stripeInvoiceProductId: ticket, userAccountId, notes: '' }],
    });
    invoices.push(one(stripeInvoices));
  }
  const [paid, waived, owed] = invoices as [Invoice, Invoice, Invoice];
  await ask(treasurer, 'paidByBACS', { stripeInvoiceId: paid.stripeInvoiceId, collectorId: id(treasurer) });
  await ask(treasurer, 'recordPartPayment', {
    stripeInvoiceId: waived.stripeInvoiceId,
    existingStripeInvoiceId: -1,
    amount: waived.amount,
    clubIncome: -1,
    notes: 'Helps at the bar',
  });
  const summary = async (contactLabelId: number) =>
    (
      await ask(treasurer, 'managerTicketSummary', {
        clubSeasonId,
        limit: -1,
        getLite: true,
        contactLabelIds: [contactLabelId],
        eventType: 'Social',
      })
    ).summary;
  const sums = {
    totalInvoiced: paid.amount + owed.amount,
    totalPaid: paid.amount,
    totalAuthed: paid.amount,
    totalUnAuthed: owed.amount,
    totalOwing: owed.amount,
    spacesTaken: 2,
  };
  expect(await summary(team.teamId)).toMatchObject([{ ...sums, contactLabel: { name: 'Women’s 2nds' } }]);
  const other = world.teamsOf('saltmarsh').find(({ name }) => name === 'Men’s 1sts')!;
  expect(await summary(other.teamId)).toEqual([]);
  const [row] = (await summary(quiz.contactLabelIds[0]!)) ?? [];
  expect(row).toMatchObject(sums);
  expect(row?.event.spacesTaken).toBe(2);

  // The team’s manager can also see who has paid, although others manage the event.
  const known = async (by: string) => {
    const asked = { eventFixtureId: quiz.eventFixtureId, refresh: true };
    const { summary: all } = await ask(by, 'getEventInvoiceSummary', asked);
    return all.flatMap(({ paidInvoices, owingInvoices }) => [...paidInvoices, ...owingInvoices]).length;
  };
  expect([await known('Maëlle Kowalczyk'), await known('Tomasz Quill')]).toEqual([3, 0]);
});

it('charges everyone at a match only once, at the same rate as last time', async () => {
  const { world, ask, findProduct, clubSeasonId } = await setUp();
  const calendar = calendarOf(world, 'saltmarsh');
  const match = [...calendar.events.values()]
    .filter(({ eventType, startDate }) => eventType === 'Fixture' && startDate < Date.now())
    .pop()!;
  const { eventFixtureId } = match;
  const fee = await findProduct('Match fee');
  const predict = async () => {
    const { predictedProducts } = await ask(administrator, 'getPredictedMatchFeeProducts', {
      eventFixtureId,
      clubSeasonId,
      baseStripeInvoiceProductId: fee.currentStripeInvoiceProductId,
    });
    return predictedProducts;
  };
  const before = await predict();
  const costs = new Set(Object.values(before).map(({ cost }) => cost));
  expect(costs).toEqual(new Set([8, 4]));
  // A reduced price bought for someone else does not change the buyer’s own rate.
  const [payer, other] = Object.keys(before)
    .filter((userAccountId) => before[userAccountId]?.cost === 8)
    .map(Number) as [number, number];
  const student = fee.concessionaryProducts[0]!.currentStripeInvoiceProductId;
  const buy = (targetUserAccountId: number, userAccountId: number, stripeInvoiceProductId: number) =>
    ask(treasurer, 'createInvoices', {
      targetUserAccountId,
      eventFixtureId: -1,
      description: '',
      paymentDueDate: -1,
      livemode: true,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }],
    });
  await buy(payer, other, student);
  const predictedProducts = await predict();
  expect([payer, other].map((id) => predictedProducts[id]?.cost)).toEqual([8, 4]);
  // A former student pays the full price, even if another product showed the change.
  await buy(other, other, (await findProduct('Adult membership')).currentStripeInvoiceProductId);
  expect((await predict())[other]?.cost).toBe(8);
  const confirmFeesJson = Object.entries(predictedProducts)
    .slice(0, 4)
    .map(([userAccountId, price]) => ({
      userAccountId: Number(userAccountId),
      stripeInvoiceProductId: price.currentStripeInvoiceProductId,
    }));
  const confirm = () =>
    ask(administrator, 'confirmMatchFees', {
      eventFixtureId,
      clubSeasonId,
      confirmFeesJson,
      sendNotifications: false,
      livemode: true,
    });
  const ids = ({ stripeInvoices }: { stripeInvoices: Invoice[] }) =>
    stripeInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
  expect(ids(await confirm())).toEqual(ids(await confirm()));
  const range = { startDate: match.startDate, endDate: match.startDate, clubSeasonId };
  const row = async () =>
    (await ask(treasurer, 'treasurerMatchFeeSummary', range)).summary?.find(
      ({ event }) => event.eventFixtureId === eventFixtureId,
    );
  const fees = (await confirm()).stripeInvoices;
  const totalInvoiced = sumAmounts(fees.map(({ amount }) => amount));
  const sums = { totalInvoiced, totalOwing: totalInvoiced, totalPaid: 0, finesTotal: 0 };
  expect(await row()).toMatchObject(sums);

  // Nobody is asked again while a bank is processing the payment.
  const { stripeInvoiceId, userAccountId: paying } = fees[0]!;
  expect((await row())?.owingUserAccountIds).toContain(paying);
  ledgerOf(world)('saltmarsh').startDirectDebit(stripeInvoiceId, 1, paying);
  expect((await row())?.owingUserAccountIds).not.toContain(paying);

  // Someone cancelled the match while the list of its players was open.
  calendar.events.set(eventFixtureId, { ...match, cancelledDate: Date.now() });
  await expect(confirm()).rejects.toThrow('The event was cancelled');
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = fee;
  const late = ask(treasurer, 'createInvoices', {
    targetUserAccountId: other,
    eventFixtureId,
    description: '',
    paymentDueDate: -1,
    livemode: true,
    invoiceItems: [{ stripeInvoiceProductId, userAccountId: other, notes: '' }],
  });
  await expect(late).rejects.toThrow('The event was cancelled');
});

it('charges nobody at a training session if one of the people can’t be charged', async () => {
  const { world, ask, id, findProduct, clubSeasonId } = await setUp();
  const calendar = calendarOf(world, 'saltmarsh');
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!.teamId;
  const training = [...calendar.events.values()].find(
    ({ eventType, contactLabelIds }) => eventType === 'Training' && contactLabelIds.includes(otters),
  )!;
  const { eventFixtureId } = training;
  const people = [id('Sami Haddad'), id('Wren Ito')];
  const places = calendar.inviteesOf(training);
  for (const userAccountId of people) {
    places.set(userAccountId, { ...places.values().next().value!, userAccountId });
  }
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Training session');
  const fees = ask(coach, 'confirmFees', {
    eventFixtureId,
    clubSeasonId,
    sendNotifications: false,
    livemode: true,
    confirmFeesJson: people.map((userAccountId) => ({ userAccountId, stripeInvoiceProductId })),
  });
  await expect(fees).rejects.toThrow('isn’t sold at this event');
  expect(ledgerOf(world)('saltmarsh').findInvoices((bill) => bill.eventFixtureId === eventFixtureId)).toEqual(
    [],
  );
});

it('completes all of a treasurer’s request or none of it', async () => {
  const { ask, clubSeasonId, id, findProduct, products, save, world } = await setUp();
  const scarf = { title: 'Scarf', stripeProductTypeId: ProductType.Merchandise, cost: 5 };
  const mark = (stripeProductIds: number[], isDeleted: boolean) =>
    ask(treasurer, 'markProductsDeletedField', { stripeProductIds, delete: isDeleted });
  const gone = [await save({ ...scarf, title: 'Cap' }), await save(scarf)].map((one) => one.stripeProductId);
  await mark(gone, true);
  const { stripeProductId: other } = await save(scarf);
  await expect(mark(gone, false)).rejects.toThrow('has this title');
  await mark([other], true);
  await expect(mark([...gone, other], false)).rejects.toThrow('has this title');
  expect((await products()).map(({ title }) => title)).not.toContain('Cap');
  await mark(gone, false);

  empty(world);
  const [adult, junior] = [await findProduct('Adult membership'), await findProduct('Junior membership')];
  await mark([junior.stripeProductId], true);
  const confirmMembershipJson = [adult, junior].map((product, at) => ({
    userAccountId: id(['Wren Ito', 'Noor Haddad'][at]!),
    stripeInvoiceProductId: product.currentStripeInvoiceProductId,
  }));
  const wish = { confirmMembershipJson, clubSeasonId, notifyUser: false, livemode: true };
  await expect(ask(treasurer, 'confirmMembership', wish)).rejects.toThrow('isn’t on sale');
  expect(ledgerOf(world)('saltmarsh').findInvoices()).toEqual([]);
});

it('keeps another treasurer’s changes to a group of products', async () => {
  const { ask, clubSeasonId, products } = await setUp();
  const [one, two, three] = (await products()).map(({ stripeProductId }) => ({
    stripeProductId,
    groupDisplayName: '',
  }));
  const save = async (by: string, productGroup: ProductGroup, before?: ProductGroup) =>
    (await ask(by, 'saveProductGroup', { productGroup, ...(before && { before }) })).productGroup;
  const fresh = { productGroupId: -1, clubSeasonId, heading: 'Kit', description: '', linkedProducts: [one!] };
  const opened = await save(treasurer, fresh);
  await save(treasurer, { ...opened, linkedProducts: [one!, two!] }, opened);
  const theirs = { ...opened, heading: 'All kit', linkedProducts: [one!, three!] };
  const { heading, linkedProducts } = await save(administrator, theirs, opened);
  expect(heading).toBe('All kit');
  expect(new Set(linkedProducts)).toEqual(new Set([one, two, three]));
});

it('returns the membership invoices that changed since a given time, including deleted ones', async () => {
  const { ask, clubSeasonId } = await setUp();
  const filter = { clubSeasonId, invoiceSearchField: 'created' };
  const report = async (name: string, syncTimestamp?: number) =>
    (await ask(name, 'getMembershipInvoiceReport', { ...filter, syncTimestamp })).stripeInvoices;
  const all = await report(treasurer);
  expect(all.length).toBeGreaterThan(50);
  expect((await report('Wren Ito')).length).toBe(1);
  const [owing] = all.filter((invoice) => invoice.paidTimestamp === -1 && !invoice.goCardlessStatus);
  const now = Date.now();
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId: owing!.stripeInvoiceId });
  expect(await report(treasurer, now)).toMatchObject([{ stripeInvoiceId: owing!.stripeInvoiceId }]);
  expect(await report(treasurer)).toHaveLength(all.length - 1);
});

it('hides the club’s payments from an administrator without access to them', async () => {
  const { ask, clubSeasonId, id, world } = await setUp();
  const filter = { clubSeasonId, invoiceSearchField: 'created' };
  const payers = async () => {
    const { stripeInvoices } = await ask(administrator, 'getMembershipInvoiceReport', filter);
    return [...new Set(stripeInvoices.map(({ userAccountId }) => userAccountId))];
  };
  expect((await payers()).length).toBeGreaterThan(5);
  Object.assign(world.membership('saltmarsh', id(administrator))!, { noPayments: true, roles: [] });
  expect(await payers()).toEqual([id(administrator)]);
  await expect(ask(administrator, 'invoiceReport', {})).rejects.toThrow('Only treasurers');

  // They can still see the payments of a team that they manage.
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const season = { clubSeasonId, limit: -1, getLite: true } as const;
  const fees = { ...season, contactLabelIds: [otters.teamId] };
  await expect(ask(administrator, 'managerMatchFeeSummary', fees)).rejects.toThrow('Only managers');
  world.assignToTeam(world.membership('saltmarsh', id(administrator))!, otters.teamId, 'Manager');
  expect((await ask(administrator, 'managerMatchFeeSummary', fees)).summary).toBeTruthy();
  expect((await payers()).length).toBeGreaterThan(5);
});

it('shows a section’s treasurer only the invoices of its members', async () => {
  const { ask, clubSeasonId, id, findProduct, world } = await setUp();
  const report = async (name: string) => (await ask(name, 'invoiceReport', {})).stripeInvoices;
  await expect(report('Wren Ito')).rejects.toThrow('Only treasurers');
  const juniors = world.teamsOf('saltmarsh').find(({ name }) => name === 'Juniors')!;
  world.assignToTeam(world.membership('saltmarsh', id('Wren Ito'))!, juniors.teamId, 'Treasurer' as 'Member');
  const [shown, all] = [await report('Wren Ito'), await report(treasurer)];
  expect(shown.length).toBeGreaterThan(0);
  expect(shown.length).toBeLessThan(all.length);
  const isJunior = ({ userAccountId }: Invoice) =>
    world.membership('saltmarsh', userAccountId)?.roles.some(({ teamId }) => {
      const team = world.teams.get(teamId);
      return teamId === juniors.teamId || team?.parentId === juniors.teamId;
    });
  expect(shown.every(isJunior)).toBe(true);
  // What a mother owes to the women’s team does not concern the juniors.
  expect(all.some(({ userAccountId }) => userAccountId === id('Noor Haddad'))).toBe(true);
  expect(shown.some(({ userAccountId }) => userAccountId === id('Noor Haddad'))).toBe(false);
  const filter = { clubSeasonId: -1, startDate: -1, endDate: -1 };
  await expect(ask('Wren Ito', 'treasurerMatchFeeSummary', filter)).resolves.toBeTruthy();

  // Her partial payment for her son belongs to the juniors, even if the rest is deleted.
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Club hoodie');
  const { stripeInvoices } = await ask(treasurer, 'createInvoices', {
    targetUserAccountId: id('Noor Haddad'),
    eventFixtureId: -1,
    description: '',
    paymentDueDate: -1,
    invoiceItems: [{ stripeInvoiceProductId, userAccountId: id('Sami Haddad'), notes: '' }],
    livemode: true,
  });
  const { stripeInvoiceId } = one(stripeInvoices);
  const fees = async () => (await ask('Wren Ito', 'getOutstandingFees', { clubSeasonId })).paid;
  const before = await fees();
  const cash = { stripeInvoiceId, existingStripeInvoiceId: -1, amount: 12, clubIncome: 12, notes: 'In cash' };
  await ask(treasurer, 'recordPartPayment', cash);
  await ask(treasurer, 'deleteStripeInvoice', { stripeInvoiceId });
  expect(await report('Wren Ito')).toContainEqual(expect.objectContaining({ clubIncome: 12 }));
  expect(await fees()).toBeCloseTo(before + 12);
});

it('tells charged members the amount, and writes to the parents of a child', async () => {
  const { world, ask, id, clubSeasonId, save } = await setUp();
  const plan = { cost: 16.66, instalmentCount: 3, instalmentCost: 16.67, instalmentPeriod: 1 };
  const made = await save({
    title: 'Summer membership',
    stripeProductTypeId: ProductType.Membership,
    ...plan,
  });
  const { stripeInvoices } = await ask(treasurer, 'createInvoices', {
    targetUserAccountId: id('Sami Haddad'),
    eventFixtureId: -1,
    description: 'Membership',
    paymentDueDate: Date.UTC(2031, 4, 2, 12),
    sendNotification: true,
    livemode: true,
    invoiceItems: [
      {
        userAccountId: id('Sami Haddad'),
        notes: '',
        stripeInvoiceProductId: made.currentStripeInvoiceProductId,
      },
    ],
  });
  expect(stripeInvoices[0]).toMatchObject({ clubSeasonId });
  const letter = world.outbox.letters.at(-1);
  expect(letter).toMatchObject({ to: 'noor@club.example', subject: 'Saltmarsh Athletic: Summer membership' });
  expect(letter?.text).toContain('for Sami Haddad');
  expect(letter?.text).toContain('£50.00 in 3 instalments. The first one, £16.66, is due on 2 May 2031.');
  const news = notificationsOf(world).visibleFor(id('Noor Haddad')).at(-1);
  const about = { contentType: 'StripeInvoice', dependants: [id('Sami Haddad')] };
  expect(news).toMatchObject({ ...about, viewedMillis: '' });
  // The notification follows the amount, and is marked as read after the payment.
  const { stripeInvoiceId = 0 } = stripeInvoices[0] ?? {};
  await ask(treasurer, 'editInvoice', { stripeInvoiceId, amount: 12, amountCash: 12, notes: '' });
  expect(news?.stripeInvoice?.amount).toBe(12);
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId, collectorId: 0 });
  expect(news?.viewedMillis).toBeTruthy();
});

it('lets treasurers remind members of payments, but not other members', async () => {
  const { ask, id } = await setUp();
  const userAccountIds = ['Noor Haddad', 'Jó Baptista', 'Mateusz Łuczak'].map(id);
  const fields = {
    userAccountIds,
    message: 'You still owe something',
    targetUrl: '',
    showNotification: true,
  };
  await expect(ask(treasurer, 'sendNotification', fields)).resolves.toEqual({ sent: 3 });
  await expect(ask('Wren Ito', 'sendNotification', fields)).rejects.toThrow('Only managers');
});

it('moves the dates of products to the next season', async () => {
  const { ask, save, products, clubSeasonId } = await setUp();
  const { clubSeason } = await ask(treasurer, 'latestClubSeason', {});
  const { startTimestamp } = clubSeason!;
  const dayOf = (time: number | undefined) => new Date(time ?? 0).toLocaleDateString('en-GB');
  const later = (time: number) => {
    const date = new Date(time);
    return date.setFullYear(date.getFullYear() + 1);
  };
  const due = [10, 100, 190].map((days) => startTimestamp + days * DAY_MS);
  await save({
    title: 'In three parts',
    stripeProductTypeId: ProductType.Membership,
    instalmentCount: 3,
    cost: 10,
    instalmentCost: 10,
    availableUntilTimestamp: due[0],
    displayOptions: { fixedInstalmentDates: due },
  });
  const fields = { endDate: -1, live: true, description: '', clubSeasonId: -1 };
  const next = await ask(treasurer, 'createClubSeason', { ...fields, startDate: later(startTimestamp) });
  const { clubSeasonId: id } = next.clubSeason;
  await ask(treasurer, 'copySeasonProducts', { oldClubSeasonId: clubSeasonId, clubSeasonId: id });
  const copy = (await products(id)).find(({ title }) => title === 'In three parts');
  expect(copy?.displayOptions?.fixedInstalmentDates?.map(dayOf)).toEqual(due.map(later).map(dayOf));
  expect(dayOf(copy?.availableUntilTimestamp)).toBe(dayOf(later(due[0]!)));
  expect(copy?.availableFromTimestamp).toBe(-1);
});

it('gives a newly required membership the same due date as the others', async () => {
  const { ask, save, clubSeasonId } = await setUp();
  const requiredDueDate = Date.UTC(2031, 0, 31);
  await ask(treasurer, 'setRequiredProductType', { clubSeasonId, requiredDueDate });
  const student = { title: 'Student membership', stripeProductTypeId: ProductType.Membership, cost: 40 };
  expect(await save({ ...student, requiredByTeams: true })).toMatchObject({ requiredDueDate });
});

it('names a season after the year in the club’s own time zone', async () => {
  const { ask, world } = await setUp();
  world.clubs.get('saltmarsh')!.timezone = 'Europe/Madrid';
  const [startDate, endDate] = ['2031-01-01T00:00+01:00', '2031-12-31T23:59+01:00'].map(Date.parse);
  const season = { startDate: startDate!, endDate: endDate!, live: false, description: '', clubSeasonId: -1 };
  expect((await ask(treasurer, 'createClubSeason', season)).clubSeason.title).toBe('2031');
});

it('stays in the current season, even if the next one is already visible', async () => {
  const { ask, charge, clubSeasonId, world, id, findProduct } = await setUp();
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Winter ball ticket');
  const pass = await findProduct('10-session training pass');
  const { endTimestamp } = (await ask(treasurer, 'latestClubSeason', {})).clubSeason!;
  const fields = { endDate: -1, live: true, description: '', clubSeasonId: -1 };
  const next = await ask(treasurer, 'createClubSeason', { ...fields, startDate: endTimestamp + 1 });
  const latest = async () => (await ask('Wren Ito', 'latestClubSeason', {})).clubSeason?.clubSeasonId;
  expect(await latest()).toBe(clubSeasonId);
  const change = { oldClubSeasonId: clubSeasonId, clubSeasonId: next.clubSeason.clubSeasonId, copy: false };
  await ask(treasurer, 'archiveSeason', change);
  expect(await latest()).toBe(next.clubSeason.clubSeasonId);

  // An event in the new season still sells its existing ticket.
  const events = [...calendarOf(world, 'saltmarsh').events.values()];
  const { eventFixtureId } = events.find(({ title }) => title === 'Winter ball')!;
  const buy = (at: number) =>
    ask('Wren Ito', 'createInvoices', {
      targetUserAccountId: id('Wren Ito'),
      eventFixtureId: at,
      description: '',
      paymentDueDate: -1,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId: -1, notes: 'A guest' }],
      livemode: true,
    });
  expect((await buy(eventFixtureId)).stripeInvoices).toHaveLength(1);
  await expect(buy(-1)).rejects.toThrow('isn’t on sale');
  const { events: all } = calendarOf(world, 'saltmarsh');
  const orderPass = () => charge(pass, 'Wren Ito');
  await expect(orderPass()).rejects.toThrow('isn’t on sale');
  all.set(eventFixtureId, { ...all.get(eventFixtureId)!, stripeProductIds: [pass.stripeProductId] });
  expect(await orderPass()).toHaveLength(1);

  const credit = { stripeInvoiceId: -1, existingStripeInvoiceId: -1, clubIncome: -1, amount: 5, notes: '' };
  const given = await ask(treasurer, 'recordPartPayment', { ...credit, targetUserAccountId: id('Wren Ito') });
  expect(given.stripeInvoice.clubSeasonId).toBe(next.clubSeason.clubSeasonId);
});

it.each([true, false])('sells the next season’s prices at that season’s events', async (isCopiedAtOnce) => {
  const { ask, charge, clubSeasonId, world, findProduct, products, save } = await setUp();
  const [{ stripeProductId }, ball] = [
    await findProduct('10-session training pass'),
    await findProduct('Winter ball ticket'),
  ];
  const { events } = calendarOf(world, 'saltmarsh');
  const startDate = Date.now() + 10 * DAY_MS;
  // The season begins before its passes are due.
  const pass = await save({ stripeProductId, paymentDueDateTimestamp: startDate });
  const ids = [pass, ball].map(({ stripeProductId }) => stripeProductId);
  const [before, after, charged] = [...events.values()].slice(0, 3);
  events.set(before!.eventFixtureId, { ...before!, stripeProductIds: ids, startDate: startDate - 1 });
  events.set(after!.eventFixtureId, { ...after!, stripeProductIds: ids, startDate });
  events.set(charged!.eventFixtureId, { ...charged!, stripeProductIds: ids, startDate, feesConfirmed: 9 });
  const season = { clubSeasonId: -1, startDate, endDate: -1, live: false, description: '' };
  const next = (await ask(treasurer, 'createClubSeason', season)).clubSeason.clubSeasonId;
  const change = { oldClubSeasonId: clubSeasonId, clubSeasonId: next };
  await ask(treasurer, 'archiveSeason', { ...change, copy: isCopiedAtOnce });
  if (!isCopiedAtOnce) {
    await ask(treasurer, 'copySeasonProducts', change);
  }

  const sold = (event = before) => events.get(event!.eventFixtureId)?.stripeProductIds;
  expect([sold(before), sold(charged)]).toEqual([ids, ids]);
  const copies = [pass, ball].map(async ({ title }) =>
    (await products(next)).find((product) => product.title === title),
  );
  const [newPass, newBall] = await Promise.all(copies);
  // Members with the old pass don’t need a new one.
  expect(sold(after)).toEqual([newPass!.stripeProductId, pass.stripeProductId, newBall!.stripeProductId]);
  expect(await charge(newPass!, 'Wren Ito')).toHaveLength(1);
  events.delete(before!.eventFixtureId);
  events.delete(charged!.eventFixtureId);
  for (const event of [...events.values()].filter((one) => one !== events.get(after!.eventFixtureId))) {
    events.set(event.eventFixtureId, { ...event, stripeProductIds: [] });
  }
  await expect(charge(pass, 'Wren Ito')).rejects.toThrow('isn’t on sale');
});

it.each<[string, Partial<SentProduct>, days: number, isCharged: boolean, stays: boolean]>([
  ['is on sale now', { availableFromTimestamp: -10, availableUntilTimestamp: 9 }, 15, false, true],
  ['is due before it', { paymentDueDateTimestamp: 12 }, 15, false, true],
  ['was due a week later in the last season', { paymentDueDateTimestamp: -70 }, 15, false, false],
  ['somebody was charged for', {}, 15, true, true],
  ['nobody was charged for', {}, 15, false, false],
])(
  'decides whether an event in the next season keeps a ticket that %s: %j',
  async (_, days, ahead, isCharged, stays) => {
    const { ask, clubSeasonId, id, save, world } = await setUp();
    empty(world);
    const at = (day: number) => Date.now() + day * DAY_MS;
    const times = Object.fromEntries(Object.entries(days).map(([key, day]) => [key, at(Number(day))]));
    const kind = { title: 'Dance', stripeProductTypeId: ProductType.Ticket, cost: 10, costCash: 10 };
    const ticket = await save(kind);
    const { events } = calendarOf(world, 'saltmarsh');
    const social = [...events.values()].find(({ eventType }) => eventType === 'Social')!;
    const { eventFixtureId } = social;
    const stripeProductIds = [ticket.stripeProductId];
    events.set(eventFixtureId, { ...social, startDate: at(ahead), stripeProductIds });
    const item = {
      stripeInvoiceProductId: ticket.currentStripeInvoiceProductId,
      userAccountId: -1,
      notes: 'A',
    };
    const wish = { targetUserAccountId: id('Wren Ito'), eventFixtureId, invoiceItems: [item] };
    if (isCharged) {
      await ask('Wren Ito', 'createInvoices', completeRequest('createInvoices', wish));
    }
    await save({ ...kind, ...times, stripeProductId: ticket.stripeProductId });
    const season = { clubSeasonId: -1, startDate: at(10), endDate: -1, live: false, description: '' };
    const next = (await ask(treasurer, 'createClubSeason', season)).clubSeason.clubSeasonId;
    await ask(treasurer, 'archiveSeason', { oldClubSeasonId: clubSeasonId, clubSeasonId: next, copy: true });
    const isSame = events.get(eventFixtureId)?.stripeProductIds?.includes(ticket.stripeProductId);
    expect(isSame).toBe(stays);
  },
);

it('keeps a member’s student rate for matches after other reductions, and ends it with a full membership', async () => {
  const { ask, charge, id, findProduct, save, world } = await setUp();
  const [fee, hoodie] = [await findProduct('Match fee'), await findProduct('Club hoodie')];
  const [student, small] = [fee, hoodie].map((product) => product.concessionaryProducts[0]!);
  const calendar = calendarOf(world, 'saltmarsh');
  const wren = id('Wren Ito');
  const match = [...calendar.events.values()].find(
    (event) => event.eventType === 'Fixture' && calendar.inviteesOf(event).has(wren),
  )!;
  const proposed = async () => {
    const { predictedProducts } = await ask(administrator, 'getPredictedMatchFeeProducts', {
      eventFixtureId: match.eventFixtureId,
      clubSeasonId: fee.clubSeasonId,
      baseStripeInvoiceProductId: fee.currentStripeInvoiceProductId,
    });
    return predictedProducts[wren]?.stripeProductId;
  };
  for (const price of [student!, small!]) {
    await charge({ ...fee, ...price } as Product, 'Wren Ito', { by: treasurer });
  }
  expect(await proposed()).toBe(student!.stripeProductId);
  // A reduction for a second child does not end the student rate either.
  const membership = { title: 'Juniors', stripeProductTypeId: ProductType.Membership, cost: 90 };
  const prices = [
    { stripeConcessionId: -1, concessionType: 'Second child' },
    { stripeConcessionId: student!.concession.stripeConcessionId, concessionType: 'Student' },
  ];
  const saved = await save(
    membership,
    prices.map((one) => ({ displayname: null, cost: 50, ...one })),
  );
  await charge({ ...fee, ...saved.concessionaryProducts[0] } as Product, 'Wren Ito', { by: treasurer });
  expect(await proposed()).toBe(student!.stripeProductId);
  await charge(saved, 'Wren Ito', { by: treasurer });
  expect(await proposed()).toBe(fee.stripeProductId);
});

it('keeps selling an event’s ticket early in the next season if the new ticket is on sale too late', async () => {
  const { ask, clubSeasonId, save, world } = await setUp();
  empty(world);
  const { events } = calendarOf(world, 'saltmarsh');
  const social = [...events.values()].find(({ eventType }) => eventType === 'Social')!;
  const { seasons } = shopOf(world)('saltmarsh');
  const at = (day: number) => Date.now() + day * DAY_MS;
  seasons.set(clubSeasonId, { ...seasons.get(clubSeasonId)!, startTimestamp: at(-364) });
  const kind = { title: 'Supper', stripeProductTypeId: ProductType.Ticket, cost: 10, costCash: 10 };
  const { stripeProductId } = await save({
    ...kind,
    availableFromTimestamp: at(-300),
    availableUntilTimestamp: -1,
  });
  events.set(social.eventFixtureId, { ...social, startDate: at(35), stripeProductIds: [stripeProductId] });
  const season = { clubSeasonId: -1, startDate: at(1), endDate: -1, live: false, description: '' };
  const { clubSeason } = await ask(treasurer, 'createClubSeason', season);
  const archived = { oldClubSeasonId: clubSeasonId, clubSeasonId: clubSeason.clubSeasonId, copy: true };
  await ask(treasurer, 'archiveSeason', archived);
  expect(events.get(social.eventFixtureId)!.stripeProductIds).toEqual([stripeProductId]);
});

it('lets a mother see and pay what her child owed when the child left the club', async () => {
  const { ask, charge, id, findProduct, world } = await setUp();
  const [noor, sami] = [id('Noor Haddad'), id('Sami Haddad')];
  const [paid] = await charge(await findProduct('Club hoodie'), 'Sami Haddad', { by: treasurer });
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId: paid!.stripeInvoiceId, collectorId: 0 });
  const [owed] = await charge(await findProduct('Water bottle'), 'Sami Haddad', { by: treasurer });
  await ask(administrator, 'deleteContact', { targetUserAccountId: sami });
  const lists = async (by: string, payer = noor) => {
    const who = { userAccountIds: [payer] };
    const { paymentsDue } = await ask(by, 'getPaymentsDue', { ...who, livemode: true });
    const { stripeInvoices } = await ask(by, 'getPaymentHistory', { ...who, productTypeKeys: [] });
    return [paymentsDue, stripeInvoices].map((list) => list.map(({ stripeInvoiceId }) => stripeInvoiceId));
  };
  const [due, history] = await lists('Noor Haddad');
  expect(due).toContain(owed!.stripeInvoiceId);
  expect(history).toContain(paid!.stripeInvoiceId);
  // The app requests the invoice again just before it is paid.
  expect((await lists('Noor Haddad', sami))[0]).toEqual([owed!.stripeInvoiceId]);
  expect(await lists('Wren Ito', sami)).toEqual([[], []]);
  const letter = { templateId: Environment.paymentOverdueTemplate, name: '', email: '', dataMap: {} };
  for (const one of ledgerOf(world)('saltmarsh').findInvoices((each) => each.userAccountId === noor)) {
    ledgerOf(world)('saltmarsh').deleteInvoice(one.stripeInvoiceId, { userId: 0 });
  }
  await ask(
    treasurer,
    'cmSmartEmail',
    completeRequest('cmSmartEmail', { ...letter, targetUserAccountId: noor }),
  );
  expect(world.outbox.letters.at(-1)!.text).toContain('Water bottle, Sami Haddad');
  const told = vi.spyOn(world, 'sendPush');
  await ask(treasurer, 'editInvoice', { ...owed!, amount: 5, amountCash: 5, notes: '' });
  const readers = told.mock.calls.flatMap(([{ method, userIds = [] }]) =>
    method === 'invoicesChanged' ? userIds : [],
  );
  expect(readers).toContain(noor);

  const bottle = { stripeInvoiceIds: [owed!.stripeInvoiceId], livemode: true };
  await expect(ask('Wren Ito', 'makePayments', bottle)).rejects.toThrow('can’t find this payment');
  const card = { number: '4242424242424242', expMonth: 3, expYear: 2040, cvc: '123' };
  ownWallet({ world, userId: noor } as Session).addCard(providerOf(world).saveCard(card));
  expect((await ask('Noor Haddad', 'makePayments', bottle)).paymentsMade).toHaveLength(1);
});

it('keeps the payments of a member who was entered twice', async () => {
  const { ask, charge, findProduct, id, world } = await setUp();
  const { stripeInvoiceId } = one(await charge(await findProduct('Club hoodie'), 'Wren Ito'));
  await ask(treasurer, 'markCashPayment', { stripeInvoiceId, collectorId: id(treasurer) });
  const [targetUserAccountId, sameAs] = [id('Wren Ito'), id('Noor Haddad')];
  const remove = () => ask(administrator, 'deleteContact', { targetUserAccountId, sameAs });
  await expect(remove()).rejects.toThrow('These are two different people');
  const { firstName, lastName, dob } = world.accounts.get(targetUserAccountId)!;
  Object.assign(world.accounts.get(sameAs)!, { firstName, lastName, dob });
  await remove();
  const paid = ledgerOf(world)('saltmarsh').getInvoice(stripeInvoiceId);
  expect([paid.userAccountId, paid.stripeInvoiceItems[0]?.userAccountId]).toEqual([sameAs, sameAs]);
});

it('lets a coach charge a guest only what the event sells, and in a match only fines at the club’s price', async () => {
  const { ask, id, findProduct, world } = await setUp();
  const calendar = calendarOf(world, 'saltmarsh');
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!.teamId;
  const wren = id('Wren Ito');
  const place = calendar
    .inviteesOf([...calendar.events.values()][0]!)
    .values()
    .next().value!;
  const charge = async (eventType: 'Fixture' | 'Training', title: string, amount?: number) => {
    const event = [...calendar.events.values()].find(
      (one) => one.eventType === eventType && one.contactLabelIds.includes(otters),
    )!;
    const { eventFixtureId } = event;
    calendar.inviteesOf(event).set(wren, { ...place, eventFixtureId, userAccountId: wren });
    const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct(title);
    const { stripeInvoices } = await ask(coach, 'createInvoices', {
      targetUserAccountId: wren,
      eventFixtureId,
      description: '',
      paymentDueDate: -1,
      sendNotification: false,
      livemode: true,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId: wren, notes: '', ...(amount && { amount }) }],
    });
    return one(stripeInvoices).amount;
  };
  await expect(charge('Training', 'Red card')).rejects.toThrow('isn’t sold at this event');
  await expect(charge('Fixture', 'Red card', 9999)).rejects.toThrow('the club’s price');
  expect(await charge('Fixture', 'Red card')).toBe(15);

  // The coach can’t avoid this by changing the fine or by charging many fines.
  const ledger = ledgerOf(world)('saltmarsh');
  const { stripeInvoiceId } = ledger
    .findInvoices((bill) => bill.userAccountId === wren && bill.amount === 15)
    .at(-1)!;
  const edit = (amount: number) =>
    ask(coach, 'editInvoice', { stripeInvoiceId, amount, amountCash: amount, notes: '' });
  await expect(edit(9999)).rejects.toThrow('the club’s price');
  await edit(5);
  await edit(15);
  for (let fines = 1; fines < 5; fines++) {
    await charge('Fixture', 'Red card');
  }
  await expect(charge('Fixture', 'Red card')).rejects.toThrow('too many fines');
  // Replacing one of the fines does not count as a sixth.
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = await findProduct('Red card');
  const wish = {
    stripeInvoiceId,
    stripeInvoiceProductId,
    targetUserAccountId: wren,
    livemode: true,
    notifyUser: false,
  };
  const { updatedInvoices } = await ask(coach, 'transferInvoicesProduct', wish);
  expect(updatedInvoices).toMatchObject([{ amount: 15 }]);
});
