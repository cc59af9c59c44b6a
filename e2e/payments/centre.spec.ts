/*
 * These browser tests walk a club treasurer through the payments centre: assigning memberships,
 * taking payments, reports, disputes, match fees and reminders. Each test drives the page as a
 * user would. Some also talk straight to the test server's world, to prepare data, to act as a
 * colleague or to read the ledger afterwards. Except for the first test, which checks what a phone
 * shows instead, they skip the phone project. Checks on the page wait and retry, while checks on
 * server data read it once, so a page check that proves the request has finished comes before
 * them.
 */
import { ledgerOf, statementsOf } from '../../apps/server/src/payments/invoices/ledger';
import { shopOf } from '../../apps/server/src/payments/products/shop';
import { requestSender } from '../../apps/server/src/testing/asking';
import { expect, test } from '../journey';

// Applies to every test in the file. A test that needs somebody else opens a page with `pageOf` or
// sends a request under another name.
test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });
// Triples the time limit of the tests, because the journeys have many steps.
test.slow();

test('a treasurer assigns a membership in the payments centre, and finds overdue payments', async ({
  page,
  server,
}, { project }) => {
  await page.goto('/app/manage/md/paymentCenter/memberships');
  // A phone gets only a notice, so the test returns after checking it. Skipping here, as the other
  // tests do, would leave the notice untested.
  if (project.name === 'phone') {
    await expect(page.getByText('Open the payments centre on a computer', { exact: true })).toBeVisible();
    return;
  }

  await page.locator('app-club-sections').getByRole('button', { name: 'Show', exact: true }).click();
  const table = page.locator('app-centre-memberships');
  await table.locator('ion-segment-button', { hasText: 'Not assigned' }).click();
  // A row must have both a checkbox and the text "Assign", so that a member who can be picked and
  // still has an assignment to make is taken. Which member that is depends on the test data.
  const row = table
    .locator('tbody tr')
    .filter({ has: page.getByRole('checkbox'), hasText: 'Assign' })
    .first();
  // The label must be read now. Once the membership is assigned the row leaves this list, and the
  // name is needed for the checks in the pane and on the table.
  const name = (await row.getByRole('checkbox').getAttribute('aria-label')) ?? '';
  await row.getByRole('checkbox').check();

  const pane = page.locator('app-membership-product-list').last();
  await expect(pane.getByText(name, { exact: true })).toBeVisible();
  // "From" has to follow the title directly. A product called "Adult membership in instalments"
  // therefore does not match, although it starts with the same words.
  await pane.getByRole('button', { name: /^Adult membership From/ }).click();
  await page.locator('app-membership-product-option').getByRole('button', { name: 'Set' }).first().click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await page.getByRole('button', { name: 'No', exact: true }).click();
  // While an alert is open, `getByRole` finds nothing behind it. So look for the field in another way.
  await expect(table.locator(`input[aria-label="${name}"]`)).toHaveCount(0);
  // This reads the requests once, without retrying, so it has to follow the wait for the row to
  // go. The length of 1 also catches a confirmation that was sent twice.
  expect(server.received('confirmMembership')).toHaveLength(1);

  await table.locator('ion-segment-button', { hasText: 'Overdue' }).click();
  await expect(table.getByRole('columnheader', { name: 'Due' })).toBeVisible();
});

test('a treasurer records a bank transfer beside the table, and the member is no longer overdue', async ({
  pageOf,
  server,
}, { project }) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  // This test does not take the `page` fixture, which would belong to the user set at the top. It
  // asks for a page of another person at the same club.
  const page = await pageOf('Bo Li', 'saltmarsh');
  await page.goto('/app/manage/md/paymentCenter/memberships');
  await page.locator('app-club-sections').getByRole('button', { name: 'Show', exact: true }).click();
  const table = page.locator('app-centre-memberships');
  await table.locator('ion-segment-button', { hasText: 'Overdue' }).click();
  await table.getByRole('button', { name: 'Noor Haddad', exact: true }).click();

  const pane = page.locator('app-payments-in-contact');
  await pane.getByRole('button', { name: 'Take payment: Adult membership', exact: true }).click();
  await page.getByRole('button', { name: 'Paid by bank transfer', exact: true }).click();
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
  // The pane drops the paid item first. Only then is the request counted, and after that the table
  // beside it must lose the member too, without a reload.
  await expect(pane.getByText('Adult membership', { exact: true })).toHaveCount(0);
  expect(server.received('paidByBACS')).toHaveLength(1);
  await expect(table.getByRole('button', { name: 'Noor Haddad', exact: true })).toHaveCount(0);
});

