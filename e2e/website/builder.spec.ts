/*
 * Drives the website builder in a browser as a webmaster of one club: the menu, the page forms,
 * the header and footer, and the list of pages. Some checks look at the screen, others at the
 * server's own data, which the tests reach through `server.world`. `siteOf` finds the club's site
 * there and `menuOf` reads its saved menu. The browser saves while the test goes on, so a check of
 * that data has to poll or wait until the form has closed.
 */
import { eventsOf } from '../../apps/server/src/events/state';
import { sitesOf } from '../../apps/server/src/website/demo';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/**
 * For steps that depend on loading or saving. The same object works for assertions, polls, clicks
 * and requests, because they all read `timeout` from their options.
 */
const late = { timeout: 30_000 };

test('two webmasters change the menu at the same time, and the published website has both changes', async ({
  page,
  pageOf,
  server,
}) => {
  // Triples the time limit. Two browsers have to start, and publishing alone may take 90 seconds.
  test.slow();
  const other = await pageOf('Maëlle Kowalczyk', 'saltmarsh');
  // Both browsers must have loaded the old menu before either changes it. Otherwise the second one
  // would start from the first one's change, and there would be nothing to merge.
  for (const one of [page, other]) {
    await one.goto('/app/website/pages');
    await expect(one.getByRole('button', { name: 'Edit Contact', exact: true })).toBeVisible(late);
  }

  const rename = async (one: typeof page, before: string, name: string) => {
    await one.getByRole('button', { name: `Edit ${before}`, exact: true }).click();
    const editor = one.locator('app-edit-menu-item');
    await editor.getByLabel('Menu Name').fill(name);
    await editor.getByRole('button', { name: 'Save changes', exact: true }).click();
    await expect(editor).toHaveCount(0);
  };
  await rename(other, 'News', 'Stories');
  // The closed editor doesn't prove that the server has the change. Without this wait, the two
  // saves could arrive in either order.
  await expect.poll(() => menuOf(server)).toContain('Stories');
  await rename(page, 'Contact', 'Find us');
  // This browser didn't rename News itself, so the new button shows that it has taken over the
  // colleague's change.
  await expect(page.getByRole('button', { name: 'Edit Stories', exact: true })).toBeVisible(late);
  await expect.poll(() => menuOf(server)).toMatch(/Stories.*Find us/);

  await page.getByRole('button', { name: /^Publish/ }).click();
  await page.getByText('Publish all edited', { exact: true }).click();
  const tasks = page.locator('app-publish-task-modal');
  await expect(tasks.getByText('Menu, header, footer and sponsors')).toBeVisible(late);
  // Nothing here closes the dialog, so its disappearance marks the end of publishing. Fetching the
  // pages earlier could return the old menu.
  await expect(tasks).toHaveCount(0, { timeout: 90_000 });
  for (const address of ['', 'about', 'news']) {
    const site = await page.request.get(`/sites/saltmarsh/${address}`, late);
    // The `s` flag lets the dot match line breaks too, because the two names may be on different
    // lines of the HTML.
    expect(await site.text()).toMatch(/Stories.*Find us/s);
  }
});

test('a webmaster can try again if the venues for the contact page couldn’t be loaded', async ({
  page,
  server,
}) => {
  // The preview and the form both send this request. Refuse both.
  for (const refuse of ['Not today', 'Not today']) {
    // Both refusals must be in place before the page opens. They are used up by the time “Try
    // again” sends its request, so that one succeeds.
    server.trouble('eventFixtureAddresses', { refuse });
  }
  await page.goto('/app/website/pages/preview?page=contact');
  await expect(page.getByText('Some of the page’s content couldn’t be loaded.')).toBeVisible(late);
  await page.getByRole('button', { name: 'Edit page', exact: true }).click();
  const form = page.locator('app-create-page');
  await form.getByRole('button', { name: 'Try again', exact: true }).click();
  await expect(form.getByText('Saltmarsh Ground')).toBeVisible(late);
});

