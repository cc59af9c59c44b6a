/*
 * Follows a member who attaches a file from a cloud drive to a chat message, including the sign-in
 * popup and a first listing that fails. The listing is broken in the browser, so the server behind
 * it needs no special state.
 */
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member sends a photo from their cloud drive, although the list of files failed to load at first', async ({
  page,
  server,
  announced,
}) => {
  // The aborted request below makes the browser report ERR_FAILED, so the pattern is registered
  // before it can happen.
  announced.push(/ERR_FAILED/);
  await page.goto('/app/chats/open/1');
  await page.getByRole('button', { name: 'Attach', exact: true }).click();
  await page.getByRole('button', { name: 'Cloud drive' }).click();
  // Aborts a single request, so the one that follows Try again reaches the server.
  await page.route('**/companion/drive/list', (route) => route.abort(), { times: 1 });
  // Starts to listen before the click, because the popup could otherwise open unnoticed.
  const drive = page.waitForEvent('popup');
  await page.getByRole('button', { name: 'Sign in to the drive' }).click();
  await (await drive).getByRole('link', { name: 'Allow' }).click();
  // The list of files can't be loaded at first. The member can try again without signing in a second time.
  await page.locator('app-cloud-drive').getByRole('button', { name: 'Try again' }).click();
  await page.getByRole('checkbox', { name: 'Cup final.jpg' }).click();
  await page.getByRole('button', { name: 'Add 1 file' }).click();
  await expect(page.locator('app-cloud-drive')).toHaveCount(0);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await expect.poll(() => server.received('sendMessageMkII').length).toBe(1);
  expect(server.received('sendMessageMkII')[0]?.fields['attachments']).toHaveLength(1);
});
