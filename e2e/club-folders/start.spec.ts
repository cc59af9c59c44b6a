import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'hollowood' });

test('an administrator activates the club’s documents, and can try again after an error', async ({
  page,
  server,
  isMobile,
}) => {
  // On a wide screen, the club's page is beside the home page.
  await page.goto(isMobile ? '/app/club' : '/app/dashboard');
  // The app only knows the person's rights when the members are loaded. This button appears then.
  const start = page.getByRole('button', { name: 'Set up club documents' });
  await expect(start).toBeVisible();
  if (isMobile) {
    await start.click();
  } else {
    await page.getByRole('button', { name: 'Club options' }).click();
    await page.locator('ion-modal').getByText('Set up club documents').click();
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
