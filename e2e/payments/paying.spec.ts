/*
 * Pays invoices as a parent in many ways: several at once, with a new or refused card, by direct
 * debit, in instalments, after a lost connection, and through AutoPay. Most tests prepare the
 * server's world first: `clear` removes old debts, `ask` creates the invoices that the test needs,
 * and `addEmptyCard` makes a payment fail. Then they open the payments page, where `payByCard` and
 * `agree` go through the dialogs that come up on the way. Some tests finally count requests or
 * invoices on the server, because the page alone can't show that a payment was made just once.
 */
import { DAY_MS } from '@common/time';
import type { Locator, Page } from '@playwright/test';
import { directoryOf } from '../../apps/server/src/contacts/state';
import { Session } from '../../apps/server/src/handlers';
import { monthlyPaymentRules } from '../../apps/server/src/payments/accounts/monthly-payment';
import { providerOf } from '../../apps/server/src/payments/checkout/provider';
import { ownWallet } from '../../apps/server/src/payments/checkout/wallet';
import { ledgerOf, statementsOf } from '../../apps/server/src/payments/invoices/ledger';
import { createInvoices } from '../../apps/server/src/payments/invoices/making';
import { shopOf } from '../../apps/server/src/payments/products/shop';
import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** Marks all open invoices as paid, so that a test begins without debts. */
function clear(world: World) {
  // `clear` has to run before `ask`, because it would also mark the new invoices as paid.
  const ledger = ledgerOf(world)('saltmarsh');
  for (const { stripeInvoiceId, userAccountId } of ledger.findInvoices((one) => one.paidTimestamp === -1)) {
    // Any value other than -1 counts as paid, and 1 lies far in the past. Setting
    // `goCardlessStatus` to null also removes what is left of a direct debit, such as a pending or
    // deferred one.
    const paid = { paidTimestamp: 1, paymentType: 'CASH', goCardlessStatus: null } as const;
    ledger.changeInvoice(stripeInvoiceId, { ...paid, paidById: userAccountId }, { userId: userAccountId });
  }
  // Laila is waiting for the club to accept her. Remove her, because the app would also ask for her membership.
  world.leaveClub('saltmarsh', world.personNamed('Laila Haddad').userAccountId);
}

/**
 * Creates invoices for a product, found by its title, as if an administrator of the club had asked
 * these people for money. The club must have an administrator and a product with exactly this
 * title. Returns the new invoices of all the people in one list, which can be longer than
 * `people`: a product in three instalments gives three invoices for one person.
 */
function ask(world: World, title: string, people: string[], club = 'saltmarsh') {
  const { userAccountId: by } = world.members(club).find(({ isAdministrator }) => isAdministrator)!;
  const session = new Session(world, by, club);
  const product = [...shopOf(world)(club).products.values()].find((one) => one.title === title)!;
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = product;
  return people.flatMap((name) => {
    const { userAccountId } = world.personNamed(name);
    const item = { stripeInvoiceProductId, userAccountId, notes: '' };
    // The -1 means that the invoice belongs to no event. The due date is a second ago, so the
    // payment is due at once.
    const wish = { eventFixtureId: -1, description: title, paymentDueDate: Date.now() - 1000 };
    return createInvoices({ ...wish, targetUserAccountId: userAccountId, invoiceItems: [item] }, session);
  });
}

/** Gives Noor a card without any money on it, so that her next payment fails. */
function addEmptyCard(world: World) {
  const card = { number: '4000000000009995', expMonth: 3, expYear: 2040, cvc: '123' };
  const noor = new Session(world, world.personNamed('Noor Haddad').userAccountId, 'saltmarsh');
  // The provider stores the card first, and the wallet then gets what the provider returns. Tests
  // call this before they open the page.
  ownWallet(noor).addCard(providerOf(world).saveCard(card));
}

/** Pays by card. The club also accepts direct debits, so the app asks which of them to use. */
async function payByCard(where: Locator | Page) {
  await where.getByRole('button', { name: 'Pay now' }).click();
  // A `Locator` has a `page` method and a `Page` doesn't, which tells the two apart. The action
  // sheet has to be searched for on the whole page, because it isn't inside the invoice whose
  // button was clicked.
  const page = 'page' in where ? where.page() : where;
  await page.locator('ion-action-sheet').getByRole('button', { name: 'By card', exact: true }).click();
  await agree(page);
}

