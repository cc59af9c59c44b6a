/*
 * Runs the same team chat for two signed-in members and compares what each of them sees. Most
 * tests open the chat on both pages, act on one and wait for the effect on the other. Connection
 * losses, an ended session and refused requests are introduced in between, so the order of steps
 * decides which messages are queued and which are delivered. The last test needs one page only and
 * lets the server's state play the other member.
 */
import type { Page } from '@playwright/test';
import { chatsOf } from '../../apps/server/src/chats/state';
import { expect, test } from '../journey';
import { lastLoginCode } from '../sign-in';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** The chat of the team "Women’s 2nds", to which both members belong. */
const chat = '/app/chats/open/1';

/**
 * The pages load in parallel, but the function returns only when each of them shows an existing
 * message. Tests may therefore write or go offline straight afterwards.
 */
const open = async (...pages: Page[]) => {
  await Promise.all(pages.map((page) => page.goto(chat)));
  // Two apps that start at the same time can be slow on a busy computer.
  for (const page of pages) {
    await expect(message(page, 'I’ll cycle and regret it')).toBeVisible({ timeout: 60_000 });
  }
};

const write = async (page: Page, text: string) => {
  await page.getByPlaceholder('Message').fill(text);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
};

const message = (page: Page, text: string) => page.locator('app-chat-message', { hasText: text });

/** The messages that this test has sent, from top to bottom. Each begins with a number. */
const written = (page: Page) =>
  page.locator('app-chat-message .text').filter({ hasText: /^\d / }).allTextContents();

test('two members see the same messages in the same order, although one was offline for a while', async ({
  page,
  colleague,
  announced,
}) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket/);
  await open(page, colleague);
  await write(page, '1 who has the keys?');
  // The first message must have arrived before the colleague goes offline, so that both start from
  // the same state.
  await expect(message(colleague, '1 who has')).toBeVisible();

  await colleague.context().setOffline(true);
  await write(page, '2 anybody?');
  await write(colleague, '3 they are with me');
  await write(colleague, '4 I am on the ferry');
  await expect(message(colleague, '4 I am').getByRole('img', { name: 'Waiting to be sent' })).toBeVisible();
  // This is sent while the colleague's messages 3 and 4 are still waiting. Numbers show the order
  // of writing here, which needn't be the order in the chat.
  await write(page, '5 hello?');
  await colleague.context().setOffline(false);

  await expect(message(colleague, '5 hello')).toBeVisible({ timeout: 60_000 });
  await expect(message(page, '4 I am')).toBeVisible({ timeout: 60_000 });
  // The test doesn't prescribe an order. It takes the one on the first page, makes sure that all
  // five messages are there, and demands the same from the colleague.
  const order = await written(page);
  expect(order).toHaveLength(5);
  await expect.poll(() => written(colleague)).toEqual(order);
  await expect(message(page, '5 hello').getByRole('img', { name: 'Read', exact: true })).toBeVisible();
});

