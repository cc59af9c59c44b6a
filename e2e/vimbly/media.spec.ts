/*
 * Tests the media library in a browser: uploading, naming, tagging, searching and deleting photos,
 * and what this does to the posts that use them. Photos to upload are drawn by sharp in memory,
 * while others come from the server's world, where tests also change them directly to play the
 * part of a colleague. Refused calls, late answers and blocked requests are set up just before the
 * step they should hit, since the steps before it have to work normally.
 */
import sharp from 'sharp';
import { Session } from '../../apps/server/src/handlers';
import { mediaOf } from '../../apps/server/src/shared/media';
import { storageOf } from '../../apps/server/src/shared/storage';
import { postsOf, storePost } from '../../apps/server/src/vimbly/posts';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator uploads, renames and tags a photo, removes its background, and finds it by its tag', async ({
  page,
  server,
}) => {
  const picture = sharp({ create: { width: 900, height: 600, channels: 3, background: '#2a7' } });
  const file = { name: 'save.png', mimeType: 'image/png', buffer: await picture.png().toBuffer() };
  // The server answers late. The administrator renames the photo before the upload has really started.
  server.trouble('initUpload', { delay: 1500 });
  await page.goto('/app/media');
  const library = page.locator('app-media-library');
  await library.locator('input[type=file]').setInputFiles(file);

  const tools = page.locator('app-media-tools');
  // The preview comes from the file itself, as the server hasn't answered yet. Name and tag are
  // therefore entered for a photo that the server doesn't know.
  await expect(tools.getByRole('img', { name: 'save.png' })).toBeVisible();
  await tools.getByRole('textbox', { name: 'Name' }).fill('What a save.png');
  await tools.getByRole('button', { name: 'Tags', exact: true }).click();
  const picker = page.locator('app-media-tag-picker');
  await picker.getByRole('searchbox').fill('Sami Haddad');
  await picker.getByRole('checkbox', { name: 'Sami Haddad' }).click();
  await picker.getByRole('button', { name: 'Done' }).click();
  await expect(tools).toContainText('Sami Haddad');
  await tools.getByRole('button', { name: 'Remove background' }).click();
  // Seeing "Preparing" first matters: a check that it is hidden would also pass before the work
  // has begun.
  await expect(tools.getByText('Preparing')).toBeVisible();
  await expect(tools.getByText('Preparing')).toBeHidden();
  // The tag has to outlast the removal of the background.
  await expect(tools).toContainText('Sami Haddad');
  await tools.getByRole('button', { name: 'Done' }).click();

  await library.getByRole('button', { name: 'Filter' }).click();
  await picker.getByRole('button', { name: 'Background', exact: true }).click();
  await picker.getByRole('button', { name: 'Remove Background' }).click();
  await picker.getByRole('searchbox').fill('Sami Haddad');
  await picker.getByRole('checkbox', { name: 'Sami Haddad' }).click();
  await picker.getByRole('button', { name: 'Done' }).click();
  // One file was uploaded, yet two photos are found: both have the new name and the tag that the
  // filter asks for.
  await expect(library.getByRole('button', { name: 'What a save.png', exact: true })).toHaveCount(2);
});

