/*
 * Tests how a member adds photos and videos, tags them and publishes them as a post, above all
 * when something goes wrong on the way. Test files are made in memory or read from one demo film,
 * and go into the file field of the publish footer. `server.trouble` refuses or delays a request,
 * and blocked storage routes stop the files themselves, so a test can hold an upload at a chosen
 * point. The results are checked on the screen, in the requests that the server received, in its
 * feed and library, and in what the browser keeps on the device. The helpers build on each other:
 * `open` shows the footer, `addPhotos` leaves the tag picker open, `tag` uses and closes it, and
 * `publishTeamPhotos` comes last.
 */
import type { Page } from '@playwright/test';
import { readFileSync } from 'node:fs';
import sharp from 'sharp';
import { directoryOf } from '../../apps/server/src/contacts/state';
import { feedOf } from '../../apps/server/src/newsfeed/feed';
import { mediaOf } from '../../apps/server/src/shared/media';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** Creates photos that all differ in colour and size. */
const photos = (count: number) =>
  Promise.all(
    Array.from({ length: count }, async (_, at) => {
      // The remainder keeps the colours within 0 to 255. The fourth photo has `at` = 3, so red is
      // 111, green is 273 % 256 = 17, and the width is 1040. Its name is match-4.jpg, because the
      // names count from 1.
      const background = { r: (at * 37) % 256, g: (at * 91) % 256, b: 120 };
      const picture = sharp({ create: { width: 800 + 80 * at, height: 600, channels: 3, background } });
      return { name: `match-${at + 1}.jpg`, mimeType: 'image/jpeg', buffer: await picture.jpeg().toBuffer() };
    }),
  );

/**
 * Films made here have the same content and differ only in name. The path is relative, so the
 * tests must run from the root of the repository.
 */
const film = (name: string) => ({
  name: `${name}.mp4`,
  mimeType: 'video/mp4',
  buffer: readFileSync('apps/server/src/demo/films/cup.mp4'),
});

/**
 * A locator is looked up again at each use, so it still works after the page has been reloaded.
 */
const upload = (page: Page) => page.locator('app-media-publish-footer');

/** Returns everything that the device has stored for this club, as text. */
const kept = (page: Page) =>
  page.evaluate(async () => {
    const request = indexedDB.open('managerDB-saltmarsh');
    // IndexedDB reports its results through events. The handler is set before the browser can
    // deliver the event, so it can't be missed.
    await new Promise((opened) => (request.onsuccess = opened));
    const all = request.result.transaction('chunks').objectStore('chunks').getAll();
    await new Promise((read) => (all.onsuccess = read));
    // An open connection could block the app if it wants to upgrade or delete this database.
    request.result.close();
    return JSON.stringify(all.result);
  });

/** Deletes the device's copy of a file. Returns false if there is none yet. */
const dropFile = (page: Page, size: number) =>
  page.evaluate(async (bytes) => {
    // Opening a cache that doesn't exist creates an empty one. The loop then finds nothing and the
    // function returns false, so a caller can poll until the app has stored the file.
    const folder = await caches.open('data/uploads');
    for (const { url } of await folder.keys()) {
      const file = await (await folder.match(url))?.blob();
      // Recognises the file by its exact number of bytes, because the test knows the photo that it
      // made but not the address under which the app keeps it.
      if (file?.size === bytes) return folder.delete(url);
    }
    return false;
  }, size);

async function open(page: Page) {
  await page.goto('/');
  await page.getByRole('button', { name: 'Add photos' }).click();
  await expect(upload(page)).toBeVisible();
}

/** Adds photos, and opens the tags for all of them. */
async function addPhotos(page: Page, count: number) {
  const files = upload(page).locator('input[type=file]').first();
  await files.setInputFiles(await photos(count));
  await upload(page).getByRole('button', { name: 'Tags', exact: true }).first().click();
}

/**
 * Expects the tag picker to be open already, and waits at the end until it has closed, so that it
 * can't cover the next thing the test clicks.
 */
async function tag(page: Page, name: string) {
  const picker = page.locator('app-media-tag-picker');
  await picker.getByRole('searchbox').fill(name);
  await picker.getByRole('checkbox', { name }).first().click();
  await picker.getByRole('button', { name: 'Done' }).click();
  await expect(picker).toBeHidden();
}

/** Publishes photos of a team with a child who mustn't be in photos. The app asks the member to check them first. */
async function publishTeamPhotos(page: Page) {
  // Playwright waits until the button is enabled before it clicks. The tests can therefore call
  // this right after adding a tag.
  await upload(page).getByRole('button', { name: 'Publish' }).click();
  const question = page.getByRole('alertdialog').filter({ hasText: 'Check who is in the photos' });
  await question.getByRole('button', { name: 'I’ve checked them' }).click();
}

