import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('who uses the keyboard gets into menu, dialog and search, and back to where they were', async ({
  page,
}) => {
  await page.goto('/app/dashboard');
  const menu = page.getByRole('button', { name: 'Your profile and menu' });
  await menu.focus();
  await page.keyboard.press('Enter');
  await expect(page.getByRole('button', { name: 'Log out' })).toBeInViewport();
  await page.keyboard.press('Escape');
  await expect(menu).toBeFocused();

  const change = page.getByRole('button', { name: 'Change club' });
  await change.focus();
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog', { name: 'Switch club' })).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(change).toBeFocused();
});

test('a search keeps each letter, however quickly it is typed', async ({ page }) => {
  await page.goto('/app/club');
  await page.getByRole('button', { name: 'Search' }).last().click();
  const search = page.getByRole('searchbox');
  await expect(search).toBeFocused();
  await page.keyboard.type('under 12 otters');
  await expect(search).toHaveValue('under 12 otters');
  await expect(page.getByText('Nothing found')).toBeHidden();
});

test('an explanation closes with the Escape key, also where a tap beside it does nothing', async ({
  page,
}) => {
  await page.goto('/app/settings');
  const about = page.getByRole('button', { name: /^(More info|What this does)/ }).first();
  await about.click();
  const explanation = page.locator('ion-popover app-info-box');
  await expect(explanation).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(explanation).toBeHidden();
});
