/*
 * Drives the tools of the members page in a browser and checks what they do to the club's data.
 * Most tests reach their tool through the open helper, which searches for a family first; the
 * downloads walk to the wizard themselves. A result is checked where it matters: in the messages
 * on the page, in the server's world, in the requests it has received, or in the downloaded file.
 * Changes to the world come before the page that has to show them is opened. The block about
 * monthly payments switches to another user and club.
 */
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { Page } from '@playwright/test';
import { readFileSync } from 'node:fs';
import { ledgerOf, statementsOf } from '../../apps/server/src/payments/invoices/ledger';
import { shopOf } from '../../apps/server/src/payments/products/shop';
import { questionsAndAnswersOf } from '../../apps/server/src/registration/questions';
import { requestSender } from '../../apps/server/src/testing/asking';
import { completeRequest } from '../../apps/server/src/testing/whole';
import { expect, test } from '../journey';
import { createWorkbook } from '../workbook';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });
test.beforeEach(({ page }) => {
  // A page without a fixed viewport counts as 0 wide and is skipped, too. A width of exactly 600
  // still runs.
  test.skip((page.viewportSize()?.width ?? 0) < 600, 'The table of members needs a wide window.');
});

/**
 * Loads the page afresh, so it can be called again in the middle of a test. Waiting for the
 * child's first name in the table makes sure that the search has brought up the family before the
 * tools open. A test about another family has to pass both names, because the defaults belong
 * together.
 */
