/*
 * Tries the search of the app as an administrator, a founder, a coach and a player, and follows
 * the results to members, messages, pages and help texts. The search helper opens the bar where
 * necessary and types, and the tests then look inside the results element. Several journeys also
 * check how the search ends: by choosing a result, with Escape or by going back. What somebody
 * finds or is offered depends on their role and club, so the groups at the end sign in as other
 * people.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';
import { createClub } from '../new-club';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

async function search(page: Page, text: string) {
  const bar = page.getByPlaceholder('Members, teams, chats, pages…').filter({ visible: true });
  // Counting doesn't wait, so this only asks whether a bar is visible right now. If not, the
  // button opens one, and the same locator finds it below, because locators are evaluated anew at
  // each use.
  if (!(await bar.count())) {
    await page.getByRole('button', { name: 'Search', exact: true }).first().click();
  }
  await bar.fill(text);
}

test('an administrator finds a member despite a typing error, and sees them among the recent searches', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  // Two letters of “Oluwaseun” are swapped here.
  await search(page, 'oluwasuen');
  const found = page.locator('app-search-results');
  // His name also appears in the chats below the members. Use the first result.
  const seun = found.getByText('Oluwaseun Adébáyò-Fairweather').first();
  await expect(seun).toBeVisible();
  await seun.click();
  await expect(found).toBeHidden();
  await expect(page).toHaveURL(/contacts/);

  await page.goto('/app/dashboard');
  // An empty text brings up the recent searches instead of results. The locator for his name now
  // has to match there.
  await search(page, '');
  await expect(found.getByRole('heading', { name: 'Recent' })).toBeVisible();
  await expect(seun).toBeVisible();
  // Choosing a person saves their key under the current club and no search term. Arrays have to
  // match completely, so a second key or the typed text would fail this.
  const [saved] = server.received('updateBrivelSettings');
  expect(saved).toMatchObject({
    fields: { brivelSettings: { recentSearches: { saltmarsh: { keys: ['vc_1004'], terms: [] } } } },
  });
});

test('an administrator finds members of a team and pages of the app', async ({ page }) => {
  await page.goto('/app/dashboard');
  const found = page.locator('app-search-results');
  await search(page, 'otters');
  await expect(found.getByText('Under 12 Otters Info')).toBeVisible();
  const more = found.getByRole('button', { name: /^Show \d+ more$/ });
  await more.click();
  // Wait for the button to go before counting. The count below is read once and isn't repeated, so
  // it could otherwise see the short list.
  await expect(more).toBeHidden();
  expect(await found.locator('app-contact').count()).toBeGreaterThan(20);

  // The page is called “Calendar”, so it has to be found by a related word rather than by its
  // title.
  await search(page, 'fixtures');
  await found.getByText('Calendar', { exact: true }).click();
  await expect(page).toHaveURL(/events$/);
});

test('an administrator searches from the club tools, and the results cover the page', async ({
  page,
  isMobile,
}) => {
  test.skip(!isMobile, 'On a wide screen, the search doesn’t cover the page');
  await page.goto('/app/manage');
  const tool = page.getByText('Club structure');
  // Make sure that this is visible first. Otherwise, the last check would also pass on a page that
  // hasn't loaded yet.
  await expect(tool).toBeVisible();
  await search(page, 'fixtures');
  await expect(page.locator('app-search-results').getByText('Calendar', { exact: true })).toBeVisible();
  await expect(tool).toBeHidden();
});

test('an administrator finds a message, and opens it in the chat', async ({ page }) => {
  await page.goto('/app/dashboard');
  // The two words are not next to each other in the message, so they have to be matched
  // separately.
  await search(page, 'keys tea');
  const found = page.locator('app-search-results').getByText('The spare keys are in the tea tin');
  // A new device loads the chats last, so this takes a while.
  await found.click();
  // Being in the chat isn't enough: the chat must also have scrolled to the message.
  await expect(page.locator('app-chat').getByText('The spare keys are in the tea tin')).toBeInViewport();
});

test('an administrator finds members offline', async ({ page, context, announced }) => {
  // Losing the connection causes these errors, so they are listed before the context goes offline.
  announced.push(/WebSocket|ERR_INTERNET_DISCONNECTED|Failed to load resource/);
  await page.goto('/app/dashboard');
  await search(page, 'wren');
  const wren = page.locator('app-search-results').getByText('Wren Ito').first();
  await expect(wren).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(wren).toBeHidden();
  await context.setOffline(true);
  // Uses a longer text than before, so the results have to be worked out offline and can't simply
  // be the previous ones.
  await search(page, 'wren it');
  await expect(wren).toBeVisible();
  await search(page, 'zzyzx');
  await expect(page.getByText('No results for “zzyzx”')).toBeVisible();
});

test('an administrator goes back, which first closes the search and then leaves the page', async ({
  page,
  isMobile,
}) => {
  test.skip(!isMobile, 'On a wide screen, the search doesn’t cover the page');
  await page.goto('/app/notifications');
  await page.getByRole('tab', { name: 'Chats' }).click();
  const bar = page.getByPlaceholder('Search Chats & more');
  const found = page.locator('app-search-results');
  // The second round shows that a new search again takes exactly one step back to close. The step
  // after the loop then leaves the chats.
  for (const text of ['wren', 'seun']) {
    await bar.fill(text);
    await expect(found).toBeVisible();
    await page.goBack();
    await expect(found).toBeHidden();
    await expect(page).toHaveURL(/\/app\/chats/);
  }
  await page.goBack();
  await expect(page).toHaveURL(/\/app\/notifications$/);
});

test('an administrator who goes back from a search right after the start stays in the app', async ({
  page,
}) => {
  await page.goto('/app/dashboard');
  await search(page, 'wren');
  await expect(page.locator('app-search-results')).toBeVisible();
  // The dashboard is the first page opened here, so a step too many would leave the app
  // altogether.
  await page.goBack();
  await expect(page.locator('app-search-results')).toBeHidden();
  await expect(page.getByRole('button', { name: 'Change club' }).first()).toBeVisible();
  await expect(page).toHaveURL(/\/app\/dashboard$/);
});

test('the founder of a new club can ask the support team if the search doesn’t understand them', async ({
  server,
  pageOf,
}) => {
  const club = await createClub(server.world);
  const page = await pageOf('Marta López', club);
  await page.goto('/app/dashboard');
  await search(page, 'flowers for a wedding');
  // The only other member is a player, who can’t help.
  await expect(page.locator('app-ask-somebody ion-button')).toHaveText(['Ask our support team']);
});

test.describe('a coach', () => {
  test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

  test('reads how to cancel training, and goes to the calendar from there', async ({ page }) => {
    await page.goto('/app/dashboard');
    // Both the question form and the two misspelt words have to be understood.
    await search(page, 'how do i cancell trainning');
    const found = page.locator('app-search-results');
    await found.getByText('Cancel training or a match').click();
    const help = page.locator('ion-alert');
    await expect(help).toContainText('tap the three dots and choose “Edit event”');
    await help.getByRole('button', { name: 'Take me there' }).click();
    await expect(page).toHaveURL(/\/app\/events$/);
    await expect(found).toBeHidden();
  });
});

test.describe('a player', () => {
  test.use({ as: 'Jó Baptista', club: 'saltmarsh' });

  test('finds the receipts in the payments, and whom to ask for a refund', async ({ page }) => {
    await page.goto('/app/dashboard');
    await search(page, 'proof of payment');
    const found = page.locator('app-search-results');
    await found.getByText('Receipts and past payments').click();
    await expect(page).toHaveURL(/\/app\/payments\?tab=history$/);
    await expect(page.getByRole('tab', { name: 'History' })).toHaveAttribute('aria-selected', 'true');

    await page.goto('/app/dashboard');
    await search(page, 'refund');
    await found.getByText('Give money back').click();
    await page.getByRole('button', { name: 'Take me there' }).click();
    // A player is led to the people who run the club, whom they can ask for the refund.
    await expect(page.getByRole('heading', { name: 'Who runs the club' })).toBeVisible();
  });

  test('can ask the club if the search doesn’t understand them', async ({ page }) => {
    await page.goto('/app/dashboard');
    await search(page, 'flowers for a wedding');
    // Unlike the founder of a new club above, a player is offered the club itself.
    await page.getByRole('button', { name: 'Ask the club' }).click();
    await expect(page.getByRole('heading', { name: 'Who runs the club' })).toBeVisible();
  });
});
