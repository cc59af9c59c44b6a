import { eventsOf } from '../../apps/server/src/events/state';
import { madeInvoices } from '../../apps/server/src/payments/invoices/made';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });
test.slow();

test('a parent books places for a child and a guest, and pays for them', async ({ page, server }) => {
  const ball = [...eventsOf(server.world)('saltmarsh').values()].find(({ title }) => title === 'Winter ball');
  await page.goto(`/app/events/open/${ball?.eventFixtureId}`);
  const tickets = page.locator('app-ticket-booking');
  await tickets.getByRole('checkbox', { name: 'Sami Haddad', exact: true }).click();
  await tickets.getByRole('button', { name: 'Add Guest', exact: true }).click();
  await tickets.getByRole('textbox', { name: 'Guest 1', exact: true }).fill('Ada Lovelace');
  await tickets.getByRole('button', { name: 'Book £50.00', exact: true }).click();
  await page.getByRole('button', { name: 'By card', exact: true }).click();
  await page.getByRole('button', { name: 'Pay £50.00', exact: true }).click();
  await expect(tickets.getByText('Sami Haddad, Ada Lovelace', { exact: true })).toBeVisible();
  const made = madeInvoices(server.world)('saltmarsh').filter(({ amount }) => amount === 50);
  expect(made.map(({ paidTimestamp }) => paidTimestamp > 0)).toEqual([true]);
});
