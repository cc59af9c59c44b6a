/*
 * Covers the list of chats: its order, unread badges, filter, archive and titles, and how it sits
 * beside an open chat. The tests compare what the rows show with the messages that the server
 * holds or the requests it gets. Several go in and out of chats, and that differs by device,
 * because a phone shows one pane at a time while a wide screen shows both.
 */
import type { Page } from '@playwright/test';
import { chatsOf } from '../../apps/server/src/chats/state';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** A new device only starts to load its chats after five seconds, so the tests have to wait longer for them. */
const synced = { timeout: 60_000 };

/**
 * Finds a row by any text in it, so a title that also appears in another chat's last message would
 * match both.
 */
const row = (page: Page, title: string) => page.locator('app-chat-row', { hasText: title });

test('a chat with a new message moves to the top of the list, where a member reads it', async ({
  page,
  colleague,
}, { project }) => {
  await Promise.all([page.goto('/app/chats'), colleague.goto('/app/chats')]);
  // On a phone the open chat covers the list and has a Back button. Elsewhere the link to Chats
  // closes it.
  const leaveChat = () =>
    project.name === 'phone'
      ? page.getByRole('button', { name: 'Back' }).click()
      : page.getByRole('link', { name: 'Chats' }).click();
  await row(page, 'Women’s 2nds').click();
  await expect(page.locator('app-chat-message', { hasText: 'I’ll cycle and regret it' })).toBeVisible(synced);
  await leaveChat();
  // Reading the chat clears its badge, so the 1 expected later can come only from the colleague's
  // message.
  await expect(row(page, 'Women’s 2nds').locator('ion-badge')).toBeHidden();

  await row(colleague, 'Women’s 2nds').click();
  await colleague.getByPlaceholder('Message').fill('Bring the spare bibs');
  await colleague.getByRole('button', { name: 'Send' }).click();

  // The locator is evaluated anew each time, so it means whichever row is on top at that moment.
  const first = page.locator('app-chat-row').first();
  // The row first shows that the colleague is online. The message appears some seconds later.
  await expect(first).toContainText('Bring the spare bibs');
  await expect(first.locator('ion-badge')).toContainText('1');

  await page.getByRole('button', { name: 'Show unread' }).click();
  // This chat has nothing unread, so the filter hides it.
  await expect(page.locator('app-chat-row', { hasText: 'Bo Li' })).toBeHidden();
  await first.click();
  await expect(page.locator('app-chat-message', { hasText: 'Bring the spare bibs' })).toBeVisible();

  // The filter for unread chats ends when all messages are read. The list then shows all chats again.
  await leaveChat();
  // Reads the other unread chat too, since the filter stays on while anything is unread.
  await row(page, 'Club news').click();
  await expect(page.locator('app-chat-message', { hasText: 'Floodlights' })).toBeVisible();
  await leaveChat();
  await expect(row(page, 'Bo Li')).toBeVisible();
});

test('the chat of a match has the name of the match, even if the app starts in the list of chats', async ({
  page,
  server,
}) => {
  const chats = [...chatsOf(server.world).all.values()];
  // Without a stored title, the row has to take its name from the match itself.
  chats.find(({ record }) => record.title === 'Match day: Hillside Rovers')!.record.title = '';
  await page.goto('/app/chats');
  await expect(row(page, 'Hillside Rovers')).toBeVisible(synced);
});

test('a member opens the list of archived chats, and goes back', async ({ page }) => {
  await page.goto('/app/chats');
  await expect(row(page, 'Bo Li')).toBeVisible(synced);
  await page.getByRole('button', { name: '1 archived chat' }).click();
  await expect(row(page, 'Bo Li')).toBeHidden();
  // The archive holds exactly the one chat that the button announced.
  await expect(page.locator('app-chat-row')).toHaveCount(1);
  await page.getByRole('button', { name: 'Back to messages' }).click();
  await expect(row(page, 'Bo Li')).toBeVisible();
});

test('a chat that a member has marked as unread stays unread until they open it again', async ({
  page,
  server,
}, { project }) => {
  await page.goto('/app/chats');
  await row(page, 'Women’s 2nds').click();
  const message = page.locator('app-chat-message', { hasText: 'I’ll cycle and regret it' });
  await expect(message).toBeVisible(synced);
  // Waits until the server knows that the message was read, so that a late report can't undo the
  // unread mark set next.
  await expect.poll(() => server.received('viewedMessage').length).toBeGreaterThan(0);
  await message.locator('.text').dispatchEvent('contextmenu');
  await page.getByText('Mark Unread', { exact: true }).click();
  await expect(page.getByText('Marked as Unread')).toBeVisible();

  // Simulate that the member switches to another app and back.
  for (const state of ['hidden', 'visible']) {
    await page.evaluate((visibilityState) => {
      // Defines the property on the document itself, in front of the browser's own. It has to be
      // configurable, because the second round defines it again with another value and would
      // otherwise throw.
      Object.defineProperty(document, 'visibilityState', { value: visibilityState, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    }, state);
  }
  // Coming back makes the app sync again. Only after that does the badge prove that syncing didn't
  // mark the chat as read.
  await expect.poll(() => server.received('syncConversationMessages').length).toBeGreaterThan(1);
  if (project.name === 'phone') {
    await page.getByRole('button', { name: 'Back' }).click();
  }
  const badge = row(page, 'Women’s 2nds').locator('ion-badge');
  // Marking one message as unread counts as one, although the whole chat had been read.
  await expect(badge).toContainText('1');
  await row(page, 'Women’s 2nds').click();
  await expect(badge).toBeHidden();
});

test('a member follows a link to a chat, which opens beside the list on a wide screen', async ({
  page,
  isMobile,
}) => {
  await page.goto('/app/chats/open/1');
  await expect(page.getByText('I’ll cycle and regret it').last()).toBeVisible(synced);
  if (isMobile) {
    // On a phone there is no list beside the chat, so a Back button must be there even though the
    // member came by a link.
    await expect(page.getByRole('button', { name: 'Back' })).toBeVisible();
  } else {
    await expect(row(page, 'Women’s 2nds')).toBeVisible();
  }
});

test('the app waits before it asks again for older messages that couldn’t be loaded', async ({
  page,
  server,
}) => {
  const chats = chatsOf(server.world);
  const chat = [...chats.all.values()].find(({ record }) => record.title === 'Women’s 2nds')!;
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  // Adds enough messages that the first load doesn't bring them all, so the app has to ask for
  // older ones.
  for (let times = 0; times < 60; times++) {
    chats.addMessage(chat, { userAccountId, message: 'Still raining' });
  }
  // Sets up far more refusals than the one request expected, so that a quick retry would be
  // refused too and show up in the count.
  for (let times = 0; times < 20; times++) {
    server.trouble('previousMessages', { refuse: 'Not now' });
  }
  await page.goto('/app/chats');
  await row(page, 'Women’s 2nds').click();
  await expect.poll(() => server.received('previousMessages').length).toBeGreaterThan(0);
  // A request that must not come can't be polled for, so the test gives the app three seconds in
  // which it could wrongly ask again.
  await page.waitForTimeout(3000);
  expect(server.received('previousMessages')).toHaveLength(1);
});
