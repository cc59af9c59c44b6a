import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

async function openFeed(page: Parameters<Parameters<typeof test>[2]>[0]['page']) {
  await page.goto('/app/dashboard');
  const card = page.locator('app-leaderboards');
  // The card is between the first posts. Scroll down, because the page only loads more posts then.
  await expect(async () => {
    await page.locator('[data-post]').last().scrollIntoViewIfNeeded({ timeout: 2000 });
    await expect(card).toBeVisible({ timeout: 2000 });
  }).toPass();
  return card;
}

test('a member finds in the newsfeed which team has raised most, and how to take part', async ({ page }) => {
  const card = await openFeed(page);
  await card.locator('.open').last().click();
  const board = page.locator('app-leaderboards-modal');
  await board.getByText('All time', { exact: true }).click();
  await expect(board.getByText('Under 14 Herons')).toBeVisible();
  await board.getByRole('button', { name: 'Get involved', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Get Involved!' })).toBeVisible();
  await expect(page.getByRole('link', { name: 'Sign up now!' })).toBeVisible();
});

test('a child sees how much the club has raised, but isn’t invited to shop', async ({ page, server }) => {
  const { world } = server;
  const child = world.personNamed('Noor Haddad');
  child.dob = `01/02/${new Date().getFullYear() - 15}`;
  // Add a guardian. Otherwise, the app would ask the child to add one before it shows anything else.
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  world.membership('saltmarsh', child.userAccountId)?.namedGuardianIds.push(userAccountId);
  const card = await openFeed(page);
  await expect(card.getByText('Support your club')).toHaveCount(0);
  await card.locator('.open').last().click();
  const board = page.locator('app-leaderboards-modal');
  await expect(board.getByText('All time', { exact: true })).toBeVisible();
  await expect(page.getByRole('button', { name: 'Get involved' })).toHaveCount(0);
  // The child can open the page with a link, but can't activate anything there.
  await page.goto('/app/rewards');
  await expect(page.getByText('BrivelRewards are for adults')).toBeVisible();
  await expect(page.getByRole('button', { name: /activate/i })).toHaveCount(0);
});
