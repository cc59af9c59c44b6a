/*
 * Checks the rule that an adult can't start a chat with a child when no other adult could read it.
 * The coach tries this from the child's contact page, is refused with an explanation, and goes on
 * to a group that includes a second adult.
 */
import { expect, test } from '../journey';

test.use({ as: 'Oluwaseun Adébáyò-Fairweather', club: 'saltmarsh' });

test('a coach can’t write alone to a child without parents in the club, and starts a group with another adult', async ({
  page,
  server,
}) => {
  const { world } = server;
  const { userAccountId } = world.personNamed('Íñigo Etxeberria');
  // Takes the waiting mark off the child's membership before the page loads it.
  delete world.membership('saltmarsh', userAccountId)!.waiting;
  await page.goto(`/app/contacts/open/${userAccountId}`);
  await page.getByRole('button', { name: 'Message', exact: true }).click();
  await page.locator('ion-popover').getByText('Chat', { exact: true }).click();
  await expect(page.getByRole('alertdialog')).toContainText('no other adult could read this chat');
  await page.getByRole('button', { name: 'New group' }).click();
  // The child is already selected.
  await page.getByPlaceholder('Search members').fill('Bo Li');
  // The name can appear more than once in the dialog, and the last match is the one to click.
  await page.locator('app-select-from-address-book').getByText('Bo Li', { exact: true }).last().click();
  await page.getByRole('button', { name: 'Next' }).click();
  await page.getByRole('textbox').last().fill('Boots for Íñigo');
  await page
    .getByRole('button', { name: /Create|Done|Save/ })
    .last()
    .click();
  await expect(page.getByText('You created this chat').first()).toBeVisible();
});
