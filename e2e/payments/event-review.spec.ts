import { ledgerOf } from '../../apps/server/src/payments/invoices/ledger';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('a treasurer sees who owes for an event, and takes the cash', async ({ page, server }) => {
  const ledger = ledgerOf(server.world)('saltmarsh');
  const owing = ledger.live((invoice) => invoice.eventFixtureId > 0 && invoice.paidTimestamp === -1);
  const [invoice] = owing;
  if (!invoice) throw new Error('Nobody owes anything');
  const { firstName, lastName } = server.world.accounts.get(invoice.userAccountId)!;
  await page.goto(`/app/teamPayments/md/matchFee/-1/review/${invoice.eventFixtureId}`);
  const review = page.locator('app-event-payments-review');
  const row = review.getByRole('listitem').filter({ hasText: invoice.reference });
  await row.click();
  await page.getByRole('button', { name: 'Paid in cash', exact: true }).click();
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
  await expect(row).toBeHidden();
  await expect(review.getByText('in cash').first()).toBeVisible();
  await review.locator('ion-segment-button', { hasText: 'Collected' }).click();
  await expect(row.getByText(`${firstName} ${lastName}`)).toBeVisible();
  expect(server.received('markCashPayment')).toHaveLength(1);
});
