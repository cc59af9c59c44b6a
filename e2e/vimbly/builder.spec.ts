/*
 * Plays through the post builder in a browser, from picking a template to generating, closing and
 * reopening a post. The tests act on the page as a member would, while the server fixture lets
 * them refuse or delay calls, count the requests that arrived and push changes. Some also edit the
 * server's world directly, through the maps of media, events and posts, to set up a situation that
 * would be slow or impossible to reach by clicking. Locators are looked up again at each use, so
 * one constant can stand for a builder that was closed and opened again.
 */
import { DateTime } from 'luxon';
import { readFileSync } from 'node:fs';
import { eventsOf, sendableEvent } from '../../apps/server/src/events/state';
import { mediaOf } from '../../apps/server/src/shared/media';
import { postsOf } from '../../apps/server/src/vimbly/posts';
import { rendererOf } from '../../apps/server/src/vimbly/render/render-service';
import { expect, test } from '../journey';

const coach = 'Oluwaseun Adébáyò-Fairweather';
test.use({ as: coach, club: 'saltmarsh' });

test('a coach creates an image of a result, although the first try fails', async ({ page, server }) => {
  // Remove all tags of people, because the app would ask whether they agree to be published.
  for (const item of mediaOf(server.world).values()) {
    // The photo is picked by its position in the library, so the tags of all items have to go, not
    // just those of one.
    item.resourceTags = [];
  }
  await page.goto('/app/vimbly');
  // Without exact, the name would match as a substring and also find the button "Results".
  await page.getByRole('button', { name: 'Result', exact: true }).click();
  const builder = page.locator('app-vimbly-builder');
  await expect(builder.locator('.poster[role=img]')).toContainText('FULL TIME');

  await builder.getByRole('button', { name: 'Text' }).click();
  await builder.getByLabel('Headline', { exact: true }).fill('What a <b>day</b>');
  // The tags must show up as typed. If the headline were treated as markup, the text would read
  // "WHAT A DAY". The capitals must be in the text itself, because this check reads textContent,
  // which CSS doesn't change.
  await expect(builder.locator('.poster[role=img]')).toContainText('WHAT A <B>DAY</B>');
  await builder.getByRole('button', { name: 'Done' }).first().click();
  // Closing a section has to return the focus to the button that opened it, so that keyboard users
  // keep their place.
  await expect(builder.locator('.kinds').getByRole('button', { name: 'Text' })).toBeFocused();

  await builder.locator('.kinds').getByRole('button', { name: 'Media' }).click();
  await builder.getByRole('button', { name: 'Choose from the library' }).click();
  await page.locator('app-media-library img').first().click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await expect(builder.locator('.poster image[href*="/originals/"]')).toHaveCount(1);
  await builder.getByRole('button', { name: 'Done' }).first().click();
  await builder.locator('ion-segment-button', { hasText: 'Image' }).click();

  // Nothing lifts this refusal later, so the test counts on it hitting a single call: "Try again"
  // has to succeed.
  server.trouble('vimblyGenerate', { refuse: 'The render service rests' });
  await builder.getByRole('button', { name: 'Generate' }).click();
  await expect(builder.getByRole('alert')).toContainText('We couldn’t create the image');
  await expect(builder.getByRole('alert')).toContainText('The render service rests');

  await builder.getByRole('button', { name: 'Try again' }).click();
  await page.getByRole('button', { name: 'View', exact: true }).click({ timeout: 20_000 });
  const made = page.locator('app-vimbly-preview img.poster');
  // naturalWidth is 0 until the browser has loaded the picture, hence the polling. A width above
  // 1000 also rules out a small preview.
  await expect
    .poll(() => made.evaluate((picture: HTMLImageElement) => picture.naturalWidth))
    .toBeGreaterThan(1000);
  // How often the app saves along the way depends on timing, so only the fact that it saved is
  // checked.
  expect(server.received('saveVimblyPost').length).toBeGreaterThan(0);
});