// Follows the numbers through the whole post: 1 + 40 + 2 = 43 files are chosen, 42 can be read,
// and 41 remain after the member removes one.
test('a member creates a post with 40 photos and 2 videos, with captions and tags', async ({
  page,
  server,
}) => {
  const alert = page.getByRole('alertdialog');
  // The name and the type say that this is a JPEG, but the content is five letters. The app finds
  // out only when it tries to read the picture.
  const broken = { name: 'rain.jpg', mimeType: 'image/jpeg', buffer: Buffer.from('drops') };
  await open(page);
  await upload(page)
    .locator('input[type=file]')
    .first()
    .setInputFiles([broken, ...(await photos(40)), film('first'), film('second')]);
  // The app checks all 43 files first, and then shows one alert for all errors.
  await expect(alert).toContainText('rain.jpg: We can’t read this picture', { timeout: 60_000 });
  await alert.getByRole('button').click();
  await upload(page).getByRole('textbox', { name: 'Caption for the collection' }).fill('Cup day in the sun');
  // A caption isn't enough to publish. The button is usable after the team has been tagged below.
  await expect(upload(page).getByRole('button', { name: 'Publish' })).toBeDisabled();
  await upload(page).getByRole('button', { name: 'Tags', exact: true }).first().click();
  await tag(page, 'Under 12 Otters');
  await upload(page).getByRole('button', { name: 'Edit 42' }).click();
  // Position 2 is the third file. When the first photo is removed below, this one moves to
  // position 1, which is where the checks at the end look for it.
  const third = upload(page).getByRole('listitem').nth(2);
  await third.getByRole('textbox').fill('Sami makes it three');
  await third.getByRole('button', { name: 'Tags', exact: true }).click();
  await tag(page, 'Sami Haddad');
  await upload(page)
    .getByRole('listitem')
    .first()
    .getByRole('button', { name: 'Remove match-1.jpg' })
    .click();
  // Refuses an item of the post, so the post itself has been created by then. The second attempt
  // has to continue with that post and not create another one.
  server.trouble('savePostItem', { refuse: 'Not today' });
  await publishTeamPhotos(page);
  await expect(alert).toContainText('Error Saving Post');
  await expect(alert).toContainText('Not today');
  await alert.getByRole('button', { name: 'Open Post' }).click();
  await publishTeamPhotos(page);

  await expect(alert).toContainText('Media uploaded');
  await alert.getByRole('button', { name: 'View' }).click();
  const post = page.locator('app-feed-post-detail');
  await expect(post).toContainText('Cup day in the sun');
  await expect(
    post.locator('article > app-newsfeed-post-item').nth(1).locator('+ app-post-caption'),
  ).toHaveText('Sami makes it three');
  // The removed photo was uploaded too, hence 42 and not 41. The number also shows that the second
  // attempt didn't upload anything again.
  expect(server.received('initUpload')).toHaveLength(42);
  expect(server.received('createNewsfeedPost')).toHaveLength(1);
  expect(server.received('addResourceTags')).toHaveLength(1);
  const { postItems = [], resourceTags = [] } = [...feedOf(server.world).values()].at(-1)?.post ?? {};
  // 41 items, one tag for the whole post, and one tag for the item with the caption.
  expect([postItems.length, resourceTags.length, postItems[1]?.resourceTags?.length]).toEqual([41, 1, 1]);
  // The photos in the library have the same tags as in the post.
  const shown = postItems
    .slice(0, 2)
    .map(({ clubMedia }) => clubMedia?.resourceTags.map((tag) => tag.targetType));
  // The first photo has just the tag of the team. The second has its own tag for the person,
  // followed by the tag of the team.
  expect(shown).toEqual([['CONTACT_LABEL'], ['USER_ACCOUNT', 'CONTACT_LABEL']]);
});

test('a member deletes a caption after the post couldn’t be published, and tries again without it', async ({
  page,
  server,
}) => {
  await open(page);
  await addPhotos(page, 2);
  await tag(page, 'Under 12 Otters');
  // On a phone, the fields of the single photos are behind this button, and the number on it is
  // the number of files. In the other project they are already on the page.
  const edit = async () => {
    if (test.info().project.name === 'phone') {
      await upload(page).getByRole('button', { name: 'Edit 2' }).click();
    }
  };
  await edit();
  const caption = upload(page).getByRole('textbox', { name: 'Caption for match-1.jpg' });
  await caption.fill('Sami, aged ten');
  server.trouble('publishNewsfeedPost', { refuse: 'Not today' });
  await publishTeamPhotos(page);
  const alert = page.getByRole('alertdialog');
  await expect(alert).toContainText('Error Saving Post');
  await alert.getByRole('button', { name: 'Open Post' }).click();
  await edit();
  // The server may already have the old caption from the first attempt. The app must therefore
  // send the empty one as a change, and not skip it as if there were nothing to save.
  await caption.fill('');
  await publishTeamPhotos(page);
  await expect(alert).toContainText('Media uploaded');
  const { postItems = [] } = [...feedOf(server.world).values()].at(-1)?.post ?? {};
  expect(postItems.map((item) => item.caption)).toEqual(['', '']);
});

