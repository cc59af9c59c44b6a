/*
 * These browser tests follow changes to a club's website from the app, or from the server's
 * `world`, to what visitors get. Edits to page content wait until they are published, while
 * withdrawn consent, hidden pages and changes to live articles take effect without that step.
 * `publish` starts publishing in the app, and `pageAt` finds the server's record of a page.
 * `requestSender` sends a request as a named person. The results are read in a browser or, where
 * the text is enough, as plain HTML through `page.request`.
 */
import type { PageLayout } from '../../apps/libs/common/src/wire/website';
import { directoryOf } from '../../apps/server/src/contacts/state';
import { requestSender } from '../../apps/server/src/testing/asking';
import { sitesOf } from '../../apps/server/src/website/demo';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/**
 * The type is taken from the function that `test` accepts, so it always fits the `page` of these
 * tests.
 */
type Page = Parameters<Parameters<typeof test>[2]>[0]['page'];

/**
 * Publishing can take long, so this allows three minutes. A check that succeeds earlier ends its
 * wait at once.
 */
const late = { timeout: 180_000 };
/**
 * Returns the record itself rather than a copy, so tests can edit a page with `Object.assign`. It
 * searches by the current `url`, so a page that gets a new one is no longer found under the old
 * one.
 */
const pageAt = (world: World, url: string) => {
  const { pages } = sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  return [...pages.values()].find((one) => one.url === url)!;
};

/**
 * Returns the dialog as soon as it's open, not when publishing has finished. Callers then wait for
 * it to disappear, or read its messages if something should fail. Because it has been visible
 * once, a count of 0 afterwards means that it has closed.
 */
async function publish(page: Page) {
  await page.goto('/app/website/pages');
  await page.getByRole('button', { name: /^Publish/ }).click();
  await page.getByText('Publish all edited', { exact: true }).click();
  const tasks = page.locator('app-publish-task-modal');
  await expect(tasks).toBeVisible(late);
  return tasks;
}

test('a webmaster sees a change in the preview at once, and visitors see it after it is published', async ({
  page,
  browser,
  contextOptions,
  server,
  viewport,
}) => {
  test.slow();
  // The visitor has a separate context, and so a session of their own, but the same settings and
  // screen size as the webmaster.
  const visitor = await (
    await browser.newContext({ ...contextOptions, viewport, baseURL: server.url })
  ).newPage();
  await visitor.goto('/sites/saltmarsh/about', late);
  await expect(visitor.getByRole('heading', { name: 'It began without a ball' })).toBeVisible();

  await page.goto('/app/website/pages/preview?page=about');
  await page.getByRole('button', { name: 'Edit content', exact: true }).click();
  const editor = page.locator('app-diy-layout-one');
  // If the heading were run as a template, `throw 1` would break the page. The `=>` checks that a
  // ">" in the text survives too.
  const typed = 'Founded <% throw 1 %> with a buoy => 1911';
  await editor.getByRole('textbox', { name: 'Heading', exact: true }).first().fill(typed);
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  await expect(editor).toHaveCount(0, late);
  await expect(page.getByText('Visitors still see the old version.')).toBeVisible();

  const preview = page.frameLocator('app-site-preview iframe');
  // Opening the address again starts the app afresh, so the preview must show what was saved and
  // not what the editor still remembers.
  await page.goto('/app/website/pages/preview?page=about');
  await expect(preview.getByRole('heading', { name: typed })).toBeVisible(late);
  // Saving alone must not change the public page.
  await visitor.reload();
  await expect(visitor.getByRole('heading', { name: 'It began without a ball' })).toBeVisible();

  await expect(await publish(page)).toHaveCount(0, late);
  await visitor.reload();
  await expect(visitor.getByRole('heading', { name: typed })).toBeVisible();
});

