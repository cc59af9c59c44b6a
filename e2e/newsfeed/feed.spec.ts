/*
 * Tests the newsfeed as readers see it on the dashboard: reacting, commenting, reporting and
 * posting, and what is left of all this after a reload or without a connection. A test finds a
 * card by its text, works there or in the detail view or composer that it opens, and then compares
 * the page with the server's data and requests. Many tests prepare the feed in the world before
 * the page loads, or use server.trouble to delay or refuse a request before the step that sends
 * it. A second reader's page shows which changes arrive without a reload.
 */
import type { Locator, Page } from '@playwright/test';
import { eventsOf } from '../../apps/server/src/events/state';
import { feedOf } from '../../apps/server/src/newsfeed/feed';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/**
 * The picture is part of the code, so the tests need no file on disk. The composer shows its name,
 * and the test of separate drafts looks for this name.
 */
const photo = {
  name: 'mug.png',
  mimeType: 'image/png',
  buffer: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  ),
};

test('a member reacts to a post and changes their mind', async ({ page, server }) => {
  await page.goto('/app/dashboard');
  const post = page.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  // The exact name matters, because “React” would otherwise also match a button such as “1
  // reaction”.
  const way = post.getByRole('button', { name: 'React', exact: true });
  const react = (name: string) => post.getByRole('button', { name, exact: true }).click();
  // Finds a chip by the alternative text of its picture. That text isn't part of the chip's own
  // text, which is therefore just the number.
  const count = (name: string) => post.locator('.chip', { has: page.getByAltText(name, { exact: true }) });
  // The reactions only appear when the members are loaded, so wait longer.
  await expect(count('Like')).toHaveText('21', { timeout: 20_000 });
  // The choice is opened with the keyboard here and with a click the second time, so both ways are
  // covered.
  await way.press('Enter');
  await react('Win');
  await expect(count('Win')).toHaveText('1');
  await way.click();
  await react('Like');
  // The 21 earlier likes and this one make 22. The chip for the first reaction disappears, because
  // the new reaction replaces it instead of being added.
  await expect(count('Like')).toHaveText('22');
  await expect(count('Win')).toHaveCount(0);
  // One request for each choice. Changing from one reaction to the other must not need a third
  // that takes the first one back.
  expect(server.received('reactToPost')).toHaveLength(2);
});

test('a member’s reaction is saved, although they close the page at once', async ({ page, server }) => {
  await page.goto('/app/dashboard');
  const post = page.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  await post.getByRole('button', { name: 'Options' }).click();
  await page.getByRole('button', { name: 'Report post' }).click();
  await page.locator('app-report-post').getByRole('button', { name: 'React', exact: true }).click();
  await page.locator('app-newsfeed-reaction').getByRole('button', { name: 'Like', exact: true }).click();
  // Follows the click without waiting for an answer, so the reaction may still be on its way when
  // the dialog closes.
  await page.keyboard.press('Escape');
  // Polls, because the request may arrive after the dialog has gone.
  await expect.poll(() => server.received('reactToPost')).toHaveLength(1);
});

test('a member’s report says who has written what, because the author may delete the post', async ({
  page,
  server,
}) => {
  // Reports never go to the author, who is the club’s only administrator.
  const { userAccountId } = server.world.personNamed('Bo Li');
  // Gives the report somebody to go to. This has to happen before the member opens the page and
  // sends it.
  server.world.membership('saltmarsh', userAccountId)!.isAdministrator = true;
  await page.goto('/app/dashboard');
  const post = page.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  await post.getByRole('button', { name: 'Options' }).click();
  await page.getByRole('button', { name: 'Report post' }).click();
  const report = page.locator('app-report-post');
  await report.getByRole('textbox').fill('This isn’t true');
  await report.getByRole('button', { name: 'Send' }).click();
  await expect(report).toBeHidden();
  const [sent] = server.received('sendMessageMkII');
  // The s flag lets the dot match line breaks, too. So the author, the quoted post and the
  // member's own words may be on different lines, but must come in this order.
  expect(sent?.fields['message']).toMatch(
    /Gwenllian Prys-Abercrombie: “The floodlights are back.*This isn’t true/s,
  );
});

