/*
 * Drives the product management pages in a browser as an administrator of one club, then compares
 * what the pages show with the products, clubs and requests that the server holds. Tests that need
 * a special starting point write it straight into the server's world before they open the page
 * that reads it. Results are read from that same world, by polling or after the page has shown
 * that the request is done. The last group of tests swaps the administrator for a treasurer, to
 * check the limits of that role.
 */
import { accountingConnectionsOf } from '../../apps/server/src/payments/accounts/accounting';
import { clubAccountsOf } from '../../apps/server/src/payments/accounts/club-accounts';
import { shopOf } from '../../apps/server/src/payments/products/shop';
import { expect, test } from '../journey';

// These options hold for the whole file. The group at the end replaces the person but keeps the
// club.
test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });
// Called outside a test, this triples the time limit of every test in the file. The first test
// alone contains a wait of up to 60 seconds.
test.slow();

test('an administrator creates a product, and promotes it in the newsfeed', async ({
  page,
  pageOf,
  server,
}) => {
  // A function rather than a value, because each call has to search the shop again: it gives
  // undefined before the product exists, and the changed product after the promotion. The search
  // goes by title, since the test doesn't know the new product's ID.
  const saved = () =>
    [...shopOf(server.world)('saltmarsh').products.values()].find(({ title }) => title === 'Training ball');
  // Ionic keeps earlier pages in the DOM while they are hidden, so the text alone could match on a
  // page that nobody sees. The filter runs anew at each use, which lets the same locator work
  // again after going back.
  const products = page.getByText('Products', { exact: true }).filter({ visible: true }).first();
  await page.goto('/app/manage');
  await products.click();
  await page.getByRole('button', { name: 'Create product', exact: true }).click();
  const details = page.locator('app-product-details');
  await details.getByText('Other', { exact: true }).click();
  await details.getByText('Merchandise', { exact: true }).click();
  await details.getByRole('textbox', { name: 'Product name', exact: true }).fill('Training ball');
  await details.getByRole('button', { name: 'Next', exact: true }).click();
  const payment = page.locator('app-product-payment-details');
  // The decimal comma is intended. '12,5' has to become 12.5 and appear as £12.50; ignoring the
  // comma would give 125, and stopping at it would give 12.
  await payment.getByRole('textbox', { name: 'Cost (£)', exact: true }).fill('12,5');
  await payment.getByRole('button', { name: 'Next', exact: true }).click();

  const overview = page.locator('app-manage-product');
  await expect(overview.getByText('£12.50', { exact: true })).toBeVisible();
  await overview.getByRole('button', { name: 'Add', exact: true }).click();
  await page.getByText('Student', { exact: true }).click();
  const concessions = page.locator('app-concessions');
  // Members can choose between this and the ball itself, so the ball itself needs a name, too.
  await concessions.getByRole('textbox', { name: 'Display name', exact: true }).first().fill('Size 5');
  await concessions.getByRole('textbox', { name: 'Cost (£)', exact: true }).fill('9');
  await concessions.getByRole('button', { name: 'Confirm', exact: true }).click();
  // Whole pounds appear without pence here, unlike the £12.50 above. With an exact match, '£9.00'
  // would fail.
  await expect(overview.getByText('£9', { exact: true })).toBeVisible();
  await overview.getByRole('button', { name: 'Create Product', exact: true }).click();

  await expect(page.locator('app-products').getByText('Training ball', { exact: true })).toBeVisible();
  // This looks at the shop once, without retrying, so it has to come after the list has shown the
  // product. Extra properties are ignored, but arrays must have the same length: exactly one
  // concession may have been saved.
  expect(saved()).toMatchObject({ cost: 12.5, displayName: 'Size 5', concessionaryProducts: [{ cost: 9 }] });
  // The product was saved. Going back must not open its form again.
  await page.goBack();
  // The address must end here. Without the dollar sign, the pattern would also accept the address
  // of a product form, such as /app/manage/products/manage-product.
  await expect(page).toHaveURL(/\/manage$/);
  await products.click();

  // A member who is looking at the newsfeed sees the product at once.
  const noor = await pageOf('Noor Haddad', 'saltmarsh');
  await noor.goto('/app/dashboard');
  const offered = noor.locator('app-newsfeed app-product-cards');
  // The hoodie proves that the member's newsfeed has loaded its products before the promotion
  // starts. Otherwise, the ball could arrive with the first load, and the test would say nothing
  // about live updates.
  await expect(offered.getByText('Club hoodie', { exact: true })).toBeAttached({ timeout: 60_000 });
  await page.locator('app-products').getByText('Training ball', { exact: true }).click();
  await overview.getByRole('button', { name: 'Promote', exact: true }).click();
  await page.locator('app-promote-product').getByText('Promote to newsfeed', { exact: true }).click();
  await page.locator('app-promote-product').getByRole('button', { name: 'Confirm', exact: true }).click();
  await expect(overview.getByText('Promote to newsfeed', { exact: true })).toBeVisible();
  await overview.getByRole('button', { name: 'Save', exact: true }).click();
  // The save is still on its way after the click, hence the poll. Unlike toMatchObject, toEqual
  // also fails if any other display option has been given a value.
  await expect.poll(() => saved()?.displayOptions).toEqual({ newsfeed: true });
  // The member's page isn't reloaded in between, so the card can only come from an update that
  // reached the open page.
  await expect(offered.getByText('Training ball', { exact: true })).toBeAttached();
});

