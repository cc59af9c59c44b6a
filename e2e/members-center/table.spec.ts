/*
 * Works with the table of members in a wide window: searching, profiles beside the table, shirt
 * numbers, notifications, the waiting room, and columns that are created as needed. The table and
 * the profile share one page, so many steps check that one reacts to the other, for example that
 * closing a profile returns the focus. Some tests also look at the requests the server received or
 * at its stored state. On a phone, the first test checks the request to use a computer, and the
 * others are skipped.
 */
import { directoryOf } from '../../apps/server/src/contacts/state';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });
// Triples the timeout of each test below.
test.slow();

test('an administrator finds members, changes a shirt number and sends a notification', async ({
  page,
  server,
}, { project }) => {
  await page.goto('/app/manage');
  await page.getByText('Members centre', { exact: true }).first().click();
  if (project.name === 'phone') {
    await expect(page.getByRole('heading', { name: 'Member engagement' })).toBeVisible();
    await expect(page.getByText('Please open this on a computer', { exact: true })).toBeVisible();
    return;
  }

  const table = page.locator('app-members-center-main');
  const search = table.locator('ion-searchbar input');
  const offered = table.getByRole('button', { name: 'ingroup: Women’s 2nds', exact: true });
  // Leaves out rows that are hidden from assistive technology, so the counts cover only rows that
  // a person can reach.
  const rows = table.locator('tbody tr:not([aria-hidden])');
  // The refusal has to be in place before the search that needs the answers. It covers one
  // request, so Try again then succeeds.
  server.trouble('clubRegistrationOptionAnswers', { refuse: 'Not today' });
  // The answers can't be loaded. The page must not claim that nobody has signed the form.
  await search.fill('!regFormComplete');
  await expect(table.getByText(/^We can’t check who has signed/)).toBeVisible();
  await expect(rows).toHaveCount(0);
  await table.getByRole('button', { name: 'Try again', exact: true }).click();
  await expect(rows).not.toHaveCount(0);
  // Escape dismisses the suggestion, and one more letter must bring it back. The letter is typed
  // after the existing text, which gives ingro, whereas fill would replace the text with a single
  // o.
  await search.fill('ingr');
  await search.press('Escape');
  await expect(offered).toBeHidden();
  await search.pressSequentially('o');
  // The suggestion can also be selected with the keyboard.
  await offered.focus();
  await offered.press('Enter');
  await search.fill('haddad');
  await expect(rows).toHaveCount(1);

  // After the Enter key, the focus moves to the member's profile. When the profile is closed, it returns to the table.
  const noor = table.getByRole('button', { name: 'Noor Haddad', exact: true });
  await noor.press('Enter');
  const profile = page.locator('app-contact-detail');
  await expect(profile.getByRole('heading', { name: 'Noor Haddad' })).toBeFocused();
  // The profile has unsaved changes. So the app asks for confirmation before it opens another member.
  await profile.getByRole('button', { name: 'More options for this member' }).click();
  await page.getByText('Edit Profile', { exact: true }).click();
  await page.locator('app-edit-contact').getByLabel('Occupation').fill('Baker');
  // A click on the member who is already open is enough to bring up the question about unsaved
  // changes.
  await noor.click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Leave', exact: true }).click();
  // Switching to the waiting room closes the profile.
  await table.getByRole('button', { name: 'Waiting Room', exact: true }).click();
  await expect(profile).toHaveCount(0);
  // The button works as a switch, so pressing it again leads back to the members. The search still
  // applies there, and the row can be opened once more.
  await table.getByRole('button', { name: 'Waiting Room', exact: true }).click();
  await noor.press('Enter');
  // The profile is closed with the keyboard as well, since the return of the focus matters most to
  // people who work without a mouse.
  await profile.getByRole('button', { name: 'Close', exact: true }).press('Enter');
  await expect(noor).toBeFocused();

  await page.locator('app-member-center-right').getByRole('button', { name: 'Tools', exact: true }).click();
  await page.getByText('Edit shirt numbers', { exact: true }).click();
  await page.getByRole('button', { name: 'Shirt Numbers', exact: true }).click();
  const save = table.getByRole('button', { name: 'Save Shirt Numbers', exact: true });
  // The table scrolls to the column and then creates its text fields again. Repeat this until the number stays.
  await expect(async () => {
    await table.getByRole('textbox', { name: 'Noor Haddad', exact: true }).fill('88');
    // A limit of one second makes a lost number fail quickly, so that toPass soon fills in the
    // field again. With the usual limit, each failed round would take longer.
    await expect(save).toBeEnabled({ timeout: 1000 });
  }).toPass();
  await save.click();
  await expect(table.getByRole('cell', { name: '88', exact: true })).toBeVisible();
  // One changed number must lead to one request. The cell may show the number before the request
  // has arrived, so this check polls.
  await expect.poll(() => server.received('updateProfile')).toHaveLength(1);

  await table.getByRole('checkbox', { name: 'Noor Haddad', exact: true }).check();
  await table.getByRole('button', { name: 'Send notifications', exact: true }).click();
  const writing = page.locator('app-push-notifications');
  await expect(writing.getByText('Noor Haddad', { exact: true })).toBeVisible();
  await writing.getByRole('button', { name: 'Back', exact: true }).click();
  // The selection was made for the notification, and going back is expected to clear it.
  await expect(table.getByRole('checkbox', { name: 'Noor Haddad', exact: true })).not.toBeChecked();
});

