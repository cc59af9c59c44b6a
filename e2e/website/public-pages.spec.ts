/*
 * These browser tests read the public website of the saltmarsh club as a visitor. Where a test
 * needs special data, it changes the server's `world` before it opens the page concerned. The
 * contact form and the banner are tested by holding back, faking or aborting requests instead. In
 * the last test, a manager edits a match in the app while a visitor in a second browser context
 * reads its public page.
 */
import { DAY_MS } from '@common/time';
import type { ContactAddress } from '../../apps/libs/common/src/wire/contacts';
import { directoryOf } from '../../apps/server/src/contacts/state';
import { eventsOf } from '../../apps/server/src/events/state';
import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import { siteFor } from '../../apps/server/src/website/demo';
import { expect, test } from '../journey';

const late = { timeout: 60_000 };

type World = Parameters<typeof directoryOf>[0];

/**
 * Merges `said` into the member's stored address. A key that is given as `undefined` still
 * overwrites the stored value, so `publicationConsent: undefined` removes an earlier answer. The
 * person must be a member of saltmarsh, or the destructuring throws.
 */
function says(world: World, name: string, said: Partial<ContactAddress>): void {
  const { addressId } = world.membership('saltmarsh', world.personNamed(name).userAccountId)!;
  const { addresses } = directoryOf(world);
  addresses.set(addressId, { ...addresses.get(addressId), ...said });
}

test('a visitor sees the squad of a team, without members who don’t want to appear and photos that weren’t allowed', async ({
  page,
  server,
}) => {
  test.slow();
  const { teamId } = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
  // Noor hasn't answered the question about publication and Wren has said no. Only a clear no
  // hides a member, so Noor stays in the squad, but without her photo.
  says(server.world, 'Noor Haddad', { photoPermission: false, publicationConsent: undefined });
  says(server.world, 'Wren Ito', { publicationConsent: false });
  await page.goto(`/sites/saltmarsh/teams/team/${teamId}`, late);
  await page.locator('.team-nav').getByRole('link', { name: 'Squad' }).first().click();
  const squad = page.locator('.emailWrap');
  await expect(squad.filter({ hasText: 'Noor Haddad' })).toBeVisible(late);
  await expect(squad.filter({ hasText: 'Noor Haddad' }).locator('img')).toHaveCount(0);
  // Other members still have photos. Without this check, the one above would also pass if the page
  // showed no photos at all.
  await expect(squad.locator('img')).not.toHaveCount(0);
  await expect(page.getByText('Wren Ito')).toHaveCount(0);
});

test('a visitor sees the title of a match whose opponent isn’t known yet', async ({ page, server }) => {
  test.slow();
  const events = eventsOf(server.world)('saltmarsh');
  // Take the earliest match that starts more than a day from now. `filter` returns a new array, so
  // sorting it doesn't affect the stored events.
  const [next] = [...events.values()]
    .filter(({ eventType, startDate }) => eventType === 'Fixture' && startDate > Date.now() + DAY_MS)
    .sort((one, other) => one.startDate - other.startDate);
  events.set(next!.eventFixtureId, { ...next!, opponent: '', title: 'Cup, third round' });
  const { pages } = siteFor(server.world, 'saltmarsh')!;
  const calendar = [...pages.values()].find(({ url }) => url === 'matches')!;
  pages.set(calendar.sitesPageId, { ...calendar, title: '#SaltmarshAthleticFootballClubSummerCamp2027' });
  await page.goto('/sites/saltmarsh/matches', late);
  const entry = page.getByRole('listitem').filter({ hasText: 'Cup, third round' });
  await expect(entry).toBeVisible(late);
  // This finds a "v" that stands alone, as in "Saltmarsh v Hillside", but not one inside a word.
  // Without an opponent, only the title may be shown.
  await expect(entry).not.toContainText(/\bv\b/);
  // The calendar contains only the last months, so visitors can't go back further.
  await expect(page.locator('.ct-cols .cell').first()).toBeVisible();
  const back = page.getByRole('button', { name: 'Previous month' });
  // Count the clicks until the button is disabled. The limit of 9 ends the loop if that never
  // happens, and then the check below fails, because it accepts only 2 or 3.
  let months = 0;
  for (; months < 9 && (await back.isEnabled()); months++) {
    await back.click();
  }
  expect([2, 3]).toContain(months);
  // The title contains a very long word. It must not make the page wider than the screen.
  const { width } = page.viewportSize()!;
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(width);
});

