/*
 * Checks that an administrator can rename a sponsor from the club tools, and can recover after the
 * list failed to load.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

const late = { timeout: 30_000 };

test('an administrator opens the sponsors from the club tools, and renames one', async ({
  page,
  isMobile,
}) => {
  await page.goto('/app/manage');
  await page.locator('app-manage-club').getByText('Sponsors', { exact: true }).first().click();
  const list = page.locator('app-sponsor-list');
  // A wide screen opens the first group beside the list by itself.
  if (isMobile) {
    await page.getByText('Headline sponsors', { exact: true }).click();
  }
  await list.getByRole('button', { name: 'Edit Heron Cycles', exact: true }).click();
  const editor = page.locator('app-add-sponsor');
  // Done stays disabled until something is changed. The later click waits until the new name has
  // enabled it.
  await expect(editor.getByRole('button', { name: 'Done', exact: true })).toBeDisabled(late);
  await editor.getByLabel('Sponsor’s name').fill('Heron Cycles & Sons');
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(editor).toHaveCount(0, late);
  await expect(list.getByRole('heading', { name: 'Heron Cycles & Sons' })).toBeVisible();
});

test('an administrator can try again if the sponsors couldn’t be loaded', async ({ page, announced }) => {
  // `route.abort()` makes a request fail with ERR_FAILED, so this is an error that the test causes
  // itself.
  announced.push(/ERR_FAILED/);
  // Must be in place before the page opens, or the first load would succeed.
  await page.route('**/sponsors.json*', (route) => route.abort());
  await page.goto('/app/manage/sponsors/open/headline');
  const again = page.locator('app-sponsor-list').getByRole('button', { name: 'Try again' });
  await expect(again).toBeVisible(late);
  // Without this, the second attempt would be aborted too.
  await page.unroute('**/sponsors.json*');
  await again.click();
  await expect(page.getByRole('heading', { name: 'Heron Cycles' })).toBeVisible(late);
});
