import { expect, test } from '../journey';

test.describe('a parent', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('finds the child’s team, how it plays and whom to ask', async ({ page }) => {
    await page.goto('/app/club/teams');
    await page.locator('app-teams-list').getByText('Under 12 Otters').click();
    const team = page.locator('app-team');
    await expect(team.getByRole('heading', { name: 'Season Stats' })).toBeVisible();
    await expect(team.getByRole('button', { name: /\d+ won/ })).toBeVisible();
    await team.locator('ion-segment-button', { hasText: 'Contact' }).click();
    await expect(team.getByText('Coach, Under 12 Otters')).toBeVisible();
    // Who was there how often is for managers.
    await expect(team.getByText('Attendance report')).toHaveCount(0);
    await page.goto(page.url().replace('/team/', '/attendance/'));
    await expect(page).toHaveURL(/\/app\/club\/team\/\d+/);
  });
});
