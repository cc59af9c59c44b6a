import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member without a network is told so, until it is back', async ({ page, context, announced }) => {
  announced.push(/WebSocket|ERR_INTERNET_DISCONNECTED|Failed to load resource/);
  await page.goto('/app/dashboard');
  await expect(page.locator('.band').getByText('Saltmarsh Athletic')).toBeVisible();
  await page.waitForLoadState('networkidle');
  const banner = page.locator('app-off-line').getByRole('status');

  await context.setOffline(true);
  await expect(banner).toContainText('Your device has no network');
  await context.setOffline(false);
  await expect(banner).toBeHidden();
});
