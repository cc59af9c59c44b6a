import config from '../../playwright.config';
import { expect, test } from '../journey';

// This browser reports that it is automated. The app takes it for the server's own browser, which makes pictures of
// pages.
test.use({ launchOptions: { executablePath: config.use?.launchOptions?.executablePath } });

test('an automated browser without a sign-in can open any page, but gets no data', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  await expect(page.locator('.band').first()).toBeVisible();
  expect(await page.evaluate(() => navigator.webdriver)).toBe(true);
  await expect(page).toHaveURL(/\/app\/dashboard/);
  expect(server.received()).toEqual([]);
});

test.describe('an automated browser of somebody in the waiting room', () => {
  test.use({ as: 'Priyanka Venkataraghavan' });
  test('can’t open the contacts', async ({ page }) => {
    await page.goto('/app/contacts');
    await expect(page).not.toHaveURL(/contacts/);
  });
});
