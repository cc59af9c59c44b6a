import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member looks through a section’s calendar, month after month', async ({ page, server, isMobile }) => {
  const seniors = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Seniors');
  await page.goto(`/app/events/section/${seniors?.teamId}`);
  const list = page.locator('app-calendar-list');
  await expect(list.getByText(/^\s*Today, /)).toBeInViewport({ timeout: 30_000 });
  await expect(page.getByRole('heading', { name: 'Seniors', exact: true })).toBeVisible();

  // The months around today are there; the one after them comes when somebody goes on.
  const month = (ahead: number) => {
    const now = new Date();
    const first = new Date(now.getFullYear(), now.getMonth() + ahead);
    return page.getByRole('button', {
      name: first.toLocaleDateString('en-GB', { month: 'long', year: 'numeric' }),
    });
  };
  for (const ahead of [1, 2]) {
    await page.getByRole('button', { name: 'Next month' }).click();
    await expect(month(ahead)).toBeVisible();
  }
  expect(server.received('clubEvents').length).toBeGreaterThan(1);

  const match = list.getByRole('link', { name: /Men’s 1sts/ }).first();
  await match.click();
  await expect(page).toHaveURL(isMobile ? /section\/\d+\/open\/\d+/ : /section\/\d+\/open-md\/\d+/);
  await expect(page.locator('app-open-event').getByText('Men’s 1sts').first()).toBeVisible();
  if (isMobile) await page.getByRole('button', { name: 'Back' }).last().click();
  await expect(match).toBeVisible();
});

test('a parent finds the club’s matches on its page', async ({ page, isMobile }) => {
  await page.goto(isMobile ? '/app/club' : '/app/dashboard');
  const club = page.locator('app-home-club');
  await club.getByRole('button', { name: 'Club options' }).click();
  await page.getByRole('button', { name: 'Club Calendar' }).last().click();
  await expect(club.getByRole('heading', { name: 'Club Fixtures' })).toBeVisible();
  await expect(club.getByText('Men’s 1sts · ').first()).toBeVisible();
  await expect(club.getByRole('heading', { name: 'Training', exact: true })).toHaveCount(0);
  await club.getByRole('button', { name: 'Back' }).click();
  await expect(club.getByRole('heading', { name: 'The Club' })).toBeVisible();
});
