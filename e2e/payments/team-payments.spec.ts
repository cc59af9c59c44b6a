/*
 * Follows what members owe to a club through the team payment pages, as seen by coaches, managers,
 * treasurers and administrators. Each test opens a page for the person whose role matters, usually
 * after changing the server's world to fit the case. Some tests then act behind the back of the
 * open page, by sending requests in somebody's name, and expect the page to catch up. Others make
 * the server refuse or delay a request. On phones, a list and its details take turns on the
 * screen, while wide screens show both, so some steps depend on the project.
 */
import { Session } from '../../apps/server/src/handlers';
import { ledgerOf, statementsOf } from '../../apps/server/src/payments/invoices/ledger';
import { createInvoices } from '../../apps/server/src/payments/invoices/making';
import { shopOf } from '../../apps/server/src/payments/products/shop';
import { requestSender } from '../../apps/server/src/testing/asking';
import { expect, test } from '../journey';

test('a coach sees which players have paid their membership, and what a match has brought in', async ({
  pageOf,
  server,
}, { project }) => {
  const team = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters');
  const page = await pageOf('Oluwaseun Adébáyò-Fairweather', 'saltmarsh');
  // This is the link for phones, and the next one is that for wide screens. Both must work on every device.
  await page.goto(`/app/teamPayments/memberships/${team?.teamId}`);
  await expect(page.getByRole('heading', { name: /^Have a membership/ })).toBeVisible();
  await page.goto(`/app/teamPayments/md/matchFee/${team?.teamId}`);
  const list = page.locator('app-team-payments-event-list');
  // The club may have several matches against the same opponents. Any of them will do, so the
  // first is taken.
  await list
    .getByRole('button', { name: /Kings Ferry/ })
    .first()
    .click();
  const review = page.locator('app-event-payments-review');
  await expect(review.getByText('Collected', { exact: true }).first()).toBeVisible();
  // On a wide screen, the list stays next to the review. On a phone, the review covers it, but the
  // list can remain in the DOM, so only visible ones are counted.
  await expect(list.filter({ visible: true })).toHaveCount(project.name === 'wide' ? 1 : 0);
});

test('the amount owed for a match changes as soon as the team’s manager records a payment', async ({
  pageOf,
  server,
}, { project }) => {
  const team = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds');
  const page = await pageOf('Maëlle Kowalczyk', 'saltmarsh');
  await page.goto(`/app/teamPayments/md/matchFee/${team?.teamId}`);
  const match = page
    .locator('app-team-payments-event-list')
    .getByRole('button', { name: /Old Millhousians/ });
  const owed = match.locator('dd').last();
  // The amount has to be read before the payment, as it is the only thing that the later amount
  // can be compared with.
  const before = await owed.innerText();
  await match.click();
  await page.getByRole('listitem').filter({ hasText: 'Match fee: M' }).first().click();
  await page.getByRole('button', { name: 'Paid in cash', exact: true }).click();
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
  await expect(page.getByText(/has paid/)).toBeVisible();
  // On a phone, the match has replaced the list, so the test has to go back to see the amount
  // again. A wide screen still shows the list.
  if (project.name === 'phone') {
    await page.goBack();
  }
  // Checks only that the amount is different, so the test doesn't depend on the size of the fee.
  // The expectation retries until the new amount has arrived.
  await expect(owed).not.toHaveText(before);
});

test('a treasurer who selects members for a reminder keeps the selection when one of them pays', async ({
  pageOf,
  server,
}) => {
  const page = await pageOf('Bo Li', 'saltmarsh');
  await page.goto('/app/teamPayments/individuals/-1');
  await page.getByRole('button', { name: 'Send reminders', exact: true }).click();
  await page.getByRole('checkbox', { name: 'Select all' }).click();
  // The pattern contains no fixed number, because the same locator has to find the button again
  // when the count has changed.
  const remind = page.locator('ion-button', { hasText: /^\s*Remind \d+ members\s*$/ });
  // Removes everything but the digits, so that 'Remind 12 members' gives 12.
  const before = parseInt((await remind.innerText()).replace(/\D/g, ''));

  // These requests bypass the open page. It has to learn about the payments from the server,
  // without losing its selection.
  const ask = requestSender(server.world);
  const { userAccountId: targetUserAccountId } = server.world.personNamed('Noor Haddad');
  const due = await ask('Bo Li', 'getPaymentsDue', { targetUserAccountId, livemode: true });
  // Every invoice of this member has to be paid. A single open one would keep them among the
  // debtors, and the count wouldn't go down.
  for (const { stripeInvoiceId } of due.paymentsDue) {
    await ask('Bo Li', 'paidByBACS', { stripeInvoiceId, collectorId: 0 });
  }
  // If 12 members were selected, 11 have to remain. A lost selection would show a different
  // number.
  await expect(remind).toContainText(`Remind ${before - 1} members`);
});

