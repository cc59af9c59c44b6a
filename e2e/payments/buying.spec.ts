/*
 * Plays purchases in the browser against a server whose world the tests can reach directly. Many
 * of them prepare products through the shop and invoices through the ledger, act on the page as
 * the person named in the describe block, and then check the page, the ledger or the requests in
 * server.received. Because the page and the test work on the same world, a test can also change a
 * price or an invoice while the page is open, and the order of those steps then matters. Sessions
 * made by hand place orders without the browser, sometimes for a second person.
 */
import { Session } from '../../apps/server/src/handlers';
import { ledgerOf } from '../../apps/server/src/payments/invoices/ledger';
import { createInvoices } from '../../apps/server/src/payments/invoices/making';
import { shopOf } from '../../apps/server/src/payments/products/shop';
import { expect, test } from '../journey';

test.describe('a parent', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('sees the membership card of a child offline, although somebody else in the family hasn’t paid', async ({
    announced,
    page,
  }) => {
    // The patterns go in before the connection is cut, because the messages they match can appear
    // as soon as it is gone.
    announced.push(/WebSocket|ERR_INTERNET_DISCONNECTED/);
    await page.goto('/app/payments');
    const cards = page.locator('app-membership-cards');
    const open = page.getByRole('button', { name: 'Memberships', exact: true });
    // The cards are opened once while there is a connection, so that the app can fetch them. The
    // page isn't loaded again after that, so the second opening, offline, can show nothing but
    // what the app has kept.
    await open.click();
    await expect(cards.getByText('Junior membership')).toBeVisible();
    await cards.getByRole('button', { name: 'Close' }).click();
    await expect(cards).toBeHidden();
    await page.context().setOffline(true);
    await open.click();
    await expect(cards.getByText('Junior membership')).toBeVisible();
  });

  test('can’t buy a membership again that a child already has', async ({ page }) => {
    await page.goto('/app/payments/membership/1002');
    await page.getByRole('button', { name: /Junior membership/ }).click();
    await expect(page.getByText('Paid', { exact: true }).last()).toBeVisible();
    // This check also passes while no such button exists, for example on a page that is still
    // loading. Waiting for “Paid” first is what gives it meaning.
    await expect(page.getByRole('button', { name: 'Buy now' })).toBeHidden();
  });

  test('sees that the bank is processing a payment, and can buy another membership', async ({
    page,
    server,
  }) => {
    const { userAccountId } = server.world.personNamed('Noor Haddad');
    const ledger = ledgerOf(server.world)('saltmarsh');
    // A function and not a list, so that each call reads the ledger afresh and the count can be
    // compared before and after the purchase. It looks at the title of the first line; an invoice
    // without lines gives an empty title and doesn't match.
    const memberships = () =>
      ledger.findInvoices(
        (one) =>
          one.userAccountId === userAccountId && /membership/i.test(one.invoiceProducts[0]?.title ?? ''),
      );
    // An invoice with a paidTimestamp of -1 hasn't been paid. The direct debit is started on the
    // first such membership before the page opens, so the page shows it as processing from the
    // beginning.
    const [adult] = memberships().filter(({ paidTimestamp }) => paidTimestamp === -1);
    ledger.startDirectDebit(adult!.stripeInvoiceId, 1, userAccountId);
    await page.goto(`/app/payments/membership/${userAccountId}`);
    await page.getByRole('button', { name: /Adult membership.*Processing/s }).click();
    // Counted after the debit has started and before the purchase, so the difference of one at the
    // end is the new order alone.
    const { length } = memberships();
    await page.getByRole('button', { name: 'Buy now: Student', exact: true }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Buy now' }).click();
    await expect(page.getByRole('button', { name: 'By card', exact: true })).toBeVisible();
    // The ledger is read once here, without retrying. The wait for “By card” makes sure that the
    // order has gone through by then.
    expect(memberships()).toHaveLength(length + 1);
  });

  test('has to confirm a second membership while the first is being paid in instalments', async ({
    page,
    server,
  }) => {
    const { world } = server;
    const { userAccountId } = world.personNamed('Noor Haddad');
    const ledger = ledgerOf(world)('saltmarsh');
    // What the parent still has to pay, read again at every call: first to clear old invoices
    // away, later to see that cancelling adds none.
    const own = () =>
      ledger.findInvoices((one) => one.userAccountId === userAccountId && one.paidTimestamp === -1);
    // Without this, the unpaid membership invoices she already has would stand beside the
    // instalments and could decide what the page shows.
    for (const { stripeInvoiceId } of own()) {
      ledger.deleteInvoice(stripeInvoiceId, { userId: 0 });
    }
    const plan = [...shopOf(world)('saltmarsh').products.values()].find(({ title }) =>
      title.endsWith('in instalments'),
    )!;
    const stripeInvoiceProductId = plan.currentStripeInvoiceProductId;
    const wish = {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description: '',
      paymentDueDate: -1,
    };
    // One item is enough for several invoices here, because the product is paid in instalments.
    // The first two are taken to bring the plan into a mixed state.
    const [first, second] = createInvoices(
      { ...wish, invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }] },
      new Session(world, userAccountId, 'saltmarsh'),
    );
    // The club deletes the first instalment, and the second is paid.
    ledger.deleteInvoice(first!.stripeInvoiceId, { userId: 0 });
    const paid = { paidTimestamp: Date.now(), paymentType: 'CASH', paidById: userAccountId } as const;
    ledger.changeInvoice(second!.stripeInvoiceId, paid, { userId: 0 });
    // Taken after one instalment is deleted and another paid, so it counts the instalments that
    // are still open.
    const { length } = own();

    await page.goto(`/app/payments/membership/${userAccountId}`);
    await expect(page.getByRole('button', { name: /in instalments.*To be paid/s })).toBeVisible();
    // The plan's title, “Adult membership in instalments”, also begins with “Adult membership”.
    // The lookahead turns down a name that goes on with “ in”, which leaves the ordinary
    // membership.
    await page.getByRole('button', { name: /^Adult membership(?! in)/ }).click();
    await page.getByRole('button', { name: 'Buy now: Student', exact: true }).click();
    const question = page.getByRole('alertdialog');
    await expect(question).toContainText('Noor already has “Adult membership in instalments”');
    await question.getByRole('button', { name: 'Cancel' }).click();
    // Cancelling must leave no trace on either side. The invoices made above came from calling
    // createInvoices directly, not through a request from the page, so they don't count in
    // server.received.
    expect(own()).toHaveLength(length);
    expect(server.received('createInvoices')).toHaveLength(0);
  });

  test('sees what she has already given before she donates again', async ({ page, server: { world } }) => {
    const { userAccountId } = world.personNamed('Noor Haddad');
    const ledger = ledgerOf(world)('saltmarsh');
    const lights = [...shopOf(world)('saltmarsh').products.values()].find(
      ({ title }) => title === 'New floodlights',
    )!;
    // The invoice is addressed to the same parent each time; the session decides who places the
    // order. This way one helper serves both for her own gift and for the treasurer's request.
    const donate = (donor: Session) =>
      createInvoices(
        {
          targetUserAccountId: userAccountId,
          eventFixtureId: -1,
          description: '',
          paymentDueDate: -1,
          invoiceItems: [
            { stripeInvoiceProductId: lights.currentStripeInvoiceProductId, userAccountId, notes: '' },
          ],
        },
        donor,
      );
    const [gift] = donate(new Session(world, userAccountId, 'saltmarsh'));
    const paid = { paidTimestamp: Date.now(), paymentType: 'CASH', paidById: userAccountId } as const;
    ledger.changeInvoice(gift!.stripeInvoiceId, paid, { userId: 0 });
    // The treasurer asks everybody, also those who have given.
    donate(new Session(world, world.personNamed('Bo Li').userAccountId, 'saltmarsh'));

    await page.goto('/app/payments');
    const suggestion = page.locator('app-contact-invoice', { hasText: 'Voluntary' });
    // One gift is paid and one request is open, both at the same price. Counting the open request
    // as well would give £20.00 instead of £10.00.
    await expect(suggestion).toContainText('Already given: £10.00');
    await page.goto('/app/dashboard');
    await page.getByText('Make Donation', { exact: true }).click();
    await expect(page.locator('app-donation-fine')).toContainText('Already given: £10.00');
  });

  test('sees only training passes after choosing “Training passes”', async ({ page }) => {
    await page.goto('/app/payments');
    await page.getByText('Training passes').click();
    await expect(page.getByText('10-session training pass', { exact: true })).toBeVisible();
    // The pass would be visible in an unfiltered list too. The exact count is what shows that the
    // other products are gone.
    await expect(page.locator('app-membership-product')).toHaveCount(2);
  });

  test('learns before ordering that this club doesn’t take payments in the app', async ({ page, server }) => {
    // The club is changed in place before the page loads. Both account ids have to be cleared,
    // since the aim is a club without any online payment; further down, setting one of them is
    // enough to bring “Pay now” back.
    Object.assign(server.world.clubs.get('saltmarsh')!, {
      stripeConnectedAccountId: 0,
      goCardlessAccountId: 0,
    });
    const { userAccountId } = server.world.personNamed('Noor Haddad');
    await page.goto(`/app/payments/membership/${userAccountId}`);
    await page.getByRole('button', { name: /Adult membership.*To be paid/s }).click();
    const student = page.getByRole('button', { name: 'Buy now: Student', exact: true });
    await expect(page.getByText('Pay the club directly', { exact: true })).toBeVisible();
    await student.click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
    await expect(page.getByRole('alertdialog')).toHaveCount(0);
    // Choosing Student while the adult membership is still to be paid leads to a
    // transferInvoicesProduct request once it is confirmed. The count is checked after Cancel and
    // again after Order, so that neither the question itself nor the cancelling can send it.
    expect(server.received('transferInvoicesProduct')).toHaveLength(0);
    const order = page.getByRole('alertdialog').getByRole('button', { name: 'Order' });
    // The page loads the prices again, and the button does nothing during this time. So try until it works.
    await expect(async () => {
      // An earlier attempt may already have opened the dialog, and the button behind it can't be
      // clicked then, so the click is skipped. The short timeouts make one attempt fail quickly
      // and leave time for the next.
      if (!(await order.isVisible())) {
        await student.click({ timeout: 5000 });
      }
      await expect(order).toBeVisible({ timeout: 2000 });
    }).toPass();
    await order.click();
    await expect(page).toHaveURL(/\/app\/payments$/);
    expect(server.received('transferInvoicesProduct')).toHaveLength(1);

    // The treasurer sets up online payments while the member's app is open. Until then, members can only pay the club
    // directly.
    const payNow = page.getByRole('button', { name: /^Pay now/ });
    await expect(page.getByText('Pay the club directly', { exact: true }).first()).toBeVisible();
    // A count of zero would also be true of a page that hasn't finished loading, so the text about
    // paying directly has to be there first.
    await expect(payNow).toHaveCount(0);
    server.world.clubs.get('saltmarsh')!.stripeConnectedAccountId = 1;
    await page.reload();
    await expect(payNow.first()).toBeVisible();
  });

  test('has to confirm before replacing a lower price that the treasurer has just given them', async ({
    page,
    server,
  }) => {
    const { world } = server;
    const { userAccountId } = world.personNamed('Noor Haddad');
    const { products } = shopOf(world)('saltmarsh');
    const adult = [...products.values()].find(({ title }) => title === 'Adult membership')!;
    const concessionaryProducts = adult.concessionaryProducts.map((row) => ({
      ...row,
      treasurerProduct: true,
    }));
    // A copy replaces the product under the same key, with every concession marked as one for the
    // treasurer. The constant adult keeps the old rows, and the id needed further down comes from
    // the new list.
    products.set(adult.stripeProductId, { ...adult, concessionaryProducts });
    const ledger = ledgerOf(world)('saltmarsh');
    const due = ledger.findInvoices((one) => one.userAccountId === userAccountId && one.paidTimestamp === -1);
    // Clearing her open invoices leaves the treasurer's request, made later, as the one thing she
    // has to pay.
    for (const { stripeInvoiceId } of due) {
      ledger.deleteInvoice(stripeInvoiceId, { userId: 0 });
    }

    await page.goto(`/app/payments/membership/${userAccountId}/${adult.stripeProductId}`);
    const buy = page.getByRole('button', { name: 'Buy now: Adult membership', exact: true });
    // The page must have loaded its offer before the treasurer's invoice exists. If the invoice
    // came first, the page could show it from the start and there would be nothing to discover on
    // clicking.
    await expect(buy).toBeVisible();
    const treasurer = new Session(world, world.personNamed('Bo Li').userAccountId, 'saltmarsh');
    const { currentStripeInvoiceProductId: stripeInvoiceProductId } = concessionaryProducts[0]!;
    const wish = {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description: '',
      paymentDueDate: -1,
    };
    const invoiceItems = [{ stripeInvoiceProductId, userAccountId, notes: '' }];
    createInvoices({ ...wish, invoiceItems }, treasurer);

    await buy.click();
    await expect(page.getByRole('alertdialog')).toContainText(
      'The club has already asked for £90.00 for Noor',
    );
    await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
    await page.getByRole('button', { name: 'Pay what’s due', exact: true }).click();
    await page.getByRole('button', { name: 'By card', exact: true }).click();
    // Having cancelled, she pays the treasurer's invoice. The £90.00 on the button shows that the
    // lower price has survived the attempt to buy at the full one.
    await expect(page.getByRole('button', { name: 'Pay £90.00', exact: true })).toBeVisible();
  });

  test('joins a team by paying for the membership that includes it', async ({ page, server }) => {
    const { world } = server;
    const { userAccountId } = world.personNamed('Noor Haddad');
    const { roles } = world.membership('saltmarsh', userAccountId)!;
    // It searches the roles array taken once above. It therefore notices the new team only if the
    // server adds the role to that same array instead of putting another in its place.
    const isOn = (teamId: number) => roles.some((role) => role.teamId === teamId);
    // Starting from a team she isn't on makes the last check meaningful: it is false before the
    // payment and must become true.
    const { teamId } = world.teamsOf('saltmarsh').find((team) => !isOn(team.teamId))!;
    for (const { userAccountId: payer, invoiceProducts } of ledgerOf(world)('saltmarsh').findInvoices()) {
      if (payer === userAccountId) {
        // The team is written on the first line of each of her invoices, not on the product in the
        // shop, so what she joins follows from the invoice she pays.
        Object.assign(invoiceProducts[0]!, { boughtContactLabelIds: [teamId] });
      }
    }

    // The price of the membership goes up. The invoice still has the old price.
    const { products } = shopOf(world)('saltmarsh');
    const adult = [...products.values()].find(({ title }) => title === 'Adult membership')!;
    products.set(adult.stripeProductId, { ...adult, cost: 200 });

    await page.goto(`/app/payments/membership/${userAccountId}`);
    await page.getByRole('button', { name: /Adult membership.*To be paid/s }).click();
    // The product now costs 200 but the invoice says 180, so the option and the pay button must
    // both follow the invoice.
    await expect(page.locator('app-membership-product-option').first()).toContainText('£180');
    await page.getByRole('button', { name: 'Pay what’s due', exact: true }).click();
    await page.getByRole('button', { name: 'By card', exact: true }).click();
    await page.getByRole('button', { name: 'Pay £180.00', exact: true }).click();
    // Nothing on the page is awaited after paying, so the roles are asked repeatedly until the
    // payment has taken effect.
    await expect.poll(() => isOn(teamId)).toBe(true);
  });

  test('still sees the teams they selected when the server refuses the order', async ({ page, server }) => {
    const { userAccountId } = server.world.personNamed('Sami Haddad');
    const { products } = shopOf(server.world)('saltmarsh');
    const junior = [...products.values()].find(({ title }) => title === 'Junior membership')!;
    const teams = server.world.teamsOf('saltmarsh').filter(({ name }) => name.startsWith('Under'));
    const { stripeProductId } = junior;
    const boughtContactLabelIds = teams.map(({ teamId }) => teamId);
    products.set(stripeProductId, { ...junior, boughtContactLabelIds });
    // Every invoice of the club goes, not just those of this child, so no earlier membership can
    // get in the way of buying one.
    for (const { stripeInvoiceId } of ledgerOf(server.world)('saltmarsh').findInvoices()) {
      ledgerOf(server.world)('saltmarsh').deleteInvoice(stripeInvoiceId, { userId: userAccountId });
    }
    server.trouble('createInvoices', { refuse: 'Not today' });

    await page.goto(`/app/payments/membership/${userAccountId}/${stripeProductId}/${stripeProductId}`);
    const herons = page.getByRole('checkbox', { name: 'Under 14 Herons' });
    await herons.click();
    // The price changes between ticking the team and ordering. Seeing £96 after the refusal proves
    // that the page has loaded the product again, and so the tick that is checked next has
    // outlived that reload.
    products.set(stripeProductId, { ...junior, boughtContactLabelIds, cost: 96 });
    await page.getByRole('button', { name: 'Buy now', exact: true }).click();
    await expect(page.getByText('£96', { exact: true })).toBeVisible();
    await expect(herons).toBeChecked();

    // A time of 1 lies long in the past, so the sale is over. The copy is made from junior again,
    // which also takes the price back from 96 to the original.
    products.set(stripeProductId, { ...junior, boughtContactLabelIds, availableUntilTimestamp: 1 });
    await page.getByRole('button', { name: 'Buy now', exact: true }).click();
    await expect(page.getByText('The club no longer sells this.')).toBeVisible();
  });

  test('gets one invoice with the new price after leaving the checkout and ordering again', async ({
    page,
    server,
  }) => {
    const { userAccountId } = server.world.personNamed('Noor Haddad');
    const { products, nextPriceId } = shopOf(server.world)('saltmarsh');
    const bottle = [...products.values()].find(({ title }) => title === 'Water bottle')!;
    // The first round orders at the present price and stops at the choice of payment; opening the
    // payments page in the second round leaves that checkout. Each round takes a new price id, so
    // the second order is for a different price of the same bottle.
    for (const cost of [bottle.cost, 7]) {
      products.set(bottle.stripeProductId, { ...bottle, cost, currentStripeInvoiceProductId: nextPriceId() });
      await page.goto('/app/payments');
      await page.locator('app-product-cards').getByText('Water bottle').click();
      await page.getByRole('button', { name: 'Buy now', exact: true }).click();
      await page.locator('ion-alert').getByRole('button', { name: 'Buy', exact: true }).click();
      await expect(page.getByRole('button', { name: 'By direct debit', exact: true })).toBeVisible();
    }
    const ordered = ledgerOf(server.world)('saltmarsh').findInvoices(
      ({ creatorId, invoiceProducts: [line] }) =>
        creatorId === userAccountId && line?.stripeProductId === bottle.stripeProductId,
    );
    // The whole list is compared, not just the last amount. If the abandoned order were still
    // there, its old price would stand beside the 7.
    expect(ordered.map(({ amount }) => amount)).toEqual([7]);
  });

  test('can go back to their own memberships after following a link for a stranger', async ({
    page,
    server,
  }) => {
    const { userAccountId } = server.world.personNamed('Wren Ito');
    await page.goto(`/app/payments/membership/${userAccountId}`);
    await page.getByRole('button', { name: 'See what I can buy', exact: true }).click();
    // The link carries the stranger's id, but the membership still to be paid is the signed-in
    // parent's, which shows that the page has moved on to her.
    await expect(page.getByRole('button', { name: /Adult membership.*To be paid/s })).toBeVisible();
  });

  test('can’t buy a child’s pass that the other parent has just bought', async ({ page, server }) => {
    const { world } = server;
    const { products } = shopOf(world)('saltmarsh');
    const pass = [...products.values()].find(({ title }) => title === '10-session training pass')!;
    const { userAccountId } = world.personNamed('Sami Haddad');
    const parent = new Session(world, world.personNamed('Noor Haddad').userAccountId, 'saltmarsh');
    await page.goto(`/app/payments/pass/${pass.stripeProductId}`);
    await page.locator('ion-select').first().click();
    await page.locator('ion-popover').getByText('Sami Haddad').click();
    // The other purchase happens after the child has been chosen on the page, so the page still
    // believes that the pass can be bought. It is made directly in the world and then marked as
    // paid, which makes the pass the child's.
    const [order] = createInvoices(
      {
        targetUserAccountId: userAccountId,
        eventFixtureId: -1,
        description: '',
        paymentDueDate: -1,
        invoiceItems: [
          { stripeInvoiceProductId: pass.currentStripeInvoiceProductId, userAccountId, notes: '' },
        ],
      },
      parent,
    );
    const paid = { paidTimestamp: Date.now(), paymentType: 'STRIPE' } as const;
    ledgerOf(world)('saltmarsh').changeInvoice(order!.stripeInvoiceId, paid, parent);
    // For a few seconds, the app doesn't ask the server again, but uses its previous answer.
    await page.waitForTimeout(3000);
    await page.getByRole('button', { name: 'Buy for £40', exact: true }).click();
    await expect(page.getByText('Sami already has this pass')).toBeVisible();
    // The page has to notice the pass before it orders. A refusal by the server would come too
    // late, because the request would already be counted here.
    expect(server.received('createInvoices')).toHaveLength(0);
  });

  test('sees which child a pass is for if only one of them can use it', async ({
    page,
    server: { world },
  }) => {
    const { products } = shopOf(world)('saltmarsh');
    const pass = [...products.values()].find(({ title }) => title === '10-session training pass')!;
    const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
    // The pass is limited to one team, and the other child loses all roles below. Both steps are
    // needed: a child without that team can't use the pass, which leaves a single candidate and no
    // choice to make.
    products.set(pass.stripeProductId, { ...pass, contactLabelIds: [team.teamId] });
    world.membership('saltmarsh', world.personNamed('Laila Haddad').userAccountId)!.roles = [];
    await page.goto(`/app/payments/pass/${pass.stripeProductId}`);
    await expect(page.getByText('For Sami', { exact: true })).toBeVisible();
    await expect(page.getByRole('button', { name: 'Buy for £40', exact: true })).toBeEnabled();
  });

  test('sees the new price if a pass becomes more expensive while they buy it', async ({
    announced,
    page,
    server,
  }) => {
    announced.push(/at this price/);
    const { products, nextPriceId } = shopOf(server.world)('saltmarsh');
    const pass = [...products.values()].find(({ title }) => title === '10-session training pass')!;
    await page.goto(`/app/payments/pass/${pass.stripeProductId}`);
    const buyer = page.locator('ion-select').first();
    await buyer.click();
    await page.locator('ion-popover').getByText('Sami Haddad').click();
    // The price id changes together with the cost. The page still holds the old id, so its order
    // for £40 names a price that is no longer current; with a new cost alone, the id would still
    // match.
    products.set(pass.stripeProductId, {
      ...pass,
      cost: 45,
      currentStripeInvoiceProductId: nextPriceId(),
    });
    await page.getByRole('button', { name: 'Buy for £40', exact: true }).click();
    await expect(page.getByRole('button', { name: 'Buy for £45', exact: true })).toBeVisible();
    await expect(page.getByText('£45', { exact: true })).toBeVisible();
    // Loading the new price must not lose the choice of child, or the parent would have to start
    // again.
    await expect(buyer).toContainText('Sami Haddad');
  });

  test('isn’t sold another size if the selected one has just sold out', async ({
    announced,
    page,
    server,
  }) => {
    announced.push(/at this price/);
    const { products } = shopOf(server.world)('saltmarsh');
    const hoodie = [...products.values()].find(({ title }) => title === 'Club hoodie')!;
    await page.goto('/app/payments');
    await page.getByRole('button', { name: /Club hoodie/ }).click();
    const modal = page.locator('app-product-purchase-modal');
    await modal.locator('ion-select').click();
    await page.locator('ion-popover').getByText(/Large/).click();
    // The size stays in the list and gets a deletion time, while the other rows are passed on
    // unchanged. It happens after the size was selected, so the page offers something that has
    // just gone.
    const concessionaryProducts = hoodie.concessionaryProducts.map((row) =>
      row.title === 'Large' ? { ...row, deletedTimestamp: Date.now() } : row,
    );
    products.set(hoodie.stripeProductId, { ...hoodie, concessionaryProducts });
    const buy = modal.getByRole('button', { name: 'Buy now', exact: true });
    await buy.click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Buy', exact: true }).click();
    // The selection has to become empty instead of moving to a neighbouring size. The disabled
    // button confirms it: nothing can be bought until a size is chosen again.
    await expect(modal.locator('ion-select')).not.toContainText('Large');
    await expect(buy).toBeDisabled();
  });
});

