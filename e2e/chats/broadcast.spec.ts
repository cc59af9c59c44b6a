import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator writes to a whole team at once', async ({ page, server }) => {
  const late = { timeout: 30_000 };
  await page.goto('/app/chats');
  await page.getByRole('button', { name: 'New Chat' }).click(late);
  await page.locator('ion-modal').getByText('1-2-Many').click(late);

  const composer = page.locator('app-push-notifications');
  await composer.getByRole('button', { name: 'Choose' }).click(late);
  const chooser = page.locator('app-forward-message-page');
  await chooser.locator('ion-segment-button', { hasText: 'Teams' }).click(late);
  await chooser.getByRole('checkbox', { name: /^Women’s 2nds/ }).click(late);
  await chooser.getByRole('button', { name: 'Done', exact: true }).click();

  await composer.getByRole('textbox', { name: 'Message' }).fill('Kit is here!');
  await composer.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByRole('button', { name: 'Send now' }).click(late);
  await expect(page.getByText('Broadcast Sent Successfully')).toBeVisible(late);
  expect(server.received('sendMessageMkII')).toHaveLength(1);
  expect(server.received('sendMessageMkII')[0]?.fields['message']).toContain('Kit is here!');
});
