/*
 * Changes the language from the app's menu and opens a coach's tools through it. The first test
 * works on the page that its defaults give it, switches to Spanish, and follows the app through a
 * restart and a reload. The second is generated by a loop, once for a search field and once for a
 * filter, and expects new labels without a reload. That one and the last test get the page of
 * another person from pageOf.
 */
import { expect, test } from '../journey';

test.use({ as: 'Wren Ito', club: 'saltmarsh' });

test('a member changes the language to Spanish, and loads all data again', async ({ page }) => {
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await page.getByRole('button', { name: 'Español' }).click();
  // Start to wait before the click. On a fast computer, the app leaves this address after a moment.
  const emptied = page.waitForURL(/resume$/, { waitUntil: 'commit' });
  await page.getByRole('button', { name: 'Actualizar' }).click();
  await emptied;
  // The address passes through resume first. Only the return to the dashboard shows that the app
  // has started again.
  await expect(page).toHaveURL(/dashboard$/);
  await expect(page.locator('.band').getByText('Saltmarsh Athletic')).toBeVisible();
  await expect(page.locator('ion-modal.show-modal')).toHaveCount(0);

  // After a reload, nothing is left in the page's memory, so Spanish text now means that the
  // choice was stored.
  await page.reload();
  await expect(page.getByText('Calendario', { exact: true })).toBeVisible();
});

for (const [what, path, role, before, after] of [
  ['a search field', 'chats', 'searchbox', 'Search your chats', 'Buscar en tus chats'],
  ['a filter', 'manage/paymentCenter/reports', 'button', 'Paid by', 'Forma de pago'],
] as const) {
  test(`${what} changes its label as soon as an administrator changes the language @wide`, async ({
    pageOf,
    isMobile,
  }) => {
    test.skip(isMobile, 'On a phone, the language can only be changed on home.');
    const page = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
    await page.goto(`/app/${path}`);
    // Without this check, a page that was Spanish from the start would pass too.
    await expect(page.getByRole(role, { name: before })).toBeVisible();
    await page.getByRole('button', { name: 'Your profile and menu' }).click();
    await page.getByRole('button', { name: 'Español' }).click();
    await page.keyboard.press('Escape');
    await expect(page.getByRole(role, { name: after })).toBeVisible();
  });
}

test('a coach finds the tools for managing her team in the menu', async ({ pageOf }) => {
  const page = await pageOf('Maëlle Kowalczyk', 'saltmarsh');
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await page.locator('ion-menu').getByText('Manage', { exact: true }).click();
  const tools = page.locator('app-manage-club .cards').first();
  await expect(tools.getByText('Selection manager')).toBeVisible();
  // The count also fails when a second tool appears beside the expected one.
  await expect(tools.locator('app-feature-card')).toHaveCount(1);
});
