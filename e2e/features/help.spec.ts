/*
 * Walks through the help pages as three kinds of reader: a visitor without an account, an
 * administrator and a person who has left their club. The tests that break the loading share one
 * pattern: make the request fail, press the button that tries again, then look for a sentence of
 * the guide itself. The failure has to be in place before the click or navigation that asks for
 * the page, and it must be over when the second attempt is made. The visitor's test breaks the
 * request in the browser, while the administrator's tests let the test server refuse it.
 */
import { expect, test } from '../journey';

test('a visitor reads about a feature, and the frequently asked questions', async ({ page }) => {
  await page.goto('/features');
  await page.getByRole('button', { name: 'Get everybody on board', exact: true }).click();
  await expect(page.getByText('Send the link of the club')).toBeVisible();
  await page.locator('ion-segment-button', { hasText: 'FAQ' }).click();
  await expect(page.getByRole('heading', { name: 'Can parents join for their children?' })).toBeVisible();
});

test('a visitor who opens a help page with a link can go back to all help pages', async ({
  page,
  isMobile,
}) => {
  await page.goto('/features/teams');
  // The page was opened directly, so there is no earlier page of the app to return to. The button
  // has to lead to the list by itself, and its name depends on the layout.
  await page.getByRole('button', { name: isMobile ? 'Back' : 'Close', exact: true }).click();
  await expect(page).toHaveURL(/\/features$/);
  await expect(page.getByRole('button', { name: 'Get everybody on board', exact: true })).toBeVisible();
});

test('a visitor can try again if the help couldn’t be loaded', async ({ page, announced }) => {
  // Aborting a request makes the browser log an error with these words, so the pattern is added
  // before the first request is blocked.
  announced.push(/Failed to load resource/);
  // On a wide screen, the list beside the help page sends the same request. So block all of them and not only the
  // first.
  const pages = '**/pages.json*';
  await page.route(pages, (route) => route.abort());
  await page.goto('/features/teams');
  const again = page.getByRole('button', { name: 'Try again' }).last();
  await expect(again).toBeVisible();
  // Lift the block before the click, or the second attempt would fail like the first.
  await page.unroute(pages);
  await again.click();
  const explained = page.getByText('Put members into teams, and give each team its managers.');
  await expect(explained.last()).toBeVisible();
});

test.describe('an administrator', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('can try again if a help page couldn’t be loaded', async ({ page, server }) => {
    await page.goto('/app/manage/editTeams');
    const more = page.getByRole('button', { name: 'Learn more' });
    await expect(more).toBeVisible();
    // Refuse only now, after the button is visible, so that the page below loads undisturbed. The
    // test never withdraws the refusal, so the second attempt can succeed only if the refusal is
    // used up by then.
    server.trouble('findSitesPages', { refuse: 'Not today' });
    await more.click();
    await page.locator('ion-modal').getByRole('button', { name: 'Try again' }).click();
    await expect(page.getByText('Put members into teams, and give each team its managers.')).toBeVisible();
  });

  test('opens a guide from the demos, and can try again if it couldn’t be loaded', async ({
    page,
    server,
  }) => {
    await page.goto('/app/dashboard');
    await page.getByRole('button', { name: 'Club tools', exact: true }).click();
    await page.getByText('Watch a demo').click();
    await page.locator('ion-modal').getByRole('button', { name: 'Payments', exact: true }).click();
    server.trouble('findSitesPages', { refuse: 'Not today' });
    await page.locator('ion-modal').locator('ion-item', { hasText: 'Creating products' }).click();
    await page.locator('ion-modal').getByRole('button', { name: 'Try again' }).click();
    await expect(page.getByText('Set the price, and who pays less.')).toBeVisible();
  });

  test('reads the help page about direct debits', async ({ page }) => {
    await page.goto('/app/dashboard');
    await page.getByRole('button', { name: 'Club tools', exact: true }).click();
    await page.getByText('Achievements', { exact: true }).click();
    await page
      .locator('app-achievements')
      .getByRole('button', { name: /^Payments connected/ })
      .click();
    await page.locator('ion-modal').getByRole('button', { name: 'About direct debit' }).click();
    await expect(page.getByText(/take what they owe from their bank account/)).toBeVisible();
  });
});

test.describe('a person without a club', () => {
  test.use({ as: 'Bo Li' });

  test('can read the help, and learns in the waiting room that they are in no club', async ({
    page,
    server,
  }) => {
    // Take the membership away before the first page is opened, so that the app starts without a
    // club.
    server.world.leaveClub('saltmarsh', server.world.personNamed('Bo Li').userAccountId);
    await page.goto('/features');
    await expect(page.getByRole('heading', { name: 'Plan the season' })).toBeVisible();
    await page.goto('/club/waiting');
    await expect(page.getByText('You’re not in a club at the moment.')).toBeVisible();
  });
});