test('a treasurer who has just archived a season sees the next one in the payments centre', async ({ page }, {
  project,
}) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  // `last()` takes the last match in document order when several buttons share a name. The click
  // is returned as a promise, so callers must await it.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click();
  await page.goto('/app/manage/md/paymentCenter/memberships');
  await press('Show');
  // A locator is looked up afresh at each use. The same constant therefore finds the old season's
  // button here and whatever button has replaced it at the end.
  const season = page.locator('app-centre-memberships ion-button', { hasText: 'Season 20' });
  const before = await season.innerText();
  // Moves through the app's own tabs rather than with `page.goto`. A reload would fetch everything
  // again and hide a season that had gone stale in the running app.
  const open = async (tool: string) => {
    await page.locator('[data-tab="manage"]').click();
    await page.locator('app-manage-club').getByText(tool, { exact: true }).first().click();
  };
  await open('Products');
  await press('Season and products');
  // The new season is created before the current one is archived, so that there is a next one for
  // the payments centre to show.
  await page.getByText('Create new season', { exact: true }).click();
  await press('Continue');
  await press('Confirm');
  await press('Season and products');
  await page.getByText('Archive season', { exact: true }).click();
  await press('Archive');
  // "Archive" is asked for twice: the first press opens an alert, and this one confirms it. The
  // search is limited to the alert to tell the two buttons apart.
  await page.locator('ion-alert').getByRole('button', { name: 'Archive', exact: true }).click();
  await press('Done');
  await open('Payments centre');
  await expect(season).toBeVisible();
  await expect(season).not.toHaveText(before);
});

test('a treasurer can type the end date of a report, although it is before the start date while they type', async ({
  page,
}, { project }) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  await page.goto('/app/manage/md/paymentCenter/reports');
  const end = page.getByLabel('Select end date', { exact: true });
  await page.getByLabel('Select start date', { exact: true }).fill('2026-12-01');
  // Focus, not a click, because a click could land on the day or the year and the typed digits
  // would then start in the wrong part.
  await end.focus();
  // The date is typed digit by digit. Before the year is complete, the end is earlier than the start in December. The
  // start must not change because of this.
  await page.keyboard.type('01312027', { delay: 50 });
  await end.blur();
  await expect(end).toHaveValue('2027-01-31');
  await expect(page.getByLabel('Select start date', { exact: true })).toHaveValue('2026-12-01');
});

test('a treasurer selects everybody found by one search, and then by another', async ({ page }, {
  project,
}) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  await page.goto('/app/manage/md/paymentCenter/memberships');
  await page.locator('app-club-sections').getByRole('button', { name: 'Show', exact: true }).click();
  const table = page.locator('app-centre-memberships');
  // The counts come from the test data. The second round replaces the first search text, so it
  // must show 3 selected and not 5, which would mean that the two people found earlier were still
  // counted.
  for (const [name, count] of [
    ['Haddad', 2],
    ['Ito', 3],
  ] as const) {
    await table.locator('app-tag-search input').fill(name);
    // "Select all" should act on the people found, so wait until a row with the searched name is
    // there before ticking it.
    await expect(table.locator('tbody button', { hasText: name }).first()).toBeVisible();
    await table.getByRole('checkbox', { name: 'Select all', exact: true }).check();
    await expect(table.getByRole('status')).toContainText(`${count} selected`);
  }

  // The treasurer clicks on a search word to change it. The word that is still in the text field must not get lost.
  const field = table.locator('app-tag-search input');
  // The comma finishes the word and turns it into a chip. The next word has no comma, so it stays
  // in the text field.
  await field.fill('Noor,');
  await field.fill('Haddad');
  await table.locator('app-tag-search .chip').getByRole('button', { name: 'Noor', exact: true }).click();
  // The two words have changed places: "Noor" went from the chip to the field to be edited, and
  // "Haddad" went from the field to a chip.
  await expect(table.locator('app-tag-search .chip')).toHaveText('Haddad');
  await expect(field).toHaveValue('Noor');
});

