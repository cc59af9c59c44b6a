/*
 * Tests the page editor in a browser: saving, locking, conflicts between people or devices, failed
 * connections, and match reports. A page is stored in two places. Its text and its lock,
 * `lockUserId`, are in a JSON file that `textOf` reads, while its title, address and deletion are
 * in a record in `siteOf(world).pages`. Tests make saving fail with `server.trouble`, where the
 * server answers badly, or with `page.route`, where the request doesn't get there. Many read the
 * server's data as soon as the editor has gone, and so rely on it closing after the save.
 */
import { eventsOf } from '../../apps/server/src/events/state';
import { requestSender } from '../../apps/server/src/testing/asking';
import { sitesOf } from '../../apps/server/src/website/demo';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/**
 * Takes the type from `test` itself: index 2 is the test's body in the form with title, details
 * and body, and index 0 is the object with its fixtures.
 */
type Page = Parameters<Parameters<typeof test>[2]>[0]['page'];

/**
 * For steps that wait for loading, for saving or for another browser.
 */
const late = { timeout: 30_000 };

/**
 * Loads the app anew, so everything that was only in memory is gone. It doesn't wait for the
 * editor to be ready, so callers wait for a field where that matters. The result is a locator,
 * which searches again at each use: one from an earlier call also finds the editor that a later
 * call opens in the same browser.
 */
async function openAbout(page: Page) {
  await page.goto('/app/website/pages/preview?page=about');
  await page.getByRole('button', { name: 'Edit content', exact: true }).click();
  return page.locator('app-diy-layout-one');
}

const siteOf = (world: World) => sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
/**
 * Always reads the file under its first name, even if the page's address has changed since. A
 * missing file gives an empty string.
 */
const textOf = (world: World) => siteOf(world).files.get('about_template_1.json') ?? '';

test('a webmaster edits a page and adds a table, and the page is no longer locked afterwards', async ({
  page,
  server,
}) => {
  const editor = await openAbout(page);
  // The tags are typed as plain characters. The heading must keep them as they are, as the check
  // of the saved blocks shows.
  await editor.getByRole('textbox', { name: 'Heading', exact: true }).fill('It began <b>with</b> a buoy');
  const text = editor.getByRole('textbox', { name: 'Text', exact: true }).last();
  await text.click();
  // Bold applies to the selection, so the whole text has to be selected first. The key is Command
  // on a Mac and Control elsewhere.
  await text.press('ControlOrMeta+a');
  await editor.getByRole('button', { name: 'Bold', exact: true }).click();

  await editor.getByRole('button', { name: 'Add content', exact: true }).click();
  await page.locator('app-block-kinds').getByRole('button', { name: 'Table', exact: true }).click();
  // The new table has to take the focus by itself, because the typing below goes to whatever has
  // it.
  await expect(editor.getByRole('textbox', { name: 'Row 1, column 1', exact: true })).toBeFocused();
  await page.keyboard.type('Who');
  // `fill` also moves the focus to this cell, which is where the Tab key starts from.
  await editor.getByRole('textbox', { name: 'Row 2, column 2', exact: true }).fill('Tuesday');
  // In the last cell, the Tab key adds a row. If this row stays empty, the next Tab key leaves the table.
  await page.keyboard.press('Tab');
  await expect(editor.getByRole('textbox', { name: 'Row 3, column 1', exact: true })).toBeFocused();
  // The first Tab goes from column 1 to column 2 of the empty third row. The second one leaves the
  // table, so there is no fourth row.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  await expect(editor.getByRole('textbox', { name: 'Row 4, column 1', exact: true })).toHaveCount(0);
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(editor).toHaveCount(0, late);

  const { subPages, lockUserId } = JSON.parse(textOf(server.world));
  expect(lockUserId).toBeUndefined();
  // Objects may have more fields than listed here, but the number and order of the blocks must
  // match. The table keeps its empty third row. Browsers differ in the tag they use for bold, so
  // both are accepted.
  expect(subPages[0].blocks).toMatchObject([
    { type: 'HEADER', blockData: 'It began <b>with</b> a buoy' },
    { type: 'TEXT' },
    { type: 'TEXT', blockData: expect.stringMatching(/^<p><(b|strong)>Today we have/) },
    {
      type: 'TABLE',
      blockData: {
        cols: [6, 6],
        data: [
          ['Who', ''],
          ['', 'Tuesday'],
          ['', ''],
        ],
      },
    },
  ]);
});