test('an administrator opens a member whose row is selected, while another member is open', async ({ page }, {
  project,
}) => {
  test.skip(project.name === 'phone', 'The table needs a wide window.');
  await page.goto('/app/manage/md/membersCenter');
  const table = page.locator('app-members-center-main');
  const profile = page.locator('app-contact-detail');
  await table.locator('ion-searchbar input').fill('haddad');
  await table.getByRole('button', { name: 'Noor Haddad', exact: true }).click();
  await expect(profile.getByRole('heading', { name: 'Noor Haddad' })).toBeVisible();
  // The checkbox is ticked while the first profile is still open. The click on the name must then
  // change the profile and not merely act on the selection.
  await table.getByRole('checkbox', { name: 'Sami Haddad', exact: true }).check();
  await table.getByRole('button', { name: 'Sami Haddad', exact: true }).click();
  await expect(profile.getByRole('heading', { name: 'Sami Haddad' })).toBeVisible();
  // The check of the heading would also pass if the second profile opened in addition to the
  // first, so the profiles are counted too.
  await expect(profile).toHaveCount(1);
});

test('an administrator refuses publication for a child whose family was never asked', async ({
  page,
  server,
}, { project }) => {
  test.skip(project.name === 'phone', 'The table needs a wide window.');
  const { world } = server;
  // The exclamation mark relies on the child being a member of this club in the test world.
  // Without the membership, the test would stop here with an error.
  const { addressId } = world.membership('saltmarsh', world.personNamed('Sami Haddad').userAccountId)!;
  const { addresses } = directoryOf(world);
  // Here undefined means that nobody has answered, while false is a refusal. The entry is replaced
  // before the page opens, so the profile is loaded without an answer.
  addresses.set(addressId, { ...addresses.get(addressId), publicationConsent: undefined });
  await page.goto('/app/manage/md/membersCenter');
  const table = page.locator('app-members-center-main');
  await table.locator('ion-searchbar input').fill('haddad');
  await table.getByRole('button', { name: 'Sami Haddad', exact: true }).click();

  // Sami can appear on the website, so a switch that is off would be wrong.
  const consent = page.locator('app-contact-detail ion-item').filter({ hasText: 'Publication Consent' });
  await expect(consent.getByText(/^Not answered yet/)).toBeVisible();
  // The answer turns the open question into a switch that is off. The stored value must then be
  // false and no longer undefined.
  await consent.getByRole('button', { name: 'No', exact: true }).click();
  await expect(consent.getByRole('switch')).not.toBeChecked();
  expect(addresses.get(addressId)).toMatchObject({ publicationConsent: false });
});

test('an administrator accepts somebody from the waiting room, beside the table', async ({ page, server }, {
  project,
}) => {
  test.skip(project.name === 'phone', 'The table needs a wide window.');
  await page.goto('/app/manage/md/membersCenter/waiting');
  const table = page.locator('app-members-center-main');
  await table.getByRole('button', { name: 'Priyanka Venkataraghavan', exact: true }).click();
  const profile = page.locator('app-member-profile');
  await profile.getByRole('button', { name: 'Accept', exact: true }).click();
  await expect(profile.getByText('Priyanka has been accepted', { exact: true })).toBeVisible();
  // Being accepted has two sides: the person leaves the waiting room and turns up among the
  // members. This line checks the first, and the search after the change of view checks the
  // second.
  await expect(table.getByRole('button', { name: 'Priyanka Venkataraghavan', exact: true })).toHaveCount(0);
  await table.getByRole('button', { name: 'Waiting Room', exact: true }).click();
  await table.locator('ion-searchbar input').fill('venkataraghavan');
  await expect(table.getByRole('button', { name: 'Priyanka Venkataraghavan', exact: true })).toBeVisible();
  expect(server.received('updateProfile')).toHaveLength(1);
});