test('a webmaster reads why a page couldn’t be published, and visitors still see the old version', async ({
  page,
  server,
  announced,
}) => {
  test.slow();
  // One of the pages fails on purpose, so messages that contain 500 are expected here.
  announced.push(/500/);
  const { world } = server;
  // Keep the whole HTML, to check later that the failed attempt hasn't changed a single character
  // of it.
  const before = await (await page.request.get('/sites/saltmarsh/joining', late)).text();
  expect(before).toContain('Come as you are');
  const [joining, about] = [pageAt(world, 'joining'), pageAt(world, 'about')];
  // No page can be rendered with this template, so publishing it fails. The new `editedTimestamp`
  // makes both pages count as edited, so "Publish all edited" includes them.
  Object.assign(joining, { template: 'Hologram', editedTimestamp: Date.now() });
  Object.assign(about, { title: 'About us all', editedTimestamp: Date.now() });

  const tasks = await publish(page);
  await expect(tasks.getByText('This type of page can’t be published yet.')).toBeVisible(late);
  await expect(tasks.getByText('Some changes weren’t published.')).toBeVisible(late);
  expect(await (await page.request.get('/sites/saltmarsh/joining')).text()).toBe(before);
  // One page that fails must not keep the others from being published.
  expect(await (await page.request.get('/sites/saltmarsh/about')).text()).toContain('About us all');
  // The failed page must still count as edited, so its last publication has to be older than the
  // edit. The record is looked up again in case publishing has replaced it.
  expect(pageAt(world, 'joining').lastPublishedTimestamp).toBeLessThan(joining.editedTimestamp);
  // After a failure, the dialog stays open until it's closed, so that the webmaster can read the
  // reasons. When everything succeeds, it closes by itself.
  await tasks.getByRole('button', { name: 'Close', exact: true }).click();
  await expect(tasks).toHaveCount(0);
});

test('a member who withdraws consent or leaves the club disappears from the website, without publishing unfinished text', async ({
  page,
  server,
}) => {
  test.slow();
  const { world } = server;
  const [wren, bo] = ['Wren Ito', 'Bo Li'].map((name) => world.personNamed(name).userAccountId);
  // Wren changes her own consent with a request, as the app would, instead of a direct change to
  // the `world`. This way, the server can react to it.
  const agrees = (publicationConsent: boolean) => {
    const { addressId } = world.membership('saltmarsh', wren!)!;
    const { addressBookId } = world.clubs.get('saltmarsh')!;
    const updateFields = { address: { publicationConsent } };
    const fields = { addressId, addressBookId, targetUserAccountId: wren!, updateFields };
    return requestSender(world)('Wren Ito', 'updateProfile', fields);
  };
  await agrees(true);
  const { files } = sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  // The content of a page is a JSON text in a file named after its `srcUrl`, so it has to be
  // parsed, extended and written back.
  const file = `${pageAt(world, 'about').data.srcUrl}.json`;
  const layout = JSON.parse(files.get(file)!) as PageLayout;
  const blockData = [wren!, bo!].map((userAccountId) => ({ userAccountId, title: 'Tea' }));
  layout.subPages[0]!.blocks.push({ id: 'people', type: 'CONTACTS', blockData });
  files.set(file, JSON.stringify(layout));
  // Returns those of the three texts that the page contains, in this order. One comparison
  // therefore checks both what is there and what is missing.
  const named = async () => {
    const text = await (await page.request.get('/sites/saltmarsh/about', late)).text();
    return ['It began without a ball', 'Wren Ito', 'Bo Li'].filter((words) => text.includes(words));
  };
  expect(await named()).toEqual(['It began without a ball', 'Wren Ito', 'Bo Li']);

  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
  const { labels } = directoryOf(world);
  const team = () => page.request.get(`/sites/saltmarsh/teams/team/${teamId}`, late).then((it) => it.text());
  // Gives the team a new introduction and lists Wren as its captain. The other settings of the
  // team are kept.
  const introduce = (introText: string) => {
    const known = labels.get(teamId)!;
    const contacts = [{ userAccountId: wren!, title: 'Captain' }];
    const teamPage = { ...known.sitesData?.teamPage, introText, contacts };
    labels.set(teamId, { ...known, sitesData: { ...known.sitesData, teamPage } });
  };
  introduce('We play on Saturdays');
  expect(await team()).toContain('Wren Ito');

  // These shortened texts are edits that nobody has published yet. Removing Wren has to update the
  // public pages, but they must still say "It began without a ball" and "We play on Saturdays".
  files.set(file, files.get(file)!.replace('It began without a ball', 'It began wi'));
  introduce('We pl');
  await agrees(false);
  expect(await named()).toEqual(['It began without a ball', 'Bo Li']);
  expect(await team()).toContain('We play on Saturdays');
  expect(await team()).not.toContain('Wren Ito');
  // Bo hasn't withdrawn anything, but leaves the club when the webmaster deletes the contact. That
  // must remove him from the page too.
  await requestSender(world)('Gwenllian Prys-Abercrombie', 'deleteContact', { targetUserAccountId: bo! });
  expect(await named()).toEqual(['It began without a ball']);
});

