/*
 * Takes clubs that are only just starting through their first steps with payments: the menu for
 * the founder, the first season and products, the first sales, the first fine, and the buttons on
 * empty pages. The founder's tests create a club of their own in the server's world and then open
 * a page for that club. The long test is one chain in which each part needs the one before: the
 * products go into the new season, the sales need the products, and the totals at the end follow
 * from the prices entered on the way.
 */
import type { Locator, Page } from '@playwright/test';
import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import { expect, test } from '../journey';
import { createClub } from '../new-club';

// Triples the timeout of the tests in this file, because the long one below walks through many
// dialogs.
test.slow();

test('the founder of a club is shown the payments menu only once', async ({ pageOf, server }) => {
  const club = await createClub(server.world);
  const { userAccountId } = server.world.personNamed('Marta López');
  // Takes the mark away from the founder, so that the dashboard shows the menu again. This has to
  // happen before the page loads.
  actionsAndAttributesOf(server.world).actions.get(userAccountId)?.delete('openedQuickLinksDayOne');
  const page = await pageOf('Marta López', club);
  await page.goto('/app/dashboard');
  const payments = page.locator('app-payment-request');
  await payments.getByRole('button', { name: 'Close', exact: true }).click();
  await expect(payments).toBeHidden();
  // Reads the marks from the server again on each call. The menu can be hidden before the server
  // has stored the mark, so the test polls for it.
  const done = () => [...(actionsAndAttributesOf(server.world).actions.get(userAccountId)?.keys() ?? [])];
  await expect.poll(done).toContain('openedQuickLinksDayOne');
});

