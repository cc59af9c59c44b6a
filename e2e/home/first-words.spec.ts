import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('home never shows the key of a text, even before all texts are loaded', async ({ page }) => {
  await page.addInitScript(() => {
    const keys = new Set<string>();
    Object.assign(window, { keys });
    setInterval(() => {
      for (const [key] of (document.body?.innerText ?? '').matchAll(/\b[a-z]\w+(\.[a-z]\w+)+\b/gi)) {
        keys.add(key);
      }
    }, 20);
  });
  // Delay the rest of the app and the other texts, so that only the first texts are there.
  await page.route(/\/chunk-/, async (route) => {
    await new Promise((later) => setTimeout(later, 300));
    await route.continue();
  });
  await page.goto('/app/dashboard');
  await expect(page.getByRole('heading', { name: 'Newsfeed' }).first()).toBeVisible();

  expect(await page.evaluate(() => [...(window as unknown as { keys: Set<string> }).keys])).toEqual([]);
});
