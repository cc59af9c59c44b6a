/*
 * Walks through a club's folders as a member who reads them: opening files, sorting, trying again
 * after a refused request, and following links. The helpers look for visible elements, because
 * pages that were opened earlier can stay in the document behind the current one. For the links, a
 * folder's address is taken from one page and opened in the page of another person or another
 * club.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

const entry = (page: Page, name: string) =>
  page.locator('app-folder-entry:visible', { has: page.getByText(name, { exact: true }) });
const open = (page: Page, name: string) => entry(page, name).getByRole('button').first().click();
const title = (page: Page) => page.locator('app-club-folders:visible h1');
/**
 * This reads the names at once, without waiting, so a list that is still loading gives an empty
 * array.
 */
const names = (page: Page) => page.locator('app-folder-entry:visible strong').allInnerTexts();

test('a member opens a PDF and a photo in the club’s folders', async ({ page }) => {
  await page.goto('/app/club/documents');
  await open(page, 'Coaching');
  await open(page, 'Session plans');
  await open(page, 'Under 12s');
  await open(page, 'Autumn');
  await expect(title(page)).toHaveText(['Autumn']);

  // The wait has to start before the click, or a quick request would be missed. It listens on the
  // context, so a PDF that opens in a new tab counts too.
  const [document] = await Promise.all([
    page.context().waitForEvent('request', (request) => request.url().endsWith('.pdf')),
    open(page, 'Week 1 – First touch'),
  ]);
  const answer = await document.response();
  expect(answer?.headers()['content-type']).toBe('application/pdf');

  await open(page, 'The drill on the board');
  const picture = page.locator('app-image-preview img');
  // A picture that is still loading or broken has a natural width of 0, although its element is
  // already there.
  await expect.poll(() => picture.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBeGreaterThan(0);
  await page.getByRole('button', { name: 'Close' }).click();
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await expect(title(page)).toHaveText(['Under 12s']);
});

test('a member sorts a folder by name, and shows all folders as a grid', async ({ page }) => {
  await page.goto('/app/club/documents');
  await open(page, 'Policies');
  await expect(title(page)).toHaveText(['Policies']);
  await expect.poll(() => names(page)).not.toEqual([]);
  const before = await names(page);
  await page.getByRole('button', { name: 'Sort by' }).click();
  await page.locator('app-sort-popover').getByText('Name').click();
  // sort() compares character codes, so capitals come before small letters. The names in this
  // folder have to give the same order in the app.
  await expect.poll(() => names(page)).toEqual([...before].sort());
  await page.getByRole('button', { name: 'Show as grid' }).click();
  await expect(page.locator('app-folder-entry.tile').first()).toBeVisible();
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await expect(title(page)).toHaveText(['Club Documents']);
  await expect(entry(page, 'Coaching')).toHaveClass(/tile/);
});

test('a member can try again if the documents couldn’t be loaded, and sees them offline afterwards', async ({
  page,
  context,
  server,
  announced,
}) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket/);
  server.trouble('getFolder', { refuse: 'Not today' });
  await page.goto('/app/club/documents');
  await expect(page.getByRole('heading', { name: 'Not today' })).toBeVisible();
  await page.getByRole('button', { name: 'Try again' }).click();
  await open(page, 'Coaching');
  await expect(title(page)).toHaveText(['Coaching']);
  // The list of folders was loaded before the connection goes, so Back has to show it without the
  // server.
  await context.setOffline(true);
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await expect(entry(page, 'Policies')).toBeVisible();
});

test('a member can’t open a folder that is locked to another team, even with a link', async ({
  page,
  pageOf,
}) => {
  await page.goto('/app/club/documents');
  await open(page, 'Under 12 Otters');
  await expect(page.locator('.locks')).toContainText('Under 12 Otters');
  // The address is read after the lock has appeared, as it could still be the list's address right
  // after the click.
  const { pathname } = new URL(page.url());

  const player = await pageOf('Wren Ito', 'saltmarsh');
  await player.goto('/app/club/documents');
  await expect(entry(player, 'Under 12 Otters').getByRole('button')).toBeDisabled();
  await player.goto(pathname);
  await expect(player.getByText('This folder is locked')).toBeVisible();
  // An absent text counts as hidden, so this check means something only after the message above
  // has appeared.
  await expect(player.getByText('Kit list')).toBeHidden();
  await player.locator('.locks').click();
  await expect(player.locator('app-locked-teams-list')).toContainText('Visible to:');
});

test('a member who follows a link to a folder of another club can switch to that club', async ({
  page,
  pageOf,
}) => {
  await page.goto('/app/club/documents');
  await open(page, 'Policies');
  await expect(page).toHaveURL(/documents\/\d+$/);
  const { pathname } = new URL(page.url());

  const elsewhere = await pageOf('Noor Haddad', 'brannocs');
  await elsewhere.goto(pathname);
  await elsewhere.locator('ion-alert').getByRole('button', { name: 'Change' }).click();
  await expect(title(elsewhere)).toHaveText('Policies');
  await expect(entry(elsewhere, 'Safeguarding policy')).toBeVisible();
});