test.describe('on an upright tablet', () => {
  // Overrides only the window size. At this width the details and the tools cover the table
  // instead of standing beside it.
  test.use({ viewport: { width: 700, height: 900 } });

  test('a treasurer gets back to the table from the details and the tools that cover it', async ({ page }, {
    project,
  }) => {
    test.skip(project.name === 'phone', 'The centre needs a wide window');
    await page.goto('/app/manage/md/paymentCenter/memberships');
    await page.locator('app-club-sections').getByRole('button', { name: 'Show', exact: true }).click();
    const table = page.locator('app-centre-memberships');
    await table.locator('tbody button').first().click();
    await expect(table).toBeHidden();
    // Uses the browser's history, so opening the details must have added an entry of its own.
    // Without one, going back would leave the payments centre.
    await page.goBack();
    await expect(table).toBeVisible();

    await page.getByRole('button', { name: 'Tools', exact: true }).click();
    await page.getByRole('button', { name: 'Close', exact: true }).click();
    const boxes = table.locator('tbody').getByRole('checkbox');
    // Playwright ticks a box only if nothing covers it, so these two ticks also prove that the
    // tools have really closed.
    for (const at of [0, 1]) {
      await boxes.nth(at).check();
    }
    // Rows can contain "Assign" too, so `last()` picks the final match in the table rather than
    // the button of one row.
    await table.getByRole('button', { name: 'Assign', exact: true }).last().click();
    await expect(page.getByText('Choose type', { exact: true })).toBeVisible();
  });

  test('a treasurer who ticks a column sees it in the table', async ({ page }, { project }) => {
    test.skip(project.name === 'phone', 'The centre needs a wide window');
    await page.goto('/app/manage/md/paymentCenter/memberships');
    await page.locator('app-club-sections').getByRole('button', { name: 'Show', exact: true }).click();
    const teams = page.locator('app-centre-memberships').getByRole('columnheader', { name: 'Teams' });
    // This passes whether the header is missing or merely not displayed. It makes sure that the
    // header seen at the end comes from ticking the column.
    await expect(teams).toBeHidden();
    await page.getByRole('button', { name: 'Tools', exact: true }).click();
    await page.getByText('Choose columns', { exact: true }).click();
    const box = page.getByRole('alertdialog').getByRole('checkbox', { name: 'Teams', exact: true });
    // The next step is a plain click, which toggles. If the box were already ticked, the click
    // would remove the column instead of adding it.
    await expect(box).not.toBeChecked();
    await box.click();
    await page.getByRole('button', { name: 'Ok', exact: true }).click();
    await page.getByRole('button', { name: 'Close', exact: true }).click();
    await expect(teams).toBeVisible();
  });
});