/** Confirms the payment in the alert that shows the amount and the card. */
async function agree(page: Page) {
  // Matches a text such as "From your card Visa •••• 4242". It accepts any card and any amount, so
  // a test that cares about the amount has to check it separately.
  const question = page.locator('ion-alert').filter({ hasText: /From your card \w+ •••• \d{4}/ });
  await question.getByRole('button', { name: /^Pay £/ }).click();
}

test('a parent pays for two people at once, and the treasurer sees the payment', async ({
  page,
  server,
  pageOf,
}) => {
  clear(server.world);
  ask(server.world, 'Match fee', ['Noor Haddad', 'Sami Haddad']);
  const { userAccountId } = server.world.personNamed('Sami Haddad');
  // The treasurer gets a page of their own, opened before the payment, so that the test can watch
  // the invoice disappear from it.
  const treasurer = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  await treasurer.goto(`/app/payments?targetUserAccountId=${userAccountId}`);
  const due = treasurer.locator('app-payments-due app-contact-invoice');
  // Two invoices are open, but this page shows one person's payments, so there is one.
  await expect(due).toHaveCount(1);

  await page.goto('/app/payments');
  await expect(page.getByText('for Noor, Sami')).toBeVisible();
  await page.getByRole('button', { name: 'Pay all' }).click();
  await page.locator('ion-action-sheet').getByRole('button', { name: 'By card', exact: true }).click();
  await agree(page);
  await expect(page.getByText('Payment completed').first()).toBeVisible();
  await expect(page.getByText('You have nothing to pay')).toBeVisible();
  // Both invoices have to go to the server in a single request.
  expect(server.received('makePayments')).toHaveLength(1);

  // The treasurer doesn't have to reload the page. The invoice disappears by itself.
  await expect(due).toHaveCount(0);
  await treasurer.locator('ion-segment-button').filter({ hasText: 'History' }).click();
  await expect(
    treasurer.locator('app-contact-invoice').filter({ hasText: 'Match fee' }).first(),
  ).toContainText('Card');
});

test('a parent pays several invoices at once, and reads which one to pay directly to the club', async ({
  page,
  server,
}) => {
  const { world } = server;
  clear(world);
  ask(world, 'Match fee', ['Noor Haddad', 'Sami Haddad']);
  const ledger = ledgerOf(world)('saltmarsh');
  // Without a Stripe or GoCardless account on the invoice, the app can't collect the money. So it
  // leaves the hoodie out of the payment and refers the parent to the club.
  for (const { stripeInvoiceId } of ask(world, 'Club hoodie', ['Noor Haddad'])) {
    ledger.saveProgress(stripeInvoiceId, { stripeConnectedAccountId: 0, goCardlessAccountId: 0 });
  }
  await page.goto('/app/payments');
  await expect(page.getByText('Please pay the club directly for: Club hoodie')).toBeVisible();
  await page.getByRole('button', { name: /^Pay £/ }).click();
  await page.locator('ion-action-sheet').getByRole('button', { name: 'By card', exact: true }).click();
  await agree(page);
  // Of three invoices, the two match fees are paid now and the hoodie remains. The ledger has to
  // agree with the page.
  await expect(page.locator('app-payments-due app-contact-invoice')).toHaveCount(1);
  expect(ledger.findInvoices((one) => one.paidTimestamp === -1)).toHaveLength(1);
});

