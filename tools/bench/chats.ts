// Measures how long a new device takes to load its chats, and how quickly a chat with 10,000 messages opens.
import type { BrowserContext } from '@playwright/test';

const row = 'app-chat-row';

/**
 * Returns two times in milliseconds: how long a new device needs to show its list of chats, and how long it takes from
 * a tap on a chat until its messages are visible.
 */
export async function benchChats(
  context: BrowserContext,
  title: string,
): Promise<{ sync: number; opening: number }> {
  const page = await context.newPage();
  await page.goto('/app/chats');
  await page.locator(row).first().waitFor({ timeout: 60_000 });
  const sync = await page.evaluate(() => performance.now());

  const openings: number[] = [];
  for (let run = 0; run < 5; run++) {
    // Load the page again. The app then has to read the chat from the device's database.
    await page.goto('/app/chats');
    const chat = page.locator(row, { hasText: title }).locator('ion-item');
    // Open another chat first, so that the code of the chat page is already loaded.
    await page.locator(row).filter({ hasNotText: title }).first().click();
    await page.locator('app-chat app-chat-message').first().waitFor();
    await page.getByRole('button', { name: 'Back', exact: true }).click();
    await page.locator('app-chat').waitFor({ state: 'detached' });
    await page.waitForTimeout(1000);
    openings.push(await chat.evaluate(open));
  }
  await page.close();
  return { sync, opening: openings.sort((one, other) => one - other)[2] ?? NaN };
}

/** This function runs in the page. */
async function open(item: HTMLElement | SVGElement): Promise<number> {
  const start = performance.now();
  item.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
  while (document.querySelectorAll('app-chat app-chat-message').length < 6) {
    await new Promise((next) => requestAnimationFrame(next));
  }
  await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  return performance.now() - start;
}