test('teams and pages that are hidden or deleted disappear from the website’s menu at once', async ({
  page,
  server,
}) => {
  test.slow();
  const { world } = server;
  const text = async () => (await page.request.get('/sites/saltmarsh/about', late)).text();
  // Take the team from the first team link on the page, so it's certain that the website shows it.
  // Without such a link, the id would be NaN and the lookup of its label below would fail.
  const id = Number(/teams\/team\/(\d+)/.exec(await text())?.[1]);
  const { labels } = directoryOf(world);
  const { files } = sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  // This is an unpublished edit of the menu. When the hidden team is removed, the public menu must
  // still say "Matches".
  files.set('menu.json', files.get('menu.json')!.replace('"Matches"', '"Mat"'));
  const ask = requestSender(world);
  const sitesData = { ...labels.get(id)!.sitesData, public: false };
  await ask('Gwenllian Prys-Abercrombie', 'saveUpdateContactLabel', { contactLabelId: id, sitesData });
  // The closing quote belongs to the search. Without it, the link of team 12 would also be found
  // in that of team 123.
  await expect.poll(text, late).not.toContain(`teams/team/${id}"`);
  expect(await text()).toContain('Matches');

  const contact = pageAt(world, 'contact');
  // Both calls start from the page as it was at first and change only who can see it.
  const show = (visible: 'public' | 'teamOnly') => {
    const sitesPage = { ...contact, data: { ...contact.data, visible } };
    return ask('Gwenllian Prys-Abercrombie', 'saveSitesPage', { sitesPage });
  };
  // The word must be directly followed by a closing tag, so a text such as "Contact us" doesn't
  // count.
  const offersContact = async () => /Contact<\/(a|span)>/.test(await text());
  expect(await offersContact()).toBe(true);
  await show('teamOnly');
  await expect.poll(offersContact, late).toBe(false);
  // Show the page again before it's deleted. Otherwise, it would already be missing from the menu,
  // and the last check would prove nothing.
  await show('public');
  await expect.poll(offersContact, late).toBe(true);
  const deleted = { ...contact, deleted: Date.now() };
  await ask('Gwenllian Prys-Abercrombie', 'saveSitesPage', { sitesPage: deleted });
  await expect.poll(offersContact, late).toBe(false);
});