test('a treasurer finds the debts of somebody who has just left the club, but can’t remind them', async ({
  pageOf,
  server,
}) => {
  const { userAccountId: targetUserAccountId } = server.world.personNamed('Dai Delacroix');
  // Read the invoices once, because the demo invoices are only created then.
  expect(ledgerOf(server.world)('saltmarsh').findInvoices()).not.toEqual([]);
  const page = await pageOf('Bo Li', 'saltmarsh');
  await page.goto('/app/teamPayments/individuals/-1');
  const debtor = page.locator('ion-item', { hasText: 'Dai Delacroix' });
  // Waits until the debtor is shown by name, so the page has loaded its members before one of them
  // is deleted.
  await expect(debtor).toBeVisible();
  await requestSender(server.world)('Gwenllian Prys-Abercrombie', 'deleteContact', { targetUserAccountId });
  // The device has stored all members before.
  await page.reload();
  // The debt has to stay in the list under the person's name, although they are no longer a
  // member.
  await expect(debtor).toContainText('Has left the club');

  await page.getByRole('button', { name: 'Send reminders', exact: true }).click();
  await expect(page.getByRole('checkbox', { name: /Dai Delacroix/ })).toBeDisabled();
  // The checkbox is disabled and takes no clicks, so the test clicks on the name. That has to
  // explain why no reminder is possible.
  await page.getByText('Dai Delacroix').click();
  await expect(page.getByText('Dai Delacroix has left the club, so we can’t contact them')).toBeVisible();
});

test('a treasurer can’t send reminders for invoices that AutoPay will collect', async ({
  pageOf,
  server,
}) => {
  const { world } = server;
  // Create the demo's earlier statements now. Otherwise, they would include the new invoice.
  statementsOf(world);
  const { products } = shopOf(world)('tern');
  const bottle = [...products.values()].find(({ title }) => title === 'Water bottle')!;
  const { userAccountId } = world.personNamed('Hamza Kovács');
  // An invoice item refers to the product by the ID of its current price entry, not by the ID of
  // the product itself.
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = bottle;
  const item = { stripeInvoiceProductId, userAccountId, notes: '' };
  // The due date is one second in the past, so the invoice is already due when the page opens.
  const wish = {
    eventFixtureId: -1,
    description: '',
    paymentDueDate: Date.now() - 1000,
    invoiceItems: [item],
  };
  // The invoice is made on the server in the administrator's name, and the member is its target.
  // This has to happen before the page opens.
  const administrator = new Session(world, world.personNamed('Wren Ito').userAccountId, 'tern');
  createInvoices({ ...wish, targetUserAccountId: userAccountId }, administrator);

  const page = await pageOf('Wren Ito', 'tern');
  await page.goto('/app/teamPayments/individuals/-1');
  await expect(page.getByText('AutoPay: £6.50')).toBeVisible();
  await page.getByRole('button', { name: 'Send reminders', exact: true }).click();
  await page.getByRole('checkbox', { name: 'Select all' }).click();
  // This tick proves that 'Select all' has taken effect. Without it, the empty checkbox of the
  // AutoPay member could simply mean that nothing had been selected yet.
  await expect(page.getByRole('checkbox', { name: 'Tamsin Wąsik' })).toBeChecked();
  await expect(page.getByRole('checkbox', { name: 'Hamza Kovács' })).toBeDisabled();
  await expect(page.getByRole('checkbox', { name: 'Hamza Kovács' })).not.toBeChecked();
});

test('a treasurer can try again if an order couldn’t be marked as handed out', async ({ pageOf, server }) => {
  const page = await pageOf('Bo Li', 'saltmarsh');
  await page.goto('/app/teamPayments/fixed/-1');
  await page.locator('ion-segment-button', { hasText: /^\s*Paid/ }).click();
  await page.getByRole('button', { name: 'Hand out', exact: true }).click();
  await page.getByRole('checkbox', { name: 'Select all' }).click();
  // The refusal is set up after the page has loaded and just before the click that it is meant
  // for.
  server.trouble('invoiceFulfilled', { refuse: 'Not today' });
  const mark = page.locator('ion-button', { hasText: /^\s*Mark \d+ order/ });
  await mark.click();
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  // The order still has to be selected after the refusal, so that the button keeps its count and
  // can be used again.
  await expect(mark).toContainText('Mark 1 order');
});