test('a new membership keeps everything that the administrator has entered on the way', async ({
  page,
  server,
}) => {
  // Starts in the form for memberships by its address, without the choice of a category that the
  // first test goes through.
  await page.goto('/app/manage/products/manage-product/membership');
  const details = page.locator('app-product-details');
  await details.getByRole('textbox', { name: 'Product name', exact: true }).fill('Veterans');
  // Leaving with a name typed in asks for confirmation, and Cancel has to keep both the form and
  // the name. The check is at the end, where the saved product is looked up by this very title.
  await details.getByRole('button', { name: 'Back', exact: true }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
  await details.getByRole('button', { name: 'Next', exact: true }).click();

  const payment = page.locator('app-product-payment-details');
  await payment.getByRole('switch', { name: 'VAT' }).click();
  await payment.getByRole('textbox', { name: 'VAT rate' }).fill('20');
  await payment.locator('ion-segment-button', { hasText: 'Instalments' }).click();
  await payment.getByRole('textbox', { name: '1st instalment cost (£)', exact: true }).fill('40');
  // The number of instalments is never typed in, so the expected count of 2 comes from the form
  // itself: one first instalment and one further one.
  await payment.getByRole('textbox', { name: 'Next instalment costs' }).fill('40');
  await payment.getByRole('button', { name: 'Next', exact: true }).click();
  await page.getByRole('button', { name: 'Create Product', exact: true }).click();
  const saved = () =>
    [...shopOf(server.world)('saltmarsh').products.values()].find(({ title }) => title === 'Veterans');
  // The saved cost is that of one instalment, so two payments of £40 are stored as 40 and not as
  // 80. VAT is stored as a fraction: 20 percent becomes 0.2. Until the product exists, saved gives
  // undefined, which fails the match and makes the poll try again.
  await expect.poll(saved).toMatchObject({ cost: 40, instalmentCount: 2, vat: 0.2 });
});

test('an administrator who discards changes isn’t asked about them again', async ({ page }) => {
  const asked: string[] = [];
  // Catches the browser's own dialogs, such as the question before a page unloads, while the app's
  // questions are elements with the role alertdialog. Once there is a listener, it has to answer
  // each dialog, or the page would hang. Accepting lets the reload go on, and the list remembers
  // that there was a question.
  page.on('dialog', (dialog) => {
    asked.push(dialog.type());
    void dialog.accept();
  });
  await page.goto('/app/manage/products/manage-product/1');
  await page.getByRole('button', { name: 'Edit', exact: true }).first().click();
  const details = page.locator('app-product-details');
  await details.getByRole('textbox', { name: 'Product name', exact: true }).fill('Summer ball ticket');
  await details.locator('ion-footer ion-button').last().click();
  await expect(page.locator('app-manage-product').getByText('Summer ball ticket')).toBeVisible();
  await page.getByText('Edit everything on one page', { exact: true }).click();
  // Leaving here gives up the new name, which the overview has shown but which hasn't been saved.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Leave', exact: true }).click();
  const whole = page.locator('app-edit-product');
  // The form has to show the stored name, which contains 'Winter', and not the discarded 'Summer
  // ball ticket'.
  await expect(whole.getByRole('textbox', { name: 'Product name', exact: true })).toHaveValue(/Winter/);
  await expect(page.getByRole('alertdialog')).toHaveCount(0);
  await page.reload();
  // Waiting for the loaded form first makes sure that the reload is over, so a question asked on
  // the way would be in the list by now.
  await expect(whole.getByRole('textbox', { name: 'Product name', exact: true })).toHaveValue(/Winter/);
  expect(asked).toEqual([]);
});

test('an administrator types a due date, which is only saved when it is complete @wide', async ({
  page,
  server,
}, { project }) => {
  test.skip(project.name === 'phone', 'Phones open a date picker instead');
  await page.goto('/app/manage/products/memreq');
  const day = page.getByLabel('Membership due date', { exact: true });
  await day.focus();
  // The keys fill the parts of the date field in the order month, day, year: 11, 15 and 2027 give
  // the value 2027-11-15. The short delay makes them arrive one by one, as from a person.
  await page.keyboard.type('11152027', { delay: 50 });
  // While the year is being typed, the field can already hold a full date, such as one in the year
  // 202. Saving at each key would send several requests, but exactly one is expected.
  await expect.poll(() => server.received('setRequiredProductType').length).toBe(1);
  await expect(day).toHaveValue('2027-11-15');
});

test('an administrator copies products into a new season, and puts two of them into a group', async ({
  page,
}) => {
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await page.goto('/app/manage/products');
  await button('Season and products').click();
  await page.getByText('Create new season', { exact: true }).click();
  await button('Continue').click();
  await page.locator('app-create-edit-season-modal').getByRole('button', { name: 'Confirm' }).click();
  await button('Copy products').click();
  const copying = page.locator('app-copy-products');
  await copying.getByRole('button', { name: 'Copy', exact: true }).click();
  // The copying has to be finished before the dialog is closed, and this message is the sign of
  // it.
  await expect(copying.getByRole('status')).toHaveText('All products were copied.');
  await copying.getByRole('button', { name: 'Close' }).click();
  await expect(page.locator('app-products').getByText('Club hoodie', { exact: true })).toBeVisible();

  await button('Group products').first().click();
  const group = page.locator('app-product-group-edit');
  await group.getByRole('textbox', { name: 'Name', exact: true }).fill('Members');
  await group.getByText('Choose products').click();
  await group.getByRole('checkbox').first().click();
  // Closing the form would also delete the name from the previous step. So the app asks for confirmation.
  await group.getByRole('button', { name: 'Close' }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Cancel' }).click();
  // Ticking another product shows that Cancel has left the form open at the same step. The group
  // then has its two products.
  await group.getByRole('checkbox').nth(1).click();
  await group.getByRole('button', { name: 'Back' }).click();
  // The name was entered one step earlier. It has to survive the cancelled closing as well as the
  // way there and back.
  await expect(group.getByRole('textbox', { name: 'Name', exact: true })).toHaveValue('Members');
  await group.getByRole('button', { name: 'Save' }).click();
  await expect(page.locator('app-products').getByText('Members', { exact: true })).toBeVisible();
});

test('an administrator can try again if the limits for deferred payments couldn’t be saved', async ({
  page,
  server,
}) => {
  // The club needs limits before the page opens, so that the form starts from stored values and 45
  // days is a real change from 30.
  Object.assign(server.world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 40, deferredPaymentDays: 30 });
  await page.goto('/app/manage/products');
  await page.getByRole('button', { name: 'Season and products' }).click();
  await page.getByText('Set deferred limits', { exact: true }).click();
  const limits = page.locator('app-deferred-limits-modal');
  const days = limits.getByRole('spinbutton', { name: 'Days until payment is due' });
  await days.fill('45');
  // Only the first save may be refused. Nothing lifts the refusal later, yet the second click is
  // expected to succeed with the same input.
  server.trouble('updateClub', { refuse: 'Not today' });
  const save = limits.getByRole('button', { name: 'Save', exact: true });
  await save.click();
  await expect(page.getByText('Not today')).toBeVisible();
  await expect(days).toHaveValue('45');
  await save.click();
  await expect(limits).toBeHidden();
  // One look is enough, because the dialog disappears only after the second attempt, and the line
  // above has waited for that.
  expect(server.world.clubs.get('saltmarsh')).toMatchObject({ deferredPaymentDays: 45 });
});

test('an administrator chooses a Xero account code for a product', async ({ page, server }) => {
  const byId = server.world.personNamed('Gwenllian Prys-Abercrombie').userAccountId;
  // Enters the connection directly, so the test needs no sign-in at Xero. It has to be there
  // before the page opens.
  accountingConnectionsOf(server.world).set('saltmarsh', {
    connectedAt: Date.now(),
    connectedById: byId,
    accountCodes: [],
  });
  await page.goto('/app/manage/products');
  await page.getByRole('button', { name: 'No Xero account code', exact: true }).first().click();
  await page.getByRole('button', { name: 'Choose a code', exact: true }).click();
  const overview = page.locator('app-manage-product');
  await overview.getByRole('button', { name: 'Edit', exact: true }).first().click();
  await page.locator('ion-select', { hasText: 'Xero Account Code' }).click();
  // Ionic opens the options in an overlay outside the select, so they are searched for on the
  // whole page.
  await page.locator('ion-popover').getByText('Club account (090)', { exact: true }).click();
  await page.getByRole('button', { name: 'Done', exact: true }).click();
  await overview.getByRole('button', { name: 'Save', exact: true }).click();
  // Collects the codes of all products, because the test picks the first product without a code
  // and doesn't know which one that is. The option is labelled 'Club account (090)', but only
  // '090' is stored.
  const codes = () => [...shopOf(server.world)('saltmarsh').products.values()].map((one) => one.accountCode);
  await expect.poll(codes).toContain('090');
});

test('the student price stays the same when an administrator changes the number of instalments', async ({
  page,
  server,
}) => {
  const { products } = shopOf(server.world)('saltmarsh');
  const adult = [...products.values()].find(({ title }) => title === 'Adult membership')!;
  // With the plan below, the student pays 3 instalments of £30, which makes £90, and the adult 3
  // of £60, which makes £180.
  const student = { ...adult.concessionaryProducts[0]!, cost: 30, costCash: 30, instalmentCost: 30 };
  const plan = { instalmentCount: 3, instalmentCost: 60, instalmentPeriod: 1, cost: 60, costCash: 60 };
  // Puts a changed copy under the same key, so the product keeps its ID and the address below
  // leads to it.
  products.set(adult.stripeProductId, { ...adult, ...plan, concessionaryProducts: [student] });
  await page.goto(`/app/manage/products/edit-product/${adult.stripeProductId}`);
  const total = page.locator('app-concession-rows').getByRole('textbox', { name: 'Total cost' });
  const first = page.locator('app-concession-rows').getByRole('textbox', { name: '1st instalment cost' });
  await expect(total).toHaveValue('90.00');
  await page.getByRole('textbox', { name: 'Number of instalments' }).fill('4');
  // The total is what stays: £90 spread over 4 instalments instead of 3 gives £22.50 each.
  await expect(first).toHaveValue('22.50');
  await expect(total).toHaveValue('90.00');
  // The administrator enters a student price by hand. If other prices change later, this one stays.
  const students = page.getByRole('region', { name: 'Student' });
  await students.getByRole('button', { name: 'Edit: Student' }).click();
  await first.fill('30');
  await students.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByRole('textbox', { name: 'Number of instalments' }).fill('3');
  // At 4 instalments, the typed £30 amounts to £120. Spreading that over 3 would give £40.00, so
  // the instalment itself has to be kept here, not the total.
  await expect(first).toHaveValue('30.00');
});

test('an administrator can’t change the payment account of a product that is already on sale', async ({
  page,
  server,
}) => {
  const { world } = server;
  const shop = shopOf(world)('saltmarsh');
  const hoodie = [...shop.products.values()].find(({ title }) => title === 'Club hoodie')!;
  const { stripeConnectedAccountId = 0 } = world.clubs.get('saltmarsh')!;
  const { cardAccounts } = clubAccountsOf(world).ofClub('saltmarsh');
  // Gives the club a second account. With a single one, there would be nothing to change to,
  // whether or not the product is on sale.
  const other = { ...cardAccounts[0]!, stripeConnectedAccountId: 4711, stripeDisplayName: 'Somebody else' };
  cardAccounts.push(other);
  shop.products.set(hoodie.stripeProductId, { ...hoodie, stripeConnectedAccountId });
  await page.goto('/app/manage/products');
  await page.locator('app-products').getByText('Club hoodie', { exact: true }).click();
  // The overview has an Edit button for each step. The first one leads to the product details, and
  // this second one to the payment details.
  await page.locator('app-manage-product').getByRole('button', { name: 'Edit', exact: true }).nth(1).click();
  const account = page
    .locator('app-product-payment-details ion-select')
    .filter({ hasText: cardAccounts[0]!.stripeDisplayName });
  // Ionic sets this class on a select that is disabled. The pattern leaves room for the other
  // classes on the element.
  await expect(account).toHaveClass(/select-disabled/);
});

test.describe('a treasurer who coaches', () => {
  test.use({ as: 'Bo Li' });

  test('can create a product, but can’t edit existing ones', async ({ page, server }) => {
    const { world } = server;
    const member = world.membership('saltmarsh', world.personNamed('Bo Li').userAccountId)!;
    // The person gets the role of a coach in addition, before the first page is opened.
    world.assignToTeam(member, world.teamsOf('saltmarsh')[0]!.teamId, 'Coach');
    await page.goto('/app/home');
    await page.locator('#quickLinksBut').click();
    const goods = page.locator('ion-modal .card', { hasText: 'Merchandise' });
    await goods.getByRole('button', { name: 'Sell' }).click();
    await page.getByRole('button', { name: 'Create new', exact: true }).click();
    await page.getByRole('textbox', { name: 'Product name', exact: true }).fill('Bobble hat');
    await page.getByRole('button', { name: 'Next', exact: true }).click();
    await page.getByRole('textbox', { name: 'Cost (£)', exact: true }).fill('14');
    await page.locator('app-product-payment-details').getByRole('button', { name: 'Next' }).click();
    await page.getByRole('button', { name: 'Create Product', exact: true }).click();
    await expect(page.locator('app-sell-merchandise').getByText('Bobble hat', { exact: true })).toBeVisible();

    // A map lists its keys in the order in which they were added. The first key therefore belongs
    // to a product that was there before the bobble hat, as the test needs an existing one.
    const [sold] = shopOf(world)('saltmarsh').products.keys();
    await page.goto(`/app/manage/products/manage-product/${sold}`);
    await expect(page.getByText('only administrators can edit products').first()).toBeVisible();
  });
});
