import { expect, test } from '../journey';

// Vimbly also exists as a separate app, which is built from the same code with another app name.
test.use({
  as: 'Oluwaseun Adébáyò-Fairweather',
  club: 'saltmarsh',
  ownContext: true,
  serviceWorkers: 'block',
});

test('a coach opens the separate Vimbly app, which only has posts and no other pages of the club', async ({
  page,
  isMobile,
}) => {
  await page.route(/\/(chunk|main)-\w+\.js$/, async (route) => {
    const response = await route.fetch();
    const body = (await response.text()).replace(
      /(=\s*{\s*appName:\s*)(["'`])brivel\2(\s*})/,
      '$1$2vimbly$2$3',
    );
    await route.fulfill({ response, body });
  });
  // The coach follows a link to another of his clubs.
  await page.goto('/app/dashboard/brannocs');
  await expect(page).toHaveTitle(/^Vimbly/);
  const home = page.locator('app-vimbly');
  await expect(home.getByRole('button', { name: 'Close' })).toBeHidden();
  const shelf = home.locator('app-media-shelf');
  await expect(shelf.locator('.shot').first().or(shelf.getByText('No photos or videos yet'))).toBeVisible();
  await expect(page.getByRole('button', { name: 'Club tools' })).toBeHidden();

  await page.locator('app-profile-menu-button:visible').click();
  const menu = page.locator('app-side-menu');
  await expect(menu.getByText(/Brannoc/)).toBeVisible();
  await menu.getByText('Settings').click();
  await expect(menu.getByText(/payment/i)).toHaveCount(0);
  if (isMobile) {
    await page.getByRole('button', { name: 'Back', exact: true }).click();
  } else {
    await page.getByRole('link', { name: 'Home' }).click();
  }

  await home.locator('app-own-starts ion-item').first().click();
  const chooser = page.locator('app-vimbly-template-chooser');
  await chooser.getByRole('button', { name: 'Result' }).click();
  await expect(page.locator('app-vimbly-builder .poster[role=img]')).toBeVisible();
  // Some files may still be loading when the test ends. Ignore the errors that this causes.
  await page.unrouteAll({ behavior: 'ignoreErrors' });
});