test('a message written offline is sent after the member has to sign in again', async ({
  page,
  colleague,
  server,
  announced,
}) => {
  // This triples the time limit, which the two long waits and the second sign-in could otherwise
  // use up.
  test.slow();
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket|sign in again/);
  await open(page, colleague);
  await page.context().setOffline(true);
  await write(page, 'See you at the ferry');
  await expect(message(page, 'See you at').getByRole('img', { name: 'Waiting to be sent' })).toBeVisible();
  // The session ends on the server while the app is offline. The app can't notice until it
  // reconnects, and by then the message is already waiting.
  server.world.endCredential(await page.evaluate(() => localStorage.getItem('brivel.userHash') ?? ''));
  await page.context().setOffline(false);
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();

  const { email } = server.world.personNamed('Noor Haddad');
  await page.getByLabel('Email').fill(email);
  await page.getByRole('button', { name: 'Log in with email' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  // The code is typed on the keyboard without naming a field, so the first field must have the
  // focus before that.
  await expect(page.getByLabel('Character 1')).toBeFocused();
  await page.keyboard.type(lastLoginCode(server, email));
  await expect(message(colleague, 'See you at the ferry')).toBeVisible({ timeout: 60_000 });
});

test('a member taps a message that the server refused, and sends it again', async ({
  page,
  colleague,
  server,
}) => {
  await open(page, colleague);
  server.trouble('sendMessageMkII', { refuse: 'Not now' });
  await write(page, 'Bring oranges');
  await page.getByRole('button', { name: 'Not sent. Tap to try again' }).click();
  await expect(message(colleague, 'Bring oranges')).toBeVisible();
  // Sending again must replace the failed message, not add a second copy beside it.
  await expect(message(page, 'Bring oranges')).toHaveCount(1);
  await expect(page.getByText('Not sent. Tap to try again')).toBeHidden();
});

test('HTML in a message appears as plain text, and web addresses become links', async ({
  page,
  colleague,
}) => {
  await open(page, colleague);
  // Each part would change if the text were treated as HTML: the image would vanish, the bold tags
  // would disappear, and the entity would shrink to a single character.
  const typed = '<img src="x" onerror="alert(1)"> <b>5 < 7</b> &amp; https://example.org/map';
  await write(page, typed);
  for (const reader of [page, colleague]) {
    const shown = message(reader, 'onerror').locator('.text');
    await expect(shown).toHaveText(typed);
    await expect(shown.getByRole('link')).toHaveText('https://example.org/map');
    await expect(shown.locator('img, b')).toHaveCount(0);
  }
});

test('a member answers a poll, and a colleague sees the new result at once', async ({ page, colleague }) => {
  test.slow();
  await open(page, colleague);
  const soup = (reader: Page) => reader.getByRole('listitem').filter({ hasText: 'Soup in the clubhouse' });
  // The starting number is read from the colleague's page, so the test doesn't depend on the
  // sample data. If it shows 3, the answer must turn it into 4.
  const count = Number(await soup(colleague).getByRole('button').textContent());
  await soup(page).getByText('Soup').click();
  await expect(soup(page).getByRole('checkbox')).toBeChecked();
  await expect(soup(colleague).getByRole('button')).toHaveText(String(count + 1));
  // The result is shared, but the tick belongs to the person who answered.
  await expect(soup(colleague).getByRole('checkbox')).not.toBeChecked();
  // The list of people who chose this answer is open. It also changes immediately.
  await soup(colleague).getByRole('button').click();
  const name = colleague.locator('app-poll-details').getByText('Noor Haddad');
  await expect(name).toBeVisible();
  // A second tap on the same answer takes it back.
  await soup(page).getByText('Soup').click();
  await expect(name).toBeHidden();
});

test('a chat with many new messages opens at the first new one', async ({ page, server }) => {
  test.slow();
  const chats = chatsOf(server.world);
  const { userAccountId } = server.world.personNamed('Wren Ito');
  // Only look in the open chat. On a wide screen, the list of chats beside it also contains the last message.
  const opened = page.locator('app-chat');
  // The match is exact because "Lap 1" is also the beginning of "Lap 10" to "Lap 19".
  const lap = (count: number) => opened.getByText(`Lap ${count}`, { exact: true });
  // Read the existing messages first. Only those that are sent later should count as new.
  await open(page);
  await expect.poll(() => server.received('viewedMessage').length).toBeGreaterThan(0);
  // Leave the chat before the laps are added. In an open chat they could count as read on arrival.
  await page.goto('/app/events');
  await expect(page.getByRole('heading', { name: 'Calendar' })).toBeVisible();
  // Remember the newest id before the loop. Reports with a higher id can then only concern the
  // laps.
  const last = chats.all.get(1)!.messages.at(-1)!.conversationMessageId;
  for (let count = 1; count <= 60; count++) {
    chats.addMessage(chats.all.get(1)!, { userAccountId, message: `Lap ${count}` });
  }
  // The app may report an earlier message a second time, if the page was left before the server answered. Ignore such
  // reports.
  const reports = () =>
    server.received('viewedMessage').filter(({ fields }) => Number(fields['conversationMessageId']) > last);
  await page.goto(chat);
  await expect(opened.getByText('New messages')).toBeInViewport({ timeout: 60_000 });
  await expect(lap(1)).toBeInViewport();
  await expect(lap(60)).not.toBeInViewport();
  // The first visit has already reported one opening. Waiting for another gives the app time to
  // talk to the server, so the empty list below isn't just checked too early.
  await expect.poll(() => server.received('openedConversation').length).toBeGreaterThan(1);
  expect(reports()).toEqual([]);
  await page.getByRole('button', { name: 'Go to the latest message' }).click();
  await expect(lap(60)).toBeInViewport();
  // Only reaching the end of the chat reports the new messages as seen.
  await expect.poll(reports).not.toEqual([]);
});