async function open(page: Page, tool: string, child = 'Sami', family = 'Haddad'): Promise<void> {
  await page.goto('/app/manage/membersCenter');
  await page.getByPlaceholder('Search members, teams, keywords').fill(family);
  await page.locator('tbody').getByText(child, { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Tools', exact: true }).click();
  await page.locator('ion-modal').getByText(tool, { exact: true }).click();
}

test('an administrator adds selected members to a team, and removes them again', async ({ page, server }) => {
  const { world } = server;
  // Looks up the membership on each call, so the same function shows the teams before and after a
  // change.
  const teams = () => {
    const member = world.membership('saltmarsh', world.personNamed('Sami Haddad').userAccountId);
    return member?.roles.map(({ teamId }) => world.teams.get(teamId)?.name);
  };
  await open(page, 'Squad allocator');
  await page.getByRole('checkbox', { name: 'Sami Haddad', exact: true }).check();
  // The boy's mother is selected, too. She joins the team as his guardian and not as a player.
  await page.getByRole('checkbox', { name: 'Noor Haddad', exact: true }).check();
  const allocator = page.locator('app-squad-allocator');
  await allocator.getByText('Under 14 Herons', { exact: true }).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  // Two people are selected, but the message counts 1, because a guardian who comes along isn't
  // counted as a new member of the team.
  await expect(page.getByText('1 member is now in Under 14 Herons')).toBeVisible();
  // This reads the world once, without trying again. It therefore has to stay behind the message
  // that confirms the change.
  expect(teams()).toContain('Under 14 Herons');
  const mother = world.membership('saltmarsh', world.personNamed('Noor Haddad').userAccountId);
  const names = mother?.roles.map(({ teamId, name }) => `${name}, ${world.teams.get(teamId)?.name}`);
  expect(names).toContain('Guardian, Under 14 Herons');

  await open(page, 'Squad de-allocator');
  await page.getByRole('checkbox', { name: 'Sami Haddad', exact: true }).check();
  await page.getByRole('button', { name: 'Remove them from Under 14 Herons', exact: true }).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(page.getByText('1 member left Under 14 Herons')).toBeVisible();
  expect(teams()).not.toContain('Under 14 Herons');

  // Two people are selected: a child and a parent. The message counts both.
  await open(page, 'Squad de-allocator', 'Finn', 'Walsh');
  await page.getByRole('checkbox', { name: 'Finn Walsh', exact: true }).check();
  await page.getByRole('checkbox', { name: 'Iker Walsh', exact: true }).check();
  await page.getByRole('button', { name: 'Remove them from Under 10 Sprats', exact: true }).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(page.getByText('2 members left Under 10 Sprats')).toBeVisible();
});

test('an administrator imports member numbers from a list', async ({ page, server }) => {
  await open(page, 'Import member numbers');
  // The wait has to begin before the click, or the event could be missed. The promise is awaited
  // further down, when the file is handed over.
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Choose a file', exact: true }).click();
  // The first name belongs to a member and the second to nobody. So one line is matched by itself,
  // and the other has to be assigned by hand.
  const buffer = Buffer.from('Noor Haddad,20417,31/08/2027\nN. Body,20418,');
  await (await choosing).setFiles({ name: 'numbers.csv', mimeType: 'text/csv', buffer });
  const matching = page.locator('app-pc-user-import');
  await expect(matching.getByText('Names Matched: 1')).toBeVisible();
  await matching.getByRole('button', { name: 'Choose a member', exact: true }).click();
  await page.locator('app-match-member-picker').getByPlaceholder('Search').fill('Wren Ito');
  await page
    .locator('app-match-member-picker')
    .getByRole('button', { name: /Wren Ito/ })
    .click();
  await matching.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(matching).toBeHidden();
  // Both lines are saved with a request of their own: the one matched by name and the one assigned
  // by hand.
  expect(server.received('updateProfile')).toHaveLength(2);
});

test('an administrator is told which line of a list has an invalid number', async ({ page }) => {
  await open(page, 'Import member numbers');
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Choose a file', exact: true }).click();
  const buffer = createWorkbook([['Noor Haddad', 20_417], [], ['Wren Ito', '12a']]);
  await (await choosing).setFiles({ name: 'numbers.xlsx', mimeType: '', buffer });
  await expect(page.locator('ion-alert')).toContainText('line 3');
});

test('an administrator moves a child to another team, and the parent moves too', async ({ page, server }) => {
  const { world } = server;
  // Joins team and role into one text, such as “Under 12 Otters: Guardian”, so that a check can't
  // pass with the right team but the wrong role.
  const places = (name: string) =>
    world
      .membership('saltmarsh', world.personNamed(name).userAccountId)
      ?.roles.map(({ teamId, name: role }) => `${world.teams.get(teamId)?.name}: ${role}`);
  // Confirms the starting point. Without it, the last check of this move, that she has left the
  // old team, could pass although she was never in it.
  expect(places('Noor Haddad')).toContain('Under 12 Otters: Guardian');
  await open(page, 'Move members to another team');
  const migration = page.locator('app-team-migration');
  // The label of each button contains its side and the current choice. That's why the first call
  // looks for “From Choose a team”, and a later one for “From Under 12 Otters”.
  const choose = async (side: string, team: string) => {
    await migration.getByRole('button', { name: side }).click();
    await page.locator('app-choose-teams').getByText(team, { exact: true }).click();
  };
  await choose('From Choose a team', 'Under 12 Otters');
  await choose('To Choose a team', 'Under 14 Herons');
  // The list doesn't contain the boy's mother. Parents are left out, so that nobody makes them players by mistake.
  await expect(migration.getByText('Noor Haddad')).toBeHidden();
  await migration.getByRole('checkbox', { name: /Sami Haddad/ }).click();
  await migration.getByRole('button', { name: 'Move', exact: true }).click();
  await expect(page.getByText('1 member has moved')).toBeVisible();
  await expect(page.getByText('Not changed')).toHaveCount(0);
  expect(places('Sami Haddad')).toContain('Under 14 Herons: Player');
  expect(places('Noor Haddad')).toContain('Under 14 Herons: Guardian');
  expect(places('Noor Haddad')).not.toContain('Under 12 Otters: Guardian');

  // The mother is already the guardian of a child in the new team. If she is moved there as a player, she gets this
  // role instead.
  await choose('From Under 12 Otters', 'Women’s 2nds');
  // Only the From side has been changed since the first move. The other side still shows Under 14
  // Herons, so this is where she goes.
  await migration.getByRole('checkbox', { name: /Noor Haddad/ }).click();
  await migration.getByRole('button', { name: 'Move', exact: true }).click();
  // Comparing the whole list shows that the new role has replaced that of the guardian, and that
  // her place in the women's team is gone. It polls, because the message of the first move may
  // still be visible and wouldn't prove anything.
  await expect.poll(() => places('Noor Haddad')).toEqual(['Under 14 Herons: Player']);
});

test('an administrator downloads a report, which says if the medical answers couldn’t be loaded', async ({
  page,
  server,
}) => {
  await page.goto('/app/manage/membersCenter');
  await page.getByRole('button', { name: 'Tools', exact: true }).click();
  await page.getByText('Download', { exact: true }).click();
  await page.getByText('I’ll keep this data safe').click();
  await page.locator('ion-alert').getByRole('button', { name: 'Download' }).click();
  const wizard = page.locator('app-download-wizard');
  await wizard.locator('ion-segment-button', { hasText: 'Answers' }).click();
  await wizard.getByRole('checkbox', { name: 'Medical conditions and allergies' }).click();
  // Has to be set before the download starts. The file must arrive in spite of the refusal, with a
  // note that tells the reader why the answers are missing.
  server.trouble('clubRegistrationOptionAnswers', { refuse: 'Not today' });
  const file = page.waitForEvent('download');
  await wizard.getByRole('button', { name: 'Download as .csv' }).click();
  // Asking for the path waits until the download is complete, so the file isn't read half-written.
  expect(readFileSync(await (await file).path(), 'utf8')).toContain('allergies (couldn’t be loaded)');
});

test.describe('an administrator of a club with monthly payments', () => {
  test.use({ as: 'Wren Ito', club: 'tern' });

  test('downloads what members still owe, with deferred payments but without those that AutoPay takes', async ({
    page,
    server: { world },
  }) => {
    statementsOf(world);
    const ledger = ledgerOf(world)('tern');
    const { userAccountId } = world.personNamed('Noor Haddad');
    // An invoice with a paidTimestamp of -1 hasn't been paid. Inside this test, the name open
    // means these invoices and hides the helper, so the test opens the tools by itself.
    const open = ledger.findInvoices(
      (one) => one.userAccountId === userAccountId && one.paidTimestamp === -1,
    );
    // The first line of an invoice decides. An invoice without lines isn't one for a membership.
    const isMembership = ({ invoiceProducts: [line] }: (typeof open)[number]) =>
      line?.stripeProductTypeId === ProductType.Membership;
    const membership = open.find(isMembership)!;
    // Removes the other unpaid invoices, because they could change the amount that is expected at
    // the end. The comparison is by identity, so the membership has to come from this same list.
    for (const one of open) {
      if (one !== membership) {
        ledger.deleteInvoice(one.stripeInvoiceId, { userId: 0 });
      }
    }
    const late = { paymentDueTimestamp: Date.now() - 5 * DAY_MS };
    const putOff = { goCardlessStatus: 'DEFERRED', deferred: Date.now(), deferredById: userAccountId };
    // The membership is now both five days overdue and deferred.
    ledger.changeInvoice(membership.stripeInvoiceId, { ...late, ...putOff }, { userId: 0 });
    const bottle = [...shopOf(world)('tern').products.values()].find(
      ({ title }) => title === 'Water bottle',
    )!;
    const item = { stripeInvoiceProductId: bottle.currentStripeInvoiceProductId, userAccountId };
    const wish = { targetUserAccountId: userAccountId, eventFixtureId: -1, paymentDueDate: -1 };
    // The bottle is ordered with the request that the app would send, so the server itself creates
    // this invoice.
    const { stripeInvoices } = await requestSender(world)(
      'Wren Ito',
      'createInvoices',
      completeRequest('createInvoices', { ...wish, invoiceItems: [item] }),
      { club: 'tern' },
    );
    // Gives the bottle the same due date as the membership. Both are overdue, so the date can't be
    // what sets them apart in the report.
    ledger.changeInvoice(stripeInvoices[0]!.stripeInvoiceId, late, { userId: 0 });

    await page.goto('/app/manage/membersCenter');
    await page.getByRole('button', { name: 'Tools', exact: true }).click();
    await page.getByText('Download', { exact: true }).click();
    await page.getByText('I’ll keep this data safe').click();
    await page.locator('ion-alert').getByRole('button', { name: 'Download' }).click();
    const wizard = page.locator('app-download-wizard');
    await wizard.getByRole('checkbox', { name: 'First name' }).click();
    await wizard.getByRole('checkbox', { name: 'Last name' }).click();
    await wizard.locator('ion-segment-button', { hasText: 'Payments' }).click();
    await wizard.getByRole('checkbox', { name: /Outstanding/ }).click();
    const file = page.waitForEvent('download');
    await wizard.getByRole('button', { name: 'Download as .csv' }).click();
    // Between the names and the amount, the pattern allows separators, quotes and spaces, but no
    // letters or digits. It therefore works with or without quoted cells, as long as no other
    // value comes between.
    expect(readFileSync(await (await file).path(), 'utf8')).toMatch(/Noor\W+Haddad\W+180\.00/);
  });
});

test('an administrator reminds everybody of the registration form, although nobody has signed it yet', async ({
  page,
  server: { world },
}) => {
  // Removes the answers of all people, and does so before the page is opened, so that the tool
  // starts from a club without a single signature.
  questionsAndAnswersOf(world).answers.clear();
  await open(page, 'Chase reg. forms');
  const show = page.getByRole('button', { name: 'Make visible' });
  await show.click();
  await expect(show).toBeHidden();
  // The button is found by any digit in its label, so the test doesn't depend on how many people
  // the demo data contains.
  await expect(page.getByRole('alertdialog').getByRole('button', { name: /\d/ })).toBeVisible({
    timeout: 10_000,
  });
  await expect(page.getByText('No Declarations Found')).toHaveCount(0);
});

test('an administrator downloads a list of parents with their children’s teams', async ({ page }) => {
  await page.goto('/app/manage/membersCenter');
  // The word is a role and not a name, so the search keeps the mother and drops her son.
  await page.getByPlaceholder('Search members, teams, keywords').fill('guardian');
  // The mother has to appear first. On a table that is still empty, the check that her son is
  // hidden would pass too early.
  await expect(page.locator('tbody').getByText('Noor', { exact: true })).toBeVisible();
  await expect(page.locator('tbody').getByText('Sami', { exact: true })).toBeHidden();
  await page.getByRole('button', { name: 'Tools', exact: true }).click();
  await page.locator('ion-modal').getByText('Download', { exact: true }).click();
  await page.getByText('I’ll keep this data safe').click();
  await page.locator('ion-alert').getByRole('button', { name: 'Download' }).click();
  const wizard = page.locator('app-download-wizard');
  for (const name of ['First name', 'Last name', 'Teams and groups']) {
    await wizard.getByRole('checkbox', { name, exact: true }).click();
  }
  const file = page.waitForEvent('download');
  await wizard.getByRole('button', { name: 'Download as .csv' }).click();
  const rows = readFileSync(await (await file).path(), 'utf8')
    .trim()
    .split('\n');
  // With nothing but a heading in the file, the next check would have no rows to look at.
  expect(rows.length).toBeGreaterThan(1);
  // Finds rows whose last cell is empty, written either as nothing or as two quotes: “a,b,” and
  // “a,b,""” both match, but “a,b,Herons” doesn't. The teams are ticked last and are expected in
  // that cell. Comparing with an empty list makes a failure show the rows concerned.
  expect(rows.filter((row) => /,("")?\s*$/.test(row))).toEqual([]);
});
