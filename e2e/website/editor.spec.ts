import { sitesOf } from '../../apps/server/src/website/demo';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

const late = { timeout: 30_000 };

test('a webmaster rewrites a heading, and lets go of the page when done', async ({ page, server }) => {
  await page.goto('/app/website/pages/preview?page=about');
  await page.getByRole('button', { name: 'Edit page', exact: true }).click(late);
  await page.getByRole('button', { name: 'Edit content', exact: true }).click(late);
  const editor = page.locator('app-diy-layout-one');
  await editor.getByRole('button', { name: 'Edit this part', exact: true }).first().click(late);
  await editor.getByLabel('Heading', { exact: true }).fill('It began with a buoy');
  await editor.getByRole('button', { name: 'Done', exact: true }).last().click();
  await editor.getByRole('button', { name: 'Done', exact: true }).first().click();
  await expect(editor).toHaveCount(0, late);
  const { dravoVoucherId } = server.world.clubs.get('saltmarsh')!;
  const text = sitesOf(server.world).get(dravoVoucherId)?.files.get('about_template_1.json') ?? '';
  expect(text).toContain('It began with a buoy');
  expect(text).not.toContain('lockUserId');
});
