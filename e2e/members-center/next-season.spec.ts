/*
 * Creates a new season with copied products, switches on the question of whether members will
 * stay, and checks that a parent sees it on the dashboard. The season is prepared through the
 * administrator's pages. Its title is then read from the server's shop, because the editor is
 * confirmed without typing one.
 */
import type { Page } from '@playwright/test';
import { shopOf } from '../../apps/server/src/payments/products/shop';
import { expect, test } from '../journey';

test.use({
  as: 'Gwenllian Prys-Abercrombie',
  club: 'saltmarsh',
});
// Triples the timeout for the long way through two people's pages.
test.slow();
test.beforeEach(({ isMobile }) => test.skip(isMobile, 'The tools for a new season need a wide window.'));

const mother = 'Noor Haddad';

/** Creates the next season, with the same products as the current one. Members can't see this season yet. */
async function nextSeason(page: Page): Promise<void> {
  await page.goto('/app/manage/md/products');
  await page.getByRole('button', { name: 'Season and products' }).click();
  await page.getByText('Create new season', { exact: true }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Continue' }).click();
  const editor = page.locator('app-create-edit-season-modal');
  await editor.getByRole('button', { name: 'Confirm', exact: true }).click();
  // The new season starts empty. Waiting for this ensures that the 15 products counted at the end
  // are the copies and not those of the current season.
  await expect(page.getByText('No products')).toBeVisible();
  await page.getByRole('button', { name: 'Copy products', exact: true }).click();
  const copy = page.locator('app-copy-products');
  await copy.getByRole('button', { name: 'Copy', exact: true }).click();
  await copy.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(page.getByText('15 products')).toBeVisible();
}

test('an administrator asks members if they will stay, before the next season is live', async ({
  page,
  pageOf,
  server,
}) => {
  await nextSeason(page);
  await page.goto('/app/manage/md/membersCenter');
  await page.getByRole('button', { name: 'Season options' }).click();
  await page.getByText('Opt-in settings').last().click();
  const settings = page.locator('ion-modal.show-modal').last();
  await settings.locator('ion-select').click();
  // The last season is the one that nextSeason has just added, so this must be read after that
  // call.
  const next = [...shopOf(server.world)('saltmarsh').seasons.values()].at(-1)!;
  await page.getByRole('radio', { name: next.title }).click();
  await settings.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(settings).toBeHidden();

  const parent = await pageOf(mother, 'saltmarsh');
  await parent.goto('/app/dashboard');
  await expect(parent.getByText(`Opt-in to being a member this season ${next.title}`)).toBeVisible();
});