test('a visitor can read the report of a deleted match, but without a link to the match', async ({
  page,
  server,
}) => {
  test.slow();
  const { pages } = siteFor(server.world, 'saltmarsh')!;
  const events = eventsOf(server.world)('saltmarsh');
  const [live, deleted] = [...events.values()].filter(
    ({ eventType, startDate }) => eventType === 'Fixture' && startDate > Date.now(),
  );
  // The match keeps its record and only gets a date of deletion, so the article's `eventFixtureId`
  // still points to something.
  events.set(deleted!.eventFixtureId, { ...deleted!, deletedDate: Date.now() });
  const articles = [...pages.values()].filter(({ template }) => template === 'News article');
  // `entries()` gives 0 with the live match and 1 with the deleted one, so the first article
  // reports on the live match and the second on the deleted one.
  for (const [place, event] of [live, deleted].entries()) {
    const article = articles[place]!;
    const { eventFixtureId } = event!;
    const data = { ...article.data, eventFixtureId, visible: 'public' as const };
    pages.set(article.sitesPageId, { ...article, data });
  }
  const about = page.locator('a[href*="/events/event/"]');
  await page.goto(`/sites/saltmarsh/${articles[0]!.url}`, late);
  // This shows that the locator does find the link of a live match. Otherwise, the count of 0 at
  // the end would prove little.
  await expect(about).toContainText(live!.opponent, late);
  await page.goto(`/sites/saltmarsh/${articles[1]!.url}`, late);
  await expect(page.getByRole('heading', { level: 1 })).toHaveText(articles[1]!.title, late);
  await expect(about).toHaveCount(0);
});

test('a visitor doesn’t see the score of a cancelled match', async ({ page, server }) => {
  test.slow();
  const events = eventsOf(server.world)('saltmarsh');
  // Scores are stored as strings, so they are compared with '2' and '1'.
  const match = [...events.values()].find(
    ({ homeScore, awayScore }) => homeScore === '2' && awayScore === '1',
  )!;
  events.set(match.eventFixtureId, { ...match, cancelledDate: Date.now() });
  await page.goto(`/sites/saltmarsh/events/event/${match.eventFixtureId}`, late);
  // Wait for the card with the opponent first, so that the missing score isn't just a card that
  // hasn't been drawn.
  await expect(page.locator('#card')).toContainText(match.opponent);
  await expect(page.locator('#card b')).toHaveCount(0);
});

test('a visitor writes to the juniors with the contact form, and the message goes to their address', async ({
  page,
  server,
}) => {
  test.slow();
  // The website's script is still loading. Visitors can't send the form until it has arrived.
  let comes = () => undefined as void;
  const line = new Promise<void>((done) => (comes = done));
  // The promise above has already run its function, so `comes` is now what resolves it. The script
  // is held until the test calls it.
  await page.route('**/site.js', async (route) => {
    await line;
    await route.continue();
  });
  // By default, `goto` waits for the load event, which the held script can delay. With 'commit',
  // it returns as soon as the page's response has started to arrive.
  await page.goto('/sites/saltmarsh/contact', { ...late, waitUntil: 'commit' });
  const form = page.locator('[data-form="club"]');
  await expect(form.getByRole('button', { name: 'Submit' })).toBeDisabled(late);
  comes();
  await form.getByRole('combobox').selectOption('juniors');
  await form.getByLabel('First name').fill('Ada');
  await form.getByLabel('Surname').fill('Visitor');
  await form.getByLabel('Email').fill('ada@visitor.example');
  await form.getByLabel('Phone').fill('01632 960 001');
  await form.getByLabel('Message').fill('Is there room for two?');
  // Only the first message gets this answer. It has status 200, so the form must recognise the
  // failure by the body. The second click reaches the server, with the fields still filled in.
  await page.route('**/ContactWebMaster.do', (route) => route.fulfill({ body: 'error' }), { times: 1 });
  await form.getByRole('button', { name: 'Submit' }).click();
  await expect(form.getByText('Something went wrong.')).toBeVisible();
  await form.getByRole('button', { name: 'Submit' }).click();
  await expect(form.getByText('Thanks for your message!')).toBeVisible();
  // The address follows from the choice of "juniors" in the form.
  expect(server.world.outbox.letters.at(-1)).toMatchObject({ to: 'juniors@saltmarsh.example' });
});