test('a webmaster adds a link and moves a section with the keyboard only', async ({ page, isMobile }) => {
  test.skip(isMobile, 'A phone has no arrow keys');
  const editor = await openAbout(page);
  const text = editor.getByRole('textbox', { name: 'Text', exact: true }).first();
  await text.fill('By the sea');
  await text.press('ControlOrMeta+a');
  const linked = editor.getByRole('button', { name: 'Link', exact: true });
  // The webmaster cancels the dialog for the link. The same words are still selected, so the next attempt works.
  for (const [typed, key] of [
    ['sea', 'Escape'],
    ['sea.example', 'Enter'],
  ] as const) {
    // Pressing a key on the button first moves the focus out of the text. The link can only get to
    // the right words if their selection outlasts this.
    await linked.press('Enter');
    const address = page.locator('ion-alert input');
    await expect(address).toBeFocused();
    await address.pressSequentially(typed);
    await page.keyboard.press(key);
    // The dialog must be gone before the next round. Otherwise that round could find the old input
    // and type into it.
    await expect(page.locator('ion-alert')).toHaveCount(0);
  }
  // The webmaster typed `sea.example`, without a scheme. The editor has to complete it to a full
  // address, or the browser would look for it within the club's own website.
  await expect(text.getByRole('link', { name: 'By the sea' })).toHaveAttribute(
    'href',
    'https://sea.example/',
  );

  const grip = editor.getByRole('button', { name: 'Move this section', exact: true }).first();
  const first = editor.locator('app-page-block').first();
  const before = await first.innerText();
  await grip.press('ArrowDown');
  // Only the first section's text is compared: if it differs, another section has taken its place.
  await expect(first).not.toHaveText(before);
  // `nth` counts from zero, so this is the second section. The focus moves along with it, and
  // another press would move the same section further.
  await expect(editor.locator('app-page-block').nth(1).locator('.grip').first()).toBeFocused();
});

test('a webmaster’s changes are saved when they leave the editor with the phone’s back gesture', async ({
  page,
  server,
}) => {
  const editor = await openAbout(page);
  await editor.getByRole('textbox', { name: 'Heading', exact: true }).fill('It began with a buoy');
  // The app doesn't save an empty title, because lists of pages would show nothing for this page.
  await editor.getByRole('textbox', { name: 'Page title', exact: true }).fill('');
  // Closes the modal from within the page, without the Done button. So it has to be the closing
  // itself that saves the text and removes the lock.
  await page
    .locator('#diy-page')
    .evaluate((modal: HTMLIonModalElement) => modal.dismiss(undefined, 'backdrop'));
  await expect(editor).toHaveCount(0, late);
  expect(textOf(server.world)).toContain('It began with a buoy');
  expect(textOf(server.world)).not.toContain('lockUserId');
  const about = [...siteOf(server.world).pages.values()].find(({ url }) => url === 'about');
  // The heading typed in the same visit was saved, but the empty title was not: the old one is
  // still there.
  expect(about?.title).toBe('About the club');
});

test('a webmaster can follow links in the preview while editing a page', async ({ page }) => {
  const editor = await openAbout(page);
  await editor.getByRole('button', { name: 'Preview', exact: true }).click();
  const preview = editor.frameLocator('app-site-preview iframe');
  await expect(preview.getByRole('heading', { level: 1 })).toContainText('About', late);
  // The footer may be an element or a class, depending on the design of the website, so both are
  // tried.
  await preview.locator('footer a[href$="contact"], .footer a[href$="contact"]').first().click();
  await expect(preview.locator('[data-form="club"]')).toBeVisible(late);
  // The preview now shows another page. The editor must still hold the page that was opened in it.
  await editor.getByRole('button', { name: 'Write', exact: true }).click();
  await expect(editor.getByRole('textbox', { name: 'Heading', exact: true }).first()).toBeVisible();
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(editor).toHaveCount(0, late);

  // The webmaster closes the form for a new article. The app must not open the list of news in the editor instead.
  await page.goto('/app/website/pages/preview?page=news');
  const form = page.locator('#create-page');
  // The second round starts from whatever the first one left behind, so it also catches a form
  // that can be closed properly only once.
  for (let time = 0; time < 2; time++) {
    await page.getByRole('button', { name: 'New article', exact: true }).click();
    await form.getByRole('button', { name: 'Close', exact: true }).click();
    await expect(form).toHaveCount(0);
  }
  await expect(editor).toHaveCount(0);
});