test('a coach has to confirm before closing a match with unsaved changes', async ({ page }) => {
  await page.goto('/app/vimbly');
  await page.getByRole('button', { name: 'Result', exact: true }).click();
  const builder = page.locator('app-vimbly-builder');
  await builder.locator('.kinds').getByRole('button', { name: 'Match' }).click();
  await builder.getByRole('button', { name: 'Edit', exact: true }).click();
  const form = page.locator('app-vimbly-add-edit-event');
  // Picks a side that isn't selected yet, because clicking it has to change the form. Without a
  // change there would be nothing to confirm.
  const side = form.locator('.sides [aria-pressed=false]').first();
  await side.click();
  await form.getByRole('button', { name: 'Close' }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'No' }).click();
  await expect(form).toBeVisible();
});

test('a coach edits a draft on two devices, and both keep all changes', async ({ page, pageOf, server }) => {
  // Leaves the first device in the middle of its work: "Derby" has been sent to the server, "Derby
  // day" has just been typed, and the text section is still open.
  const start = async () => {
    await page.goto('/app/vimbly');
    await page.getByRole('button', { name: 'Result', exact: true }).click();
    const builder = page.locator('app-vimbly-builder');
    await builder.getByRole('button', { name: 'Text' }).click();
    // Has to be set before the headline is filled in. The delay holds up the first save, so that
    // the second headline is typed while the first is still on its way.
    server.trouble('saveVimblyPost', { delay: 700 });
    await builder.getByLabel('Headline', { exact: true }).fill('Derby');
    await expect.poll(() => server.received('saveVimblyPost').length).toBe(1);
    await builder.getByLabel('Headline', { exact: true }).fill('Derby day');
    return builder;
  };
  const mine = await start();
  // Wait until the app has saved the draft with the first version of the headline.
  await expect.poll(() => server.received('makeVimblyPostThumbnail').length).toBeGreaterThan(0);
  // A second page for the same coach stands for the other device.
  const other = await pageOf(coach, 'saltmarsh');
  await other.goto('/app/vimbly');
  await other.locator('app-post-tile .open').click();
  const theirs = other.locator('app-vimbly-builder');
  // This looks for a part of the text, so it passes whether the server already has "Derby day" or
  // still has "Derby".
  await expect(theirs.locator('.poster[role=img]')).toContainText('DERBY');
  // Simulate that the draft was saved on another device. The second device still has the older version.
  const posts = postsOf(server.world);
  // Replaces each post with a copy that is newer by 1, while the open page keeps the old number.
  // Setting a key that exists doesn't make the loop visit it again.
  for (const [id, post] of posts) {
    posts.set(id, { ...post, modified: post.modified + 1 });
  }
  await theirs.getByRole('button', { name: 'Colours' }).click();
  await theirs.getByRole('button', { name: 'Swap colours' }).click();
  await theirs.getByRole('button', { name: 'Done' }).first().click();
  await theirs.getByRole('button', { name: 'Close' }).click();
  await expect(theirs).toHaveCount(0);

  // The save from the second device must not push the older headline into the field that is open
  // here.
  await expect(mine.getByLabel('Headline', { exact: true })).toHaveValue('Derby day');
  await mine.getByRole('button', { name: 'Done' }).first().click();
  await mine.getByRole('button', { name: 'Close' }).click();
  await expect(mine).toHaveCount(0);
  // The list of drafts shows a small image of each post. The app has to update it, too.
  const small = () => JSON.stringify(server.received('makeVimblyPostThumbnail').at(-1));
  // Only the latest request counts, as earlier ones may still carry "Derby". It may arrive after
  // the builder has closed, so the check polls.
  await expect.poll(small).toContain('Derby day');

  // Loads the app again, so that the second device shows what the server has stored. A single tile
  // proves that the conflict didn't split the draft in two.
  await other.goto('/app/vimbly');
  await expect(other.locator('app-post-tile')).toHaveCount(1);
  await other.locator('app-post-tile .open').click();
  await expect(theirs.locator('.poster[role=img]')).toContainText('DERBY DAY');
  await theirs.getByRole('button', { name: 'Colours' }).click();
  // The button to return to the club's colours tells that the swap made on the second device has
  // survived the saves of the first.
  await expect(theirs.getByRole('button', { name: 'Club colours' })).toBeVisible();
});

