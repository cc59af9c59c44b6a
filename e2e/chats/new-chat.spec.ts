/*
 * Covers two ways into a group chat: creating one, and finding one that exists. The first test
 * takes the same form through a missing name, a lost connection and a refusal before it succeeds,
 * then uses the new group as the target of a forwarded photo, so its second half depends on the
 * first. The second test starts from the team's page and ends in the chat that the team already
 * has.
 */
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** A new device only starts to load its chats after five seconds, so the tests have to wait longer for them. */
const synced = { timeout: 60_000 };

test('a member creates a group, and forwards a photo to it', async ({ page, context, server, announced }) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket/);
  await page.goto('/app/chats');
  const row = (title: string) => page.locator('app-chat-row', { hasText: title });
  await expect(row('Bo Li')).toBeVisible(synced);
  await page.getByRole('button', { name: 'New Chat' }).click();
  await page.getByText('With the people you choose').click();

  const picker = page.locator('app-select-from-address-book');
  await picker.getByPlaceholder('Search members').fill('callum marsh');
  await picker.locator('app-contact', { hasText: 'Callum Marsh' }).getByRole('checkbox').click();
  await picker.getByRole('button', { name: 'Next' }).click();
  const create = page.getByRole('button', { name: 'Create chat' });
  // The member who creates the chat isn't counted, so one chosen person gives "1 participant".
  await expect(page.getByText('1 participant')).toBeVisible();
  await create.click();
  await expect(page.getByText('Give the chat a name')).toBeVisible();
  await page.getByLabel('Chat name').fill('Lift share');
  await context.setOffline(true);
  await create.click();
  await expect(page.getByText('No connection')).toBeVisible();
  await context.setOffline(false);
  // The refusal is used up by one request. The click after it succeeds although nothing here lifts
  // the trouble.
  server.trouble('createConversation', { refuse: 'Not now' });
  await create.click();
  await expect(page.getByText('Not now')).toBeVisible({ timeout: 30_000 });
  // The form still has the group's name and participants, so the member can try again.
  await create.click();
  await expect(page.getByText('You created this chat').last()).toBeVisible(synced);
  const { userAccountId } = server.world.personNamed('Callum Marsh');
  // The refused request may be in the list too, so this looks at the newest one. It names only the
  // invited person, not the creator.
  expect(server.received('createConversation').at(-1)?.fields['userAccountIds']).toEqual([userAccountId]);

  await page.goto('/app/chats');
  await row('Under 12 Otters parents').click();
  const photo = page.locator('app-chat-message', { hasText: 'It has a friend now' }).last();
  // Sending the event directly opens the options with neither a right mouse button nor a long
  // press, so the step is the same on wide and small screens.
  await photo.locator('.text').dispatchEvent('contextmenu');
  await page.getByText('Forward', { exact: true }).click();
  const chooser = page.locator('app-forward-message-page');
  await chooser.locator('ion-item', { hasText: 'Lift share' }).getByRole('checkbox').click();
  await chooser.getByRole('button', { name: 'Send' }).click();
  // Wait for the new group's heading first. The chat that was left shows the same photo, so the
  // next check would prove nothing there.
  await expect(page.getByRole('heading', { name: 'Lift share' })).toBeVisible(synced);
  await expect(page.locator('app-chat-message', { hasText: 'It has a friend now' }).last()).toBeVisible();
});

test('a member with a new device is offered the team’s existing chat instead of a second one', async ({
  page,
  server,
}) => {
  const team = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds');
  await page.goto(`/app/club/team/${team?.teamId}`);
  await page.locator('ion-segment-button', { hasText: 'Contact' }).click();
  await page.getByText('Open the team chat').click();
  await expect(page.getByRole('alertdialog')).toContainText('Women’s 2nds', synced);
  await page.getByRole('alertdialog').getByRole('button', { name: 'Open', exact: true }).click();
  // An old message shows that the existing chat was opened, and not a new, empty one.
  await expect(page.locator('app-chat').getByText('I’ll cycle and regret it')).toBeVisible(synced);
});
