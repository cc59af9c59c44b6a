/*
 * Drives the club administrator's tools under /app/manage through the browser, from saving the
 * club's details to adverts, widgets and the video strip. Each test opens a page, works it as a
 * user would, then checks the screen and in places the records in `server.world`. Seeding and
 * `server.trouble` come before the step they affect, because the app would otherwise have its
 * answer already. Slow results get the longer `late` wait, and reads of `world` come after a
 * visible result or inside a poll.
 */
import { DAY_MS } from '@common/time';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });
// Playwright triples the time limit of the tests here, which leaves room for waits as long as
// `late`.
test.slow();

/**
 * An upper bound and not a pause: an assertion given this ends as soon as it holds.
 */
const late = { timeout: 30_000 };

test('an administrator can try again if the club’s details couldn’t be saved', async ({
  page,
  server,
  isMobile,
}) => {
  await page.goto('/app/manage');
  await page.getByText('Club details', { exact: true }).click();
  await page.getByRole('switch', { name: 'Photo consent', exact: true }).click();
  // On a wide screen, the administrators' tools are beside the details.
  const others = page.locator('app-manage-panes').getByText('Club structure', { exact: true });
  // Count 0 on a phone also proves the tools are absent, where a visibility check would accept
  // hidden ones.
  await expect(others).toHaveCount(isMobile ? 0 : 1);
  const save = page.getByRole('button', { name: /^(Done|Save)$/ });
  const question = page.getByRole('alertdialog');
  // Set only now, so that the page has loaded normally and the refusal meets the first save.
  server.trouble('updateClub', { refuse: 'Not today' });
  await save.click();
  await question.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(page.getByText('Not today').first()).toBeVisible(late);
  // Nothing is edited between the two saves. The form must have kept the switched value after the
  // refusal, and the second request must get through.
  await save.click();
  await question.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Club tools', exact: true })).toBeVisible(late);
  // Read once, without polling, so it has to follow the heading that appears after the save. A
  // missing club gives undefined and fails too.
  expect(server.world.clubs.get('saltmarsh')?.clientSettings?.['photoConsentAdminOnly']).toBe(false);
});

test('an administrator can try again if the club’s income couldn’t be loaded', async ({
  page,
  server,
  isMobile,
}) => {
  test.skip(isMobile, 'A phone has no room for the overview');
  // The first matching request gets the text “error” with status 200. After that one use the route
  // steps aside, so a later request can succeed.
  await page.route('**/brivel/overview/**', (route) => route.fulfill({ body: 'error' }), { times: 1 });
  server.trouble('clubOverview', { refuse: 'Not today' });
  await page.goto('/app/manage');
  const overview = page.locator('app-club-overview');
  await overview.getByRole('button', { name: 'Try again' }).click();
  await expect(overview.getByText('90 days')).toBeVisible(late);
});

test('an administrator comes back from the teams’ payments, and still has the list of tools beside the open one', async ({
  page,
  isMobile,
}) => {
  test.skip(isMobile, 'On a phone, each tool covers the list');
  await page.goto('/app/manage/md/products');
  const tools = page.locator('app-manage-panes app-manage-club');
  await expect(tools.getByText('Products', { exact: true }).first()).toBeVisible(late);
  await page.locator('app-profile-menu-button').first().click();
  await page.getByText('Team payments', { exact: true }).click();
  await page.getByText('Who has paid their membership this season').click();
  // Waits until the payments page is really open. Otherwise the click on the tab could come before
  // the app has left the products.
  await expect(page).toHaveURL(/teamPayments\/md\/memberships/, late);
  await page.locator('[data-tab="manage"]').first().click();
  await expect(page.getByRole('heading', { name: 'Club Products' })).toBeVisible(late);
  // Checked after the heading, because a count of 0 would also hold on a page that is still empty.
  await expect(tools.locator('app-club-overview')).toHaveCount(0);
});

test('an administrator creates an advert, and a member sees it in the newsfeed', async ({
  page,
  colleague,
}) => {
  await page.goto('/app/manage/adverts');
  await page.getByRole('button', { name: 'Create New' }).click();
  await page.getByLabel('Caption').fill('New shirts are here');
  // Typed without a scheme. The card's button further down is matched by part of its name, so
  // “kitroom.example” is enough.
  await page.getByLabel('Link').fill('www.kitroom.example/saltmarsh');
  const next = page.getByRole('button', { name: 'Next', exact: true });
  await next.click();
  await next.click();
  await next.click();
  await page.getByRole('button', { name: 'Go live' }).click();
  // The Stop button shows that the advert is live. The colleague's page loads only after this, or
  // it could fetch the newsfeed too early.
  await expect(page.getByRole('button', { name: 'Stop', exact: true })).toBeVisible(late);
  await colleague.goto('/app/dashboard');
  const advert = colleague.locator('app-club-advert-card').first();
  await expect(advert).toContainText('New shirts are here', late);
  await expect(advert.getByRole('button', { name: 'kitroom.example' })).toBeVisible();
});

test('an administrator sees who didn’t get an email, and why', async ({ page, isMobile }) => {
  await page.goto('/app/manage/emailReports');
  await page.getByRole('button', { name: 'This week’s matches' }).first().click();
  // Only the end of the name is fixed, so other text, such as a number, may stand before it.
  await page.getByRole('button', { name: /Not Sent$/ }).click();
  await expect(page.getByRole('button', { name: 'Unsubscribed' }).first()).toBeVisible(late);
  if (!isMobile) return;

  // On a phone, the report covers the list of reports. Go back to the list.
  await page.goBack();
  await expect(page.getByRole('button', { name: 'This week’s matches' }).first()).toBeVisible();
});

