import { expect, test } from '../journey';

test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

const match = /Women’s 2nds.*Hillside Rovers/;

test('who is picked finds herself in the team', async ({ page, pageOf }) => {
  // Two people's apps start.
  test.slow();
  const player = await pageOf('Noor Haddad', 'saltmarsh');
  await Promise.all([page.goto('/app/events'), player.goto('/app/events')]);
  for (const calendar of [page, player]) await calendar.getByRole('link', { name: match }).first().click();
  await expect(player.getByRole('heading', { name: 'Match', exact: true })).toBeVisible();

  await page.getByRole('button', { name: 'Manage', exact: true }).click();
  await page.getByRole('button', { name: 'Select Noor', exact: true }).click();
  // Others hear of a series of changes 5 seconds after the last one.
  await expect(player.locator('app-open-event').getByRole('button', { name: 'In the team' })).toBeVisible({
    timeout: 30_000,
  });
});

test('who is refused stays where they were', async ({ page, server }) => {
  server.trouble('selectForEvent', { refuse: 'Already in another team' });
  await page.goto('/app/events');
  await page.getByRole('link', { name: match }).first().click();
  await page.getByRole('button', { name: 'Manage', exact: true }).click();
  await page.getByRole('button', { name: 'Select Noor', exact: true }).click();
  await expect(page.getByText('Already in another team')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Select Noor', exact: true })).toBeVisible();
});