test('a member sees a result with the scores in the right order, even if nobody has entered where the match was', async ({
  page,
  server,
}) => {
  const events = eventsOf(server.world)('saltmarsh');
  const { teamId } = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  // A tournament has no opponent, only a title.
  const cup = { opponent: '', title: 'Coast Cup', homeFixture: 'Unknown', homeScore: '3', awayScore: '1' };
  // All past events of the team get the same cup data, so it doesn't matter which of them the feed
  // shows first.
  for (const event of events.values()) {
    const isPlayed = event.startDate < Date.now() && event.contactLabelIds.includes(teamId);
    if (isPlayed) {
      // Stores a changed copy under the key it already has. This adds no entry to the map, so the
      // loop doesn't meet the event a second time.
      events.set(event.eventFixtureId, { ...event, ...(cup as Partial<typeof event>) });
    }
  }
  // Delete all other posts, because the page only loads the newest ones at first.
  const feed = feedOf(server.world);
  for (const [id, { post }] of feed) {
    // A post without an event is looked up as -1, finds nothing, and is deleted like the others. A
    // map allows deleting entries while a loop goes through it.
    if (!events.has(post.eventFixtureId ?? -1)) {
      feed.delete(id);
    }
  }
  await page.goto('/app/dashboard');
  const score = page.locator('app-post-event-fixture', { hasText: 'Coast Cup' }).first();
  // The stored scores are 3 for home and 1 for away. As the place is unknown, the cup's title
  // comes first with the 1, and the team follows with its own 3. The scores have to change places
  // together with the names.
  await expect(score).toContainText(/Coast Cup\s*1 – 3\s*Under 12 Otters/, { timeout: 20_000 });
});