test('a webmaster who opens a page without changing it has nothing to publish', async ({ page, server }) => {
  const about = () => [...siteOf(server.world).pages.values()].find(({ url }) => url === 'about');
  const before = about();
  const editor = await openAbout(page);
  // Opening the page already saves once, because the lock has to get to the server. This save must
  // not count as a change.
  await expect(editor.getByText(/Saved \d/)).toBeVisible(late);
  expect(textOf(server.world)).toContain('lockUserId');
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(editor).toHaveCount(0, late);
  expect(textOf(server.world)).not.toContain('lockUserId');
  // `toBe` compares the object itself, so even an equal copy would fail. The page's record must
  // not have been replaced at all.
  expect(about()).toBe(before);
});

test('a page stays locked for other webmasters after saving has failed', async ({ page, pageOf, server }) => {
  test.slow();
  const other = await pageOf('Maëlle Kowalczyk', 'saltmarsh');
  const mine = await openAbout(page);
  await mine.getByRole('textbox', { name: 'Page title', exact: true }).fill('Our long story');

  // The colleague sees who holds the lock and gets no field to type in, so there can be no text
  // that would have to be merged later.
  const theirs = await openAbout(other);
  await expect(theirs.getByRole('heading', { name: 'Gwenllian is editing this page' })).toBeVisible(late);
  await expect(theirs.getByRole('textbox')).toHaveCount(0);
  await theirs.getByRole('button', { name: 'Back', exact: true }).click();
  await expect(theirs).toHaveCount(0, late);

  // Wait until the app has saved the page automatically. Only the next attempt should fail.
  await expect(mine.getByText(/Saved \d/)).toBeVisible(late);
  // The title is in the page's record, which this request saves. The text is saved separately.
  server.trouble('saveSitesPage', { refuse: 'Not today' });
  await mine.getByRole('button', { name: 'Done', exact: true }).click();
  // Cancel returns to the editor instead of leaving it. The webmaster still has unsaved changes,
  // so the page must stay locked for others.
  await page.getByRole('button', { name: 'Cancel', exact: true }).click();
  expect(textOf(server.world)).toContain('lockUserId');
  // The refusal was used up by the first attempt, so this one succeeds and removes the lock.
  await mine.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(mine).toHaveCount(0, late);
  expect(textOf(server.world)).not.toContain('lockUserId');
  const titles = [...siteOf(server.world).pages.values()].map(({ title }) => title);
  expect(titles).toContain('Our long story');
});

test('a webmaster who waits for a page can edit the new version as soon as their colleague has finished', async ({
  page,
  pageOf,
  server,
}) => {
  test.slow();
  const mine = await openAbout(page);
  await mine.getByRole('textbox', { name: 'Page title', exact: true }).fill('Our long story');
  // The second webmaster opens the page while it is locked, and then stays on it without doing
  // anything.
  const theirs = await openAbout(await pageOf('Maëlle Kowalczyk', 'saltmarsh'));
  await expect(theirs.getByRole('heading', { name: 'Gwenllian is editing this page' })).toBeVisible(late);
  await mine.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(mine).toHaveCount(0, late);

  const title = theirs.getByRole('textbox', { name: 'Page title', exact: true });
  // Nobody reloads this browser. It has to notice by itself that the lock has gone, which may take
  // a while. It must also show the new title before it is changed, or the colleague would continue
  // from the old version.
  await expect(title).toHaveText('Our long story', { timeout: 60_000 });
  await title.fill('Our longer story');
  await theirs.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(theirs).toHaveCount(0, late);
  // The lock passed from one webmaster to the other, so this also checks that the second one has
  // given it back.
  expect(textOf(server.world)).not.toContain('lockUserId');
  const titles = [...siteOf(server.world).pages.values()].map((one) => one.title);
  expect(titles).toContain('Our longer story');
});

