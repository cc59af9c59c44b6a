/*
 * These browser tests edit the home page of the saltmarsh club in the app's preview and check the
 * result. The first goes the whole way: it edits, publishes, and then reads the public site
 * through `colleague`. The second stays in the editor and checks the order of the teams. The third
 * changes the server's `world` around a save, then reads the preview.
 */
import type { ClubSitesData } from '../../apps/libs/common/src/wire/session';
import { calendarOf } from '../../apps/server/src/events/state';
import { siteFor } from '../../apps/server/src/website/demo';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

const late = { timeout: 30_000 };

test('a webmaster changes the home page, and visitors see it after it is published', async ({
  page,
  colleague,
}) => {
  test.slow();
  await page.goto('/app/website/pages/preview?page=%2F');
  await page.getByRole('button', { name: 'Edit page' }).click();
  const editor = page.locator('app-website-home-editor');

  // The button's name continues with the teams it shows, for example "Fixtures and results
  // Seniors, Juniors", so only its beginning is matched.
  await editor.getByRole('button', { name: /^Fixtures and results/ }).click();
  await editor.getByRole('button', { name: 'Edit sections' }).click();
  const sections = page.locator('app-home-sections');
  await sections.getByRole('switch', { name: 'Juniors' }).click();
  await sections.getByRole('button', { name: 'Save changes' }).click();
  await expect(editor.getByRole('button', { name: 'Fixtures and results Seniors' })).toBeVisible();

  await editor.getByRole('button', { name: /^Information/ }).click();
  const information = editor.getByRole('textbox', { name: 'Information' });
  await information.click();
  await page.keyboard.press('ControlOrMeta+a');
  // A paste event made by a script inserts nothing by itself, so the text can only come from the
  // editor's own handling. The HTML has a class, a font and an image from a local disk. The
  // published page must keep none of them.
  await information.evaluate((text) => {
    const clipboardData = new DataTransfer();
    const html =
      '<p class="MsoNormal" style="font-family: Algerian">Bring tea<img src="file:///C:/tea.png"></p>';
    clipboardData.setData('text/html', html);
    text.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });

  await editor.getByRole('button', { name: /^Find us/ }).click();
  await editor.getByPlaceholder('Select address...').last().fill('OXLEY');
  await editor.getByRole('button', { name: /^Oxley Rec/ }).click();
  await editor.getByRole('switch', { name: 'Show Contact us' }).click();
  await editor.getByRole('button', { name: 'Done' }).click();
  // Wait until the editor has closed before leaving the page.
  await expect(editor).toHaveCount(0);

  await page.goto('/app/website');
  await page.getByRole('button', { name: /^Publish/ }).click();
  await page.getByText('Publish all edited', { exact: true }).click();
  // Wait for the dialog to open first. Otherwise, the count of 0 below could already be true
  // before publishing starts.
  await expect(page.locator('app-publish-task-modal')).toBeVisible(late);
  await expect(page.locator('app-publish-task-modal')).toHaveCount(0, { timeout: 90_000 });

  await colleague.goto('/sites/saltmarsh/');
  // The whole inner HTML is compared, so a leftover style, class or image would fail the test.
  expect(await colleague.locator('.info-text').innerHTML()).toBe('<p>Bring tea</p>');
  await expect(colleague.getByRole('heading', { name: 'Oxley Rec' })).toBeVisible();
  await expect(colleague.getByRole('heading', { name: /Upcoming/i })).toBeVisible();
  await expect(colleague.getByText('JUNIORS', { exact: true })).toHaveCount(0);
  await expect(colleague.getByRole('heading', { name: /Contact us/i })).toHaveCount(0);
});

test('a webmaster hides a team on the home page, and the sections keep their order', async ({ page }) => {
  await page.goto('/app/website/pages/preview?page=%2F');
  await page.getByRole('button', { name: 'Edit page' }).click();
  const editor = page.locator('app-website-home-editor');
  await editor.getByRole('button', { name: 'Fixtures and results Seniors, Juniors' }).click();
  await editor.getByRole('button', { name: /^Move Juniors/ }).press('ArrowUp');
  // A locator is looked up again each time it's used, so `moved` can check the order again after
  // the sections are saved.
  const moved = editor.getByRole('button', { name: 'Fixtures and results Juniors, Seniors' });
  await expect(moved).toBeVisible();

  await editor.getByRole('button', { name: 'Edit sections' }).click();
  const sections = page.locator('app-home-sections');
  await sections.getByRole('button', { name: 'Seniors' }).click();
  await sections.getByRole('switch', { name: 'Veterans' }).click();
  await sections.getByRole('button', { name: 'Save changes' }).click();
  await expect(editor.getByText('Veterans')).toHaveCount(0);
  // Hiding Veterans must not put Seniors back before Juniors.
  await expect(moved).toBeVisible();
});

test('the home page shows the contact form and the venue, although the webmaster added them after saving the page', async ({
  page,
  server: { world },
}) => {
  const { sitesData } = world.clubs.get('saltmarsh')!;
  // This replaces the club's record instead of changing it, so the `sitesData` read above stays
  // intact and can be put back later.
  const change = (sitesData?: ClubSitesData) =>
    world.clubs.set('saltmarsh', { ...world.clubs.get('saltmarsh')!, sitesData });
  const { venues } = calendarOf(world, 'saltmarsh');
  // Copy the entries, because `clear()` below empties the map itself.
  const kept = [...venues];
  change({ ...sitesData, clubEmail: {} });
  venues.clear();
  const home = [...siteFor(world, 'saltmarsh')!.pages.values()].find(({ template }) => template === 'home')!;
  home.data = {};
  await page.goto('/app/website/pages/preview?page=%2F');
  await page.getByRole('button', { name: 'Edit page' }).click();
  const editor = page.locator('app-website-home-editor');
  // Save while the club has neither an email address nor a venue. Both come back only after the
  // editor has closed, so the saved page can't contain them.
  await editor.getByRole('button', { name: 'Done' }).click();
  await expect(editor).toHaveCount(0);
  change(sitesData);
  for (const [id, venue] of kept) {
    venues.set(id, venue);
  }
  await page.reload();
  const site = page.frameLocator('app-site-preview iframe');
  await expect(site.getByRole('heading', { name: /Contact us/i })).toBeVisible();
  await expect(site.getByRole('heading', { name: /Find us/i })).toBeVisible();
});