test('a visitor sees a plain banner if its photo can’t be loaded', async ({ page, announced }) => {
  test.slow();
  // The browser logs this message when the photo is aborted, so the test announces it beforehand.
  announced.push(/Failed to load resource/);
  await page.goto('/sites/saltmarsh/about', late);
  const banner = page.locator('.about-banner');
  // Returns whatever background the banner has at the moment: first the photo's address, later the
  // gradient.
  const plain = () => banner.evaluate((place) => getComputedStyle(place).backgroundImage);
  expect(await plain()).toContain('/media/');
  // Only now are photos blocked, after the check that the banner normally has one. Routing also
  // switches off the browser's HTTP cache, so the reload has to request the photo again.
  await page.route('**/media/**', (route) => route.abort());
  await page.reload(late);
  await expect.poll(plain).toContain('gradient');
});

test.describe('a manager', () => {
  test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

  test('changes the notes of a match, and visitors see them exactly as typed', async ({
    page,
    browser,
    server,
  }) => {
    test.slow();
    const { world, url } = server;
    const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
    const match = [...eventsOf(world)('saltmarsh').values()].find(
      ({ contactLabelIds, opponent, startDate }) =>
        opponent === 'Hillside Rovers' && contactLabelIds.includes(teamId) && startDate > Date.now(),
    )!;
    // A separate context has its own cookies, so the visitor doesn't share the manager's session.
    const visitor = await (await browser.newContext({ baseURL: url })).newPage();
    const address = `/sites/saltmarsh/events/event/${match.eventFixtureId}`;
    await visitor.goto(address, late);
    await expect(visitor.getByRole('heading', { level: 1 })).toContainText('Hillside Rovers');

    // Mark this tip as seen. Otherwise, it would cover the page.
    const seen = { name: 'seenPublishedEventUpdate', latestDate: 1 };
    for (const actions of actionsAndAttributesOf(world).actions.values()) {
      actions.set(seen.name, seen);
    }
    await page.goto(`/app/events/open/${match.eventFixtureId}`);
    await page.getByRole('button', { name: 'More options' }).click();
    await page.getByText('Edit event', { exact: true }).click();
    const form = page.locator('app-edit-event');
    const shop = 'https://pies.example';
    // If the notes were run as a template, visitors would see "42 pies". If they were inserted as
    // HTML, the script tag would vanish from the text. Only the address at the end may change,
    // into a link.
    const typed = `<%= 6 * 7 %> pies, <script>alert(1)</script> & tea: ${shop}`;
    await form.getByLabel('Notes').fill(typed);
    await form.getByRole('button', { name: 'Done', exact: true }).click();
    await form.getByRole('button', { name: 'Save and send' }).click();
    await expect(form).toBeHidden(late);

    // The change may take a moment to reach the website, so load the page again until it's there.
    // The short timeout inside keeps each attempt from waiting long on an old page.
    await expect(async () => {
      await visitor.goto(address, late);
      await expect(visitor.getByText(typed)).toBeVisible({ timeout: 1000 });
    }).toPass(late);
    await expect(visitor.getByRole('link', { name: shop, exact: true })).toBeVisible();
    await visitor.context().close();
  });
});