test('a webmaster can edit a page that was locked by somebody who has left the club, and keeps a colleague’s change', async ({
  page,
  server,
}) => {
  test.slow();
  const { world } = server;
  // Sends requests in the name of a club member without opening a browser for them.
  const ask = requestSender(world);
  const { files, pages } = siteOf(world);
  const lockUserId = world.personNamed('Ravi Solanki').userAccountId;
  // Adds somebody else's lock to the saved file and leaves the rest of it as it was.
  files.set('about_template_1.json', JSON.stringify({ ...JSON.parse(textOf(world)), lockUserId }));
  // The lock is now left without an owner who could ever remove it.
  await ask('Gwenllian Prys-Abercrombie', 'deleteContact', { targetUserAccountId: lockUserId });

  const editor = await openAbout(page);
  const heading = editor.getByRole('textbox', { name: 'Heading', exact: true });
  // The field appears only if the editor doesn't respect the abandoned lock. For a lock that
  // counts, it shows no fields.
  await heading.waitFor(late);
  // The address changes during this test, from `about` to `about-us`, so only its beginning is
  // compared. Pages without a template are passed over.
  const about = () => [...pages.values()].find(({ template, url }) => template && url.startsWith('about'))!;
  await heading.fill('It began with a buoy');
  // Holds the save for a second and a half, which leaves time for the colleague's request to get
  // in between.
  server.trouble('saveSitesPage', { delay: 1500 });
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  // A colleague changes the address of the page while it is being saved. The text must not get lost.
  await expect.poll(() => server.received('saveSitesPage').length).toBeGreaterThan(0);
  await ask('Maëlle Kowalczyk', 'saveSitesPage', { sitesPage: { ...about(), url: 'about-us' } });
  await expect(editor).toHaveCount(0, late);
  expect(textOf(world)).toContain('It began with a buoy');
  // The editor's save was on its way with the old address when the colleague changed it. It must
  // not bring that address back.
  expect(about().url).toBe('about-us');
});

test('a webmaster who opens a page on a second device doesn’t lose their changes on the first one', async ({
  page,
  pageOf,
  server,
}) => {
  test.slow();
  // The same person signs in twice. Both devices have the same user id, so `lockUserId` alone
  // can't tell which of them is editing.
  const laptop = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  // The two pages open one after the other, the phone first. The laptop is therefore the one that
  // opened the page last.
  const [one, other] = [await openAbout(page), await openAbout(laptop)];
  const headingOf = (editor: typeof one) => editor.getByRole('textbox', { name: 'Heading', exact: true });
  await headingOf(one).waitFor(late);
  await headingOf(other).fill('On the laptop');
  // The laptop's text has to be on the server before the phone tries to save. Otherwise there
  // would be no newer version to protect.
  await expect.poll(() => textOf(server.world), late).toContain('On the laptop');

  await headingOf(one).fill('On the phone');
  await page.getByText('You’ve opened this page somewhere else').waitFor(late);
  // The phone's text was not saved over that of the laptop.
  expect(textOf(server.world)).toContain('On the laptop');
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(one).toHaveCount(0, late);
  await openAbout(page);
  // The phone has kept its own text, and asks which version to continue with now that the page is
  // opened again.
  await page.getByRole('button', { name: 'Mine', exact: true }).click();
  await expect(headingOf(one)).toHaveText('On the phone');
});

test('a webmaster is asked whether to restore a page that was deleted while they were editing it', async ({
  page,
  server,
}) => {
  test.slow();
  const ask = requestSender(server.world);
  // Also finds the page after it was deleted, because a deleted page keeps its record and its
  // address.
  const about = () => [...siteOf(server.world).pages.values()].find(({ url }) => url === 'about')!;
  // Deletes the page as a colleague would, by saving it with a time in `deleted`. The request also
  // carries the record as it was before the change.
  const remove = () => {
    const before = about();
    return ask('Maëlle Kowalczyk', 'saveSitesPage', {
      sitesPage: { ...before, deleted: Date.now() },
      before,
    });
  };
  const editor = await openAbout(page);
  const heading = editor.getByRole('textbox', { name: 'Heading', exact: true });
  // The editor must have loaded the page before it is deleted. Otherwise the test would be about
  // opening a deleted page.
  await heading.waitFor(late);
  await remove();
  await heading.fill('It began with a buoy');
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(page.getByText(/^Maëlle Kowalczyk deleted “About/)).toBeVisible(late);
  await page.getByRole('button', { name: 'Restore page', exact: true }).click();
  await expect(editor).toHaveCount(0, late);
  // A deleted page has the time of deletion here, in milliseconds. A value below 1 means that it
  // is no longer deleted.
  expect(about().deleted).toBeLessThan(1);
  expect(textOf(server.world)).toContain('It began with a buoy');

  await (await openAbout(page)).getByRole('textbox', { name: 'Heading', exact: true }).waitFor(late);
  await remove();
  // Done isn't pressed this time. The question has to come from the automatic save.
  await heading.fill('It ended with a buoy');
  await page.getByRole('button', { name: 'Don’t restore', exact: true }).click();
  await expect(editor).toHaveCount(0, late);
  // The page stays deleted, although the webmaster had written something in it.
  expect(about().deleted).toBeGreaterThan(0);
});

