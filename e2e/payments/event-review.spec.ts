/*
 * Drives the payments pages as a treasurer and compares what they show with the server's own data.
 * Each test first reads the ledger, the calendar or the events in `server.world` to pick an
 * invoice or event that fits its case, and then opens the matching page by its URL. Three tests
 * look at the review page of one event, the last one at the payments of one member. Where
 * something has to happen behind the page's back, a test changes the ledger or sends a request
 * itself.
 */
import { calendarOf, eventsOf } from '../../apps/server/src/events/state';
import { ledgerOf } from '../../apps/server/src/payments/invoices/ledger';
import { requestSender } from '../../apps/server/src/testing/asking';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('a treasurer sees who still owes money for an event, and records a cash payment', async ({
  page,
  server,
}) => {
  const ledger = ledgerOf(server.world)('saltmarsh');
  // A `paidTimestamp` of -1 marks an open invoice. The check on `eventFixtureId` leaves out
  // invoices without an event, because the URL below needs a real one.
  const owing = ledger.findInvoices((invoice) => invoice.eventFixtureId > 0 && invoice.paidTimestamp === -1);
  const [invoice] = owing;
  if (!invoice) throw new Error('Nobody owes anything');

  const { firstName, lastName } = server.world.accounts.get(invoice.userAccountId)!;
  await page.goto(`/app/teamPayments/md/matchFee/-1/review/${invoice.eventFixtureId}`);
  const review = page.locator('app-event-payments-review');
  const row = review.getByRole('listitem').filter({ hasText: invoice.reference });
  await row.click();
  await page.getByRole('button', { name: 'Paid in cash', exact: true }).click();
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
  // `row` is a locator, so Playwright searches for it again on each use. The same reference first
  // has to vanish from the open payments and then turn up under Collected.
  await expect(row).toBeHidden();
  await expect(review.getByText('in cash').first()).toBeVisible();
  await review.locator('ion-segment-button', { hasText: 'Collected' }).click();
  await expect(row.getByText(`${firstName} ${lastName}`)).toBeVisible();
  expect(server.received('markCashPayment')).toHaveLength(1);
});

test('a treasurer sees at once who gets money back for a cancelled event', async ({ page, server }) => {
  const ledger = ledgerOf(server.world)('saltmarsh');
  const { events } = calendarOf(server.world, 'saltmarsh');
  // The invoice has to be paid and its event still to come, so that cancelling leads to a refund.
  // An event missing from the calendar counts as 0 and never matches.
  const invoice = ledger.findInvoices(
    ({ eventFixtureId, paidTimestamp }) =>
      paidTimestamp > 0 && (events.get(eventFixtureId)?.startDate ?? 0) > Date.now(),
  )[0]!;
  const { eventFixtureId } = invoice;
  await requestSender(server.world)('Gwenllian Prys-Abercrombie', 'cancelEventFixture', { eventFixtureId });
  await page.goto(`/app/teamPayments/md/matchFee/-1/review/${eventFixtureId}`);
  const review = page.locator('app-event-payments-review');
  await expect(review.getByRole('listitem').filter({ hasText: invoice.reference })).toBeVisible();
  await expect(review.getByRole('heading', { name: /^Collected/ })).toBeVisible();
});

test('a treasurer who follows a link to an event without invoices reads so, and gets to the calendar', async ({
  page,
  server,
}) => {
  const ledger = ledgerOf(server.world)('saltmarsh');
  // Paid invoices count too, because the event must have none at all.
  const billed = new Set(ledger.findInvoices(() => true).map(({ eventFixtureId }) => eventFixtureId));
  const free = [...eventsOf(server.world)('saltmarsh').keys()].find((id) => !billed.has(id));
  await page.goto(`/app/teamPayments/md/matchFee/-1/review/${free}`);
  const told = page.getByRole('alertdialog', { name: 'No Invoices Found' });
  await told.getByRole('button').click();
  await expect(page).toHaveURL(/\/app\/events$/);
});

test('a treasurer who marks a payment as not paid learns that a colleague has already done so', async ({
  page,
  server,
}, { project }) => {
  const ledger = ledgerOf(server.world)('saltmarsh');
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  const [invoice] = ledger.findInvoices(
    (one) => one.userAccountId === userAccountId && one.paidTimestamp === -1,
  );
  if (!invoice) throw new Error('Nothing is owed');

  const change = (fields: Partial<typeof invoice>) =>
    ledger.changeInvoice(invoice.stripeInvoiceId, fields, { userId: userAccountId });
  // The invoice must be paid before the page loads, so that it is listed under History.
  change({ paidTimestamp: Date.now(), paymentType: 'CASH' });
  await page.goto(`/app/teamPayments/${project.name === 'wide' ? 'md/' : ''}individuals/-1/${userAccountId}`);
  const payments = page.locator('app-payments-in-contact');
  await payments.locator('ion-segment-button', { hasText: 'History' }).click();
  const paid = payments.locator('app-contact-invoice').filter({ hasText: invoice.reference });
  await paid.getByRole('button', { name: /^More/ }).click();
  await page.getByRole('button', { name: 'Mark as not paid', exact: true }).click();
  // Undoes the payment while the confirmation is already open, so that Confirm comes too late.
  change({ paidTimestamp: -1 });
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
  await expect(page.getByText(/This hasn’t been paid/)).toBeVisible();
  await expect(paid).toBeHidden();
});
