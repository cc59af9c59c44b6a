import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a photo from the cloud drive goes out with a message, though an answer got lost', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/ERR_FAILED/);
  await page.goto('/app/chats/open/1');
  await page.getByRole('button', { name: 'Attach', exact: true }).click();
  await page.getByRole('button', { name: 'Cloud drive' }).click();
  await page.route('**/companion/drive/list', (route) => route.abort(), { times: 1 });
  const drive = page.waitForEvent('popup');
  await page.getByRole('button', { name: 'Sign in to the drive' }).click();
  await (await drive).getByRole('link', { name: 'Allow' }).click();
  // Nobody has to sign in again for that.
  await page.locator('app-cloud-drive').getByRole('button', { name: 'Try again' }).click();
  await page.getByRole('checkbox', { name: 'Cup final.jpg' }).click();
  await page.getByRole('button', { name: 'Add 1 file' }).click();
  await expect(page.locator('app-cloud-drive')).toHaveCount(0);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await expect.poll(() => server.received('sendMessageMkII').length).toBe(1);
  expect(server.received('sendMessageMkII')[0]?.fields['attachments']).toHaveLength(1);
});
