import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member changes to another club, which wears its own colours', async ({ page }) => {
  await page.goto('/app/events');
  const first = () => page.evaluate(() => document.documentElement.style.getPropertyValue('--club-first'));
  await expect.poll(first).toBe('#7b1e3e');

  await page
    .getByRole('link', { name: 'Home', exact: true })
    .or(page.getByRole('tab', { name: 'Home', exact: true }))
    .click();
  await page.getByRole('button', { name: 'Change club' }).first().click();
  const clubs = page.locator('ion-modal.show-modal');
  await expect(clubs.getByRole('heading', { name: 'Switch club' })).toBeVisible();
  await clubs.getByRole('button', { name: 'Tern Point Netball & Basketball Association' }).click();

  await expect(clubs).toBeHidden();
  await expect(page).toHaveURL(/\/app\/dashboard$/);
  const name = page.locator('.band').getByText('Tern Point Netball & Basketball Association');
  await expect(name).toBeVisible();
  await expect(page.getByText('Saltmarsh Athletic')).toHaveCount(0);
  expect(await first()).toBe('#ffe27a');

  // The next start opens the club that was left last.
  await page.reload();
  await expect(name).toBeVisible();
});
