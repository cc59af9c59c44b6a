import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** The first sync of a device leaves after five seconds, so that the start of the app goes first. */
const synced = { timeout: 60_000 };

test('who blocked somebody by mistake can write to them again', async ({ page }) => {
  test.slow();
  await page.goto('/app/chats');
  const chat = page.locator('app-chat-row', { hasText: 'Bo Li' });
  await chat.click(synced);
  await page.getByRole('button', { name: 'Chat info' }).click();
  await page.getByRole('button', { name: 'Block User' }).click();
  await expect(page.getByText('Bo is blocked')).toBeVisible();
  await expect(chat).toBeHidden();

  await page.goto('/app/contacts');
  await page.getByPlaceholder(/^Search \d+ members/).fill('Bo Li', synced);
  await page.locator('app-contacts app-contact', { hasText: 'Bo Li' }).click();
  await page.locator('app-contact-detail').getByRole('button', { name: 'Chat' }).click();
  await page.getByRole('button', { name: 'Unblock' }).click();
  await expect(page.getByText('That was quick! See you on Sunday')).toBeVisible();
});