test('an administrator continues an interrupted upload, and the photo is in the library only once', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/ERR_FAILED/);
  const picture = sharp({ create: { width: 900, height: 600, channels: 3, background: '#a52' } });
  await page.goto('/app/media');
  // Blocks only the transfer of the file. The call initUpload still gets through, so there is an
  // upload to continue later.
  await page.route('**/storage/uploads/**', (route) => route.abort());
  const library = page.locator('app-media-library');
  // The name has no extension on purpose. The library later shows "Kick-off.png", with an ending
  // that fits the type of the file.
  await library
    .locator('input[type=file]')
    .setInputFiles({ name: 'Kick-off', mimeType: 'image/png', buffer: await picture.png().toBuffer() });
  const tools = page.locator('app-media-tools');
  const broken = tools.getByRole('alert');
  await expect(broken).toContainText('interrupted', { timeout: 30_000 });
  await page.unroute('**/storage/uploads/**');
  await broken.getByRole('button', { name: 'Try again' }).click();
  await expect(broken).toBeHidden();
  await tools.getByRole('button', { name: 'Done' }).click();
  const tile = library.getByRole('button', { name: 'Kick-off.png', exact: true });
  await expect(tile).toHaveCount(1);
  // Trying again has to continue the upload that was begun. A second initUpload would mean a
  // second photo.
  expect(server.received('initUpload')).toHaveLength(1);

  // A tap on the photo opens it. A tap on its menu must not.
  const whole = page.locator('ion-modal.image-preview-modal');
  // Opens the photo twice, to make sure that closing it leaves the tile ready for another tap.
  for (let looks = 0; looks < 2; looks++) {
    await tile.click();
    await whole.getByRole('button', { name: 'Close' }).click();
    await expect(whole).toBeHidden();
  }
  await library.getByRole('button', { name: 'More about Kick-off.png' }).click();
  await page.keyboard.press('Escape');
  await expect(page.locator('ion-popover')).toBeHidden();
  await expect(whole).toBeHidden();
  // The number is exact, so the test also fails if opening a photo or its menu makes the app fetch
  // the list once more.
  expect(server.received('getClubMedia')).toHaveLength(2);
});

