/*
 * Follows one support conversation on a wide screen, where the tools stand beside the chat.
 * Opening the chat fills the tools with the member's details, a prepared answer goes through the
 * ordinary message field, and a lookup for a different member ends in a request to the server.
 */
import { expect, test } from '../journey';

test.use({ as: 'Brivel Support', club: 'support' });
test.skip(({ isMobile }) => isMobile, 'The tools need a wide screen');

test('support staff see the details of a member, send a prepared answer and look up card errors @wide', async ({
  page,
  server,
}) => {
  const late = { timeout: 30_000 };
  await page.goto('/app/chats');
  // The staff's address book doesn't contain Noor. Her name only appears when the app has loaded her record.
  await page.locator('app-chat-row', { hasText: 'Noor Haddad' }).click(late);
  const tools = page.locator('app-support-tools');
  await expect(tools.getByRole('heading', { name: 'Noor Haddad' })).toBeVisible(late);
  await expect(tools.getByText('Tern Point Netball')).toBeVisible();

  await page.getByRole('button', { name: 'Attach' }).click();
  await page.getByRole('button', { name: 'Chat Bot Responses' }).click();
  await page.getByRole('button', { name: 'Send Invite members' }).click();
  // The prepared answer is only placed in the field. Nothing is sent until the next click.
  await expect(page.getByRole('textbox', { name: 'Message' })).toHaveValue(/^Open Contacts/);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await expect.poll(() => server.received('sendMessageMkII').length).toBe(1);
  // The stored message begins its extra data with an HTML comment. The server must receive it,
  // while the chat must not show it, as the last check on the message confirms.
  expect(server.received('sendMessageMkII')[0]?.fields['message']).toContain('<!-- {"heading"');
  await expect(page.locator('app-chat-message').last()).toContainText('by name, email or phone.');
  await expect(page.locator('app-chat-message').last()).not.toContainText('heading');

  await tools.getByRole('button', { name: 'Tools' }).click();
  await page.getByText('Check Stripe Logs').click();
  const { userAccountId } = server.world.personNamed('Wren Ito');
  await page.getByPlaceholder('User Account ID').fill(String(userAccountId));
  await page.getByRole('button', { name: 'Test', exact: true }).click();
  // The comparison is strict, so the id that was typed as text has to arrive with the type it has
  // on the server.
  await expect
    .poll(() => server.received('userCardRegisters')[0]?.fields['targetUserAccountId'])
    .toBe(userAccountId);
});