test.describe('a player who doesn’t want to appear in public', () => {
  // The dialog offers different answers depending on who is signed in. Each pair becomes a test of
  // its own, and in both the post must not be generated.
  for (const [as, answer] of [
    ['Wren Ito', 'Ok'],
    [coach, 'Change the post'],
  ] as const) {
    test(`isn’t on a graphic when ${as} chooses “${answer}”`, async ({ pageOf, server }) => {
      // The person differs from run to run, so the page is opened here rather than taken from the
      // page fixture, which belongs to the coach.
      const page = await pageOf(as, 'saltmarsh');
      await page.goto('/app/vimbly');
      await page.locator('app-vimbly-left').getByRole('button', { name: 'Player', exact: true }).click();
      const builder = page.locator('app-vimbly-builder');
      // No player has been chosen yet, so this click leads to the button "Choose a player" instead
      // of a graphic.
      await builder.getByRole('button', { name: 'Generate' }).click();
      await builder.getByRole('button', { name: 'Choose a player' }).click();
      // The icon marks contacts who don't want to appear in public. The test needs one of them,
      // whoever it is.
      await page
        .locator('app-contact', { has: page.locator('app-unpublished ion-icon') })
        .first()
        .click();
      await expect(builder.getByText('Doesn’t want to appear in public')).toBeVisible();
      await builder.getByRole('button', { name: 'Done' }).first().click();
      await builder.getByRole('button', { name: 'Generate' }).click();
      await expect(page.locator('ion-alert')).toContainText('doesn’t want to appear in public');
      await page.locator('ion-alert').getByRole('button', { name: answer }).click();
      await expect(builder.getByRole('button', { name: 'Generate' })).toBeEnabled();
      // Covers both clicks on Generate, the one without a player and the one that was answered in
      // the dialog.
      expect(server.received('vimblyGenerate')).toHaveLength(0);
    });
  }
});

test('a coach who changes a post while its video is created is told to generate it again', async ({
  page,
  server,
}) => {
  // Keeps the real function before it is replaced below. Reading it afterwards would make the
  // replacement call itself without end.
  const { render } = rendererOf(server.world);
  // The promise runs its callback at once, so finish already resolves it by the next statement.
  // The empty function only gives the variable a value until then.
  let finish = () => {};
  const changed = new Promise<void>((done) => (finish = done));
  // This works because rendererOf hands out the same object for the same world, so the server sees
  // the replaced function, too.
  rendererOf(server.world).render = async (world, order) => {
    // Only the video is held back. Other formats still go through the real renderer.
    if (order.output_format !== 'mp4') return render(world, order);
    await changed;
    // The path is relative to the working directory, so the tests have to be started from the root
    // of the repository.
    return readFileSync('apps/server/src/demo/films/cup.mp4');
  };
  await page.goto('/app/vimbly');
  await page.locator('app-vimbly-left').getByRole('button', { name: 'Player', exact: true }).click();
  const builder = page.locator('app-vimbly-builder');
  await builder.getByRole('button', { name: 'Generate' }).click();
  await builder.getByRole('button', { name: 'Choose a player' }).click();
  // The opposite choice to the tests above: a player with the icon would bring up the question
  // about appearing in public, and no video would be ordered.
  const willing = page.locator('app-contact').filter({ hasNot: page.locator('app-unpublished ion-icon') });
  await willing.first().click();
  await builder.getByRole('button', { name: 'Done' }).first().click();
  await builder.getByRole('button', { name: 'Generate' }).click();
  // The shirt number may only change once the order is in. Otherwise the video would be ordered
  // with the new number, and there would be nothing to warn about.
  await expect.poll(() => server.received('vimblyGenerate').length).toBe(1);
  await builder.getByRole('button', { name: 'Player', exact: true }).click();
  await builder.getByLabel('Shirt number').fill('77');
  // The quotation marks matter: they match 77 as a whole text value, not as digits within an id or
  // a time.
  const stored = () => JSON.stringify([...postsOf(server.world).values()]);
  await expect.poll(stored).toContain('"77"');
  // Released only after the server has stored the change, so the finished video is surely older
  // than the post.
  finish();
  await expect(page.locator('ion-alert')).toContainText('You’ve changed the post since');
  await page.getByRole('button', { name: 'Later' }).click();
  await builder.getByRole('button', { name: 'Done' }).first().click();
  await expect(builder.getByText('You’ve made changes')).toBeVisible();
});

