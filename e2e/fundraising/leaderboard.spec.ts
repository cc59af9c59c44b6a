import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

async function openFeed(page: Parameters<Parameters<typeof test>[2]>[0]['page']) {
  await page.goto('/app/dashboard');
  const card = page.locator('app-leaderboards');
  // It stands anywhere among the first posts, and more of them come with scrolling.
  await expect(async () => {
    await page.locator('[data-post]').last().scrollIntoViewIfNeeded({ timeout: 2000 });
    await expect(card).toBeVisible({ timeout: 2000 });
  }).toPass();
  return card;
}

test('a member finds on the newsfeed which team raised most, and how to join in', async ({ page }) => {
  const card = await openFeed(page);
  await card.locator('.open').last().click();
  const board = page.locator('app-leaderboards-modal');
  await board.getByText('All time', { exact: true }).click();
  await expect(board.getByText('Under 14 Herons')).toBeVisible();
  await board.getByRole('button', { name: 'Get involved', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Get Involved!' })).toBeVisible();
  await expect(page.getByRole('link', { name: 'Sign up now!' })).toBeVisible();
});

test('a child sees what the club has raised, and is asked for nothing', async ({ page, server }) => {
  const { world } = server;
  const child = world.personNamed('Noor Haddad');
  child.dob = `01/02/${new Date().getFullYear() - 15}`;
  // Else the app first asks for a guardian.
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  world.membership('saltmarsh', child.userAccountId)?.guardianIds.push(userAccountId);
  const card = await openFeed(page);
  await expect(card.getByText('Support your club')).toHaveCount(0);
  await card.locator('.open').last().click();
  const board = page.locator('app-leaderboards-modal');
  await expect(board.getByText('All time', { exact: true })).toBeVisible();
  await expect(page.getByRole('button', { name: 'Get involved' })).toHaveCount(0);
  // A link may still lead there.
  await page.goto('/app/rewards');
  await expect(page.getByText('BrivelRewards are for adults')).toBeVisible();
  await expect(page.getByRole('button', { name: /activate/i })).toHaveCount(0);
});
