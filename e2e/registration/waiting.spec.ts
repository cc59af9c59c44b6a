import { expect, test } from '../journey';

test.use({ as: 'Íñigo Etxeberria', club: 'saltmarsh' });

test('an administrator lets in who waits, and they hear of it at once', async ({ page, pageOf }) => {
  await page.goto('/club/waiting');
  await page.getByLabel('Your message to the club').fill('I can bring a ball.');
  await page.getByRole('button', { name: 'Send request' }).click();
  await page.getByRole('button', { name: 'Not now' }).click();

  const admin = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  await admin.goto('/app/notifications/waiting');
  const request = admin.locator('article', { hasText: 'Íñigo Etxeberria' });
  await expect(request).toContainText('I can bring a ball.');
  await request.getByRole('button', { name: 'Let in' }).click();
  await expect(request).toContainText('Íñigo is in');
  await expect(request.getByRole('button', { name: 'Let in' })).toBeHidden();

  await expect(page.getByRole('heading', { name: 'You are in!' })).toBeVisible();
  await page.getByRole('button', { name: 'Enter the club' }).click();
  await expect(page).toHaveURL(/dashboard/);
});