test('an administrator accepts several people at once', async ({ page, server }, { project }) => {
  test.skip(project.name === 'phone', 'The table of members needs a wide window.');
  const { world } = server;
  await page.goto('/app/manage/membersCenter/waiting');
  for (const name of ['Priyanka', 'Íñigo']) {
    await page.getByRole('checkbox', { name: new RegExp(`^${name}`) }).check();
  }
  // Two buttons are called Accept, so each is looked up in its own container. The first one asks
  // for confirmation, and the second one accepts the people.
  await page.locator('.bulk').getByRole('button', { name: 'Accept', exact: true }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Accept', exact: true }).click();
  await expect(page.getByText('2 people accepted')).toBeVisible();
  // The message on the page isn't proof enough, so the waiting members are read from the server.
  // Two people were accepted, and exactly one must still be waiting.
  const waiting = world.members('saltmarsh').filter((member) => member.waiting);
  expect(waiting.map(({ userAccountId }) => world.accounts.get(userAccountId)?.firstName)).toEqual(['Laila']);
});

test('an administrator is asked before the back button discards an unfinished notification', async ({
  page,
}, { project }) => {
  test.skip(project.name === 'phone', 'The table of members needs a wide window.');
  // Starting here gives the browser's history an entry to return to. The last check expects the
  // second goBack to end on this page.
  await page.goto('/app/manage');
  await page.getByRole('button', { name: 'Members centre', exact: true }).last().click();
  await page.locator('tbody').getByText('Abara').first().waitFor();
  await page.getByRole('button', { name: 'Tools', exact: true }).click();
  await page.locator('ion-modal').getByText('Send notifications', { exact: true }).click();
  const text = page.locator('app-push-notifications textarea');
  await text.fill('The pitch is frozen');
  // The first attempt is cancelled and must leave the text untouched. The second shows that the
  // question is asked again, so cancelling must not use up the step back in the history.
  await page.goBack();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel', exact: true }).click();
  await expect(page.getByRole('alertdialog')).toHaveCount(0);
  await expect(text).toHaveValue('The pitch is frozen');
  await page.goBack();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Leave', exact: true }).click();
  await expect(page).toHaveURL(/\/app\/manage$/);
});

test('an administrator makes the window larger, and the table shows more columns', async ({ page }, {
  project,
}) => {
  test.skip(project.name === 'phone', 'The table of members needs a wide window.');
  await page.goto('/app/manage/md/membersCenter');
  const table = page.locator('app-centre-table .scroller');
  await table.getByText('Abara').first().waitFor();
  // Cells with a colspan take the place of columns that haven't been created. The result is true
  // if each of them starts at or beyond the right edge of the scrolling box, so that no gap is
  // visible. With the edge at 1000, a cell starting at 1000 passes and one at 900 fails. If there
  // are no such cells, the result is true as well.
  const isWhole = () =>
    table.evaluate((box) => {
      const end = box.getBoundingClientRect().right;
      return [...box.querySelectorAll('td[colspan]')].every(
        (cell) => cell.getBoundingClientRect().left >= end,
      );
    });
  // To stay fast, the table only contains the columns that are visible or nearly visible.
  await table.evaluate((box) => box.scrollTo({ left: 600 }));
  // Makes sure that the selector finds such cells at all. Otherwise, isWhole could be true merely
  // because there was nothing to compare.
  await expect.poll(() => table.locator('td[colspan]').count()).toBeGreaterThan(0);
  await table.evaluate((box) => box.scrollTo({ left: 0 }));
  await expect.poll(isWhole).toBe(true);
  // A larger window moves the right edge without any scrolling, so the table has to fill the new
  // space in response to the changed size alone.
  await page.setViewportSize({ width: 2600, height: 800 });
  await expect.poll(isWhole).toBe(true);
  await page.setViewportSize({ width: 1280, height: 800 });
});