test('an administrator deletes a post for everybody, while a member can only block its author', async ({
  page,
  pageOf,
}) => {
  const admin = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  const cardOn = (reader: Page) => reader.locator('app-newsfeed-card-new', { hasText: 'Walk-on films' });
  // Opens the dashboard and clicks a button on the reader's card until the expected element is
  // visible. The short time limits inside end an attempt early, so that the next one can start
  // with a fresh look at the page.
  const tap = async (reader: Page, button: string | RegExp, opened: Locator) => {
    await reader.goto('/app/dashboard');
    // The app may load products above the post, which move it during the click. Try again then.
    await expect(async () => {
      // An earlier click may have worked just after its attempt ran out of time. Another click
      // would then aim at a card that is covered by what has opened.
      if (await opened.isVisible()) return;
      if (!(await cardOn(reader).isVisible())) {
        // The post is an older one and may not be loaded yet. Scrolling to the end of the list
        // makes the app fetch more.
        await reader.locator('app-newsfeed ion-infinite-scroll').scrollIntoViewIfNeeded({ timeout: 1000 });
      }
      await cardOn(reader).getByRole('button', { name: button }).first().click({ timeout: 3000 });
      await expect(opened).toBeVisible({ timeout: 3000 });
    }).toPass();
  };
  const read = page.locator('app-feed-post-detail');
  // Leaving out the first letter makes the pattern fit “Comment” as well as “3 comments”, so it
  // doesn't matter whether the post already has some.
  await tap(page, /omment/, read);
  await expect(read).toContainText('Walk-on films');
  const remove = admin.getByRole('button', { name: 'Delete post' });
  await tap(admin, 'Post options', remove);
  await remove.click();
  await admin.locator('ion-alert').getByRole('button', { name: 'Delete' }).click();
  await expect(cardOn(admin)).toHaveCount(0);
  // The member still has the post open while the administrator deletes it. The message and the
  // closing of the view have to come without a reload.
  await expect(page.getByText('This post is no longer in the newsfeed')).toBeVisible();
  await expect(read).toHaveCount(0);

  const floodlights = page.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  // Once another post is visible, the newsfeed is back. Only then does the next check prove that
  // the deleted one is missing.
  await expect(floodlights).toBeVisible({ timeout: 20_000 });
  await expect(page.getByText('Walk-on films')).toHaveCount(0);
  await floodlights
    .getByRole('button', { name: /omment/ })
    .first()
    .click();
  await read.getByRole('button', { name: 'Post options' }).click();
  await expect(page.getByRole('button', { name: 'Delete post' })).toHaveCount(0);
  await page.getByRole('button', { name: 'Block this member' }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Block', exact: true }).click();
  await expect(read).toHaveCount(0);
  // The blocked member wrote this post, so it has to leave the newsfeed behind the closed view,
  // too.
  await expect(floodlights).toHaveCount(0);
});

test('posts from social media that load late don’t move the post that a member is looking at', async ({
  page,
  server,
}) => {
  // Must be set before the page loads. Eight seconds leave time to scroll to a post and to measure
  // its place before the others arrive.
  server.trouble('getTwitterTimeline', { delay: 8000 });
  await page.goto('/');
  const last = page.locator('[data-post]', { hasText: 'Mateusz' }).first();
  await last.evaluate((post) => post.scrollIntoView({ block: 'center' }));
  // Rounding keeps fractions of a pixel from counting as a movement.
  const top = async () => Math.round((await last.boundingBox())?.y ?? 0);
  const late = page.locator('[data-post]', { hasText: 'Both pitches passed' });
  await expect(late).toBeHidden();
  // Declared outside the block that is tried again, because the position from its last round is
  // needed after the late posts have arrived.
  let before = NaN;
  // Wait until everything above the posts is loaded.
  await expect(async () => {
    before = await top();
    // Two measurements with a pause between them have to agree. If they don't, something above is
    // still loading, and the block starts again with a new position.
    await page.waitForTimeout(700);
    expect(await top()).toBe(before);
  }).toPass();
  // It's enough that the post is in the document. Whether the posts can also be seen is checked at
  // the end.
  await expect(late).toBeAttached({ timeout: 30_000 });
  // A shift of up to two pixels is accepted in either direction: from 400, the post may get to 398
  // or 402, but not to 403.
  expect(Math.abs((await top()) - before)).toBeLessThan(3);
  // Loading this post must not leave any other post invisible.
  const unseen = () =>
    page
      .locator('[data-post]')
      .evaluateAll((posts) =>
        posts.filter((post) => !+getComputedStyle(post).opacity).map((post) => post.textContent),
      );
  // An opacity of 0 counts as unseen, while 0.5 or 1 doesn't. It polls, because posts may still be
  // fading in. The list holds the texts of the posts, so a failure names them.
  await expect.poll(unseen).toEqual([]);
});

test('a photo that couldn’t be loaded appears when the member is online again', async ({
  page,
  context,
  announced,
}) => {
  // Blocked photos and a lost connection make the browser report errors, so the test announces
  // these messages beforehand.
  announced.push(/Failed to load resource|WebSocket/);
  const photos = /thumbnails/;
  // Has to be in place before the page opens. Otherwise, the photo could load at the first
  // attempt, and there would be nothing to recover from.
  await page.route(photos, (route) => route.abort());
  await page.goto('/app/dashboard');
  const photo = page
    .locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' })
    .locator('lazy-image');
  // The picture loads lazily, so it has to come into view before its loading can fail.
  await photo.evaluate((tile) => tile.scrollIntoView({ block: 'center' }), undefined, { timeout: 60_000 });
  await expect(photo.locator('.none')).toBeVisible();
  // The way is clear again before the connection changes. Going offline and back then tells the
  // page that it is online, and this alone has to bring the photo, because nothing reloads the
  // page.
  await page.unroute(photos);
  await context.setOffline(true);
  await context.setOffline(false);
  // A picture that failed to load also counts as complete. The next line is therefore needed as
  // well: the placeholder must be gone.
  await expect(photo.locator('img')).toHaveJSProperty('complete', true);
  await expect(photo.locator('.none')).toHaveCount(0);
});

test('a member scrolls to older posts, and opens one to see all its photos', async ({ page }) => {
  await page.goto('/app/dashboard');
  const post = page.locator('app-newsfeed-card-new', { hasText: 'Cup winners' });
  await expect(page.locator('app-newsfeed-card-new').first()).toBeVisible({ timeout: 20_000 });
  // Each scroll to the end may load only some of the older posts. Scrolling and looking are
  // repeated together until the post has turned up.
  await expect(async () => {
    await page.locator('app-newsfeed ion-infinite-scroll').scrollIntoViewIfNeeded();
    await expect(post).toBeVisible({ timeout: 1000 });
  }).toPass();
  // The card shows five photos and a button for the one that is left. The detail view then has to
  // show all 5 + 1 = 6.
  await expect(post.locator('.media')).toHaveCount(5);
  await post.getByRole('button', { name: '1', exact: true }).click();
  const detail = page.locator('app-feed-post-detail');
  await expect(detail.locator('app-newsfeed-post-item img')).toHaveCount(6);
  await detail.getByRole('button', { name: 'Close' }).click();
  await expect(detail).toHaveCount(0);
});

test('a member who starts a comment finds it again after reloading the page, unless it is private', async ({
  page,
  server,
}) => {
  // Changes the world before the page loads. Without any comments, the button below starts a new
  // one, and the box has the focus at once.
  for (const { post } of feedOf(server.world).values()) {
    post.comments = [];
  }
  await page.goto('/app/dashboard');
  const post = page.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  const comment = post.getByRole('button', { name: 'Comment', exact: true });
  await comment.click();
  const detail = page.locator('app-feed-post-detail');
  const box = detail.getByPlaceholder('Write a comment');
  await expect(box).toBeFocused();
  await box.fill('I bring the tea');
  // Comes straight after typing. The view isn't closed first, so the draft must already be stored
  // or be stored while the page goes away.
  await page.reload();
  await comment.click();
  await expect(box).toHaveValue('I bring the tea');
  // The app stores unsent comments, but not private ones. After a reload, such a comment would be visible to everybody.
  await box.fill('@Bo only between us');
  // Sends the event that a page gets when it is left, which is the app's last chance to store a
  // draft, and reads the storage in the same call. This shows what a reload would find, without
  // reloading.
  const kept = await page.evaluate(() => {
    dispatchEvent(new Event('pagehide'));
    return Object.values(sessionStorage).join();
  });
  // The earlier public draft must be gone, too. If it stayed, the member would find the old text
  // about tea after a reload.
  expect(kept).not.toMatch(/between us|tea/);
});

test('a member replies to a comment, and reports another one', async ({ page, server }) => {
  await page.goto('/app/dashboard');
  const post = page.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  await post.getByRole('button', { name: '3 comments' }).click();
  const detail = page.locator('app-feed-post-detail');
  const comment = (text: string) => detail.locator('.comment', { hasText: text });
  await comment('I promised to think').getByRole('button', { name: 'Reply' }).click();
  await expect(detail.getByText('replying to Bo Li')).toBeVisible();
  // The tags have to appear as typed. If the page treated them as markup, the comment would read
  // “Too late”, and the search for the full text would find nothing.
  await detail.getByPlaceholder('Write a comment').fill('Too <b>late</b>');
  await detail.getByRole('button', { name: 'Send' }).click();
  await expect(comment('Too <b>late</b>')).toBeVisible();

  server.trouble('flagCommentInappropriate', { refuse: 'Not today' });
  // In the first round, the report is refused: one error is shown, and the comment stays. In the
  // second, the server accepts it, and both are gone. So the same number fits both checks in each
  // round.
  for (const count of [1, 0]) {
    await comment('We heard flapjacks').getByRole('button', { name: 'Comment options' }).click();
    await page.getByText('It’s inappropriate').click();
    // When the member tries again, the previous error disappears.
    await expect(page.getByText('Not today')).toHaveCount(count);
    await expect(comment('We heard flapjacks')).toHaveCount(count);
  }
  await detail.getByPlaceholder('Write a comment').fill('And');
  await detail.getByRole('button', { name: 'Close' }).click();
  // There is still unsent text in the box, so closing the view asks first.
  await page.getByRole('button', { name: 'Leave', exact: true }).click();
  // The number is the same as at the start for a reason: the reply adds one comment and the
  // reported one disappears, so 3 + 1 - 1 = 3.
  await expect(post.getByRole('button', { name: '3 comments' })).toBeVisible();
});

test('a member comments on one of several photos, and the comment is counted for the whole post', async ({
  page,
  server,
}) => {
  const posts = [...feedOf(server.world).values()].map(({ post }) => post);
  const several = posts.find(({ posted, postItems }) => posted > 0 && postItems.length > 1)!;
  // A new time moves the post to the top, where it is loaded at once. Without its old comments,
  // the count at the end has to be exactly 1.
  Object.assign(several, { posted: Date.now(), comments: [] });
  await page.goto('/app/dashboard');
  const card = page.locator('app-newsfeed-card-new', { hasText: several.postItems[0]!.caption.slice(0, 20) });
  await card.getByRole('button', { name: 'Comment', exact: true }).click();
  const detail = page.locator('app-feed-post-detail');
  // Chooses the first photo, so that the comment belongs to this photo and not to the post as a
  // whole.
  await detail.locator('.chip', { hasText: 'Comment' }).first().click();
  await detail.getByPlaceholder('Write a comment').fill('Great catch');
  await detail.getByRole('button', { name: 'Send' }).click();
  await expect(detail.locator('.comment', { hasText: 'Great catch' })).toBeInViewport();
  await detail.getByRole('button', { name: 'Close' }).click();
  await expect(card.getByRole('button', { name: '1 comment' })).toBeVisible();
});

test('a member gets a refused comment back after sending the one they were writing meanwhile', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  const post = page.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  await post.getByRole('button', { name: '3 comments' }).click();
  const detail = page.locator('app-feed-post-detail');
  const box = detail.getByPlaceholder('Write a comment');
  // The refusal comes after 1.5 seconds. This leaves time to type the second comment while the
  // first is still on its way.
  server.trouble('postComment', { delay: 1500, refuse: 'Not today' });
  await box.fill('I bring the tea');
  await detail.getByRole('button', { name: 'Send' }).click();
  await box.fill('And a cake');
  // At this moment, the box contains the second comment. The refused one must not overwrite it,
  // and comes back only when the box is free again after sending.
  await expect(page.getByText('Not today')).toBeVisible();
  await detail.getByRole('button', { name: 'Send' }).click();
  await expect(box).toHaveValue('I bring the tea');
  await expect(detail.locator('.comment', { hasText: 'And a cake' })).toBeVisible();
});