test('a webmaster finds unsaved text again when they reopen the page', async ({
  page,
  server,
  announced,
}) => {
  // These are the messages that a failed save brings about. The browser itself reports an aborted
  // request with the second one.
  announced.push(/not saved|Failed to load resource/);
  const editor = await openAbout(page);
  const title = editor.getByRole('textbox', { name: 'Heading', exact: true });
  await title.waitFor(late);
  // Starts after the editor has opened, so the page could still be loaded and locked normally.
  // From here on, the text doesn't get to the server.
  await page.route('**/WriteWebsiteJSON.do*', (route) => route.abort());
  await title.fill('Written in the rain');
  await expect(editor.getByText('Not saved yet')).toBeVisible(late);
  // The connection has to work again before the page is reopened, or the editor couldn't save the
  // restored text.
  await page.unroute('**/WriteWebsiteJSON.do*');

  const again = await openAbout(page);
  // The server has never received these words, so they can only come from what the browser has
  // kept.
  await expect(again.getByRole('textbox', { name: 'Heading', exact: true })).toHaveText(
    'Written in the rain',
    late,
  );
  await again.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(again).toHaveCount(0, late);
  expect(textOf(server.world)).toContain('Written in the rain');
});

test('a webmaster finds their text again if the app was closed while it was being saved', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/not saved|Failed to load resource|ERR_/);
  const editor = await openAbout(page);
  const title = editor.getByRole('textbox', { name: 'Heading', exact: true });
  await title.waitFor(late);
  const address = '**/WriteWebsiteJSON.do*';
  // The route below reads this for each request, so later requests get through while the first one
  // stays unanswered.
  let isPoor = true;
  // A handler that returns without answering leaves the request open. Unlike `abort`, this gives
  // the app no error, so it is still waiting for the save when it is closed.
  await page.route(address, (route) => (isPoor ? undefined : route.continue()));
  // The wait must begin before the text is typed. The request could otherwise be sent before
  // anybody looks for it. The promise is awaited further down.
  const sent = page.waitForRequest(address, late);
  await title.fill('Written in the rain');
  await sent;
  isPoor = false;
  // The request left the app but didn't get to the server, so the server can't be where the text
  // comes from later.
  expect(textOf(server.world)).not.toContain('rain');

  // Loading the app again ends the open request, just as closing the app would.
  const again = await openAbout(page);
  await expect(again.getByRole('textbox', { name: 'Heading', exact: true })).toHaveText(
    'Written in the rain',
    late,
  );
});

