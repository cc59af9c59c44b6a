// Measures how long a new device takes to load its chats, and how quickly a chat with 10,000 messages opens.
import type { BrowserContext, Page } from '@playwright/test';
import { median } from './median';

const chatRow = 'app-chat-row';

/**
 * Returns two times in milliseconds: how long a new device needs to show its list of chats, and how long it takes from
 * a tap on a chat until its messages are visible.
 */
export async function benchChats(
  context: BrowserContext,
  chatTitle: string,
): Promise<{ sync: number; opening: number }> {
  const page = await context.newPage();
  await page.goto('/app/chats');
  await page.locator(chatRow).first().waitFor({ timeout: 60_000 });
  const sync = await page.evaluate(() => performance.now());

  const openingTimes: number[] = [];
  for (let run = 0; run < 5; run++) {
    // Load the page again. The app then has to read the chat from the device's database.
    await page.goto('/app/chats');
    await openAnotherChat(page, chatTitle);
    const chat = page.locator(chatRow, { hasText: chatTitle }).locator('ion-item');
    openingTimes.push(await chat.evaluate(measureOpening));
  }
  await page.close();
  return { sync, opening: median(openingTimes) };
}

/** Opens and closes another chat, so that the code of the chat page is already loaded. */
async function openAnotherChat(page: Page, chatTitle: string): Promise<void> {
  const otherChats = page.locator(chatRow).filter({ hasNotText: chatTitle });
  await otherChats.first().click();
  await page.locator('app-chat app-chat-message').first().waitFor();
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await page.locator('app-chat').waitFor({ state: 'detached' });
  await page.waitForTimeout(1000);
}

/** This function runs in the page. */
async function measureOpening(chat: HTMLElement | SVGElement): Promise<number> {
  const start = performance.now();
  chat.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
  do {
    await window.pageDrawn();
  } while (document.querySelectorAll('app-chat app-chat-message').length < 6);
  return performance.now() - start;
}