test.describe('a treasurer', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('can load the membership cards again after an error', async ({ page, server }) => {
    await page.goto('/app/payments');
    const cards = page.locator('app-membership-cards');
    const open = page.getByRole('button', { name: 'Memberships', exact: true });
    // The trouble must not be set before the page has loaded. As the next test shows, the payments
    // page itself depends on this report, and it would meet the refusal in place of the cards.
    await expect(open).toBeVisible();
    server.trouble('getMembershipInvoiceReport', { refuse: 'Not today' });
    await open.click();
    // Nothing here lifts the trouble before the second attempt, so the test relies on the refusal
    // ending by itself.
    await cards.getByRole('button', { name: 'Try again' }).click();
    await expect(cards.getByText('Adult membership')).toBeVisible();
  });

  test('isn’t asked to pay again when the payments can’t be loaded', async ({ page, server }) => {
    server.trouble('getMembershipInvoiceReport', { refuse: 'Not today' });
    await page.goto('/app/payments');
    await page.locator('app-memberships').getByRole('button', { name: 'Try again' }).click();
    // This text appears once the report has arrived. Looking for “Overdue” before that would prove
    // nothing, since a page without data doesn't show it either.
    await expect(page.getByText('You have nothing to pay')).toBeVisible();
    await expect(page.getByText('Overdue')).toBeHidden();
  });

  test('starts to fine a member from the home page', async ({ page }) => {
    await page.goto('/app/home');
    await page.locator('#quickLinksBut').click();
    const fines = page.locator('ion-modal .card', { hasText: 'Late for kick-off again?' });
    await fines.getByRole('button', { name: 'Allocate' }).click();
    await page.getByRole('button', { name: /General fine/ }).click();
    await expect(page.getByRole('heading', { name: 'Choose members' })).toBeVisible();
  });
});