test('a member keeps their unsent reply when the comment is deleted', async ({ page, colleague }) => {
  const open = async (reader: Page) => {
    await reader.goto('/app/dashboard');
    const post = reader.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
    await post.getByRole('button', { name: '3 comments' }).click();
    return reader.locator('app-feed-post-detail');
  };
  const mine = await open(page);
  const theirs = await open(colleague);
  // Takes the view as a parameter, because both readers have to find the same comment, each on
  // their own page.
  const question = (detail: Locator) => detail.locator('.comment', { hasText: 'Who brings tea?' });
  await theirs.getByPlaceholder('Write a comment').fill('Who brings tea?');
  await theirs.getByRole('button', { name: 'Send' }).click();
  await question(mine).getByRole('button', { name: 'Reply' }).click();
  await mine.getByPlaceholder('Write a comment').fill('I do');
  await question(theirs).getByRole('button', { name: 'Comment options' }).click();
  await colleague.getByText('Delete comment').click();
  // The reply was begun before the comment was deleted, and this page isn't reloaded. The reply
  // loses its target but keeps its text.
  await expect(page.getByText('Your reply is still here')).toBeVisible();
  await expect(mine.getByText('replying to')).toHaveCount(0);
  await expect(mine.getByPlaceholder('Write a comment')).toHaveValue('I do');
});

