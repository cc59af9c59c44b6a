import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'hollowood' });

test('an administrator starts the club’s documents, and tries again when that failed', async ({
  page,
  server,
  isMobile,
}) => {
  // On a wide window the club's page stands beside home.
  await page.goto(isMobile ? '/app/club' : '/app/dashboard');
  const start = page.getByText('Start club documents');
  // It isn't offered before the address book knows who is an administrator.
  await expect(async () => {
    await page.getByRole('button', { name: 'Club options' }).click();
    await start.waitFor({ timeout: 1000 }).catch(() => page.keyboard.press('Escape'));
    await expect(start).toBeVisible({ timeout: 100 });
  }).toPass();
  await start.click();
  const explainer = page.locator('app-explain-club-documents');
  const activate = async () => {
    await explainer.getByRole('button', { name: 'Activate' }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Activate' }).click();
  };
  server.trouble('updateClub', { refuse: 'Not today' });
  await activate();
  await expect(page.getByText('Not today')).toBeVisible();
  await expect(explainer).toBeVisible();

  await activate();
  await expect(page.getByText('No documents yet')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Add file' })).toBeVisible();
  expect(server.world.clubs.get('hollowood')?.clientSettings?.customise?.clubDocuments).toBe(true);
});