test('the founder of a club creates a season and products, sells them, and sees the totals in a report', async ({
  pageOf,
  server,
  viewport,
}) => {
  const isWide = (viewport?.width ?? 0) > 568;
  const club = await createClub(server.world);
  const page = await pageOf('Marta López', club);
  // The names have to match exactly, since otherwise "Add" would also match longer names that
  // contain it.
  const button = (where: Page | Locator, name: string) => where.getByRole('button', { name, exact: true });
  const field = (where: Locator, name: string) => where.getByRole('textbox', { name, exact: true });

  await page.goto('/app/manage/products');
  await button(page, 'Season and products').click();
  await page.getByText('Create new season', { exact: true }).click();
  await button(page, 'Continue').click();
  await button(page.locator('app-create-edit-season-modal'), 'Confirm').click();
  const list = page.locator('app-products');
  // Waits until the app is back on the product list before it opens the same menu again.
  await expect(list.locator('app-change-season')).toBeVisible();
  // Archive the current season, because members can't see the new one until then.
  await button(page, 'Season and products').click();
  await page.getByText('Archive season', { exact: true }).click();
  const archive = page.locator('app-season-archive-dialog');
  await button(archive, 'Archive').click();
  // The current season hasn't ended yet, so the app asks for confirmation.
  await button(page.locator('ion-alert'), 'Archive').click();
  await button(archive, 'Done').click();

  // `map` returns an array of unknown length. The cast tells the compiler that there are exactly
  // three locators, one for each step of the product form.
  const [details, payment, overview] = ['product-details', 'product-payment-details', 'manage-product'].map(
    (name) => page.locator(`app-${name}`),
  ) as [Locator, Locator, Locator];
  // Fills in the first step of the form and stops at the payment step, which differs between
  // products. The kinds are clicked in the given order, so a subcategory comes after its category:
  // "Other", then "Merchandise".
  const begin = async (title: string, ...kind: string[]) => {
    await button(list, 'Create product').last().click();
    for (const name of kind) {
      await details.getByText(name, { exact: true }).click();
    }
    await field(details, 'Product name').fill(title);
    await button(details, 'Next').click();
  };
  // Finishes what `begin` has started, and waits for the product in the list. The next `begin`
  // needs that list for its "Create product" button.
  const create = async (title: string) => {
    await button(overview, 'Create Product').click();
    await expect(list.getByText(title, { exact: true })).toBeVisible();
  };

  await begin('Playing member', 'Membership');
  await payment.locator('ion-segment-button', { hasText: 'Instalments' }).click();
  await field(payment, 'Number of instalments').fill('3');
  await field(payment, '1st instalment cost (£)').fill('40');
  await field(payment, 'Next instalment costs').fill('40');
  // The total is the first instalment plus the two that follow: 40 + 2 × 40 = 120.
  await expect(field(payment, 'Total cost (£)')).toHaveValue('120.00');
  await expect(
    payment.getByText('Members pay £120 in all: £40 first, then 2 payments of £40.'),
  ).toBeVisible();
  await button(payment, 'Next').click();
  // Adds a cheaper price for students. With 20 for the first instalment and 20 for the other two,
  // it comes to 20 + 2 × 20 = £60. The checks at the end rely on this amount.
  await button(overview, 'Add').click();
  await page.getByLabel('Another reason').fill('Students');
  await button(page, 'Add').last().click();
  const concessions = page.locator('app-concessions');
  await field(concessions, '1st instalment cost (£)').fill('20');
  await field(concessions, 'Next instalment costs').fill('20');
  await button(concessions, 'Confirm').click();
  await expect(overview.getByText('£60', { exact: true })).toBeVisible();
  await create('Playing member');

  for (const [title, cost, ...kind] of [
    ['10-session training pass', '30', 'Pass'],
    ['Club scarf', '12,50', 'Other', 'Merchandise'],
  ] as [string, string, ...string[]][]) {
    await begin(title, ...kind);
    await field(payment, 'Cost (£)').fill(cost);
    await button(payment, 'Next').click();
    await create(title);
  }

  // Starts from the dashboard each time, so that a sale doesn't depend on the page where the
  // previous one ended.
  const sell = async (kind: string, action: string) => {
    await page.goto('/app/dashboard');
    await page.getByRole('button', { name: /Charge players/ }).click();
    const entry = page.locator('app-payment-request section').filter({ hasText: kind });
    await entry.getByRole('button', { name: action }).click();
  };
  // Answers the last alert on the page, because several alerts follow one another during a sale.
  const answer = (name: string) => button(page.locator('ion-alert').last(), name).click();
  for (const [kind, title] of [
    ['Memberships', 'Playing member'],
    ['Passes', '10-session training pass'],
  ] as const) {
    await sell(kind, 'Allocate');
    await page.getByText('Sian Webb').last().click();
    await button(page, 'Next').click();
    await page.getByText(title).last().click();
    await page
      .getByRole('button', { name: /^Set: / })
      .last()
      .click();
    await answer('Ok');
    await answer('No');
    await expect(page.getByText('Assigned to 1 member')).toBeVisible();
  }
  await sell('Merchandise', 'Sell');
  await page.getByRole('button', { name: /Club scarf/ }).click();
  await answer('Assign');
  await page.getByText('Choose a member').click();
  await page.getByPlaceholder('Search').last().fill('Sian');
  await page.locator('app-select-contact-modal').getByText('Sian Webb').click();
  await button(page, 'Generate invoice').click();
  await answer('Continue');
  await answer('No');
  await answer('Yes');

  // The member has already paid for the scarf in cash.
  await page.getByText('1 × Club scarf').click();
  await page.getByText('Cash or BACS payment taken').click();
  await button(page, 'Confirm').last().click();
  await button(page.locator('ion-action-sheet'), 'Paid in cash').click();
  await answer('Confirm');
  // Waits until the server has received the cash payment, because the next step leaves the page.
  await expect.poll(() => server.received('markCashPayment')).toHaveLength(1);

  // On a narrow screen the test ends here, with the member's membership at the concession price of
  // £60. The report is checked on wide screens only.
  if (!isWide) {
    await page.goto('/app/teamPayments/memberships/-1');
    await expect(page.locator('ion-item').filter({ hasText: 'Sian Webb' })).toContainText('£60.00');
    return;
  }

  await page.goto('/app/manage/md/paymentCenter/reports');
  const reports = page.locator('app-centre-reports');
  await expect(reports.locator('tbody')).toContainText('Club scarf');
  await reports.locator('ion-select').first().click();
  await page.locator('ion-popover').getByText('Date created').click();
  await button(reports, 'Search').click();
  // The total consists of three instalments of £20, the pass for £30 and the scarf for £12.50.
  await expect(reports.locator('tfoot')).toContainText('£102.50');
  // Of the three sales, the scarf is the one that has been paid, so this amount is smaller than
  // the total above, which also counts open invoices.
  await expect(reports.locator('.money')).toContainText('£12.50');
});

test('the founder of a club who wants to fine somebody is led to create the first fine', async ({
  pageOf,
  server,
}) => {
  // A club that has just been created has no fine to choose from yet, so the app offers to create
  // one.
  const page = await pageOf('Marta López', await createClub(server.world));
  await page.goto('/');
  await page.getByRole('button', { name: 'Club tools' }).click();
  await page.getByRole('button', { name: 'Fine a member' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Create' }).click();
  await expect(page.locator('app-product-details')).toBeVisible();
});

test('an administrator of a new club finds a button on each empty page that leads to the next step', async ({
  pageOf,
}) => {
  const page = await pageOf('Gwenllian Prys-Abercrombie', 'hollowood');
  // Clicks a button by its exact name. The check after each call shows that the button has led to
  // the right page, before the test opens the next one.
  const follow = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await page.goto('/app/notifications/waiting');
  await follow('Add members');
  await expect(page.getByText('Share the link')).toBeVisible();
  await page.goto('/app/manage/products/memreq');
  await follow('Products');
  await expect(page.getByRole('heading', { name: 'Club Products' })).toBeVisible();
  await page.goto('/app/payments/details');
  await follow('Start taking payments');
  await expect(page.getByRole('heading', { name: 'Payment accounts' })).toBeVisible();
});
