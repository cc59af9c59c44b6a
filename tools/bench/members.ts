// Measures how long the list of members takes to open in a large club, and to react to typing in its search field.
import { type BrowserContext, expect } from '@playwright/test';

const searches = ['marsh', 'under 14 herons', 'an'];
const row = 'app-contacts app-contact';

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

  const openings: number[] = [];
  for (let run = 0; run < 5; run++) {
    await page.goto('/app/dashboard', { waitUntil: 'networkidle' });
    await page.waitForTimeout(1000);
    openings.push(await page.locator('nav a[href="/app/contacts"]').evaluate(open, row));
  }
  const bar = page.locator('app-contacts ion-searchbar input');
  // Wait a moment, as people do before they start typing.
  await bar.focus();
  await page.waitForTimeout(500);
  const times: number[] = [];
  for (const text of searches) {
    for (let length = 1; length <= text.length; length++) {
      times.push(await bar.evaluate(type, text.slice(0, length)));
    }
  }
  await page.close();
  return { opening: openings.sort((one, other) => one - other)[2] ?? NaN, typing: Math.max(...times) };
}

/** This function and the next one run in the page. */
async function open(link: HTMLElement | SVGElement, wanted: string): Promise<number> {
  const start = performance.now();
  link.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
  while (!document.querySelector(wanted)) {
    await new Promise((next) => requestAnimationFrame(next));
  }
  await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  return performance.now() - start;
}

async function type(input: HTMLElement | SVGElement, text: string): Promise<number> {
  await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  const start = performance.now();
  (input as HTMLInputElement).value = text;
  input.dispatchEvent(new InputEvent('input', { bubbles: true }));
  await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  return performance.now() - start;
}
