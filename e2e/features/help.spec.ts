import { expect, test } from '../journey';

test('a visitor reads what the app does', async ({ page }) => {
  await page.goto('/features');
  await page.getByRole('button', { name: 'Get everybody on board', exact: true }).click();
  await expect(page.getByText('Send the link of the club')).toBeVisible();
  await page.locator('ion-segment-button', { hasText: 'FAQ' }).click();
  await expect(page.getByRole('heading', { name: 'Can parents join for their children?' })).toBeVisible();
});

test('an explanation that a link opened leads back to all others', async ({ page, isMobile }) => {
  await page.goto('/features/teams');
  await page.getByRole('button', { name: isMobile ? 'Back' : 'Close', exact: true }).click();
  await expect(page).toHaveURL(/\/features$/);
  await expect(page.getByRole('button', { name: 'Get everybody on board', exact: true })).toBeVisible();
});

test('a visitor hears that the help couldn’t be loaded, not that something isn’t explained', async ({
  page,
  announced,
}) => {
  announced.push(/Failed to load resource/);
  // In a wide window the list beside it asks as well, on a busy machine once more.
  const pages = '**/pages.json*';
  await page.route(pages, (route) => route.abort());
  await page.goto('/features/teams');
  const again = page.getByRole('button', { name: 'Try again' }).last();
  await expect(again).toBeVisible();
  await page.unroute(pages);
  await again.click();
  const explained = page.getByText('Put members into teams, and give each team its managers.');
  await expect(explained.last()).toBeVisible();
});

test.describe('for an administrator', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('an explanation that could not be loaded can be asked for again', async ({ page, server }) => {
    await page.goto('/app/manage/editTeams');
    const more = page.getByRole('button', { name: 'Learn more' });
    await expect(more).toBeVisible();
    server.trouble('findSitesPages', { refuse: 'Not today' });
    await more.click();
    await page.locator('ion-modal').getByRole('button', { name: 'Try again' }).click();
    await expect(page.getByText('Put members into teams, and give each team its managers.')).toBeVisible();
  });

  test('the demos lead from a problem to its guide, also when it comes late', async ({ page, server }) => {
    await page.goto('/app/dashboard');
    await page.getByRole('button', { name: 'Club tools', exact: true }).click();
    await page.getByText('Take a demo').click();
    await page.locator('ion-modal').getByRole('button', { name: 'Payments', exact: true }).click();
    server.trouble('findSitesPages', { refuse: 'Not today' });
    await page.locator('ion-modal').locator('ion-item', { hasText: 'Creating products' }).click();
    await page.locator('ion-modal').getByRole('button', { name: 'Try again' }).click();
    await expect(page.getByText('Set the price, and who pays less.')).toBeVisible();
  });

  test('each way of taking payments has its own explanation', async ({ page }) => {
    await page.goto('/app/dashboard');
    await page.getByRole('button', { name: 'Club tools', exact: true }).click();
    await page.getByText('Achievements', { exact: true }).click();
    await page
      .locator('app-achievements')
      .getByRole('button', { name: /^Payments connected/ })
      .click();
    await page.locator('ion-popover').getByRole('button', { name: 'About direct debit' }).click();
    await expect(page.getByText(/take what they owe from their bank account/)).toBeVisible();
  });
});

test.describe('without a club', () => {
  test.use({ as: 'Bo Li' });

  test('a person reads the help, and comes from the waiting room of a club that they left to others', async ({
    page,
    server,
  }) => {
    server.world.leaveClub('saltmarsh', server.world.personNamed('Bo Li').userAccountId);
    await page.goto('/features');
    await expect(page.getByRole('heading', { name: 'Plan the season' })).toBeVisible();
    await page.goto('/club/waiting');
    await expect(page.getByText('You’re not in a club at the moment.')).toBeVisible();
  });
});