test('a member posts a photo, and finds their draft again after reloading the page', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  const start = page.getByRole('button', { name: 'New post' });
  await start.click();
  const composer = page.locator('app-new-post');
  await expect(composer.getByRole('button', { name: 'Post', exact: true })).toBeDisabled();
  await composer.getByPlaceholder('What’s new').fill('Bring a mug');
  await composer.getByRole('button', { name: 'Close' }).click();
  await page.reload();
  await start.click();
  await expect(composer.getByPlaceholder('What’s new')).toHaveValue('Bring a mug');
  const choose = () => composer.locator('input[type=file]').setInputFiles(photo);
  await choose();
  await page.reload();
  await start.click();
  // A page can't put a file back into its input after a reload. The draft only remembers that
  // there was one, and the button stays disabled until the member has chosen it again.
  await expect(composer.getByText('Please choose your photo again')).toBeVisible();
  await expect(composer.getByRole('button', { name: 'Post', exact: true })).toBeDisabled();
  await choose();
  server.trouble('createNewsfeedPost', { refuse: 'Not today' });
  await composer.getByRole('button', { name: 'Post', exact: true }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  // The server has refused the post, but the photo is already uploaded. It is removed and chosen
  // again, so that the next attempt has to upload it once more.
  await expect(composer.getByText('1 file uploaded')).toBeVisible();
  await composer.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect(composer.getByText('1 file uploaded')).toBeHidden();
  await choose();
  // The upload of the photo gets no answer before the page is reloaded.
  const uploads = '**/storage/uploads/**';
  // A handler that neither continues nor aborts a request leaves it open, so the upload never
  // ends.
  await page.route(uploads, () => undefined);
  await composer.getByRole('button', { name: 'Post', exact: true }).click();
  await expect(composer.getByText('Uploading Files')).toBeVisible();
  await composer.getByRole('button', { name: 'Close' }).click();
  // After the reload, uploads work again. Those that have already started still get no answer.
  await page.unroute(uploads);
  await page.reload();
  // Nobody presses the button again after the reload. The app has to finish the upload and send
  // the post by itself.
  const post = page.locator('app-newsfeed-card-new', { hasText: 'Bring a mug' });
  await post.locator('lazy-image').scrollIntoViewIfNeeded();
  await expect(post.locator('lazy-image img')).toHaveCount(1);
  // The first request was refused and the second came after the reload. The attempt in between was
  // still uploading, so it didn't get this far.
  expect(server.received('createNewsfeedPost')).toHaveLength(2);
  await page.reload();
  await start.click();
  // Once the post is sent, its draft must be gone, or the member might publish it twice.
  await expect(composer.getByPlaceholder('What’s new')).toHaveValue('');
});