test('a treasurer ends the payment plan of somebody who has left the club', async ({
  page,
  server: { world },
}, { project }) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  // Sends requests to the server's world under a person's name, without the browser. The
  // preparation is complete before the page loads, so the page starts with this data.
  const ask = requestSender(world);
  const { userAccountId } = world.personNamed('Kemi Bianchi');
  const plan = [...shopOf(world)('saltmarsh').products.values()].find(
    ({ title }) => title === 'Adult membership in instalments',
  );
  // A single item for the instalment product yields several invoices. They are kept so that their
  // ids can be looked up in the ledger at the end.
  const { stripeInvoices } = await ask('Gwenllian Prys-Abercrombie', 'createInvoices', {
    targetUserAccountId: userAccountId,
    eventFixtureId: -1,
    description: '',
    paymentDueDate: -1,
    sendNotification: false,
    livemode: true,
    invoiceItems: [
      { stripeInvoiceProductId: plan?.currentStripeInvoiceProductId ?? 0, userAccountId, notes: '' },
    ],
  });
  // Has to come after the invoices are created: the case under test is a plan that is still
  // running when its member leaves.
  await ask('Gwenllian Prys-Abercrombie', 'deleteContact', { targetUserAccountId: userAccountId });

  await page.goto('/app/manage/md/paymentCenter/memberships');
  await page.locator('app-club-sections').getByRole('button', { name: 'Show', exact: true }).click();
  await page.getByRole('button', { name: 'Show them' }).click();
  const table = page.locator('app-centre-memberships');
  // Searches for the note shown behind the name, not for the name itself, so people who have left
  // can be found by it.
  await table.getByRole('searchbox').fill('not in the club');
  await table.getByRole('button', { name: 'Kemi Bianchi (not in the club)' }).click();
  await page.getByRole('button', { name: 'End the payment plan' }).click();
  await page.getByRole('button', { name: 'End the plan', exact: true }).click();
  // The details close once the plan has ended. Waiting for that matters because the ledger below
  // is read only once.
  await expect(page.locator('app-payment-details')).toHaveCount(0);
  // The first instalment was already due, so it stays. The later ones are deleted.
  const ids = stripeInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
  // Only the ids created above are counted, so other invoices of the club cannot change the
  // result.
  expect(ledgerOf(world)('saltmarsh').findInvoices((one) => ids.includes(one.stripeInvoiceId))).toHaveLength(
    1,
  );
});

test('a treasurer can load a table of the payments centre again after an error', async ({ page, server }, {
  project,
}) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  // This question appears at some point during the test. Answer it whenever it does.
  const sections = page.locator('app-club-sections').getByRole('button', { name: 'Show', exact: true });
  // Playwright runs this when the button is visible before an action or a retrying check. It stays
  // registered through both rounds of the loop and must be in place before the first page loads.
  await page.addLocatorHandler(sections, (show) => show.click());
  for (const [path, row] of [
    ['memberships', 'Adult membership'],
    ['reports', 'Match fee'],
  ] as const) {
    // Set before each `goto`, so that the first load of the members is refused. Nothing here lifts
    // the refusal, so the test relies on it being used up by the time "Try again" is pressed.
    server.trouble('getMembers', { refuse: 'Not now' });
    await page.goto(`/app/manage/md/paymentCenter/${path}`);
    const table = page.locator('app-centre-table');
    await table.getByRole('button', { name: 'Try again' }).click();
    await expect(table.getByText(row).first()).toBeVisible();
  }
});

test('a treasurer who comes back to the disputes sees that a colleague has settled one', async ({
  page,
  server: { world },
}, { project }) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  await page.goto('/app/manage/md/paymentCenter/autoPayDisputes');
  const disputes = page.locator('app-auto-pay-disputes');
  const unresolved = disputes.locator('ion-segment-button', { hasText: 'Unresolved' });
  await unresolved.click();
  // The dispute must be on the screen first. Otherwise an empty list at the end would not show
  // that anything had changed.
  await expect(disputes.getByText('Noor Haddad')).toBeVisible();
  // Switching tabs keeps the app running, whereas a reload would fetch the disputes anyway. The
  // check that they are hidden makes sure the treasurer has left before the colleague acts.
  await page.locator('[data-tab="chats"]').click();
  await expect(disputes).toBeHidden();
  const { userAccountId } = world.personNamed('Noor Haddad');
  // A statement of hers with nothing disputed, where `disputed` is 0, is passed over. If none
  // matches, taking the fields apart below throws and the test stops there.
  const isHers = (one: { disputed: number; userAccountId: number }) =>
    one.disputed > 0 && one.userAccountId === userAccountId;
  const { autoPayStatementId, paymentDue } = [...statementsOf(world).values()].find(isHers)!;
  const settled = { autoPayStatementId, paymentDue };
  await requestSender(world)('Bo Li', 'resolveAutoPayStatement', settled, { club: 'saltmarsh' });
  await page.goBack();
  // The message appears only if the list is loaded again on return. It also requires that the
  // settled dispute was the only unresolved one in the test data.
  await expect(disputes.getByText('There are no disputes to settle.')).toBeVisible();
});