test('an administrator can try again if the new name of a photo couldn’t be saved', async ({
  page,
  server,
}) => {
  const picture = sharp({ create: { width: 90, height: 60, channels: 3, background: '#25a' } });
  await page.goto('/app/media');
  const library = page.locator('app-media-library');
  await library
    .locator('input[type=file]')
    .setInputFiles({ name: 'Corner.png', mimeType: 'image/png', buffer: await picture.png().toBuffer() });
  const tools = page.locator('app-media-tools');
  const done = tools.getByRole('button', { name: 'Done' });
  // Done becomes available once the photo can be saved. The refusal is set after that, so that it
  // hits the new name.
  await expect(done).toBeEnabled();
  server.trouble('editClubMedia', { refuse: 'Not today' });
  await tools.getByRole('textbox', { name: 'Name' }).fill('The corner.png');
  await done.click();
  await expect(tools.getByRole('alert')).toContainText('Not today');
  // The name is still in the field and the refusal applied to one call only, so the same button
  // now succeeds.
  await done.click();
  await expect(tools).toBeHidden();
  const tile = library.getByRole('button', { name: 'The corner.png', exact: true });
  await expect(tile).toBeVisible();

  // After this change, the library must be visible again. The app only offers to create a graphic after a new photo.
  await library.getByRole('button', { name: 'More about The corner.png' }).click();
  await page.locator('app-media-menu').getByText('Edit', { exact: true }).click();
  // At the same time, a colleague renames the photo.
  const items = [...mediaOf(server.world).values()];
  // Changed directly in the server's world, while the dialog is open with the old name.
  items.find(({ originalFileName }) => originalFileName === 'The corner.png')!.originalFileName = 'Ours.png';
  // Only this tag is changed here. If the dialog also sent its old name, it would overwrite the
  // colleague's, and "Ours.png" would never appear.
  await tools.getByRole('button', { name: 'Background', exact: true }).click();
  await done.click();
  await expect(tools).toBeHidden();
  const renamed = library.getByRole('button', { name: 'Ours.png', exact: true });
  await expect(renamed).toBeVisible();
  await library.getByRole('button', { name: 'Select several' }).click();
  // The photo itself can be selected with the keyboard. So its checkbox doesn't need the focus, too.
  const tick = library.locator('ion-checkbox').first();
  await tick.focus();
  await expect(tick).not.toBeFocused();
  await renamed.click();
  await library.getByRole('button', { name: 'Delete' }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Delete' }).click();
  await expect(renamed).toBeHidden();
});

test('an administrator deletes a photo, and it disappears from a post that a member is reading', async ({
  page,
  pageOf,
  server,
}) => {
  const caption = 'The pitch has never looked better';
  const photo = [...mediaOf(server.world).values()].find((item) => item.caption === caption);
  // Makes the photo count as new in the library, although it belongs to an older post.
  photo!.created = Date.now();
  const reader = await pageOf('Noor Haddad', 'saltmarsh');
  await reader.goto('/app/dashboard');
  const post = reader.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  // The picture must be there before it is deleted. Otherwise the count of 0 at the end would
  // prove nothing.
  await expect(post.locator('lazy-image')).toHaveCount(1);

  await page.goto('/app/media');
  const library = page.locator('app-media-library');
  await library.getByRole('button', { name: 'Select several' }).click();
  await library.getByRole('button', { name: caption, exact: true }).first().click();
  await library.getByRole('button', { name: 'Delete' }).click();
  const question = page.locator('ion-alert');
  await expect(question).toContainText('will also disappear from posts that use it');
  await question.getByRole('button', { name: 'Delete' }).click();
  // The reader's page isn't loaded again, so the deletion has to reach it while it is open.
  await expect(post.locator('lazy-image')).toHaveCount(0);
  await expect(post).toBeVisible();
});

test('the buttons of the media library don’t move while the member’s data is loading', async ({
  page,
  server,
}) => {
  // Holds back the member's data long enough to measure the button before it arrives.
  server.trouble('initUser', { delay: 3000 });
  await page.goto('/app/media');
  const library = page.locator('app-media-library');
  const filter = library.getByRole('button', { name: 'Filter' });
  await expect(filter).toBeVisible();
  // boundingBox gives null for an element that isn't shown, so the button has to be visible first.
  const before = await filter.boundingBox();
  // The segment is the part that could push the buttons aside, so the second measurement waits for
  // it.
  await expect(library.locator('ion-segment')).toBeVisible();
  expect(await filter.boundingBox()).toEqual(before);
});

test('an administrator who searches before the members are loaded gets the result as soon as they are', async ({
  page,
  server,
}) => {
  // Keeps the members away for 4 seconds, so that the search is typed before there is anything to
  // find.
  server.trouble('syncAddressBook', { delay: 4000 });
  await page.goto('/app/media');
  await page.locator('app-media-library').getByRole('button', { name: 'Filter' }).click();
  const picker = page.locator('app-media-tag-picker');
  await picker.getByRole('searchbox').fill('Sami Haddad');
  await expect(picker).toContainText('Loading...');
  // Nothing is typed again: the picker has to repeat the search itself when the members arrive.
  await expect(picker.getByRole('checkbox', { name: 'Sami Haddad' })).toBeVisible();
});

test('an administrator deletes a photo, and the posts with it are marked as edited', async ({
  page,
  server,
}) => {
  const { world } = server;
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  // Takes the first photo in the map. Further down, the first photo on the shelf has to be the
  // same one, or the post wouldn't be affected.
  const [clubMedia] = mediaOf(world).values();
  const post = storePost(new Session(world, userAccountId, 'saltmarsh'), {
    type: 'polaroidReel',
    sections: [{ type: 'Media', data: { clubMedia, mediaPlacement: 'Background' } }],
  });
  // The photo also stands in for the finished graphic, so the post can count as generated without
  // rendering anything.
  const made = { generatedClubMediaId: clubMedia!.clubMediaId, generatedClubMedia: clubMedia };
  postsOf(world).set(post.vimblyPostId, { ...post, ...made, status: 'Generated' });

  await page.goto('/app/vimbly');
  const [tile, shelf] = [page.locator('app-post-tile'), page.locator('app-media-shelf')];
  // Waits for the tile first, because the next check would also pass on a page that is still
  // empty.
  await expect(tile.getByRole('button', { name: 'Photo reel', exact: true })).toBeVisible();
  await expect(tile.getByText('Edited')).toBeHidden();
  await shelf
    .getByRole('button', { name: /^More about/ })
    .first()
    .click();
  await page.locator('app-media-menu').getByText('Delete').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(tile.getByText('Edited')).toBeVisible();
});

test('an administrator can’t create a graphic from a photo that a colleague has just deleted', async ({
  page,
  server,
  announced,
}) => {
  // The file is gone from the storage, so the browser may log a 404 when it asks for it.
  announced.push(/404/);
  await page.goto('/app/media');
  const more = page.locator('app-media-library').getByRole('button', { name: /^More about/ });
  // The menu button's label is "More about" and the name of the photo. Cutting off the first part
  // leaves the name to look up on the server.
  const name = (await more.first().getAttribute('aria-label'))?.replace('More about ', '');
  const items = mediaOf(server.world);
  const item = [...items.values()].find(({ originalFileName }) => originalFileName === name)!;
  // Removes both the entry and its stored file without telling the page, which therefore still
  // shows the photo.
  items.delete(item.clubMediaId);
  storageOf(server.world).remove(item.mediaDirectory);
  await more.first().click();
  await page.locator('app-media-menu').getByText('Create a graphic').click();
  await expect(page.getByText('This has already been deleted from the library')).toBeVisible();
  await expect(page.locator('app-vimbly-template-chooser .chosen')).toBeHidden();
});

test('an administrator removes a member’s tag from a photo, although two colleagues had added it', async ({
  page,
  server,
}) => {
  // Looks for an image whose first tag has a first name, so the tag stands for a person. An item
  // without tags gives undefined here, which the question mark allows for.
  const item = [...mediaOf(server.world).values()].find(
    ({ mimeType, resourceTags: [tag] }) => mimeType.startsWith('image/') && tag?.firstName,
  )!;
  const [tag] = item.resourceTags;
  // The copy differs only in its id, as if two colleagues had tagged the same person.
  item.resourceTags = [tag!, { ...tag!, resourceTagId: server.world.nextId('resourceTag') }];
  item.originalFileName = 'twice.jpg';
  // With a caption, the photo would be labelled by it, so it is emptied to let the file name
  // identify the photo.
  item.caption = '';
  await page.goto('/app/media');
  await page.getByRole('button', { name: 'More about twice.jpg' }).click();
  await page.locator('app-media-menu').getByText('Edit', { exact: true }).click();
  const names = page.locator('app-media-tools app-resource-tag');
  await expect(names).toHaveCount(2);
  await names
    .first()
    .getByRole('button', { name: /^Remove/ })
    .click();
  // One click has to remove both tags, since they mean the same person. Removing just one id would
  // leave the member tagged.
  await expect(names).toHaveCount(0);
  // Done was never clicked, so the removal has to be saved at once. The check reads the server's
  // own object and doesn't poll.
  expect(item.resourceTags).toEqual([]);
});

test('an administrator is asked before “Walk-On” removes other people’s tags from a photo', async ({
  page,
  server: { world },
}) => {
  const item = [...mediaOf(world).values()].find(
    ({ mimeType, resourceTags: [tag] }) => mimeType.startsWith('image/') && tag?.firstName,
  )!;
  const [tag] = item.resourceTags;
  item.resourceTags = ['Noor Haddad', 'Wren Ito'].map((name) => {
    const { userAccountId, firstName, lastName } = world.personNamed(name);
    const resourceTagId = world.nextId('resourceTag');
    // The existing tag supplies the remaining fields. Id and person are replaced, which gives two
    // valid tags for different people.
    return { ...tag!, resourceTagId, targetId: userAccountId, userAccountId, firstName, lastName };
  });
  Object.assign(item, { originalFileName: 'team.jpg', caption: '', tags: '' });
  await page.goto('/app/media');
  await page.getByRole('button', { name: 'More about team.jpg' }).click();
  await page.locator('app-media-menu').getByText('Edit', { exact: true }).click();
  const names = page.locator('app-media-tools app-resource-tag');
  const walkOn = page.getByRole('button', { name: 'Walk-On', exact: true });
  const question = page.getByRole('alertdialog');
  await walkOn.click();
  // The question names the person who stays, here the first of the two, before anything is
  // removed.
  await expect(question).toContainText('Noor Haddad will stay tagged');
  await question.getByRole('button', { name: 'Cancel' }).click();
  await expect(question).toHaveCount(0);
  // After Cancel, neither the button nor the tags may have changed. The question is gone by then,
  // so these checks see the final state.
  await expect(walkOn).toHaveAttribute('aria-pressed', 'false');
  await expect(names).toHaveCount(2);
  await walkOn.click();
  await question.getByRole('button', { name: 'Remove' }).click();
  // Confirming removes one of the two people, and the one named in the question remains.
  await expect(names).toHaveCount(1);
});