test('an administrator finds separate drafts for a match and for the whole club', async ({
  pageOf,
  server,
}) => {
  const { teamId } = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 10 Sprats')!;
  // Only a past match with a score has a result that can be shared.
  const match = [...eventsOf(server.world)('saltmarsh').values()].find(
    ({ eventType, startDate, contactLabelIds, homeScore }) =>
      eventType === 'Fixture' && startDate < Date.now() && contactLabelIds.includes(teamId) && !!homeScore,
  );
  const page = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  // Changes the address inside the running app and tells its router about it. Loading the page
  // instead would lose the chosen photo, which is what this test wants to find again.
  const go = (path: string) =>
    page.evaluate((to) => {
      history.pushState({}, '', to);
      dispatchEvent(new PopStateEvent('popstate'));
    }, path);
  await page.goto('/app/dashboard');
  const composer = page.locator('app-new-post');
  const start = page.getByRole('button', { name: 'New post' });
  await start.click();
  await composer.locator('input[type=file]').setInputFiles(photo);
  await expect(composer.getByText('mug.png')).toBeVisible();
  await composer.getByRole('button', { name: 'Close' }).click();
  await expect(composer).toHaveCount(0);

  const shareResult = async () => {
    await page.locator('app-open-event').getByRole('button', { name: 'Share', exact: true }).click();
    await page.getByText('Result to Newsfeed').click();
    await page.getByRole('button', { name: 'Ok', exact: true }).click();
  };
  await go(`/app/events/open/${match?.eventFixtureId}`);
  await shareResult();
  // The composer already contains the result, so the post can be sent without typing anything. The
  // photo from the draft for the club must not be in it.
  await expect(composer.getByRole('button', { name: 'Post', exact: true })).toBeEnabled();
  await expect(composer.getByText('mug.png')).toHaveCount(0);
  await composer.getByRole('button', { name: 'Close' }).click();
  await expect(composer).toHaveCount(0);

  await go('/app/dashboard');
  await start.click();
  // The photo can still be here, because the app has kept running since it was chosen.
  await expect(composer.getByText('mug.png')).toBeVisible();
  await composer.getByRole('button', { name: 'Close' }).click();
  await expect(composer).toHaveCount(0);

  await go(`/app/events/open/${match?.eventFixtureId}`);
  await shareResult();
  const text = composer.getByPlaceholder('What’s new');
  await text.fill('What a save!');
  // Phones sometimes reload a page that was in the background. The text must not get lost.
  await page.reload();
  await shareResult();
  await expect(text).toHaveValue('What a save!');
  await composer.getByRole('button', { name: 'Post', exact: true }).click();
  await expect(composer).toHaveCount(0);
  // Opening and closing the other drafts must not have sent anything.
  expect(server.received('createNewsfeedPost')).toHaveLength(1);
});