test('a treasurer who excludes a section no longer sees its match fees', async ({ page }, { project }) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  await page.goto('/app/manage/md/paymentCenter/matchFees');
  const fees = page.locator('app-match-fee-tickets');
  await fees.getByRole('button', { name: 'Show the whole season', exact: true }).click();
  const juniors = fees.getByText(/Otters|Herons|Sprats/);
  // Proves that junior teams are listed before the filter is set; without this, the count of 0 at
  // the end could pass for no reason. Being attached is enough, as a row need not be in view.
  await expect(juniors.first()).toBeAttached();
  await fees.getByRole('button', { name: 'Sections of the club' }).click();
  await page.locator('ion-modal ion-item', { hasText: 'Juniors' }).locator('ion-select').click();
  await page.locator('ion-popover').getByText('Excluded', { exact: true }).click();
  await page.locator('ion-modal').getByRole('button', { name: 'Show', exact: true }).click();
  await expect(fees.getByRole('button', { name: /Excluded: Juniors/i })).toBeVisible();
  // A men's team must still be listed. This shows that the table has its rows, so the missing
  // juniors are due to the exclusion and not to an empty table.
  await expect(fees.getByText('Men’s 1sts').first()).toBeAttached();
  await expect(juniors).toHaveCount(0);
});

test('a treasurer who looks up who owes money goes back to the payments centre', async ({ page }, {
  project,
}) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  await page.goto('/app/manage/md/paymentCenter/matchFees');
  // Only the start of the label is matched, because the amount after the pound sign depends on the
  // test data.
  await page.getByRole('button', { name: /^View £/ }).click();
  const teamPayments = page.locator('app-team-payments');
  await expect(teamPayments.getByRole('heading', { name: 'Members who owe money' })).toBeVisible();
  await teamPayments.getByRole('button', { name: 'Back', exact: true }).click();
  // The `$` requires the address to end here, so the treasurer must be back at the match fees and
  // not on a page below them.
  await expect(page).toHaveURL(/paymentCenter\/matchFees$/);
});

test('a treasurer reminds everybody who owes match fees, although one member is selected in another table', async ({
  page,
}, { project }) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  await page.goto('/app/manage/md/paymentCenter/memberships');
  await page.locator('app-club-sections').getByRole('button', { name: 'Show', exact: true }).click();
  const memberships = page.locator('app-centre-memberships');
  // This selection is the trap: it belongs to the memberships table and must not narrow the
  // reminder sent from the match fees. The switch below is made inside the page, since a reload
  // would drop the selection.
  await memberships.locator('tbody').getByRole('checkbox').first().check();
  await page.locator('ion-segment-button', { hasText: 'Match fees & tickets' }).click();
  const fees = page.locator('app-match-fee-tickets');
  await fees.getByRole('button', { name: 'Show the whole season', exact: true }).click();
  await expect(fees.getByText('Men’s 1sts').first()).toBeAttached();
  await page.getByRole('button', { name: 'Message them', exact: true }).click();
  // The wording names the recipients: everybody with payments due, not the one member ticked
  // earlier.
  await expect(
    page
      .locator('app-push-notifications')
      .getByText('Everybody with payments due for the events in the table.'),
  ).toBeVisible();
});

test('a treasurer who came from home is asked before the back button discards a reminder', async ({ page }, {
  project,
}) => {
  test.skip(project.name === 'phone', 'The centre needs a wide window');
  // Start at home and go through the menu, so that the browser's history holds a page before the
  // payments centre for the back button to return to.
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: 'Your profile and menu', exact: true }).click();
  await page.locator('ion-menu').getByText('Payments centre', { exact: true }).click();
  await page.locator('app-club-sections').getByRole('button', { name: 'Show', exact: true }).click();
  const table = page.locator('app-centre-memberships');
  await table.locator('tbody').getByRole('checkbox').first().check();
  await table.getByRole('button', { name: 'Send notification', exact: true }).click();
  const text = page.locator('app-push-notifications textarea');
  await text.fill('Please pay by Sunday');
  await page.goBack();
  // Cancel refuses to leave. The text must still be in the field afterwards, which shows that
  // going back neither closed the form nor emptied it.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel', exact: true }).click();
  await expect(text).toHaveValue('Please pay by Sunday');
});