test('a photo that a member removes before it is uploaded never appears in the library', async ({
  page,
  server,
}) => {
  const [wrong, right] = await photos(2);
  await open(page);
  // Ten minutes, in milliseconds. The upload stays unfinished while the member removes the photo.
  server.trouble('initUpload', { delay: 600_000 });
  const field = upload(page).locator('input[type=file]').first();
  await field.setInputFiles(wrong!);
  // Wait until the device has stored the photo. If it were removed before that, the next check
  // would prove nothing.
  await expect.poll(() => kept(page)).toContain('match-1.jpg');
  if (test.info().project.name === 'phone') {
    await upload(page).getByRole('button', { name: 'Edit 1' }).click();
  }
  await upload(page).getByRole('button', { name: 'Remove match-1.jpg' }).click();
  // The stored copy must be gone before the page is reloaded, or the app could find it again and
  // upload it after all.
  await expect.poll(() => kept(page)).not.toContain('match-1.jpg');
  await page.reload();
  await page.getByRole('button', { name: 'Add photos' }).click();
  await field.setInputFiles(right!);
  await expect(upload(page)).toContainText('All files uploaded');
  const names = [...mediaOf(server.world).values()].map(({ originalFileName }) => originalFileName);
  // The library may contain other files as well, so this compares just the names that `photos`
  // gives. Finding match-2.jpg shows that uploads work again after the reload.
  expect(names.filter((name) => /^match-.*jpg$/.test(name))).toEqual(['match-2.jpg']);
});

test('a member continues an interrupted upload after reloading the page, and chooses a lost photo again', async ({
  page,
  server,
  announced,
}) => {
  // Aborted requests make the browser report ERR_FAILED. The test announces this error before it
  // causes any.
  announced.push(/ERR_FAILED/);
  const [one, two, three, four] = await photos(4);
  await open(page);
  // The server still answers `initUpload`, but the files don't arrive. The first two photos
  // therefore stop in the middle of their upload, and the other two before it starts.
  await page.route('**/storage/uploads/**', (route) => route.abort());
  const field = upload(page).locator('input[type=file]').first();
  await field.setInputFiles([one, two] as NonNullable<typeof one>[]);
  // Both requests must have arrived before the delays are set. Otherwise a delay could hit one of
  // these photos instead of the third or fourth.
  await expect.poll(() => server.received('initUpload').length).toBe(2);
  // The uploads of the other two photos can't start, because the server doesn't answer.
  server.trouble('initUpload', { delay: 600_000 });
  // Each call covers one request, so two photos need two calls.
  server.trouble('initUpload', { delay: 600_000 });
  await field.setInputFiles([three, four] as NonNullable<typeof three>[]);
  await upload(page).getByRole('button', { name: 'Tags', exact: true }).first().click();
  await tag(page, 'Under 12 Otters');
  if (test.info().project.name === 'phone') {
    await upload(page).getByRole('button', { name: 'Edit 4' }).click();
  }
  await upload(page).getByRole('textbox', { name: 'Caption for match-3.jpg' }).fill('What a save');
  await publishTeamPhotos(page);
  // The caption must be on the device before the page is reloaded, because the app can't get it
  // from anywhere else later.
  await expect.poll(() => kept(page)).toContain('What a save');
  // The browser may delete files to save space. Simulate this for one photo.
  await expect.poll(() => dropFile(page, three!.buffer.length)).toBe(true);

  await page.unroute('**/storage/uploads/**');
  await page.reload();
  // The app asks whether to finish the post. The Escape key closes the question, but keeps the post.
  await expect(page.getByRole('alertdialog')).toContainText('finish it?');
  await page.keyboard.press('Escape');
  await expect(page.getByRole('alertdialog')).toHaveCount(0);
  // The question appears once more after this reload, which shows that Escape didn't throw the
  // post away.
  await page.reload();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Yes' }).click();
  if (test.info().project.name === 'phone') {
    await upload(page).getByRole('button', { name: 'Edit 4' }).click();
  }
  await expect(upload(page)).toContainText('match-3.jpg wasn’t uploaded');
  // This is the same file with the same name. The app has to put it in the place of the lost one,
  // and the caption below shows that it did.
  await field.setInputFiles(three as NonNullable<typeof three>);
  await expect(upload(page).getByRole('textbox', { name: 'Caption for match-3.jpg' })).toHaveValue(
    'What a save',
  );
  await publishTeamPhotos(page);
  await expect(page.getByRole('alertdialog')).toContainText('Media uploaded');
  // The member pressed Publish twice and reloaded the page in between, but the post may be
  // published just once.
  expect(server.received('publishNewsfeedPost')).toHaveLength(1);
});