test('a coach hides parts of a photo, and has to confirm before closing without saving', async ({
  page,
  announced,
}) => {
  // Chromium logs ERR_FAILED for the request that is aborted below, so this error is expected
  // here.
  announced.push(/ERR_FAILED/);
  await page.goto('/app/vimbly');
  await page.locator('app-vimbly-left').getByRole('button', { name: 'Player', exact: true }).click();
  const builder = page.locator('app-vimbly-builder');
  await builder.getByRole('button', { name: 'Generate' }).click();
  await builder.getByRole('button', { name: 'Choose a player' }).click();
  await page.locator('app-contact').first().click();
  await builder.getByRole('button', { name: 'Choose from the library' }).click();
  await page.locator('app-media-library img').first().click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await builder.getByRole('button', { name: 'Remove background' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  const breaks = '**/originals/*';
  // Blocked only now, because choosing the photo and removing its background come first and need
  // to work.
  await page.route(breaks, (route) => route.abort());
  await builder.getByRole('button', { name: 'Hide parts' }).click();
  const painting = page.locator('app-club-media-edit-mask');
  await expect(painting.getByRole('alert')).toContainText('We couldn’t load this');
  await page.unroute(breaks);
  await painting.getByRole('button', { name: 'Try again' }).click();
  await expect(painting.getByRole('button', { name: 'Save' })).toBeEnabled();
  // One click on the picture is enough to count as a change, so closing has to ask first.
  await painting.getByRole('img', { name: /Paint over the parts/ }).click();
  await painting.getByRole('button', { name: 'Close' }).click();
  // Cancel has to keep the painting as it is, since it is saved in the next step.
  await page.locator('ion-alert').getByRole('button', { name: 'Cancel' }).click();
  await painting.getByRole('button', { name: 'Save' }).click();
  await expect(painting).toHaveCount(0);
  await builder.getByRole('button', { name: 'Hide parts' }).click();
  // Offered when the section is opened again, which shows that the painting was kept with the
  // photo.
  await expect(painting.getByRole('button', { name: 'Delete your painting?' })).toBeVisible();
});

test('a coach can open a section of the post after its code couldn’t be loaded at first', async ({
  page,
  announced,
}) => {
  announced.push(/ERR_FAILED/);
  await page.goto('/app/vimbly');
  await page.locator('app-vimbly-left').getByRole('button', { name: 'Result', exact: true }).click();
  const builder = page.locator('app-vimbly-builder');
  const text = builder.getByRole('button', { name: 'Text' });
  // Waits until the builder itself has loaded, since all scripts are blocked from the next step
  // on.
  await expect(text).toBeVisible();
  await page.route('**/*.js', (route) => route.abort());
  await text.click();
  await page.unroute('**/*.js');
  const headline = builder.getByLabel('Headline', { exact: true });
  // Repeats the whole block until it passes. The short time limits inside let a failed round end
  // soon, as toPass sets no limit of its own by default and would run until the test times out.
  await expect(async () => {
    // isVisible answers at once without waiting. The section is only clicked again while it is
    // still closed.
    if (!(await headline.isVisible())) {
      await text.click({ timeout: 2000 });
    }
    await expect(headline).toBeVisible({ timeout: 3000 });
  }).toPass();
});

test('a coach who creates a team sheet sees that the match has been cancelled', async ({ page, server }) => {
  await page.goto('/app/vimbly');
  await page.locator('app-vimbly-left').getByRole('button', { name: 'Team sheet', exact: true }).click();
  const builder = page.locator('app-vimbly-builder');
  await expect(builder.locator('.poster[role=img]')).toContainText('UNDER 12 OTTERS');
  const team = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!.teamId;
  // Cancels all fixtures of the team, because the test doesn't know which of them the builder has
  // picked.
  for (const event of [...eventsOf(server.world)('saltmarsh').values()]) {
    if (event.eventType !== 'Fixture' || !event.contactLabelIds.includes(team)) continue;
    // The change is made to a copy and pushed to the page that is already open. The notice has to
    // appear without a reload.
    const eventFixture = { ...event, cancelledDate: Date.now(), editedDate: Date.now() };
    server.push('saveEvent', 'saltmarsh', { eventFixture: sendableEvent(eventFixture) });
  }
  await expect(builder.getByText('The match has been cancelled')).toBeVisible();
});

test('a coach learns that an image has no room for all matches, but a reel does', async ({
  page,
  server,
}) => {
  const events = eventsOf(server.world)('saltmarsh');
  // Taken as a pattern before the loop below, which may delete this very match from the map.
  const match = [...events.values()].find(({ eventType }) => eventType === 'Fixture')!;
  const today = DateTime.now().setZone('Europe/London').startOf('day');
  // Luxon counts Monday as 1 and Sunday as 7. Monday gives 12 % 7 = 5 days, Saturday 7 % 7 = 0 and
  // Sunday 6, so the result is the coming Saturday or today, at 14:00.
  const saturday = today.plus({ days: (13 - today.weekday) % 7, hours: 14 });
  // Clears the upcoming events, so that only the matches made below count. A map allows deleting
  // entries while it is being looped over.
  for (const [id, { startDate }] of events) {
    if (startDate > Date.now()) {
      events.delete(id);
    }
  }
  // Makes 13 matches, one more than an image can hold: indexes 0 to 11 on Saturday and index 12 on
  // Sunday.
  for (let index = 0; index < 13; index++) {
    const [eventFixtureId, startDate] = [
      9000 + index,
      saturday.plus({ days: index < 12 ? 0 : 1 }).toMillis(),
    ];
    events.set(eventFixtureId, { ...match, eventFixtureId, startDate, matchTime: startDate });
  }
  await page.goto('/app/vimbly');
  await page.getByRole('button', { name: 'Fixtures', exact: true }).click();
  const told = page.getByText(/only room for 12/);
  await expect(told).toBeVisible();
  const poster = page.locator('.poster[role=img]');
  // Only the 13th match is on a Sunday, so "Sun" tells whether it made it onto the poster.
  await expect(poster).not.toContainText('Sun');
  await page.locator('ion-segment-button', { hasText: 'Reel' }).click();
  await expect(poster).toContainText('Sun');
});

test('a coach types another end date, and the post shows the matches until then', async ({
  page,
  server,
}) => {
  const events = eventsOf(server.world)('saltmarsh');
  const match = [...events.values()].find(({ eventType }) => eventType === 'Fixture')!;
  const today = DateTime.now().setZone('Europe/London').startOf('day');
  const saturday = today.plus({ days: (13 - today.weekday) % 7, hours: 14 });
  for (const [id, one] of events) {
    if (one.startDate > Date.now()) {
      events.delete(id);
    }
  }
  // The number serves as the distance from Saturday and as part of the id: Oxley gets 9000,
  // Hilltop 9001 on Sunday, and Tolver 9008 on the Sunday a week later.
  for (const [opponent, days] of Object.entries({ Oxley: 0, Hilltop: 1, Tolver: 8 })) {
    const [eventFixtureId, startDate] = [9000 + days, saturday.plus({ days }).toMillis()];
    events.set(eventFixtureId, { ...match, eventFixtureId, opponent, startDate, matchTime: startDate });
  }
  await page.goto('/app/vimbly');
  await page.getByRole('button', { name: 'Fixtures', exact: true }).click();
  const builder = page.locator('app-vimbly-builder');
  await builder.locator('.kinds').getByRole('button', { name: 'Matches' }).click();
  const lines = builder.locator('app-vimbly-events app-fixture-line');
  // The range offered at first covers the weekend, so Tolver isn't listed yet.
  await expect(lines).toHaveCount(2);
  const until = builder.locator('app-vimbly-events').getByLabel('To');
  const type = async (days: number) => {
    await until.click();
    // The date field starts with the month. Move the cursor there.
    for (let part = 0; part < 3; part++) {
      await page.keyboard.press('ArrowLeft');
    }
    // The digits go in as month, day and year, so 2 May 2026 would be typed as 05022026. This
    // needs a browser whose date field has that order.
    await page.keyboard.type(saturday.plus({ days }).toFormat('MMddyyyy'), { delay: 50 });
  };
  await type(8);
  await until.blur();
  // The value of a date field is in ISO form, however the browser displays it.
  await expect(until).toHaveValue(saturday.plus({ days: 8 }).toISODate()!);
  await expect(lines).toContainText(['Oxley', 'Hilltop', 'Tolver']);
  await type(0);
  // The first date was confirmed by leaving the field, this one by Enter. The end date counts as a
  // whole day, so the match at 14:00 on Saturday stays in the list.
  await page.keyboard.press('Enter');
  await expect(lines).toHaveCount(1);
});

test('a coach finds a post again that wasn’t saved before the app was closed', async ({ page, server }) => {
  server.trouble('saveVimblyPost', { refuse: 'Not now' });
  await page.goto('/app/vimbly');
  await page.getByRole('button', { name: 'Fixtures', exact: true }).click();
  const builder = page.locator('app-vimbly-builder');
  await builder.locator('.kinds').getByRole('button', { name: 'Text' }).click();
  await builder.getByLabel('Headline').fill('Our big weekend');
  await expect.poll(() => server.received('saveVimblyPost')).toHaveLength(1);
  // Loading the page again drops everything held in memory. The server has refused the post, so it
  // can only come back from what the browser has kept.
  await page.goto('/app/vimbly');

  const home = page.locator('app-vimbly-rest');
  const unsaved = home.getByRole('heading', { name: 'Not saved yet' });
  await expect(unsaved).toBeVisible();

  // Before this, the coach creates and saves another post.
  await page.getByRole('button', { name: 'Results', exact: true }).click();
  await builder.locator('.kinds').getByRole('button', { name: 'Text' }).click();
  await builder.getByLabel('Headline').fill('What a weekend');
  await builder.getByRole('button', { name: 'Done' }).first().click();
  await builder.getByRole('button', { name: 'Close' }).click();
  // Only the saved post has a tile. The other one stays under its own heading, and saving a
  // different post must not remove it from there.
  await expect(home.locator('app-post-tile')).toHaveCount(1);
  await expect(unsaved).toBeVisible();

  await home.locator('ion-item', { hasText: 'Fixtures' }).click();
  await expect(builder.locator('.poster[role=img]')).toContainText('OUR BIG WEEKEND');
  await builder.getByRole('button', { name: 'Close' }).click();
  // Closing the builder has saved the post this time, so it moves from the unsaved ones to the
  // tiles.
  await expect(home.locator('app-post-tile')).toHaveCount(2);
  await expect(unsaved).toBeHidden();
});