test('a webmaster changes the title of the “page not found” page, which keeps its address', async ({
  page,
  server,
}) => {
  // `%2F` is an encoded slash, so the app receives `/404` as the page's address.
  await page.goto('/app/website/pages/preview?page=%2F404');
  await page.getByRole('button', { name: 'Edit page', exact: true }).click();
  const form = page.locator('app-create-page');
  await form.getByRole('textbox', { name: 'Page title' }).fill('Lost ball');
  // There is no field for the page's name, because a new name would also change its address.
  await expect(form.getByRole('textbox', { name: 'Page name' })).toHaveCount(0);
  await form.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(form).toHaveCount(0, late);
  // Looks for the new title, so the next check also fails if the title wasn't saved: `saved` is
  // then undefined.
  const saved = [...siteOf(server).pages.values()].find(({ title }) => title === 'Lost ball');
  expect(saved?.url).toBe('/404');
});

test('a webmaster switches between header and footer without losing changes, and the preview follows', async ({
  page,
  isMobile,
}) => {
  await page.goto('/app/website/headerFooter');
  const name = page.getByRole('textbox', { name: 'Website name' });
  await name.fill('Saltmarsh United');
  const site = page.frameLocator('app-site-preview iframe');
  const turnTo = (part: string) => page.locator('ion-segment-button', { hasText: part }).click();
  await turnTo('Footer');
  if (!isMobile) {
    await expect(site.locator('.footer')).toBeInViewport(late);
  }
  await turnTo('Header');
  // Nothing was saved between the two switches, so the name must have survived in the form itself.
  await expect(name).toHaveValue('Saltmarsh United');
  if (!isMobile) {
    await expect(site.locator('header.menu')).toBeInViewport();
  }
});