test('a treasurer who changes the online price also changes the cash price, unless they enter a different one', async ({
  pageOf,
  server,
}) => {
  const page = await pageOf('Bo Li', 'saltmarsh');
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  await page.goto(`/app/teamPayments/individuals/-1/${userAccountId}`);
  await page.getByRole('button', { name: 'Take payment: Match fee' }).first().click();
  await page.getByRole('button', { name: 'Change the amount' }).click();
  await page.getByRole('textbox', { name: 'Online price' }).fill('4.50');
  // Nobody has touched the cash price so far, so it follows the online price.
  await expect(page.getByRole('textbox', { name: 'Cash price' })).toHaveValue('4.50');
  await page.getByRole('textbox', { name: 'Cash price' }).fill('4');
  // The cash price was entered by hand in the step before, so this change must leave it alone. If
  // it still followed, the last line would show £5.00 for both.
  await page.getByRole('textbox', { name: 'Online price' }).fill('5');
  await page.getByRole('button', { name: 'Confirm' }).click();
  await expect(page.getByText('£5.00 by card, or in cash £4.00')).toBeVisible();
});

test('an administrator sees the total owed together with the part that AutoPay will collect', async ({
  pageOf,
  server,
}) => {
  // Delay the members, as on a new device.
  server.trouble('syncAddressBook', { delay: 3000 });
  const page = await pageOf('Wren Ito', 'tern');
  await page.goto('/app/teamPayments');
  const card = page.locator('app-outstanding-payments-card');
  // The total is the signal that the card has worked out its amounts, even though the members
  // arrive 3 seconds late.
  await expect(card.getByRole('button', { name: /^View £/ })).toBeVisible();
  // One millisecond leaves practically no time to wait. The AutoPay part has to be there together
  // with the total, and not appear after it.
  await expect(card.getByText('AutoPayable')).toBeVisible({ timeout: 1 });
});

test('the treasurer of a section fines its players, in general or for a match', async ({
  pageOf,
  server,
}) => {
  const { world } = server;
  const juniors = world.teamsOf('saltmarsh').find(({ name }) => name === 'Juniors')!;
  const treasurer = world.membership('saltmarsh', world.personNamed('Tomasz Quill').userAccountId)!;
  // The assignment has the role 'Member', and its name is then set to 'Treasurer'. This is done on
  // the returned assignment, before the page opens.
  world.assignToTeam(treasurer, juniors.teamId, 'Member').name = 'Treasurer';
  const page = await pageOf('Tomasz Quill', 'saltmarsh');
  // Starts from the dashboard each time, so that nothing is left over from the previous round.
  const allocate = async (what: string) => {
    await page.goto('/app/dashboard');
    await page.locator('#quickLinksBut').click();
    await page.getByRole('button', { name: `Allocate: ${what}`, exact: true }).click();
  };
  // Goes through the same menu as memberships do, and then chooses between a general fine and one
  // for a match.
  const fine = async (kind: RegExp) => {
    await allocate('Fines');
    await page.getByRole('button', { name: kind }).click();
  };
  // Both kinds of fine end in the same form. Waiting for the confirmation matters, because the
  // next round loads another page and could cut off a request that is still running.
  const assign = async () => {
    const form = page.locator('app-donation-fine');
    await form.getByRole('button', { name: /Late for kick-off/ }).click();
    await form.getByRole('textbox', { name: 'FINE MESSAGE' }).fill('Came after the whistle');
    await form.getByRole('button', { name: 'Assign fine' }).click();
    await expect(page.getByText('Fine assigned')).toBeVisible();
  };
  await allocate('Memberships');
  // Locators are looked up only when they are used, so these two also serve the search for the
  // general fine, on a page that is loaded later.
  const search = page.locator('app-forward-message-page').getByRole('searchbox');
  const sami = page.locator('app-contact', { hasText: 'Sami Haddad' });
  await search.fill('Sami');
  await expect(sami).toBeVisible();

  await fine(/General fine/);
  await search.fill('Sami');
  await sami.click();
  await assign();

  // Here the player isn't searched for. The treasurer first picks a team and a match, and the form
  // then offers the players.
  await fine(/Match day fine/);
  await page.getByRole('button', { name: 'Under 12 Otters' }).click();
  await page.locator('app-event-selector button.card').first().click();
  await page.locator('app-donation-fine').getByRole('button', { name: 'Sami Haddad' }).click();
  await assign();
  // One request for each fine. Opening the memberships at the start must not have created an
  // invoice.
  expect(server.received('createInvoices')).toHaveLength(2);
});