test('a member who pays with a new card reads that it will be saved, and can delete it afterwards', async ({
  pageOf,
  server,
}) => {
  clear(server.world);
  // This member has no saved card yet, so the app opens the card form instead of the alert that
  // `agree` expects.
  ask(server.world, 'Match fee', ['Dai Delacroix']);
  const page = await pageOf('Dai Delacroix', 'saltmarsh');
  await page.goto('/app/payments');
  await page.getByRole('button', { name: 'Pay now' }).click();
  await page.locator('ion-action-sheet').getByRole('button', { name: 'By card', exact: true }).click();
  const cardEntry = page.locator('app-card-entry');
  await expect(cardEntry).toContainText('This card will be saved for your next payments');
  await cardEntry.getByLabel('Card number').fill('4242424242424242');
  // The field takes month and year without a separator: 0340 is March 2040.
  await cardEntry.getByLabel('Expiry date').fill('0340');
  await cardEntry.getByLabel('Security code').fill('123');
  await cardEntry.getByRole('button', { name: /^Pay £/ }).click();
  await expect(page.getByText('You have nothing to pay')).toBeVisible();

  await page.getByRole('button', { name: 'Payment methods' }).click();
  await page.locator('app-saved-cards').getByText('4242').click();
  await page.getByRole('button', { name: 'Delete card' }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Delete' }).click();
  await expect(page.locator('app-saved-cards').getByText('4242')).toHaveCount(0);
});

test('a parent whose card is refused adds another card and pays with it', async ({ page, server }) => {
  const { world } = server;
  clear(world);
  ask(world, 'Match fee', ['Noor Haddad']);
  addEmptyCard(world);

  await page.goto('/app/payments');
  await payByCard(page);
  const refusal = page.locator('ion-toast', { hasText: 'Your card has no funds.' });
  await expect(refusal).toBeVisible();
  // When the parent tries again, the previous error disappears.
  server.trouble('makePayments', { delay: 1500 });
  await payByCard(page);
  // The delay of 1.5 seconds leaves a gap between the old error and the new one. Without it, the
  // second error could replace the first so quickly that this check would miss the moment without
  // a message.
  await expect(refusal).toHaveCount(0);
  await expect(refusal).toBeVisible();

  await refusal.getByRole('button', { name: 'Ok' }).click();
  await page.getByRole('button', { name: 'Payment methods' }).click();
  await page.getByRole('button', { name: 'Add card' }).click();
  await page.getByLabel('Card number').fill('4242424242424242');
  await page.getByLabel('Expiry date').fill('0340');
  await page.getByLabel('Security code').fill('123');
  await page.getByRole('button', { name: 'Save card' }).click();
  // Waits until the new card is listed before closing, so that the last attempt doesn't use the
  // empty one.
  await expect(page.getByText('Last 4 digits: 4242').last()).toBeVisible();
  await page.locator('app-details').getByRole('button', { name: 'Close' }).click();

  await payByCard(page);
  await expect(page.getByText('You have nothing to pay')).toBeVisible();
});

test('a parent can pay a deferred invoice themselves after its automatic payment failed', async ({
  page,
  server,
}) => {
  const { world } = server;
  clear(world);
  // Lets the club defer payments for seven days. The invoice below was deferred eight days ago, so
  // its time is up by one day.
  Object.assign(world.clubs.get('saltmarsh')!, { deferredPaymentLimit: 100, deferredPaymentDays: 7 });
  const [fee] = ask(world, 'Match fee', ['Noor Haddad']);
  // Writes the failed attempt straight into the ledger: the invoice is still deferred, but it
  // carries the error of the charge. The parent must be able to pay it in spite of that status.
  ledgerOf(world)('saltmarsh').saveProgress(fee!.stripeInvoiceId, {
    goCardlessStatus: 'DEFERRED',
    deferred: Date.now() - 8 * DAY_MS,
    deferredById: fee!.userAccountId,
    handlerChargeError: 'Your card has no funds.',
  });
  await page.goto('/app/payments');
  await payByCard(page);
  await expect(page.getByText('You have nothing to pay')).toBeVisible();
});

test('a parent who adds a product in instalments to a payment pays only its first instalment', async ({
  page,
  server,
}) => {
  clear(server.world);
  ask(server.world, 'Adult membership', ['Noor Haddad']);
  const { products } = shopOf(server.world)('saltmarsh');
  const bottle = [...products.values()].find(({ title }) => title === 'Water bottle')!;
  const plan = { instalmentCount: 3, instalmentCost: 4, instalmentPeriod: 1 };
  // Replaces the product under the same key, before the page loads the shop. It now costs £5 first
  // and then twice £4, so £5 + 2 × £4 = £13 in all.
  products.set(bottle.stripeProductId, { ...bottle, ...plan, cost: 5 });
  await page.goto('/app/payments');
  await page.getByRole('button', { name: /^Pay now/ }).click();
  const checkout = page.locator('app-confirm-payments');
  await checkout.getByRole('checkbox', { name: 'No Thanks' }).click();
  await checkout.getByText('Water bottle').click();
  await expect(page.locator('app-product-purchase-modal .total')).toContainText('£13.00');
  await expect(page.getByText('£5 then 2 payments of £4 - every month')).toBeVisible();
  await page.getByRole('button', { name: 'Add to basket', exact: true }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Add', exact: true }).click();
  await checkout.getByRole('button', { name: 'Pay', exact: true }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'By card', exact: true }).click();
  // Contains £5 for the bottle and £180 for the membership. If the app charged the whole price of
  // the bottle, the button would read £193.00.
  await expect(page.getByRole('button', { name: 'Pay £185.00', exact: true })).toBeVisible();
});

test('a parent whose card is refused at the checkout can delete the product they had added there', async ({
  page,
  server,
}) => {
  const { world } = server;
  clear(world);
  ask(world, 'Adult membership', ['Noor Haddad']);
  // The payment has to fail after the bottle has been ordered, because the test is about the
  // invoice that such an attempt leaves behind.
  addEmptyCard(world);
  await page.goto('/app/payments');
  await page.getByRole('button', { name: 'Pay now' }).click();
  const checkout = page.locator('app-confirm-payments');
  await checkout.getByRole('checkbox', { name: 'No Thanks' }).click();
  await checkout.getByText('Water bottle').click();
  await page.getByRole('button', { name: 'Add to basket', exact: true }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Add' }).click();
  await checkout.getByRole('button', { name: 'Pay', exact: true }).click();
  await page.getByRole('button', { name: 'By card', exact: true }).click();
  await agree(page);
  await expect(page.getByText('Your card has no funds.').first()).toBeVisible();
  // Leaves the checkout without paying, so that both invoices appear in the list of open payments.
  await page.locator('ion-alert').getByRole('button', { name: 'Pay later' }).click();

  const bottle = page.locator('app-contact-invoice').filter({ hasText: 'Water bottle' });
  await bottle.getByRole('button', { name: 'More about Water bottle' }).click();
  await page.locator('ion-action-sheet').getByRole('button', { name: 'Delete' }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Delete' }).click();
  await expect(bottle).toHaveCount(0);
  // Deleting the bottle must not touch the membership that the club has asked for.
  await expect(page.locator('app-contact-invoice').filter({ hasText: 'Adult membership' })).toBeVisible();
});

test('a parent pays only once, although the server’s answer gets lost', async ({
  page,
  server,
  announced,
}) => {
  clear(server.world);
  ask(server.world, 'Match fee', ['Noor Haddad']);
  // The request still reaches the server and the payment is made, but the app never gets the
  // answer.
  server.trouble('makePayments', { drop: true });
  announced.push(/WebSocket/);

  await page.goto('/app/payments');
  await payByCard(page);
  // The connection may be cut only after the request has arrived. Otherwise the payment itself
  // could get lost, and not just its answer.
  await expect.poll(() => server.received('makePayments').length).toBe(1);
  server.cut();
  await expect(page.getByText('You have nothing to pay')).toBeVisible();
  // The app has to find out from the server that the invoice is paid. A second request here would
  // mean that it had simply tried to pay again.
  expect(server.received('makePayments')).toHaveLength(1);
});

test('a parent who was offline sees that an invoice has been paid meanwhile', async ({
  page,
  context,
  server,
  announced,
}) => {
  const { world } = server;
  clear(world);
  const [fee] = ask(world, 'Match fee', ['Noor Haddad']);
  await page.goto('/app/payments');
  await expect(page.locator('app-payments-due app-contact-invoice')).toHaveCount(1);

  announced.push(/WebSocket|Failed to load|ERR_INTERNET|without their worker/);
  // The browser goes offline before the connection is cut, so that the app can't reconnect at once
  // and see the change as it happens.
  await context.setOffline(true);
  server.cut();
  const ledger = ledgerOf(world)('saltmarsh');
  const paid = { paidTimestamp: Date.now(), paymentType: 'CASH' } as const;
  ledger.changeInvoice(fee!.stripeInvoiceId, paid, { userId: 0 });
  // The parent is offline while the server reports this change. So the app has to load it afterwards.
  ledger.takeChangedUserIds();
  await context.setOffline(false);
  await expect(page.getByText('You have nothing to pay')).toBeVisible();
});

test('a parent who reloads the page at the checkout orders only once, and pays by a new direct debit', async ({
  page,
  server,
  context,
}) => {
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  // Looks up the bottles in the ledger at the time of the call. The check on `creatorId` leaves
  // out bottles that somebody else has charged to the parent. An invoice without products doesn't
  // match.
  const bottles = () =>
    ledgerOf(server.world)('saltmarsh').findInvoices(
      (one) => one.creatorId === userAccountId && one.invoiceProducts[0]?.title === 'Water bottle',
    );
  const alert = page.locator('ion-alert');
  const byDebit = page.locator('ion-action-sheet').getByRole('button', { name: 'By direct debit' });
  // Goes to the checkout twice. The first time, the page is reloaded when the app asks how to pay.
  // The second time, the test stays there and goes on with the direct debit.
  for (const isLeft of [true, false]) {
    await page.goto('/app/payments');
    await page.locator('app-product-cards').getByText('Water bottle').click();
    await page.getByRole('button', { name: 'Buy now', exact: true }).click();
    await alert.getByRole('button', { name: 'Buy', exact: true }).click();
    await expect(byDebit).toBeVisible();
    if (isLeft) {
      await page.reload();
    }
  }
  await byDebit.click();
  await alert.getByRole('textbox').fill('Joint account');
  await alert.getByRole('button', { name: 'Continue' }).click();
  // Starts waiting before the click that opens the form. If it waited afterwards, the new page
  // could already be open and the event missed.
  const opened = context.waitForEvent('page');
  await alert.getByRole('button', { name: 'Ok' }).click();
  const form = await opened;
  await form.getByRole('button', { name: 'Agree' }).click();
  await expect(form.getByText('Thank you')).toBeVisible();
  await form.close();
  await alert.getByRole('button', { name: 'Continue' }).click();
  await alert.getByRole('button', { name: 'Pay £6.50' }).click();
  await expect(page.getByText('Your payment of £6.50 is being processed')).toBeVisible();
  // `toMatchObject` also compares the length of the array, so this fails if the first visit has
  // left a second order behind.
  expect(bottles()).toMatchObject([{ goCardlessStatus: 'PENDING' }]);
});

test('a parent pays a membership one instalment at a time', async ({ page, server }) => {
  clear(server.world);
  ask(server.world, 'Adult membership in instalments', ['Noor Haddad']);
  await page.goto('/app/payments');
  // Found by its own text, so the locator matches nothing once this instalment is paid, although
  // two others are still listed.
  const due = page.locator('app-contact-invoice').filter({ hasText: 'Instalment 1 of 3' });
  await expect(page.locator('app-contact-invoice')).toHaveCount(3);
  await due.getByRole('button', { name: 'Pay now' }).click();
  const checkout = page.locator('app-confirm-payments');
  // The parent can't pay until they have chosen an extra product or ticked "No Thanks".
  await expect(checkout.getByRole('button', { name: 'Pay', exact: true })).toBeDisabled();
  await checkout.getByRole('checkbox', { name: 'No Thanks' }).click();
  await checkout.getByRole('button', { name: 'Pay', exact: true }).click();
  await page.getByRole('button', { name: 'By card', exact: true }).click();
  await agree(page);
  await expect(due).toHaveCount(0);
  await expect(page.getByRole('heading', { name: 'Upcoming payments' })).toBeVisible();
  // One of the three instalments is paid, so two are left, now as upcoming payments.
  await expect(page.locator('app-contact-invoice')).toHaveCount(2);
});

test.describe('in a club with AutoPay', () => {
  // Replaces the club for the tests in this block. The user stays the one set at the top of the
  // file.
  test.use({ club: 'tern' });

  test('a parent agrees to AutoPay, and then chooses the card for it', async ({ page, server }) => {
    const { world } = server;
    const { userAccountId } = world.personNamed('Noor Haddad');
    const { attributes } = actionsAndAttributesOf(world);
    // Removes the parent's earlier agreement, so that the app asks for it again. Deleting entries
    // of a `Map` while looping over it is allowed in JavaScript.
    for (const [id, row] of attributes) {
      if (row.name === 'AUTO_PAY' && row.userAccountId === userAccountId) {
        attributes.delete(id);
      }
    }
    const { addresses } = directoryOf(world);
    // Also resets who pays by AutoPay, for every member of the club, so that the parent has to
    // choose a card again.
    for (const { addressId } of world.members('tern')) {
      addresses.set(addressId, { ...addresses.get(addressId), autoPayerId: 0, clubData: {} });
    }
    await page.goto('/app/payments');
    const asks = page.locator('ion-modal');
    await expect(asks.getByRole('button', { name: 'Dismiss' })).toBeVisible();
    // `all` doesn't wait for elements to appear, so the check for the "Dismiss" button has to come
    // first. Otherwise the loop could find no boxes and tick nothing.
    for (const box of await asks.getByRole('checkbox').all()) {
      await box.click();
    }
    server.trouble('setAttribute', { refuse: 'Not today' });
    await asks.getByRole('button', { name: 'I agree' }).click();
    await expect(page.getByText('We couldn’t change AutoPay')).toBeVisible();
    await asks.getByRole('button', { name: 'I agree' }).click();
    await page.getByRole('button', { name: 'Add payment method' }).click();
    await page.locator('ion-alert').getByRole('button', { name: 'Use for AutoPay' }).click();
    await expect(page.getByText('AutoPay is set up')).toBeVisible();
    // Checks on the server that the agreement is stored with the right monthly limit, which the
    // page doesn't tell.
    expect(monthlyPaymentRules(world, 'tern')?.agreementFor(userAccountId).limit).toBe(60);
  });

  test('a parent pays up to their old monthly limit until they agree to a higher one', async ({
    page,
    server: { world },
  }) => {
    const noor = world.personNamed('Noor Haddad').userAccountId;
    // Works out the limit anew on each call, so that `expect.poll` can wait for it to change.
    const limit = () => monthlyPaymentRules(world, 'tern')?.agreementFor(noor).limit;
    world.clubs.get('tern')!.autoPayLimit = 90;
    expect(limit()).toBe(60);
    await page.goto('/app/home');
    const asks = page.locator('app-auto-pay');
    await expect(asks.getByRole('checkbox').first()).toBeChecked();
    await expect(asks).toContainText('£90');
    await asks.getByRole('button', { name: 'I agree' }).click();
    await expect.poll(limit).toBe(90);
  });

  test('a parent who stops and restarts AutoPay sees at once what it will collect', async ({
    page,
    server,
  }) => {
    statementsOf(server.world);
    // `ask` uses the other club unless it is told otherwise, so the tests in this block have to
    // name theirs.
    ask(server.world, 'Match fee', ['Noor Haddad'], 'tern');
    await page.goto('/app/payments');
    await page.locator('ion-segment-button', { hasText: 'AutoPay' }).click();
    const month = page.locator('.month', { hasText: 'OUTSTANDING' });
    await expect(month).toContainText('£8.00');
    const sure = page.locator('ion-alert');
    await page.getByRole('button', { name: 'Stop AutoPay', exact: true }).click();
    await sure.getByRole('button', { name: 'Stop AutoPay', exact: true }).click();
    // Without AutoPay there is nothing to collect, so the month goes away. It has to come back
    // with the same £8.00 after the restart, without reloading the page.
    await expect(month).toHaveCount(0);
    await page.getByRole('button', { name: 'Add payment method', exact: true }).click();
    await sure.getByRole('button', { name: 'Use for AutoPay', exact: true }).click();
    await expect(month).toContainText('£8.00');
  });

  test('AutoPay no longer includes what a parent has paid early, and an error doesn’t read “nothing to pay”', async ({
    page,
    server,
  }) => {
    statementsOf(server.world);
    ask(server.world, 'Match fee', ['Noor Haddad'], 'tern');
    ask(server.world, 'Water bottle', ['Noor Haddad'], 'tern');
    await page.goto('/app/payments');
    const tab = page.locator('ion-segment-button', { hasText: 'AutoPay' });
    await tab.click();
    const month = page.locator('.month', { hasText: 'OUTSTANDING' });
    // The match fee for £8.00 and the bottle for £6.50 make £14.50.
    await expect(month).toContainText('£14.50');
    await month.click();
    const fee = page.locator('app-contact-invoice', { hasText: 'Match fee' }).first();
    await fee.getByRole('button', { name: /^More about/ }).click();
    await payByCard(page);
    // Once the match fee is paid by hand, £14.50 − £8.00 = £6.50 is left for AutoPay.
    await expect(month).toContainText('£6.50');

    // Each call refuses one request, so two calls keep the error on the page even if the app asks
    // for the statements a second time.
    for (let again = 0; again < 2; again++) {
      server.trouble('autoPayStatements', { refuse: 'Not today' });
    }
    await page.reload();
    await tab.click();
    await expect(page.getByText('We couldn’t load this')).toBeVisible();
    // This check comes after the error has appeared. Before that, it would also pass on a page
    // that is still loading.
    await expect(page.getByText('nothing to pay this month')).toHaveCount(0);
  });

  test('a parent who deletes their last card has no AutoPay until they add a new one', async ({
    page,
    server,
  }) => {
    statementsOf(server.world);
    ask(server.world, 'Match fee', ['Noor Haddad'], 'tern');
    await page.goto('/app/payments');
    const fee = page.locator('app-payments-due app-contact-invoice', { hasText: 'Match fee' });
    // The invoice mentions AutoPay as long as AutoPay is going to collect it. The test follows
    // this text through the deletion of the card and the arrival of the new one.
    await expect(fee).toContainText('AutoPay');
    await page.getByRole('button', { name: 'Payment methods' }).click();
    await page.locator('app-saved-cards').getByText('4242').click();
    await page.getByRole('button', { name: 'Delete card' }).click();
    await page.locator('ion-alert').getByRole('button', { name: 'Delete' }).click();
    await page.locator('app-details').getByRole('button', { name: 'Close' }).click();
    // With the last card gone, AutoPay has nothing to charge, so the app asks for a payment method
    // again.
    await expect(page.getByRole('button', { name: 'Add payment method' })).toBeVisible();
    await expect(fee).not.toContainText('AutoPay');

    await page.getByRole('button', { name: 'Payment methods' }).click();
    await page.getByRole('button', { name: 'Add a payment card' }).click();
    await page.getByLabel('Card number').fill('5555555555554444');
    await page.getByLabel('Expiry date').fill('0340');
    await page.getByLabel('Security code').fill('123');
    await page.getByRole('button', { name: 'Save card' }).click();
    // Saving a card isn't enough to restart AutoPay. The parent also has to choose it in this
    // alert.
    await page.locator('ion-alert').getByRole('button', { name: 'Use for AutoPay', exact: true }).click();
    await page.locator('app-details').getByRole('button', { name: 'Close' }).click();
    await expect(fee).toContainText('AutoPay');
  });

  test('AutoPay ends when a treasurer removes the club’s last payment account', async ({ pageOf }) => {
    // Needs somebody who may manage the club's accounts, so it opens a page for another user
    // instead of the parent's.
    const page = await pageOf('Wren Ito', 'tern');
    await page.goto('/app/manage/accounts/manage');
    await expect(page.getByText('AutoPay is switched on')).toBeVisible();
    await page.locator('app-stripe-accounts').getByText('treasurer@tern.example').click();
    await page
      .locator('ion-action-sheet')
      .getByRole('button', { name: /remove/i })
      .click();
    // Confirms with the last button of the alert, whatever its label says.
    await page.locator('ion-alert').getByRole('button').last().click();
    await expect(page.getByText('AutoPay is switched on')).toBeHidden();
  });
});
