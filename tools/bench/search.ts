// Measures how quickly the search of a large club reacts to typing.
import { expect, type Page } from '@playwright/test';

const searches = ['marsh', 'oluwasuen', 'under 14 herons', 'calendar', 'an', 'harriet marsh'];

/** Returns the median and the longest time from a key press to the rendered results, in milliseconds. */
export async function benchSearch(page: Page): Promise<{ usual: number; longest: number }> {
  await page.getByRole('button', { name: 'Search', exact: true }).first().click();
  const bar = page.locator('app-mobile-header-search input');
  await bar.fill('mar');
  // On a new device, the members are loaded last. Wait until the search finds some.
  await expect(page.locator('app-search-results app-contact').first()).toBeVisible({ timeout: 60_000 });
  await page.waitForLoadState('networkidle');

  const times: number[] = [];
  for (const text of searches) {
    for (let length = 1; length <= text.length; length++) {
      times.push(await bar.evaluate(type, text.slice(0, length)));
    }
  }
  times.sort((one, other) => one - other);
  return { usual: times[times.length >> 1] ?? NaN, longest: times.at(-1) ?? NaN };
}

/** This function runs in the page. */
async function type(input: HTMLInputElement | SVGElement, text: string): Promise<number> {
  await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  const start = performance.now();
  (input as HTMLInputElement).value = text;
  input.dispatchEvent(new InputEvent('input', { bubbles: true }));
  await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  return performance.now() - start;
}