test('a member’s post written offline is published when they open the app again', async ({
  page,
  context,
  announced,
}) => {
  announced.push(/WebSocket|ERR_INTERNET_DISCONNECTED|Failed to load resource|imported module|worker/);
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: 'New post' }).click();
  const composer = page.locator('app-new-post');
  await composer.getByPlaceholder('What’s new').fill('Bring a mug');
  // Waits until the network has been quiet for a moment. What the composer needs must be loaded
  // before the connection is cut.
  await page.waitForLoadState('networkidle');
  await context.setOffline(true);
  await composer.getByRole('button', { name: 'Post', exact: true }).click();
  await expect(composer.getByText('you can close this')).toBeVisible();
  await composer.getByRole('button', { name: 'Close' }).click();
  await expect(page.locator('app-off-line').getByText('Not sent yet: 1')).toBeVisible();
  // Leaves the app while it is offline. The post can't be sent from memory any more and has to
  // come from what the app has stored.
  await page.goto('about:blank');
  await context.setOffline(false);
  await page.goto('/app/dashboard');
  // Exactly one card: the post must neither get lost nor be published twice. The long limit leaves
  // time for the app to start and send it.
  await expect(page.locator('app-newsfeed-card-new', { hasText: 'Bring a mug' })).toHaveCount(1, {
    timeout: 60_000,
  });
});

test('a post is published although an earlier version of the app has stored its photo', async ({ page }) => {
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: 'New post' }).click();
  const composer = page.locator('app-new-post');
  await composer.getByPlaceholder('What’s new').fill('Bring a mug');
  await composer.locator('input[type=file]').setInputFiles(photo);
  // The upload of the photo gets no answer before the member closes the page.
  const uploads = '**/storage/uploads/**';
  await page.route(uploads, () => undefined);
  await composer.getByRole('button', { name: 'Post', exact: true }).click();
  // The function runs in the browser and can't use anything from this module. It returns an empty
  // list until the app has stored both the post and its photo, so it is called repeatedly. The
  // call that succeeds also deletes the source, so there can be no second success.
  await expect.poll(() => page.evaluate(moveToPrivateFiles)).toEqual(['0', 'post.json']);
  await page.unroute(uploads);
  await page.reload();
  const post = page.locator('app-newsfeed-card-new', { hasText: 'Bring a mug' });
  await post.locator('lazy-image').scrollIntoViewIfNeeded();
  await expect(post.locator('lazy-image img')).toHaveCount(1);
});

