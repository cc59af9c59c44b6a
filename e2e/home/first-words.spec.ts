import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('home speaks in words from its first moment, though it starts with few of them', async ({ page }) => {
  await page.addInitScript(() => {
    const keys = new Set<string>();
    Object.assign(window, { keys });
    setInterval(() => {
      for (const [key] of (document.body?.innerText ?? '').matchAll(/\b[a-z]\w+(\.[a-z]\w+)+\b/gi)) {
        keys.add(key);
      }
    }, 20);
  });
  // The rest of the dictionary, and of the app, comes late.
  await page.route(/\/chunk-/, async (route) => {
    await new Promise((later) => setTimeout(later, 300));
    await route.continue();
  });
  await page.goto('/app/dashboard');
  await expect(page.getByRole('heading', { name: 'Newsfeed' }).first()).toBeVisible();

  expect(await page.evaluate(() => [...(window as unknown as { keys: Set<string> }).keys])).toEqual([]);
});
