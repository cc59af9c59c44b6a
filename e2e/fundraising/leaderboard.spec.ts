import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member finds on the newsfeed which team raised most, and how to join in', async ({ page }) => {
  await page.goto('/app/dashboard');
  const card = page.locator('app-leaderboards');
  // It stands anywhere among the first posts, and more of them come with scrolling.
  await expect(async () => {
    await page.locator('[data-post]').last().scrollIntoViewIfNeeded({ timeout: 2000 });
    await expect(card).toBeVisible({ timeout: 2000 });
  }).toPass();
  await card.locator('.open').last().click();
  const board = page.locator('app-leaderboards-modal');
  await board.getByText('All time', { exact: true }).click();
  await expect(board.getByText('Under 14 Herons')).toBeVisible();
  await board.getByRole('button', { name: 'Get involved', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Get Involved!' })).toBeVisible();
  await expect(page.getByRole('link', { name: 'Sign up now!' })).toBeVisible();
});
