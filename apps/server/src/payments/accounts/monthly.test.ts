import { Environment } from '@common/environment';
import { ProductType } from '@common/product-type';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import { clockOf } from '../../clock';
import { type Named, Session } from '../../handlers';
import { notificationsOf } from '../../newsfeed/notifications';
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
