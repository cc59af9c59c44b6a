// Measures how long the list of members takes to open in a large club, and to react to typing in its search field.
import { type BrowserContext, expect, type Page } from '@playwright/test';
import { median } from './median';

const searchTexts = ['marsh', 'under 14 herons', 'an'];
const memberRow = 'app-contacts app-contact';

/**
 * Returns two times in milliseconds: until the first members are visible, and the longest time that the list needed to
 * react to a key press.
 */
export async function benchMembers(context: BrowserContext): Promise<{ opening: number; typing: number }> {
  const page = await context.newPage();
  // Open the list once, so that the members and the page's code are already on the device.
  await page.goto('/app/contacts');
  await expect(page.getByPlaceholder(/^Search \d,?\d{3} members/)).toBeVisible({ timeout: 60_000 });
  await page.waitForTimeout(3000);

  const openingTimes: number[] = [];
  for (let run = 0; run < 5; run++) {
    await page.goto('/app/dashboard', { waitUntil: 'networkidle' });
    await page.waitForTimeout(1000);
    const link = page.locator('nav a[href="/app/contacts"]');
    openingTimes.push(await link.evaluate(measureOpening, memberRow));
  }
  const typingTimes = await typeSearchTexts(page);
  await page.close();
  return { opening: median(openingTimes), typing: Math.max(...typingTimes) };
}

/** Types each text letter by letter. Returns how long the list needed to react to each letter. */
async function typeSearchTexts(page: Page): Promise<number[]> {
  const searchBar = page.locator('app-contacts ion-searchbar input');
  await searchBar.focus();
  // Wait a moment, as people do before they start typing.
  await page.waitForTimeout(500);
  const times: number[] = [];
  for (const text of searchTexts) {
    for (let length = 1; length <= text.length; length++) {
      times.push(await searchBar.evaluate(measureTyping, text.slice(0, length)));
    }
  }
  return times;
}

/** Clicks a link, and returns the time until an element with this selector is drawn. This function runs in the page. */
async function measureOpening(link: HTMLElement | SVGElement, expectedSelector: string): Promise<number> {
  const start = performance.now();
  link.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
  do {
    await window.pageDrawn();
  } while (!document.querySelector(expectedSelector));
  return performance.now() - start;
}

/** Returns the time until the browser has drawn the page with the new text. This function runs in the page. */
export async function measureTyping(input: HTMLElement | SVGElement, text: string): Promise<number> {
  await window.pageDrawn();
  const start = performance.now();
  (input as HTMLInputElement).value = text;
  input.dispatchEvent(new InputEvent('input', { bubbles: true }));
  await window.pageDrawn();
  return performance.now() - start;
}