test('a member switches to another club during an upload, and the post is published when they come back', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/ERR_FAILED/);
  // Waits until the page shows the name of the new club, so the steps after it don't run while the
  // app is still switching.
  const turnTo = async (title: string) => {
    await page.getByRole('button', { name: 'Change club' }).first().click();
    await page.locator('ion-modal.show-modal').getByRole('button', { name: title }).first().click();
    await expect(page.locator('.band').first()).toContainText(title);
  };
  await open(page);
  await page.route('**/storage/uploads/**', (route) => route.abort());
  await addPhotos(page, 2);
  await tag(page, 'Under 12 Otters');
  // Both uploads must have begun before the member leaves the club, or the test wouldn't cover an
  // interrupted upload.
  await expect.poll(() => server.received('initUpload').length).toBe(2);
  await publishTeamPhotos(page);
  await turnTo('Tern Point');
  await page.unroute('**/storage/uploads/**');
  // The files of the first club must arrive while the second club is open. The app has to try
  // again by itself after the failures, so this may take longer than usual.
  await expect.poll(() => server.received('uploadSuccess').length, { timeout: 60_000 }).toBe(2);
  expect(server.received('createNewsfeedPost')).toHaveLength(0);

  await turnTo('Saltmarsh');
  await expect(page.getByRole('alertdialog')).toContainText('Media uploaded');
  // The request must name the club in which the post was written, and there must be just one.
  expect(server.received('publishNewsfeedPost').map(({ club }) => club)).toEqual(['saltmarsh']);
});

test('a member publishes a post, although one of its photos has been deleted from the library', async ({
  page,
  server,
}) => {
  await open(page);
  await addPhotos(page, 3);
  // The club hasn't accepted Laila yet, so she can't be tagged in photos.
  const picker = page.locator('app-media-tag-picker');
  // Both children match this search. The test waits for Sami first, because the check that Laila
  // is hidden would also pass while the list is still empty.
  await picker.getByRole('searchbox').fill('Haddad');
  await expect(picker.getByRole('checkbox', { name: 'Sami Haddad' })).toBeVisible();
  await expect(picker.getByRole('checkbox', { name: 'Laila Haddad' })).toBeHidden();
  await tag(page, 'Under 12 Otters');
  await expect(upload(page)).toContainText('All files uploaded');
  // This leaves a post that has failed but can be opened again, so the photo can be deleted
  // between two attempts.
  server.trouble('publishNewsfeedPost', { refuse: 'Not today' });
  await publishTeamPhotos(page);
  const alert = page.getByRole('alertdialog');
  await expect(alert).toContainText('Not today');
  await alert.getByRole('button', { name: 'Open Post' }).click();

  const items = mediaOf(server.world);
  const [second] = [...items.values()].filter(({ originalFileName }) => originalFileName === 'match-2.jpg');
  // Deletes the photo on the server without a message to the page. The app still believes that
  // there are three photos when it tries again.
  items.delete(second!.clubMediaId);
  await upload(page).getByRole('textbox', { name: 'Caption for the collection' }).fill('Cup day');
  await publishTeamPhotos(page);
  await expect(alert).toContainText('Media uploaded');
  const { postItems = [] } = [...feedOf(server.world).values()].at(-1)?.post ?? {};
  // Two items remain, and both photos have the tag of the team.
  expect(postItems.map(({ clubMedia }) => clubMedia?.resourceTags.length)).toEqual([1, 1]);
});

test('a mother can’t publish a photo of a child who mustn’t be in photos', async ({ page, server }) => {
  const { world } = server;
  const child = world.membership('saltmarsh', world.personNamed('Imogen Park').userAccountId)!;
  const { addresses } = directoryOf(world);
  // Stores a copy with the permission withdrawn before the page is opened, so the app knows about
  // it when the tag is chosen.
  addresses.set(child.addressId, { ...addresses.get(child.addressId), photoPermission: false });
  await open(page);
  await addPhotos(page, 1);
  await tag(page, 'Imogen Park');
  await upload(page).getByRole('button', { name: 'Publish' }).click();
  const alert = page.getByRole('alertdialog');
  await expect(alert).toContainText('Imogen Park doesn’t want to be in photos');
  // Without a name, this works only if the alert has exactly one button. So there is no second
  // button with which the member could publish anyway.
  await alert.getByRole('button').click();
  // Wait until the footer is usable again. The attempt is over by then, so the empty list below
  // means that no post was created.
  await expect(upload(page).getByRole('button', { name: 'Publish' })).toBeEnabled();
  expect(server.received('createNewsfeedPost')).toEqual([]);
});