test.describe('a treasurer without other rights', () => {
  test.use({ as: 'Bo Li', club: 'saltmarsh' });

  test('asks a member for a donation of a certain amount', async ({ page, server: { world } }) => {
    const { products } = shopOf(world)('saltmarsh');
    const lights = [...products.values()].find(({ title }) => title === 'New floodlights')!;
    // With both prices at 0 the donation has no fixed amount, so the treasurer has to type one.
    // That is why the button below stays disabled even after a member is chosen.
    products.set(lights.stripeProductId, { ...lights, cost: 0, costCash: 0 });
    await page.goto('/app/dashboard');
    await page.locator('#quickLinksBut').click();
    const donations = page.locator('app-payment-request section', { hasText: 'Donations' });
    await donations.getByRole('button').last().click();
    await page.locator('app-sell-merchandise').getByText('New floodlights').click();
    await page.getByRole('button', { name: 'Assign', exact: true }).click();
    const sale = page.locator('app-product-purchase-modal');
    await sale.getByText('Choose a member').click();
    const members = page.locator('app-select-contact-modal');
    await members.locator('input').first().fill('Noor Haddad');
    await members.getByText('Noor Haddad', { exact: true }).click();
    const ask = sale.getByRole('button', { name: 'Generate invoice' });
    await expect(ask).toBeDisabled();
    // The digits are typed one key at a time and the last two are pence: 2500 becomes £25.00,
    // which the ledger holds as 25.
    await sale.locator('app-number-input input').pressSequentially('2500');
    await ask.click();
    await page.getByRole('button', { name: 'Continue', exact: true }).click();
    // For merchandise, the app would first ask whether it was handed out. For a donation, it doesn't.
    await expect(page.getByText('Review Orders')).toBeVisible();
    const { userAccountId } = world.personNamed('Noor Haddad');
    const asked = ledgerOf(world)('saltmarsh').findInvoices((one) => one.userAccountId === userAccountId);
    // The new invoice is expected at the end of the list. Only the named fields are compared, but
    // the array must match in length, so the invoice has exactly one line.
    expect(asked.at(-1)).toMatchObject({ amount: 25, invoiceProducts: [{ title: 'New floodlights' }] });
  });

  test('tells every player when a whole team is asked for a donation', async ({
    page,
    server: { world },
  }) => {
    await page.goto('/app/dashboard');
    await page.locator('#quickLinksBut').click();
    const donations = page.locator('app-payment-request section', { hasText: 'Donations' });
    await donations.getByRole('button').last().click();
    await page.locator('app-sell-merchandise').getByText('New floodlights').click();
    await page.getByRole('button', { name: 'Assign', exact: true }).click();
    const sale = page.locator('app-product-purchase-modal');
    await sale.getByText('Choose a whole team').click();
    await page.getByRole('button', { name: 'Women’s 1sts' }).click();
    await expect(sale.getByText('10 players')).toBeVisible();
    await sale.getByRole('button', { name: 'Generate invoice' }).click();
    await page.getByRole('button', { name: 'Continue', exact: true }).click();
    await expect(page.getByText('Review Orders')).toBeVisible();
    // Letters are picked by subject, so other mail in the outbox doesn't disturb the count. Ten
    // players on the page must give ten letters, and the outbox is read once, after the review has
    // appeared.
    const letters = world.outbox.letters.filter(({ subject }) => subject.includes('New floodlights'));
    expect(letters).toHaveLength(10);
  });
});
