/*
 * Tests what tabs and devices of the same member share. Pages from one browser context stand for
 * tabs with common storage, while separate contexts stand for separate devices that meet only
 * through the server. Drafts and unsent messages have to pass between tabs, and read marks between
 * devices. Going offline applies to a whole context, so it affects all tabs of a device at once.
 */
import type { BrowserContext, Page } from '@playwright/test';
import { chatsOf } from '../../apps/server/src/chats/state';
import { expect, test } from '../journey';

/** A new device only starts to load its chats after five seconds, so the tests have to wait longer for them. */
const synced = { timeout: 30_000 };
const team = 'Women’s 2nds';
const row = (page: Page) => page.locator('app-chat-row', { hasText: team });
const field = (page: Page) => page.getByPlaceholder('Message');

/**
 * Each call adds a tab to the given context. It returns only when the message field is visible, so
 * callers can type at once.
 */
async function openChat(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  await page.goto('/app/chats');
  await row(page).click();
  await expect(field(page)).toBeVisible();
  return page;
}

test('a member sees their unsent message in all tabs until they send it in one', async ({ contextOf }) => {
  const context = await contextOf('Noor Haddad', 'saltmarsh');
  const one = await openChat(context);
  const two = await openChat(context);
  await field(one).fill('I can bring the cones');
  // The draft appears in the second tab without a reload.
  await expect(field(two)).toHaveValue('I can bring the cones');
  await field(two).fill('I can bring the cones and bibs');
  await two.getByRole('button', { name: 'Send' }).click();
  await expect(one.locator('app-chat-message').last()).toContainText('cones and bibs');
  await expect(field(one)).toHaveValue('');
  // The reload checks the stored draft as well. An emptied field alone could hide a copy that
  // comes back later.
  await one.reload();
  await expect(one.locator('app-chat-message').last()).toContainText('cones and bibs');
  await expect(field(one)).toHaveValue('');
});

test('a message that arrives while the phone is offline stays unread on the computer', async ({
  contextOf,
  server,
  announced,
  colleague,
  isMobile,
}) => {
  test.skip(
    !isMobile,
    'On a wide screen, the chat stays open beside the list, so its messages are read at once',
  );
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket|Failed to load/);
  // Two contexts for the same member make two devices, each with its own storage and connection.
  const phone = await contextOf('Noor Haddad', 'saltmarsh');
  const computer = await (await contextOf('Noor Haddad', 'saltmarsh')).newPage();
  await computer.goto('/app/chats');
  await expect(row(computer).locator('ion-badge')).toBeVisible(synced);
  const small = await phone.newPage();
  await small.goto('/app/chats');
  // Open a chat once, so that the phone has the code of this page when it goes offline.
  await small.locator('app-chat-row', { hasText: 'Bo Li' }).click();
  await expect(field(small)).toBeVisible();
  await small.getByRole('button', { name: 'Back' }).click();
  await expect(row(small).locator('ion-badge')).toBeVisible(synced);
  await phone.setOffline(true);
  await row(small).click();
  await expect(small.locator('app-chat-message').last()).toBeVisible();
  await small.getByRole('button', { name: 'Back' }).click();
  // Reading offline clears the badge on the phone straight away, although the server can't know
  // about it yet.
  await expect(row(small).locator('ion-badge')).toBeHidden();

  await colleague.goto('/app/chats');
  await row(colleague).click();
  await field(colleague).fill('Kick-off is an hour earlier');
  await colleague.getByRole('button', { name: 'Send' }).click();
  // The computer stays online, so it shows that the server has passed on the new message before
  // the phone returns.
  await expect(row(computer)).toContainText('Kick-off is an hour earlier');
  // Count the reports before the phone reconnects. Any increase afterwards means that a delayed
  // report has arrived.
  const reported = server.received('viewedMessage').length;
  await phone.setOffline(false);
  await expect.poll(() => server.received('viewedMessage').length, synced).toBeGreaterThan(reported);
  // The phone read everything except the newest message. If its late report covered that one too,
  // the badge would vanish instead of showing 1 on both devices.
  for (const page of [small, computer]) {
    await expect(row(page).locator('ion-badge')).toContainText('1', synced);
  }
});

test('a message written offline in a tab that is then closed is sent by another tab', async ({
  contextOf,
  server,
  announced,
}) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket|Failed to load/);
  const context = await contextOf('Noor Haddad', 'saltmarsh');
  const one = await openChat(context);
  const two = await openChat(context);
  await one.goto('/app/dashboard');
  await one.getByRole('button', { name: 'Your profile and menu' }).click();
  await one.getByRole('button', { name: 'Refresh' }).click();
  // The refresh leads through a separate address and back to the dashboard. Waiting for both keeps
  // the next click from landing on a page that is about to be replaced.
  await expect(one).toHaveURL(/resume$/);
  await expect(one).toHaveURL(/dashboard$/);
  // The way to the chats is a link in one layout and a tab in the other. The locator accepts
  // whichever is there.
  await one
    .getByRole('link', { name: 'Chats' })
    .or(one.getByRole('tab', { name: 'Chats' }))
    .click();
  await expect(row(one)).toBeVisible(synced);

  await context.setOffline(true);
  await field(two).fill('The gate is locked');
  await two.getByRole('button', { name: 'Send' }).click();
  await expect(two.locator('app-chat-message').last()).toContainText('The gate is locked');
  // The tab closes while the context is still offline, so it has no chance to send the message
  // itself. The remaining tab must find it in the shared storage.
  await two.close();
  await context.setOffline(false);
  await expect(row(one)).toContainText('The gate is locked', synced);
  await expect.poll(() => server.received('sendMessageMkII').length, synced).toBeGreaterThan(0);
  // Both tabs may have sent it, but the team gets it only once.
  const messages = [...chatsOf(server.world).all.values()].flatMap((chat) => chat.messages);
  expect(messages.filter(({ message }) => message === 'The gate is locked')).toHaveLength(1);
});