test('a webmaster who leaves a page that couldn’t be saved doesn’t keep it locked', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/not saved|not let go|can’t write|Failed to load resource|ERR_/);
  // Searches the raw text for the name of the field, which is there only as long as somebody holds
  // the lock.
  const isHeld = () => textOf(server.world).includes('lockUserId');
  // Done fails in both cases below, so the app asks what to do. Leave closes the editor without a
  // successful save.
  const leave = async (editor: Awaited<ReturnType<typeof openAbout>>) => {
    await editor.getByRole('button', { name: 'Done', exact: true }).click();
    await page.getByRole('button', { name: 'Leave', exact: true }).click();
    await expect(editor).toHaveCount(0, late);
  };
  const editor = await openAbout(page);
  const heading = editor.getByRole('textbox', { name: 'Heading', exact: true });
  await heading.fill('Written in the rain');
  // Only the page's record is refused here. The file with the lock can still be written, so the
  // app can remove the lock right away.
  server.trouble('saveSitesPage', { refuse: 'Not today' });
  await leave(editor);
  await expect.poll(isHeld, late).toBe(false);

  // While somebody edits a page, it is locked for others. If the app can't remove the lock, it tries again at the next
  // start.
  await openAbout(page);
  // Leaving gave up the lock but not the text, which is there again when the page is opened.
  await expect(heading).toHaveText('Written in the rain', late);
  // Now the file itself can't be written, so neither the text nor the removal of the lock gets to
  // the server.
  await page.route('**/WriteWebsiteJSON.do*', (route) => route.abort());
  await heading.fill('Written in the snow');
  await leave(editor);
  expect(isHeld()).toBe(true);
  expect(textOf(server.world)).not.toContain('snow');
  await page.unroute('**/WriteWebsiteJSON.do*');
  // Any start of the app will do. The webmaster doesn't have to open the locked page again.
  await page.goto('/app/dashboard');
  await expect.poll(isHeld, late).toBe(false);
  // Removing the lock later must not publish or save the text that the webmaster left behind. It
  // has to write the file as the server last had it.
  expect(textOf(server.world)).not.toContain('snow');
});

test('a webmaster can try again if the preview couldn’t be loaded', async ({ page, server }) => {
  // Has to be set before the page opens, because the preview asks for the pages while it loads.
  // The second attempt then gets a proper answer.
  server.trouble('findSitesPages', { refuse: 'Not now' });
  await page.goto('/app/website/pages/preview?page=about');
  await page.getByRole('alert').getByRole('button', { name: 'Try again' }).click();
  await expect(page.getByRole('button', { name: 'Edit content', exact: true })).toBeVisible(late);
});