/** Moves an unsent post to the place where earlier versions of the app stored it. Returns the names of its files. */
async function moveToPrivateFiles(): Promise<string[]> {
  // Takes the first cache with this prefix, so the test should have only one unsent post.
  const folderName = (await caches.keys()).find((name) => name.startsWith('data/posts/'));
  if (!folderName) return [];

  const cache = await caches.open(folderName);
  const urls = (await cache.keys()).map(({ url }) => url);
  // With fewer than two entries, the post or its photo is still missing. Nothing has been moved
  // yet, so the next call can start again.
  if (urls.length < 2) return [];

  let folder = await navigator.storage.getDirectory();
  // The name of the cache becomes a path: each part between slashes is a folder inside the one
  // before, created if it doesn't exist.
  for (const name of folderName.split('/')) {
    folder = await folder.getDirectoryHandle(name, { create: true });
  }
  for (const url of urls) {
    // The path “/post.json” becomes “post.json”, because the name of a file can't contain a slash.
    const file = await folder.getFileHandle(new URL(url).pathname.slice(1), { create: true });
    const response = await cache.match(url);
    // When the copy ends, it also closes the file. The contents only take effect then, so this has
    // to be awaited.
    await response?.body?.pipeTo(await file.createWritable());
  }
  // Comes after all files have been copied. From now on, the app can find the post only in the old
  // place.
  await caches.delete(folderName);
  return urls.map((url) => new URL(url).pathname.slice(1));
}

test('a video in the newsfeed plays without sound, and stops when a member scrolls on', async ({ page }) => {
  await page.goto('/app/dashboard');
  const post = page.locator('app-newsfeed-card-new', { hasText: 'Walk-on films' });
  await expect(page.locator('app-newsfeed-card-new').first()).toBeVisible({ timeout: 20_000 });
  await expect(async () => {
    await page.locator('app-newsfeed ion-infinite-scroll').scrollIntoViewIfNeeded();
    await expect(post).toBeVisible({ timeout: 1000 });
  }).toPass();
  const film = post.locator('lazy-image video');
  // Reads the video element itself, as a pair of paused and muted. Playing without sound is
  // therefore false and true.
  const state = () => film.evaluate((video: HTMLVideoElement) => [video.paused, video.muted]);
  await post.locator('lazy-image').scrollIntoViewIfNeeded();
  await expect.poll(state).toEqual([false, true]);
  await post.getByRole('button', { name: 'Turn sound on' }).click();
  await expect.poll(state).toEqual([false, false]);
  await page.locator('app-newsfeed-card-new').first().scrollIntoViewIfNeeded();
  // The film stops, but the member's choice of sound stays: paused is now true, and muted is still
  // false.
  await expect.poll(state).toEqual([true, false]);
});

test('a member sees who reacted to a photo, and its comments stay when the other photos are deleted', async ({
  page,
  server: { world },
}) => {
  const feed = feedOf(world);
  const found = [...feed.values()].find(({ post }) => post.postItems.length > 1 && post.deleted < 0)!;
  for (const [id, entry] of feed) {
    // Removes all other posts, so that the first card on the page is certain to be this one.
    if (entry !== found) {
      feed.delete(id);
    }
  }
  const { post, reactions } = found;
  const { postItemId = 0 } = post.postItems[1]!;
  const { userAccountId } = world.personNamed('Bo Li');
  const { newsfeedPostId } = post;
  // The reaction belongs to the second photo and not to a comment, for which the id is -1.
  reactions.push({ userAccountId, newsfeedPostId, postItemId, commentId: -1, reactionTypeId: 1000 });
  await page.goto('/app/dashboard');
  const card = page.locator('app-newsfeed-card-new').first();
  const detail = page.locator('app-feed-post-detail');
  const open = () => card.getByRole('button', { name: /omment/ }).click();
  await open();
  await detail.getByRole('button', { name: '1 reaction', exact: true }).click();
  await expect(detail.getByText('Bo Li')).toBeVisible();
  // This has to be the button of the second photo. It is the one that stays, so a comment on
  // another photo would go with it.
  await detail.getByRole('button', { name: 'Comment' }).nth(1).click();
  await detail.getByRole('textbox').fill('What a save!');
  await detail.getByRole('button', { name: 'Send' }).click();
  await expect(detail.getByRole('article').getByText('What a save!')).toBeVisible();

  post.postItems = post.postItems.filter((item) => item.postItemId === postItemId);
  // The photos were removed directly in the data, so the time of the change has to be set by hand.
  found.edited = Date.now();
  await page.reload();
  await open();
  await expect(detail.getByRole('article').getByText('What a save!')).toBeVisible();
});