test('an article disappears from the website’s news when a webmaster makes it visible to the team only', async ({
  page,
  server,
}) => {
  test.slow();
  const title = 'Two new coaches for the juniors';
  const text = async () => (await page.request.get('/sites/saltmarsh', late)).text();
  // The article has to be in the news at first, or its absence at the end would mean nothing.
  expect(await text()).toContain(title);
  const { pages } = sitesOf(server.world).get(server.world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  const { url } = [...pages.values()].find((one) => one.title === title)!;

  await page.goto(`/app/website/pages/preview?page=${url}`);
  await page.getByRole('button', { name: 'Edit content', exact: true }).click();
  const editor = page.locator('app-diy-layout-one');
  await editor.getByLabel('Visible to', { exact: true }).selectOption('teamOnly');
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  // Nobody presses "Publish" here. Saving the article is enough, but the website may need a
  // moment, so ask repeatedly.
  await expect.poll(text, late).not.toContain(title);
});

test('a webmaster changes a live article, which visitors see at once, and hides it again as a draft', async ({
  page,
  server,
}) => {
  test.slow();
  const title = 'Two new coaches for the juniors';
  const { pages } = sitesOf(server.world).get(server.world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  const { url } = [...pages.values()].find((one) => one.title === title)!;
  const textAt = async (address: string) => (await page.request.get(address, late)).text();
  const article = `/sites/saltmarsh/${url}`;
  expect(await textAt(article)).toContain(title);

  await page.goto(`/app/website/pages/preview?page=${url}`);
  const editor = page.locator('app-diy-layout-one');
  const edit = () => page.getByRole('button', { name: 'Edit content', exact: true }).click();
  await edit();
  await editor.getByRole('textbox', { name: 'Text', exact: true }).first().fill('They both like mud.');
  await editor.getByRole('button', { name: 'Done', exact: true }).click();
  // The article is already live, so "Done" brings the new text to visitors without the publishing
  // dialog.
  await expect.poll(() => textAt(article), late).toContain('They both like mud.');

  await edit();
  await editor.getByRole('button', { name: 'Live', exact: true }).click();
  await page.getByRole('button', { name: 'Revert to draft', exact: true }).click();
  // Wait until the editor shows the new state before looking at the website.
  await expect(editor.getByRole('button', { name: 'Draft', exact: true })).toBeVisible(late);
  await expect.poll(() => textAt('/sites/saltmarsh'), late).not.toContain(title);
  // The news has already lost the article, so its own address is read only once. It must not give
  // away the text any more either.
  expect(await textAt(article)).not.toContain('They both like mud.');
});

test('a webmaster loses the connection while publishing, which continues when they are online again', async ({
  page,
  context,
  server,
  announced,
}) => {
  test.slow();
  // Going offline breaks requests and the WebSocket, and the browser logs both.
  announced.push(/Failed to load resource|WebSocket/);
  const [about, joining] = ['about', 'joining'].map((url) => pageAt(server.world, url));
  const changed = { description: 'As of today', editedTimestamp: Date.now() };
  for (const one of [about!, joining!]) {
    Object.assign(one, changed);
  }
  // Delay the second page. The connection is lost while this page is being published.
  let sent = 0;
  await page.route('**/sites/saltmarsh/publish', async (route) => {
    // `sent` is 0 for the first request and 1 for the second, so only the second one waits for
    // three seconds. Later attempts go straight through.
    if (sent++ === 1) {
      await new Promise((later) => setTimeout(later, 3000));
    }
    await route.continue();
  });
  const tasks = await publish(page);
  // Exactly one page is finished now, so the connection is lost while the other is still on its
  // way.
  await expect(tasks.getByLabel('Published')).toHaveCount(1, late);
  await context.setOffline(true);
  await expect(tasks.getByText('You’re offline. Publishing will continue')).toBeVisible();
  await context.setOffline(false);
  // Nobody clicks anything after the connection returns. The dialog can only close if publishing
  // continues by itself.
  await expect(tasks).toHaveCount(0, late);
  for (const url of ['about', 'joining']) {
    expect(await (await page.request.get(`/sites/saltmarsh/${url}`)).text()).toContain('As of today');
  }
});

test('a webmaster who opens a forged link to the rendering page publishes nothing', async ({
  page,
  server,
}) => {
  const { userAccountId } = server.world.personNamed('Gwenllian Prys-Abercrombie');
  // The order names a real page, club and webmaster. Only `run` is made up, so that alone must be
  // enough to refuse it.
  const order = `page=about&club=saltmarsh&uaId=${userAccountId}&run=guess`;
  await page.goto(`/app/website/render?pr=true#${order}`);
  // The mark only has to be in the document. It doesn't need to be visible.
  await expect(page.locator('[data-render=failed]')).toBeAttached(late);
  // The order must also disappear from the address bar.
  expect(page.url()).not.toContain('guess');
  expect(server.received('phantomUser')).toHaveLength(0);
});

test('a visitor messages a member without seeing their email address, or members who don’t want to appear', async ({
  page,
  server,
}) => {
  test.slow();
  const { world } = server;
  const idOf = (name: string) => world.personNamed(name).userAccountId;
  const { addressId } = world.membership('saltmarsh', idOf('Wren Ito'))!;
  const { addresses } = directoryOf(world);
  addresses.set(addressId, { ...addresses.get(addressId), publicationConsent: false });
  // Both members can be messaged according to the block, so only the missing consent can keep Wren
  // off the page.
  const blockData = ['Maëlle Kowalczyk', 'Wren Ito'].map((name) => {
    return { userAccountId: idOf(name), title: 'Coach', canMessage: true };
  });
  // This address stands in ordinary text, outside the block of contacts. It must not reach
  // visitors from there either.
  const text = 'Or write to maelle@club.example.';
  const blocks = [
    { id: 'one', type: 'CONTACTS', blockData },
    { id: 'two', type: 'TEXT', blockData: `<p>${text}</p>` },
  ];
  const { files } = sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  const layout = { layout: 'Information', authorId: '', subPages: [{ id: 'all', menuText: '', blocks }] };
  files.set('about_template_1.json', JSON.stringify(layout));

  await page.goto('/sites/saltmarsh/about', late);
  await expect(page.getByText('Wren Ito')).toHaveCount(0);
  // `content()` returns the whole HTML, so this also covers attributes and scripts that visitors
  // don't see.
  expect(await page.content()).not.toContain('maelle@club.example');
  await page.getByRole('link', { name: 'Message Maëlle Kowalczyk' }).click();
  const form = page.getByRole('dialog', { name: 'Write a message' });
  await form.getByLabel('First name').fill('Ada');
  await form.getByLabel('Surname').fill('Visitor');
  await form.getByLabel('Email').fill('ada@visitor.example');
  await form.getByLabel('Message').fill('When do you train?');
  await form.getByRole('button', { name: 'Submit' }).click();
  await expect(page.getByText('Your message is on its way.')).toBeVisible();
  // The page didn't contain this address, so the server must have found it from the member.
  expect(world.outbox.letters.at(-1)).toMatchObject({ to: 'maelle@club.example' });
});

test('a visitor with the old address of a page gets to the new one', async ({ page, server }) => {
  test.slow();
  // Visit the page before its address changes, so that the website already exists with the old
  // one.
  await page.goto('/sites/saltmarsh/about', late);
  const about = pageAt(server.world, 'about');
  Object.assign(about, { url: 'ourStory', editedTimestamp: Date.now() });
  await page.goto('/sites/saltmarsh/about');
  // The new address hasn't been published yet, so the old one must still show the page and not
  // lead to one that doesn't exist.
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('About the club');
  await expect(await publish(page)).toHaveCount(0, late);
  await page.goto('/sites/saltmarsh/about');
  await expect(page).toHaveURL(/ourStory$/);
  // Addresses that end in .php must lead to today's pages as well.
  await page.goto('/sites/saltmarsh/fixtures.php');
  await expect(page).toHaveURL(/matches$/);
});

test.describe('in a new club', () => {
  // This replaces only the club. The person from the top of the file stays the same.
  test.use({ club: 'hollowood' });

  test('an administrator publishes the first article, and so the whole website in Spanish', async ({
    page,
    browser,
    contextOptions,
    server,
    announced,
    viewport,
  }) => {
    test.slow();
    // The new website has no menu yet, so the request for it causes a 404.
    announced.push(/404/);
    const { world, url: baseURL } = server;
    // Set the country before anything is published, because the language of the website follows
    // from it.
    world.clubs.get('hollowood')!.countryCode = 'ES';
    const visitor = await (await browser.newContext({ ...contextOptions, viewport, baseURL })).newPage();

    await page.goto('/app/club');
    await page.getByText('New article', { exact: true }).click();
    await page.getByRole('textbox', { name: 'Page name' }).fill('Ya somos once');
    await page.getByRole('button', { name: 'Continue', exact: true }).click();
    const editor = page.locator('app-diy-layout-one');
    // Type with the keyboard, so the editor gets real key events as it would from a person.
    await editor.getByRole('textbox', { name: 'Text', exact: true }).click();
    await page.keyboard.type('Ya podemos jugar.');
    await editor.getByRole('button', { name: 'Preview', exact: true }).click();
    const preview = page.frameLocator('app-site-preview iframe');
    await expect(preview.getByText('Ya podemos jugar.')).toBeVisible(late);
    await page.keyboard.press('Escape');
    await editor.getByRole('button', { name: 'Done', exact: true }).click();
    await page.getByRole('button', { name: 'Make Live', exact: true }).click();
    // Wait for the dialog to appear and then to go. Only after that is the website complete.
    const tasks = page.locator('app-publish-task-modal');
    await expect(tasks).toBeVisible(late);
    await expect(tasks).toHaveCount(0, late);

    await visitor.goto('/sites/hollowood');
    // Only an article was written, but the home page must exist too, with its standard texts in
    // Spanish.
    await expect(visitor.getByText('Aún no hay partidos previstos')).toBeVisible();
    await visitor.getByRole('link', { name: /Ya somos once/i }).click();
    await expect(visitor.getByText('Ya podemos jugar.')).toBeVisible();
    await expect(visitor.locator('html')).toHaveAttribute('lang', 'es');
    await visitor.goto('/sites/hollowood/news');
    await expect(visitor.getByRole('link', { name: /Ya somos once/i })).toBeVisible();

    // The club hasn't entered an email address for messages from visitors yet.
    await page.goto('/app/club-website');
    await page.getByText('Assign Webmaster').click();
    await page.getByRole('button', { name: 'I’ll be the webmaster' }).click();
    await page.getByRole('button', { name: /^Publish/ }).click();
    await page.getByRole('button', { name: 'Visitors can’t send the club a message yet' }).click();
    const addresses = page.getByLabel('Email addresses, separated by commas');
    // The button must lead straight to the field that is missing, so it has to have the focus
    // without another click.
    await expect(addresses).toBeFocused(late);
    await addresses.fill('hola@hollowood.example');
    // Read the club again on each attempt, because saving may replace its record. Until then, the
    // result is `undefined`, and the poll goes on. The field is saved without a button.
    const lists = () => world.clubs.get('hollowood')?.sitesData?.clubEmail;
    await expect.poll(lists, late).toEqual({ general: ['hola@hollowood.example'] });
  });
});

test('a webmaster enters the club’s domain, and Brivel gets an email about it before the next step', async ({
  page,
  server: { world },
}) => {
  const { sitesData } = world.clubs.get('saltmarsh')!;
  const [domain, status] = ['saltmarsh-athletic.example', ''];
  // Prepare the club before the settings are opened. Its other website data is kept.
  world.clubs.set('saltmarsh', {
    ...world.clubs.get('saltmarsh')!,
    sitesData: { ...sitesData, status, setup: { domain: '' } },
  });
  await page.goto('/app/website/siteSettings');
  await page.getByRole('button', { name: 'Make Site Live' }).click();
  await page.getByLabel('Existing site domain').fill(domain);
  await page.getByRole('button', { name: 'Continue' }).click();
  await expect(page.getByRole('heading', { name: 'Step 2' })).toBeVisible();
  // Subject and text are searched together, so the domain may be in either of them.
  const told = () => world.outbox.letters.some(({ subject, text }) => `${subject} ${text}`.includes(domain));
  // The test stops at step 2 and doesn't finish the setup, so the email must already have been
  // sent by then.
  await expect.poll(told, { timeout: 5000 }).toBe(true);
});
