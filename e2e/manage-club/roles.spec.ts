/*
 * Gives and removes club roles as an administrator, and checks the result for the people
 * concerned. The first test leads from the picker through the editor to a colleague's page, where
 * the tools have to match the new role. The second adds a namesake to the server's world and looks
 * at the picker only. The third removes a role with the keyboard and follows the focus.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator makes a member treasurer, who then has the tools for payments', async ({
  page,
  colleague,
  server,
}) => {
  await page.goto('/app/manage');
  await page.getByText('Club roles & officers', { exact: true }).click();
  await page.getByRole('button', { name: 'Add Club Roles/Officers' }).click();
  const picker = page.locator('app-select-contact-modal');
  await picker.getByRole('searchbox').fill('Wren Ito');
  await picker.getByText('Wren Ito', { exact: true }).click();
  const editor = page.locator('app-edit-club-roles');
  await editor.getByRole('radio', { name: /^Treasurer/ }).click();
  // The title is filled in by the choice of the role. The test never types it.
  await expect(editor.getByLabel('Club role/title')).toHaveValue('Treasurer');
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  await page.getByRole('button', { name: 'Make Admin', exact: true }).click();
  await expect(editor).toBeHidden();
  await expect(page.locator('app-club-officers').getByText('Wren Ito', { exact: true })).toBeVisible();
  // One assignment must lead to exactly one request, although two buttons were pressed to confirm
  // it.
  expect(server.received('updateProfile')).toHaveLength(1);

  await colleague.goto('/app/manage');
  const tools = colleague.locator('app-manage-club');
  await expect(tools.getByText('Payments centre', { exact: true }).first()).toBeVisible({ timeout: 30_000 });
  // Checked after the payment tools have appeared. On a page that is still empty, this entry would
  // be hidden too.
  await expect(tools.getByText('Club roles & officers', { exact: true })).toBeHidden();
});

test('an administrator who assigns a role can tell a mother and daughter with the same name apart', async ({
  page,
  server,
}) => {
  const { world } = server;
  const noor = { firstName: 'Noor', lastName: 'Haddad', email: 'noor.junior@people.example' };
  // The daughter joins before the page opens, so that the picker can find both.
  world.joinClub('saltmarsh', world.addAccount({ ...noor, dob: '01/02/2012' }).userAccountId);
  await page.goto('/app/manage');
  await page.getByText('Club roles & officers', { exact: true }).click();
  await page.getByRole('button', { name: 'Add Club Roles/Officers' }).click();
  const picker = page.locator('app-select-contact-modal');
  await picker.getByRole('searchbox').fill('Noor');
  // A list of patterns also checks the number and the order of the rows: first the mother, then
  // the daughter. The age is matched as digits, because it grows from year to year.
  await expect(picker.getByRole('button', { name: 'Noor Haddad' })).toHaveText([
    /noor@club\.example/,
    /\d+ years, noor\.junior@people\.example/,
  ]);
});

test('an administrator removes a role with the keyboard, and the focus moves to the next officer', async ({
  page,
  server,
}) => {
  // The slow answer keeps the removal under way for a while, so the focus also has to be right
  // when the officer disappears late.
  server.trouble('updateProfile', { delay: 1500 });
  await page.goto('/app/manage/clubRoles');
  const officers = page.locator('app-club-officers ion-item:has(app-user-image)');
  const takeAway = page.getByRole('button', { name: /^Remove .+’s role$/ });
  // At least two roles must be removable, so that a button is left to receive the focus.
  await expect(takeAway.nth(1)).toBeVisible({ timeout: 30_000 });
  const count = await officers.count();
  const last = takeAway.last();
  await last.focus();
  await page.keyboard.press('Enter');
  // The question gets the focus when it has opened. A key that is pressed earlier gets lost.
  await expect(page.locator('ion-alert:focus-within')).toBeVisible();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove role' }).press('Enter');
  await expect(officers).toHaveCount(count - 1, { timeout: 30_000 });
  // A locator is looked up again at each use. This is the last of the remaining buttons, not the
  // one that was pressed.
  await expect(takeAway.last()).toBeFocused();
});