test.describe('a team manager', () => {
  // Replaces only the person. The club still comes from the top of the file.
  test.use({ as: 'Maëlle Kowalczyk' });

  test('writes a match report, publishes it, and changes it back to a draft', async ({
    page,
    pageOf,
    server,
  }) => {
    test.slow();
    const { world } = server;
    const events = eventsOf(world)('saltmarsh');
    const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
    // Accepts a match of this team that has already begun. A report makes sense only for such a
    // match.
    const isPlayed = ({
      eventType,
      contactLabelIds,
      startDate,
    }: {
      eventType: string;
      contactLabelIds: number[];
      startDate: number;
    }) => eventType === 'Fixture' && contactLabelIds.includes(teamId) && startDate < Date.now();
    // A map keeps the order in which its entries were added, so the reversed copy gives the last
    // matching one.
    const { eventFixtureId: id } = [...events.values()].reverse().find(isPlayed)!;
    // The address of a report follows from the id of its match, so the test knows it before the
    // report exists.
    const url = `events/reports/${id}`;
    const report = () => [...siteOf(world).pages.values()].find((one) => one.url === url);

    const editor = page.locator('app-diy-layout-one');
    const open = async () => {
      await page.getByText('Write match report', { exact: true }).click();
    };
    const noor = await pageOf('Noor Haddad', 'saltmarsh');
    await noor.goto(`/app/events/open/${id}`);
    // Without a report this element has nothing to show. Waiting for it to be visible, which is
    // the default, would never end, so it only has to be in the page.
    await noor.locator('app-event-report').waitFor({ state: 'attached', ...late });
    const shown = noor.locator('app-event-report').getByRole('button');
    await page.goto(`/app/events/open/${id}`);
    await page.getByRole('button', { name: 'Manager tools' }).click();
    await open();
    await page.getByRole('button', { name: 'Write report', exact: true }).click();
    await editor.getByRole('textbox', { name: 'Text', exact: true }).click();
    await page.keyboard.type('Wren took off her gloves.');
    await editor.getByRole('button', { name: 'Done', exact: true }).click();
    await expect(
      page.getByText('Do you want to make your Match report live or save as a draft?'),
    ).toBeVisible();
    await page.getByRole('button', { name: 'Make Live', exact: true }).click();
    await expect(editor).toHaveCount(0, late);
    // The match points to its report only while that is live. The page's record exists in both
    // states.
    expect(events.get(id)?.publishOptions?.reportUrl).toBe(url);
    expect(report()?.data).toMatchObject({ isDraft: false, visible: 'teamOnly' });
    // The player opened the match before there was a report and hasn't reloaded it, so the button
    // has to appear by itself.
    await expect(shown).toHaveCount(1, late);

    await open();
    await editor.getByRole('button', { name: 'Live', exact: true }).click();
    await page.getByRole('button', { name: 'Revert to draft', exact: true }).click();
    await expect(editor.getByRole('button', { name: 'Draft', exact: true })).toBeVisible(late);
    // The button may change before the server has the new state, so this polls. After that, the
    // match must have lost its link, while the report still exists as a draft.
    await expect.poll(() => report()?.data.isDraft).toBe(true);
    expect(events.get(id)?.publishOptions?.reportUrl).toBeUndefined();
    await expect(shown).toHaveCount(0);
  });

  test('asks a player to write the match report, and the player publishes it from the link', async ({
    page,
    pageOf,
    server,
  }) => {
    test.slow();
    const events = eventsOf(server.world)('saltmarsh');
    const { teamId } = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
    const { eventFixtureId: id } = [...events.values()]
      .reverse()
      .find(
        ({ eventType, contactLabelIds, startDate }) =>
          eventType === 'Fixture' && contactLabelIds.includes(teamId) && startDate < Date.now(),
      )!;
    await page.goto(`/app/events/open/${id}`);
    await page.getByRole('button', { name: 'Manager tools' }).click();
    await page.getByText('Write match report', { exact: true }).click();
    await page.getByRole('button', { name: 'Assign', exact: true }).click();
    await page.getByRole('searchbox').last().fill('Noor');
    await page.getByText('Noor Haddad').last().click();
    await page.getByRole('button', { name: /send/i }).last().click();
    // The message must have got to the server before the player opens her chats, or the link might
    // not be there yet.
    await expect.poll(() => server.received('sendMessageMkII').length).toBeGreaterThan(0);

    const noor = await pageOf('Noor Haddad', 'saltmarsh');
    await noor.goto('/app/chats');
    await noor
      .getByText(/Kowalczyk/)
      .first()
      .click();
    await noor.locator('a', { hasText: /open/i }).last().click();
    const editor = noor.locator('app-diy-layout-one');
    await editor.getByRole('textbox', { name: 'Text', exact: true }).click();
    // Noor isn't a webmaster. So she can't add questions for the chat assistant, and can't publish the report on the
    // website.
    await expect(editor.getByRole('button', { name: 'Table', exact: true })).toBeVisible();
    await expect(editor.getByRole('button', { name: 'Questions', exact: true })).toHaveCount(0);
    await expect(editor.getByText('A webmaster can also publish it on the club’s website')).toBeVisible();
    // Goes to the text field that was clicked above. The checks in between don't move the focus.
    await noor.keyboard.type('We won the toss.');
    await editor.getByRole('button', { name: 'Done', exact: true }).click();
    await noor.getByRole('button', { name: 'Make Live', exact: true }).click();
    await expect(editor).toHaveCount(0, late);
    // The player's own click on Make Live is enough to link the report to the match. The manager
    // doesn't have to confirm it.
    expect(events.get(id)?.publishOptions?.reportUrl).toBe(`events/reports/${id}`);
  });
});

test('a reader can message the author of an article only while the author is in the club', async ({
  page,
  server,
}) => {
  const { world } = server;
  const title = 'Two new coaches for the juniors';
  const article = [...siteOf(world).pages.values()].find((one) => one.title === title)!;
  // Changes the server's own record, so the article has this author from the first time it is
  // opened.
  article.authorId = world.personNamed('Ravi Solanki').userAccountId;
  const reader = page.locator('app-content-reader-modal');
  const write = reader.getByRole('button', { name: 'Message the author' });
  // Loads the app again each time, so the second reading can't show an author that was remembered
  // from the first. It waits for the title, because the checks after it need an open article.
  const read = async () => {
    await page.goto('/app/club');
    await page.getByText(title).last().click();
    await expect(reader.getByRole('heading', { name: title })).toBeVisible(late);
  };
  await read();
  await expect(write).toBeVisible(late);
  const fields = { targetUserAccountId: article.authorId };
  await requestSender(world)('Gwenllian Prys-Abercrombie', 'deleteContact', fields);
  await read();
  await expect(write).toHaveCount(0, late);
  // Not only the button has to go: the name of somebody who has left the club is no longer shown
  // either.
  await expect(reader.getByText('Ravi Solanki')).toHaveCount(0);
});
