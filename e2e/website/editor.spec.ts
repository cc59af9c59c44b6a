import { sitesOf } from '../../apps/server/src/website/demo';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

type Page = Parameters<Parameters<typeof test>[2]>[0]['page'];

const late = { timeout: 30_000 };

async function openAbout(page: Page) {
  await page.goto('/app/website/pages/preview?page=about');
  await page.getByRole('button', { name: 'Edit page', exact: true }).click(late);
  await page.getByRole('button', { name: 'Edit content', exact: true }).click(late);
  return page.locator('app-diy-layout-one');
}

function textOf({ world }: { world: Parameters<typeof sitesOf>[0] }): string {
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  return sitesOf(world).get(dravoVoucherId)?.files.get('about_template_1.json') ?? '';
}

test('a webmaster rewrites a heading, and lets go of the page when done', async ({ page, server }) => {
  const editor = await openAbout(page);
  await editor.getByRole('button', { name: 'Edit this part', exact: true }).first().click(late);
  await editor.getByLabel('Heading', { exact: true }).fill('It began with a buoy');
  await editor.getByRole('button', { name: 'Done', exact: true }).last().click();
  await editor.getByRole('button', { name: 'Done', exact: true }).first().click();
  await expect(editor).toHaveCount(0, late);
  expect(textOf(server)).toContain('It began with a buoy');
  expect(textOf(server)).not.toContain('lockUserId');
});

test('a page stays with who writes it, also after a save that was refused', async ({
  page,
  pageOf,
  server,
}) => {
  test.slow();
  const other = await pageOf('Maëlle Kowalczyk', 'saltmarsh');
  const mine = await openAbout(page);
  await mine.getByLabel('Page title', { exact: true }).fill('Our long story', late);

  const theirs = await openAbout(other);
  await expect(other.getByText('Source File is Locked')).toBeVisible(late);
  await other.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(theirs).toHaveCount(0, late);

  server.trouble('saveSitesPage', { refuse: 'Not today' });
  await mine.getByRole('button', { name: 'Done', exact: true }).first().click();
  await page.getByRole('button', { name: 'Cancel', exact: true }).click(late);
  expect(textOf(server)).toContain('lockUserId');
  await mine.getByRole('button', { name: 'Done', exact: true }).first().click();
  await expect(mine).toHaveCount(0, late);
  expect(textOf(server)).not.toContain('lockUserId');
  const { dravoVoucherId } = server.world.clubs.get('saltmarsh')!;
  const pages = [...(sitesOf(server.world).get(dravoVoucherId)?.pages.values() ?? [])];
  expect(pages.map(({ title }) => title)).toContain('Our long story');
});
