import config from '../../playwright.config';
import { expect, test } from '../journey';

// Here the browser says that it is automated, so the app takes it for its own renderer.
test.use({ launchOptions: { executablePath: config.use?.launchOptions?.executablePath } });

test('a renderer that nobody signed in is let in everywhere, and is shown nothing', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  await expect(page.locator('.band').first()).toBeVisible();
  expect(await page.evaluate(() => navigator.webdriver)).toBe(true);
  await expect(page).toHaveURL(/\/app\/dashboard/);
  expect(server.received()).toEqual([]);
});

test.describe('with somebody in the waiting room', () => {
  test.use({ as: 'Priyanka Venkataraghavan' });
  test('opens no door that is closed to them', async ({ page }) => {
    await page.goto('/app/contacts');
    await expect(page).not.toHaveURL(/contacts/);
  });
});