test('an administrator shows the club’s matches on another website, and the widget stops working after a change of domain', async ({
  page,
  browser,
  server,
}) => {
  // A page without a fixed viewport counts as width 0 and is skipped as well.
  test.skip((page.viewportSize()?.width ?? 0) < 600, 'Phones have no widgets');
  // Enters the domain and returns the address in the src attribute of the embed code, or an empty
  // string if there is none. It waits for the new domain to appear first, so that the code for the
  // previous domain isn't read.
  const snippetFor = async (site: string) => {
    await page.getByLabel('Domain for Widget Usage').fill(site);
    await page.getByRole('button', { name: 'Get the widget' }).click();
    await expect(page.getByText(`https://${site}`)).toBeVisible();
    return /src="([^"]+)"/.exec(await page.locator('pre').first().innerText())?.[1] ?? '';
  };
  await page.goto('/app/manage/widgets');
  const address = await snippetFor('old.club.example');
  // A new context shares no cookies with the administrator, so the visitor isn't signed in. The
  // base URL lets a relative address open on the test server.
  const visitor = await (await browser.newContext({ baseURL: server.url })).newPage();
  await visitor.goto(address);
  await expect(visitor.getByText('Women’s 1sts · Away').first()).toBeVisible();

  // Called for its effect alone: asking for a widget for another domain is what ends the old one.
  await snippetFor('new.club.example');
  await visitor.reload();
  await expect(visitor).toHaveURL(/\/not-authed$/);
  await visitor.getByRole('button', { name: 'Try again' }).click();
  await expect(visitor).toHaveURL(/\/widgets\//);
});

test.describe('the treasurer', () => {
  // Replaces only the person. The club still comes from the top of the file.
  test.use({ as: 'Bo Li' });

  test('sees only one tip, without a button for more', async ({ page }) => {
    await page.goto('/app/manage');
    const tips = page.locator('app-tool-tips');
    // The count waits for the tip to load, which gives the check for the hidden button something
    // to be about.
    await expect(tips.getByRole('listitem')).toHaveCount(1);
    await expect(tips.getByRole('button', { name: 'Next' })).toBeHidden();
  });
});

test('an administrator watches a video about the app, and it is the last in the list next time', async ({
  page,
  server,
}) => {
  await page.goto('/app/manage');
  const films = page.locator('lib-reel-player .track').first().locator('.slide');
  // Read before playing, because watching the film is what changes the order.
  const first = (await films.first().innerText()).trim();
  await films.first().click();
  const film = page.locator('.reelsModal .slide.here video');
  // Fires the event by hand, so the test needn't play the film to its end.
  await film.dispatchEvent('ended');
  // The server must have the action before the reload, which could otherwise cut the request off.
  await expect.poll(() => server.received('recordAction').length).toBeGreaterThan(0);
  await page.reload();
  // Compares rendered text, since `first` was read with innerText too.
  await expect(films.last()).toHaveText(first, { useInnerText: true });
});

test('an administrator corrects the text of an advert, which still ends on the same day', async ({
  page,
  server: { world },
}) => {
  // Worked out once and kept, so the comparison at the end is exact to the millisecond. An app
  // that counted 60 days again from the time of saving would give a later value.
  const expiry = Date.now() + 60 * DAY_MS;
  const advert = { id: 1, cta: '', caption: 'Quiz nigt', targetUrl: '', live: true, expiry };
  world.clubs.set('saltmarsh', {
    ...world.clubs.get('saltmarsh')!,
    partnerData: { clubAdverts: [advert] },
  });
  await page.goto('/app/manage/adverts');
  await page.getByRole('button', { name: 'Edit', exact: true }).click();
  await page.getByLabel('Caption').fill('Quiz night');
  const next = page.getByRole('button', { name: 'Next', exact: true });
  // Runs for steps 1, 2 and 3, so Next is clicked three times before “Go live” is offered.
  for (let step = 1; step < 4; step++) {
    await next.click();
  }
  await page.getByRole('button', { name: 'Go live' }).click();
  // Looks the advert up again on each call, because saving may put a new object in its place.
  const kept = () => world.clubs.get('saltmarsh')!.partnerData!.clubAdverts![0]!;
  await expect.poll(() => kept().caption).toBe('Quiz night');
  expect(kept().expiry).toBe(expiry);
});

test('an administrator scrolls through the videos with the mouse, and with the arrow keys while one plays @wide', async ({
  page,
  isMobile,
}) => {
  test.skip(isMobile, 'Phones scroll by touch');
  // Use a narrow window, because a wider one would show all videos without scrolling.
  await page.setViewportSize({ width: 900, height: 800 });
  await page.goto('/app/manage');
  const films = page.locator('lib-reel-player .slide');
  // Mouse positions and bounding boxes are relative to the viewport, so the strip has to be in
  // view before it is measured.
  await films.first().scrollIntoViewIfNeeded();
  const { x, y, width } = (await films.nth(1).boundingBox())!;
  await page.mouse.move(x + width / 2, y + 50);
  await page.mouse.down();
  // Drags left by one and a half slides. With x = 220 and width = 200, the mouse goes from 320 to
  // 20. The nine steps send moves in between, as a real drag does.
  await page.mouse.move(x - width, y + 50, { steps: 9 });
  await page.mouse.up();
  await expect(films.last()).toBeInViewport({ ratio: 0.9 });
  await films.last().click();
  const playing = page.locator('.reelsModal .slide');
  await expect(playing.last()).toBeInViewport({ ratio: 0.9 });
  // The player opened at the last film, so one step back must push it out of view, and Next must
  // bring it back.
  await page.keyboard.press('ArrowLeft');
  await expect(playing.last()).not.toBeInViewport({ ratio: 0.9 });
  await page.getByRole('button', { name: 'Next', exact: true }).click();
  await expect(playing.last()).toBeInViewport({ ratio: 0.9 });
});
