// Measures how quickly the search of a large club reacts to typing.
import { expect, type Page } from '@playwright/test';
import { median } from './median';
import { measureTyping } from './members';

const searchTexts = ['marsh', 'oluwasuen', 'under 14 herons', 'calendar', 'an', 'harriet marsh'];

/**
 * Returns the median and the longest time from a key press until the first section of results is drawn, in milliseconds.
 * The other sections follow a moment later.
 */
export async function benchSearch(page: Page): Promise<{ usual: number; longest: number }> {
  await page.getByRole('button', { name: 'Search', exact: true }).first().click();
  const searchBar = page.locator('app-mobile-header-search input');
  await searchBar.fill('mar');
  // On a new device, the members are loaded last. Wait until the search finds some.
  await expect(page.locator('app-search-results app-contact').first()).toBeVisible({ timeout: 60_000 });
  await page.waitForLoadState('networkidle');

  const times: number[] = [];
  for (const text of searchTexts) {
    for (let length = 1; length <= text.length; length++) {
      times.push(await searchBar.evaluate(measureTyping, text.slice(0, length)));
    }
  }
  return { usual: median(times), longest: Math.max(...times) };
}