test('a webmaster moves a menu item with the keyboard, and the others keep their order', async ({ page }) => {
  await page.goto('/app/website/pages');
  // The label goes on with a bracket after the name. Matching its start alone keeps finding the
  // same button after the item has moved.
  const grip = page.getByRole('button', { name: /^Move Contact/ });
  await grip.focus();
  // Eight presses are more than the four other items in the menu, so the test goes on pressing
  // after Contact has had the chance to pass them all.
  for (let press = 0; press < 8; press++) {
    await page.keyboard.press('ArrowUp', { delay: 25 });
  }
  // If the focus stayed behind at the old place, later key presses would miss the item.
  await expect(grip).toBeFocused();
  const names = await page
    .getByRole('button', { name: /^Move / })
    .evaluateAll((all) => all.map(({ ariaLabel }) => /^Move (.+) \(/.exec(ariaLabel ?? '')?.[1]));
  expect(names.filter((name) => name !== 'Contact')).toEqual(['The club', 'Teams', 'Matches', 'News']);
  // Contact started as the last item. Its exact new place doesn't matter here.
  expect(names.at(-1)).not.toBe('Contact');
});

test('a webmaster with many articles scrolls to older ones, and finds one by its title', async ({
  page,
  server,
}) => {
  const { pages } = siteOf(server);
  // The copies below take all other fields from a real article, so they are complete enough for
  // the app to list.
  const report = [...pages.values()].find(({ template }) => template === 'News article')!;
  // Gives the ids 9001 to 9150. An id that is already in the map would replace that page instead
  // of adding one. The edit time rises with the number, so Report 150 is the newest of them.
  for (let at = 1; at <= 150; at++) {
    const own = { sitesPageId: 9000 + at, uuid: `report-${at}`, url: `report-${at}`, title: `Report ${at}` };
    pages.set(own.sitesPageId, { ...report, ...own, editedTimestamp: at });
  }
  await page.goto('/app/website/pages');
  await page.getByText('Pages', { exact: true }).last().click();
  const rows = page.locator('app-page-finder ion-item-sliding');
  await expect(rows).toHaveCount(50, late);
  // The list shows 50 rows at first, and reaching the last one adds the next 50. With more than
  // 150 pages there are still some left, so exactly 100 is expected.
  await rows.last().scrollIntoViewIfNeeded();
  await expect(rows).toHaveCount(100);
  const search = page.locator('app-page-finder').getByPlaceholder('Search pages');
  if (!(await search.isVisible())) {
    await page.getByRole('button', { name: 'Search pages' }).click();
  }
  await search.fill('Report 77');
  // The numbers end at 150, so no other title contains “Report 77”.
  await expect(rows).toHaveCount(1);
});

/**
 * Returns the live site, not a copy: a test that changes its maps changes what the server sends.
 */
function siteOf({ world }: { world: Parameters<typeof sitesOf>[0] }) {
  return sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
}

/**
 * A missing file counts as an empty menu, so the matchers get a string in any case.
 */
const menuOf = (server: Parameters<typeof siteOf>[0]) => siteOf(server).files.get('menu.json') ?? '';

test('a webmaster writes a new page, adds it to the menu, and renames it and back', async ({
  page,
  server,
}) => {
  await page.goto('/app/website/pages');
  await page.getByRole('button', { name: 'New page', exact: true }).click();
  const form = page.locator('app-create-page');
  const name = form.getByRole('textbox', { name: 'Page name' });
  const editor = page.locator('app-diy-layout-one');
  // Opens the content from the form and closes it again without typing, which is enough to have
  // the page saved.
  const write = async (label: string) => {
    await form.getByRole('button', { name: label, exact: true }).click();
    await editor.getByRole('button', { name: 'Done', exact: true }).click(late);
    await expect(editor).toHaveCount(0, late);
  };
  await name.fill('Rules');
  await form.getByRole('button', { name: 'Choose a template', exact: true }).click();
  await page.getByRole('radio', { name: /^Information/ }).click();
  await page.getByRole('button', { name: 'Confirm template', exact: true }).click();
  await write('Write content');
  await form.getByRole('button', { name: 'Close', exact: true }).click();
  await page.getByRole('button', { name: 'Add it to the menu', exact: true }).click();
  await expect.poll(() => menuOf(server), late).toContain('Rules');

  await page.getByRole('button', { name: 'Edit page', exact: true }).click(late);
  // The page gets another name and then its first one again. Its address must end up as exactly
  // `rules`, without an addition to set it apart from its own earlier address.
  await name.fill('Laws');
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await write('Edit content');
  await name.fill('Rules');
  await form.getByRole('button', { name: 'Save page', exact: true }).click();
  await expect(form).toHaveCount(0, late);
  const saved = [...siteOf(server).pages.values()].find(({ title }) => title === 'Rules');
  expect(saved?.url).toBe('rules');
});

test('a webmaster creates a calendar page for all teams, which also shows a team that is added later', async ({
  page,
  server,
}) => {
  await page.goto('/app/website/pages');
  await page.getByRole('button', { name: 'New page', exact: true }).click();
  const form = page.locator('app-create-page');
  await form.getByLabel('Page name', { exact: true }).fill('All games');
  await form.getByRole('button', { name: 'Choose a template', exact: true }).click();
  await page.getByRole('radio', { name: /^Calendar/ }).click();
  const confirm = page.getByRole('button', { name: 'Confirm template', exact: true });
  // No team was chosen, so the first click brings up a notice and the second one accepts it.
  await confirm.click();
  await expect(page.getByText('the calendar shows all of them')).toBeVisible();
  await confirm.click();
  await form.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(form).toHaveCount(0, late);

  // The team is created after the page was saved, so its id can't be among the page's settings.
  const { teamId } = server.world.addTeam({
    club: 'saltmarsh',
    name: 'Mini Moles',
    kind: 'team',
    parentId: 0,
  });
  const events = eventsOf(server.world)('saltmarsh');
  const next = [...events.values()].find(
    (event) => event.eventType === 'Fixture' && event.startDate > Date.now(),
  )!;
  // Replaces a future match under its own id, so that it now belongs to the new team alone.
  events.set(next.eventFixtureId, { ...next, opponent: 'Late Town', contactLabelIds: [teamId] });
  await page.goto('/app/website/pages/preview?page=allGames');
  await expect(page.frameLocator('app-site-preview iframe').getByText('Late Town').first()).toBeVisible(late);
});