test('the treasurer of a section assigns a membership to one of its players', async ({
  pageOf,
  server: { world },
}) => {
  // Throws if there is no team with this name, so a change to the demo data fails here and not in
  // a later step.
  const team = (wanted: string) => world.teamsOf('saltmarsh').find(({ name }) => name === wanted)!.teamId;
  const treasurer = world.membership('saltmarsh', world.personNamed('Tomasz Quill').userAccountId)!;
  world.assignToTeam(treasurer, team('Juniors'), 'Member').name = 'Treasurer';
  // A newly made account brings no earlier membership payment with it, so the player can be
  // expected among those who still need one.
  const { userAccountId } = world.addAccount({
    firstName: 'Nia',
    lastName: 'Okoro',
    email: 'nia@mail.example',
  });
  // The player joins a team, while the treasurer was assigned to 'Juniors'. The treasurer's rights
  // therefore have to reach the teams of the section.
  world.assignToTeam(world.joinClub('saltmarsh', userAccountId), team('Under 12 Otters'), 'Player');
  const page = await pageOf('Tomasz Quill', 'saltmarsh');
  await page.goto('/app/teamPayments/memberships/-1');
  await page.getByRole('button', { name: /Nia Okoro/ }).click();
  await page.getByRole('button', { name: 'Set Membership', exact: true }).click();
  await expect(page.locator('app-membership-product-list').getByText('Junior membership')).toBeVisible();
});

test('a coach can fine the players they coach, but not their own teammates', async ({ pageOf }) => {
  const page = await pageOf('Oluwaseun Adébáyò-Fairweather', 'saltmarsh');
  await page.goto('/app/dashboard');
  await page.locator('#quickLinksBut').click();
  await page.getByRole('button', { name: 'Allocate: Fines', exact: true }).click();
  await page.getByRole('button', { name: /General fine/ }).click();
  const members = page.locator('app-forward-message-page app-contact');
  // Has to come before the next check: in a list that is still empty, the teammate would be
  // missing as well.
  await expect(members.filter({ hasText: 'Sami Haddad' })).toBeVisible();
  await expect(members.filter({ hasText: 'Bo Li' })).toHaveCount(0);
});

test('a treasurer learns that only managers can charge match fees, and a coach which rates only treasurers can assign', async ({
  pageOf,
  server,
}) => {
  const treasurer = await pageOf('Bo Li', 'saltmarsh');
  await treasurer.goto('/app/dashboard');
  await treasurer.locator('#quickLinksBut').click();
  const fees = treasurer.locator('ion-modal .card', { hasText: 'Match fees' });
  await fees.getByRole('button', { name: 'Allocate' }).click();
  await expect(treasurer.getByText('Only managers can do this')).toBeVisible();

  const { products } = shopOf(server.world)('saltmarsh');
  // Replacing an entry under its existing key doesn't add one to the map, so it is fine to do so
  // while going through its values.
  for (const product of products.values()) {
    // Only the concession rows are marked for treasurers. The products themselves stay as they
    // were, which is why the adult rate can still be chosen at the end.
    const concessionaryProducts = product.concessionaryProducts.map((row) => ({
      ...row,
      treasurerProduct: true,
    }));
    products.set(product.stripeProductId, { ...product, concessionaryProducts });
  }
  const team = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds');
  // The coach's page opens after the products have changed, so it loads the restricted rates from
  // the start.
  const coach = await pageOf('Maëlle Kowalczyk', 'saltmarsh');
  await coach.goto(`/app/teamPayments/memberships/${team?.teamId}`);
  await coach.getByRole('button', { name: /Urszula/ }).click();
  await coach.getByRole('button', { name: 'Take payment' }).click();
  await coach.getByRole('button', { name: 'Change the rate' }).click();
  // The name of the button has to contain both the rate and the reason, so the coach can see why
  // it is disabled.
  await expect(
    coach.getByRole('button', { name: /Student.*Only treasurers can assign this/ }),
  ).toBeDisabled();
  // The counterpart: a rate without the mark stays available, so the restriction doesn't block the
  // whole choice.
  await expect(coach.getByRole('button', { name: /^Adult membership £180/ })).toBeEnabled();
});
