/*
 * Drives the Vimbly pages in a real browser, and checks both what the screen shows and what the
 * test server received or stored. Most tests take a match from the server's world with `matchOf`,
 * start a post on the page of that match, and then edit, generate, preview or share it. The tests
 * change stored matches directly through `eventsOf(server.world)` and then load a page, so that
 * the app fetches the new data. To change something under a page that stays open, they use
 * `server.push` instead. The order matters in both cases: a direct change comes before the `goto`,
 * and a push comes after the page is ready for it.
 */
import { DAY_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import type { VimblyPost } from '@common/wire/vimbly';
import sharp from 'sharp';
import { eventsOf, sendableEvent } from '../../apps/server/src/events/state';
import { postsOf } from '../../apps/server/src/vimbly/posts';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

// The last test doesn't use this member. It asks `pageOf` for a page of somebody else, in another
// club.
test.use({ as: 'Oluwaseun Adébáyò-Fairweather', club: 'saltmarsh' });

/** Returns a match of the coach's team: the last one that was played, or the next one. */
function matchOf(world: World, isPlayed: boolean): EventFixture {
  // If no team has this name, the filter below rejects every match, and the function ends with its
  // error instead of returning a match of another team.
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters');
  // A missing, null or zero `cancelledDate` counts as not cancelled. The filters create a new
  // array, so sorting it doesn't change the order in the world.
  const matches = [...eventsOf(world)('saltmarsh').values()]
    .filter(
      ({ eventType, cancelledDate }) => eventType === 'Fixture' && !(cancelledDate && cancelledDate > 0),
    )
    .filter(({ contactLabelIds }) => team && contactLabelIds.includes(team.teamId))
    .sort((one, other) => one.startDate - other.startDate);
  // A match counts as played when it has a home score, whatever its date is. The score is text, so
  // "0" counts as a score but an empty string doesn't. The list runs from old to new, so `at(-1)`
  // gives the latest played match and `find` gives the earliest future one.
  const found = isPlayed
    ? matches.filter(({ homeScore }) => !!homeScore).at(-1)
    : matches.find(({ startDate }) => startDate > Date.now());
  if (!found) throw new Error('The team has no such match');
  // Callers that want to change the match on the server look it up again in `eventsOf` by its
  // `eventFixtureId`.
  return sendableEvent(found);
}

// Follows one post through its whole life: generated from a result, given a handle, shared or
// downloaded, taken out of the gallery, and then opened again after the match itself has changed.
test('a coach creates an image of a result on the page of the match, and shares it', async ({
  page,
  server,
  isMobile,
}) => {
  // Simulate a browser that can share files with other apps, and record which files it gets.
  await page.addInitScript(() => {
    // An init script runs before the scripts of the page, so the app already finds these
    // replacements when it starts. It runs again on each page load, which also empties this list.
    const shared: string[] = [];
    Object.assign(window, { shared });
    navigator.canShare = () => true;
    // Keeps the type and the size as text, for example "image/png 48213", because `evaluate` can
    // hand text back to the test but not a file. The promise resolves, so the app sees a share
    // that succeeded.
    navigator.share = async ({ files = [] } = {}) => void shared.push(`${files[0]?.type} ${files[0]?.size}`);
  });
  const match = matchOf(server.world, true);
  await page.goto(`/app/events/open/${match.eventFixtureId}`);
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Make a post').click();

  const chooser = page.locator('app-vimbly-template-chooser');
  // The poster shows the name in capitals. Comparing five characters is enough: "Harbour Rangers"
  // becomes "HARBO", and the check doesn't depend on how the poster shows the rest.
  await expect(chooser.locator('.now app-still-poster')).toContainText(
    match.opponent.toUpperCase().slice(0, 5),
  );
  await chooser.getByRole('button', { name: 'Result' }).click();

  const builder = page.locator('app-vimbly-builder');
  // The checks for a PNG further down depend on this choice.
  await builder.locator('ion-segment-button', { hasText: 'Image' }).click();
  await builder.getByRole('button', { name: 'Generate' }).click();
  await page.getByRole('button', { name: 'View', exact: true }).click();

  const preview = page.locator('app-vimbly-preview');
  await expect(preview.getByText(`vs ${match.opponent}`)).toBeVisible();
  await preview.getByRole('button', { name: 'Instagram', exact: true }).click();
  await preview.getByRole('textbox').fill('@otters');
  await preview.getByRole('button', { name: 'Done' }).click();
  // Locators are evaluated again at each use, so this one also serves to switch the toggle off
  // later.
  const gallery = preview.locator('ion-toggle', { hasText: 'Show in the gallery' });
  await gallery.click();
  if (isMobile) {
    await preview.getByRole('button', { name: 'Share', exact: true }).click();
    // Five digits mean at least 10,000 bytes, so "image/png 9999" would fail. An empty or almost
    // empty file therefore doesn't pass as a poster.
    await expect.poll(() => page.evaluate('shared[0]')).toMatch(/^image\/png \d{5,}/);
  } else {
    await preview.getByRole('button', { name: 'Download' }).click();
    // Start waiting before the click that causes the download. If the test began to wait after it,
    // a fast download could already be over.
    const download = page.waitForEvent('download');
    await page.getByRole('link', { name: 'Click to download' }).click();
    expect((await download).suggestedFilename()).toMatch(/\.png$/);
  }

  // While the other app is open, the phone may close this page. So the app has to save the post now.
  await page.evaluate(() => dispatchEvent(new Event('pagehide')));
  // Looks at the latest save only, and compares just the fields named here, so other values in the
  // post don't matter.
  await expect
    .poll(() => server.received('saveVimblyPost').at(-1))
    .toMatchObject({
      fields: { vimblyPost: { socialHandles: { instagram: { onOff: true, detail: '@otters' } } } },
    });
  // The coach returns to the app and removes the post from the gallery.
  const stored = () => [...postsOf(server.world).values()][0];
  // `stored` reads the map again on each attempt, and gives undefined as long as there is no post.
  // The poll then simply tries again.
  await expect.poll(() => stored()?.joinGallery).toBe(true);
  await gallery.click();
  // No `pagehide` is sent this time, so the app has to save the changed toggle without it.
  await preview.getByRole('button', { name: 'Close' }).click();
  await expect.poll(() => stored()?.joinGallery).toBe(false);

  // After this, somebody corrects the score of the match.
  const events = eventsOf(server.world)('saltmarsh');
  // Stores a copy with the new score, so `match` keeps the old one. The next `goto` loads the app
  // again, and the post made with the old score meets the corrected match.
  events.set(match.eventFixtureId, { ...events.get(match.eventFixtureId)!, homeScore: '17' });
  await page.goto('/app/vimbly');
  await page.locator('app-post-tile .open').click();
  await expect(preview.getByText('Some details in this post have changed')).toBeVisible();

  // After this, the match is cancelled.
  const eventFixture = { ...match, cancelledDate: Date.now(), editedDate: Date.now() };
  // This message has to reach the preview while it is open, because the test doesn't load the page
  // again.
  server.push('saveEvent', 'saltmarsh', { eventFixture });
  await expect(preview.getByText('The match has been cancelled')).toBeVisible();
});

test('a coach deletes a photo they have just chosen for a new post', async ({ page, server }) => {
  // Draws a plain rectangle in memory, so the test needs no image on disk. The name given to it
  // below is what the test uses to find the photo in the chooser.
  const picture = sharp({ create: { width: 900, height: 600, channels: 3, background: '#2a7' } });
  const file = { name: 'wrong.png', mimeType: 'image/png', buffer: await picture.png().toBuffer() };
  await page.goto(`/app/events/open/${matchOf(server.world, true).eventFixtureId}`);
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Make a post').click();
  const chooser = page.locator('app-vimbly-template-chooser');
  await chooser.locator('app-media-shelf input[type=file]').setInputFiles(file);
  await page.locator('app-media-tools').getByRole('button', { name: 'Create a graphic' }).click();
  const chosen = chooser.locator('.chosen');
  await expect(chosen).toContainText('wrong.png');
  await chooser.getByRole('button', { name: 'More about wrong.png' }).click();
  // There are two buttons for this: one in the menu, and one in the question that follows. The
  // photo has to disappear from the chosen ones after the second.
  await page.locator('app-media-menu').getByText('Delete').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(chosen).toBeHidden();
});

// Edits the line-up in two rounds. The second round also shows that the captain from the first one
// is kept.
test('a coach changes the order, numbers and captain of a line-up, and adds a guest', async ({
  page,
  server,
}) => {
  const match = matchOf(server.world, true);
  await page.goto(`/app/events/open/${match.eventFixtureId}`);
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Make a post').click();
  await page.locator('app-vimbly-template-chooser').getByRole('button', { name: 'Team sheet' }).click();

  const builder = page.locator('app-vimbly-builder');
  const poster = builder.locator('.poster[role=img]');
  await builder.locator('ion-segment-button', { hasText: 'Image' }).click();
  await builder.locator('.kinds').getByRole('button', { name: 'Players' }).click();
  await expect(builder.locator('app-teamsheet-players li').first()).toBeVisible();
  await builder.getByRole('button', { name: 'Change order' }).click();

  const order = page.locator('app-organise-teamsheet');
  // This locator means "whoever is second now", not a certain player. After the move it points to
  // somebody else, so the name is read, and the number and captain are set, before the arrow key
  // is pressed.
  const second = order.getByRole('listitem').nth(1);
  const name = (await second.locator('.name').innerText()).trim();
  // The poster shows the last word of the name in capitals, so "Sami Haddad" would become
  // "HADDAD".
  const surname = name.split(' ').at(-1)?.toUpperCase() ?? '';
  await second.getByLabel('Shirt number').fill('10');
  await second.getByLabel('Captain').check();
  await second.getByLabel('Move').press('ArrowUp');
  await expect(order.getByRole('listitem').first()).toContainText(name);
  await order.getByRole('button', { name: 'Done' }).click();
  // The number and the name are separate pieces of text without a space between them, which gives
  // for example "10HADDAD (C)".
  await expect(poster).toContainText(`10${surname} (C)`);

  // The coach adds a player who only exists in this post.
  await builder.getByRole('button', { name: 'Change order' }).click();
  await order.getByRole('button', { name: 'Add a player' }).click();
  await page.getByLabel('Player’s name').fill('Ann Marie Guest');
  await page.locator('app-vimbly-create-player').getByRole('button', { name: 'Create' }).click();
  // The field for the position accepts few letters. A position from the calendar may be longer, and must not be cut
  // off.
  const keeper = page.locator('app-vimbly-create-player');
  await order.getByRole('button', { name, exact: true }).click();
  // Four or more characters must be in the field. If the app cut the position down when it opened
  // the form, a shorter value would fail here.
  await expect(keeper.getByLabel('Position')).toHaveValue(/.{4}/);
  await keeper.getByLabel('After the name').fill('on loan');
  await keeper.getByRole('button', { name: 'Update' }).click();
  await order.getByRole('button', { name: 'Done' }).click();
  await expect(poster).toContainText('GUEST');
  // The extra words come after the mark of the captain, also in capitals, as in "HADDAD (C) ON
  // LOAN".
  await expect(poster).toContainText(`${surname} (C) ON LOAN`);
});

test('a coach is asked for a missing score, and gets the other team’s players by choosing its match', async ({
  page,
  server,
}) => {
  const match = matchOf(server.world, true);
  const stored = eventsOf(server.world)('saltmarsh').get(match.eventFixtureId);
  // Changes the stored object itself, before any page is opened, so the app gets the match without
  // a score from the start.
  if (stored) {
    Object.assign(stored, { homeScore: '', awayScore: '' });
  }
  const builder = page.locator('app-vimbly-builder');
  const poster = builder.locator('.poster[role=img]');
  // Loads the page of the match again for each kind of post, so the second post doesn't start in
  // the builder that the first one left open.
  const start = async (kind: string) => {
    await page.goto(`/app/events/open/${match.eventFixtureId}`);
    await page.getByRole('button', { name: 'More options' }).click();
    await page.getByText('Make a post').click();
    const chooser = page.locator('app-vimbly-template-chooser');
    await chooser.getByRole('button', { name: kind, exact: true }).first().click();
  };
  await start('Result');
  await builder.getByRole('button', { name: 'Generate' }).click();
  await expect(builder.getByText('There’s no score yet')).toBeVisible();
  // This check follows the visible message, so the click has been handled by then. Without that
  // wait, it could pass simply because the app was still busy.
  expect(server.received('vimblyGenerate')).toHaveLength(0);

  await start('Team sheet');
  // `innerText` reads the poster once and doesn't wait. So wait here until there is a number
  // followed by a name, or the next line could read a poster without players.
  await expect(poster).toContainText(/\d+ \w{2,}/);
  // The last six lines of the poster stand for the players of the coach's own team. They have to
  // be read before the match is removed.
  const players = (await poster.innerText()).split('\n').slice(-6);
  await builder.locator('.kinds').getByRole('button', { name: 'Match' }).click();
  await builder.getByRole('button', { name: 'Remove match' }).click();
  await expect(poster).not.toContainText(players.join(''));
  await builder.getByRole('button', { name: 'Choose a match' }).click();
  const others = page.locator('app-vimbly-select-event ion-item', { hasText: 'Under 14 Herons' });
  await others.first().locator('ion-radio').click();
  await page.getByRole('button', { name: 'Add to graphic' }).click();
  await expect(poster).toContainText('UNDER 14 HERONS');
  // The new heading is already visible at this point, so this looks at the poster of the chosen
  // match and not at the one before it.
  await expect(poster).not.toContainText(players.join(''));
});

test('the description of an image has the new date of a match that was moved', async ({ page, server }) => {
  const match = matchOf(server.world, false);
  const events = eventsOf(server.world)('saltmarsh');
  // Moves the match, generates an image from it, and returns the description that was sent
  // together with the date it should contain. The days count from the original date, because
  // `match` itself doesn't change.
  const told = async (days: number) => {
    const startDate = match.startDate + days * DAY_MS;
    const moved = { startDate, matchTime: startDate, editedDate: Date.now() };
    events.set(match.eventFixtureId, { ...events.get(match.eventFixtureId)!, ...moved });
    await page.goto(`/app/events/open/${match.eventFixtureId}`);
    await page.getByRole('button', { name: 'More options' }).click();
    await page.getByText('Make a post').click();
    await page.getByRole('button', { name: 'Use the old version' }).click();
    await page.getByText('Event Details').click();
    await page.getByRole('button', { name: 'Generate' }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Image' }).click();
    await page.getByRole('button', { name: 'Later', exact: true }).click();
    // Gives a short date such as "14 Mar", which the description must contain literally.
    const day = new Date(startDate).toLocaleDateString('en-GB', { day: 'numeric', month: 'short' });
    // If no request was received, the description becomes the text "undefined", and the comparison
    // below fails with a readable message.
    return [String(server.received('vimblyGenerate').at(-1)?.fields['description']), day] as const;
  };
  // The rounds run one after the other on the same match. The second one fails if the app still
  // describes the date from the first.
  for (const days of [0, 7]) {
    const [description, day] = await told(days);
    expect(description).toContain(day);
  }
});

/**
 * Moves the next matches to the coming weekend. In the demo data, they are on the right days only if today is a
 * Thursday.
 */
function playThisWeekend(world: World): void {
  const saturday = new Date();
  // Sunday counts as 7 instead of 0, so the week runs from Monday to Sunday. Monday gives (13 - 1)
  // % 7 = 5 days, Saturday gives 0, and Sunday gives 6, which is the Saturday after it.
  // `setUTCDate` continues into the next month by itself.
  saturday.setUTCDate(saturday.getUTCDate() + ((13 - (saturday.getUTCDay() || 7)) % 7));
  // `setUTCHours` returns the time in milliseconds, which is the form that `startDate` has.
  const time = saturday.setUTCHours(14, 0, 0, 0);
  const isNext = ({ eventType, startDate }: Pick<EventFixture, 'eventType' | 'startDate'>) =>
    eventType === 'Fixture' && startDate > Date.now() && startDate < Date.now() + 7 * DAY_MS;
  // Changes the stored matches themselves, and gives them all the same time. Matches that are more
  // than a week away keep their dates.
  for (const match of [...eventsOf(world)('saltmarsh').values()].filter(isNext)) {
    Object.assign(match, { startDate: time, matchTime: time });
  }
}

test('a coach creates a video of the weekend’s matches', async ({ page, server }) => {
  // Must happen before the page is opened, because the app loads the matches from the server then.
  playThisWeekend(server.world);
  await page.goto('/app/vimbly');
  await page.locator('app-vimbly-left').getByRole('button', { name: 'Fixtures' }).click();
  const builder = page.locator('app-vimbly-builder');
  const poster = builder.locator('.poster[role=img]');
  await builder.locator('.kinds').getByRole('button', { name: 'Matches' }).click();
  const rows = builder.locator('app-fixture-line');
  await expect(rows.first()).toBeVisible();
  // `count` doesn't wait for anything, so the rows must be visible first.
  const count = await rows.count();
  const first = await rows.first().getByRole('heading').innerText();

  await builder.getByRole('button', { name: 'Change matches' }).click();
  const picker = page.locator('app-vimbly-fixtures-picker');
  await picker.getByRole('button', { name: 'Add a subtitle' }).click();
  await picker.getByPlaceholder('Subtitle').fill('Come and watch');
  await picker.locator('ion-checkbox', { hasText: first }).first().click();
  const leftOut = picker.getByRole('heading', { name: 'Not included' });
  await expect(leftOut).toBeVisible();
  // The coach chooses a longer period, but its matches can't be loaded. The old list must disappear.
  const until = picker.getByLabel('To', { exact: true });
  // Remember the end of the period, so that the test can return to exactly the same matches.
  const sunday = await until.inputValue();
  // Set this before the date changes, because the new date is what makes the app ask for matches.
  server.trouble('clubEvents', { refuse: 'Not now' });
  await until.fill('2030-01-01');
  await until.blur();
  const again = picker.getByRole('button', { name: 'Try again' });
  await expect(again).toBeVisible();
  await expect(leftOut).toBeHidden();
  await until.fill(sunday);
  await until.blur();
  await expect(again).toBeHidden();
  // The match that was left out must still be left out after the failed attempt. Otherwise the
  // count below would be wrong.
  await expect(leftOut).toBeVisible();
  await picker.getByRole('button', { name: 'Use these matches' }).click();
  await expect(rows).toHaveCount(count - 1);
  await expect(poster).toContainText(/come and watch/i);

  await builder.getByLabel('Subheading').fill('Derby weekend');
  await builder.getByRole('button', { name: 'Done' }).first().click();
  await expect(poster).toContainText(/derby weekend/i);
  await builder.getByRole('button', { name: 'Generate' }).click();
  await page.getByRole('button', { name: 'View', exact: true }).click();
  const video = page.locator('app-vimbly-preview video');
  // The duration is NaN until the browser has read the start of the video. NaN isn't greater than
  // 4, so the poll continues until the real length in seconds is known.
  await expect.poll(() => video.evaluate((film: HTMLVideoElement) => film.duration)).toBeGreaterThan(4);
});

test('a coach uses the old version of Vimbly, which remembers the name of the opposition', async ({
  page,
  server,
}) => {
  const match = matchOf(server.world, true);
  // Starts with `goto`, so the second call loads the app again. The name of the opposition then
  // can't come from the memory of the open page.
  const open = async () => {
    await page.goto(`/app/events/open/${match.eventFixtureId}`);
    await page.getByRole('button', { name: 'More options' }).click();
    await page.getByText('Make a post').click();
    await page.getByRole('button', { name: 'Use the old version' }).click();
    await page.getByText('Event Details').click();
  };
  await open();
  const design = page.locator('app-vimbly-team-sheet-templates');
  await design.getByLabel('Opposition').fill('The Rovers');
  const poster = design.locator('.poster[role=img]');
  await expect(poster).toContainText('THE ROVERS');
  // At the same time, somebody corrects the score.
  const eventFixture = { ...match, homeScore: '17', editedDate: Date.now() };
  server.push('saveEvent', 'saltmarsh', { eventFixture });
  await expect(poster).toContainText('17');
  await design.getByRole('button', { name: 'Generate' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Image' }).click();
  // Wait until the server has the request. The next `open` leaves this page, and could interrupt a
  // request that is still on its way.
  await expect.poll(() => server.received('vimblyGenerate')).toHaveLength(1);
  // Close the alert, because it would cover the page of the match.
  await page.getByRole('button', { name: 'Later', exact: true }).click();

  await open();
  await expect(design.getByLabel('Opposition')).toHaveValue('The Rovers');
});

test('a member learns that a graphic for another club is ready when they switch to that club', async ({
  pageOf,
  server,
  isMobile,
}) => {
  const page = await pageOf('Maëlle Kowalczyk', 'tern');
  await page.goto('/app');
  const band = page.locator('.band').first();
  await expect(band).toContainText('Tern Point');
  // Wait for the number on the notifications. From then on, the app also receives messages from the server.
  const news = isMobile
    ? page.locator('ion-tab-button', { hasText: 'Notifications' })
    : page.locator('ion-button', { has: page.locator('[name="notifications-outline"]') });
  await expect(news.locator('ion-badge')).toHaveText(/^\d+/, { timeout: 20_000 });
  // The graphic belongs to Saltmarsh and to this member, while her page shows Tern Point. The
  // alert may therefore have to wait until she switches.
  const { dravoVoucherId } = server.world.clubs.get('saltmarsh')!;
  const { userAccountId } = server.world.personNamed('Maëlle Kowalczyk');
  const generatedClubMedia = { mimeType: 'image/png', caption: 'Derby day' };
  // Contains just a few of the fields of a post, which is why the cast below goes through
  // `unknown`. The caption is the text that the alert quotes at the end.
  const made = { vimblyPostId: 7, dravoVoucherId, userAccountId, status: 'Generated', generatedClubMedia };
  server.push('vimblyGenerate', 'saltmarsh', { vimblyPost: made as unknown as VimblyPost });
  await page
    .getByRole('button', { name: /^Change club/ })
    .first()
    .click();
  const title = 'Saltmarsh Athletic';
  await page.locator('ion-modal.show-modal').getByRole('button', { name: title }).first().click();
  await expect(page.locator('ion-alert')).toContainText('You can now share “Derby day”');
});
