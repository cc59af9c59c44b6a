import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'hollowood' });

test('an administrator starts the club’s documents, and tries again when that failed', async ({
  page,
  server,
  isMobile,
}) => {
  // On a wide window the club's page stands beside home.
  await page.goto(isMobile ? '/app/club' : '/app/dashboard');
  // The empty page offers it once the address book knows who is an administrator. Then the menu has it too.
  const start = page.getByRole('button', { name: 'Start club documents' });
  await expect(start).toBeVisible();
  if (isMobile) {
    await start.click();
  } else {
    await page.getByRole('button', { name: 'Club options' }).click();
    await page.locator('ion-popover').getByText('Start club documents').click();
  }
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
