import sharp from 'sharp';
import { Session } from '../../apps/server/src/handlers';
import { mediaOf } from '../../apps/server/src/shared/media';
import { storageOf } from '../../apps/server/src/shared/storage';
import { keepPost, postsOf } from '../../apps/server/src/vimbly/posts';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('a photo is uploaded, named, tagged and cut out, and found again by its tag', async ({
  page,
  server,
}) => {
  const picture = sharp({ create: { width: 900, height: 600, channels: 3, background: '#2a7' } });
  const file = { name: 'save.png', mimeType: 'image/png', buffer: await picture.png().toBuffer() };
  // She is quicker with the name than the server with a place for the file.
  server.trouble('initUpload', { delay: 1500 });
  await page.goto('/app/media');
  const library = page.locator('app-media-library');
  await library.locator('input[type=file]').setInputFiles(file);

  const tools = page.locator('app-media-tools');
  await expect(tools.getByRole('img', { name: 'save.png' })).toBeVisible();
  await tools.getByRole('textbox', { name: 'Name' }).fill('What a save.png');
  await tools.getByRole('button', { name: 'Tags', exact: true }).click();
  const picker = page.locator('app-media-tag-picker');
  await picker.getByRole('searchbox').fill('Sami Haddad');
  await picker.getByRole('checkbox', { name: 'Sami Haddad' }).click();
  await picker.getByRole('button', { name: 'Done' }).click();
  await expect(tools).toContainText('Sami Haddad');
  await tools.getByRole('button', { name: 'Remove background' }).click();
  await expect(tools.getByText('Being prepared')).toBeVisible();
  await expect(tools.getByText('Being prepared')).toBeHidden();
  await expect(tools).toContainText('Sami Haddad');
  await tools.getByRole('button', { name: 'Done' }).click();

  await library.getByRole('button', { name: 'Filter' }).click();
  await picker.getByRole('button', { name: 'Background', exact: true }).click();
  await picker.getByRole('button', { name: 'Remove Background' }).click();
  await picker.getByRole('searchbox').fill('Sami Haddad');
  await picker.getByRole('checkbox', { name: 'Sami Haddad' }).click();
  await picker.getByRole('button', { name: 'Done' }).click();
  await expect(library.getByRole('button', { name: 'What a save.png', exact: true })).toHaveCount(2);
});

test('a photo that breaks off on its way is sent on, and is in the library once', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/ERR_FAILED/);
  const picture = sharp({ create: { width: 900, height: 600, channels: 3, background: '#a52' } });
  await page.goto('/app/media');
  await page.route('**/storage/uploads/**', (route) => route.abort());
  const library = page.locator('app-media-library');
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
  expect(server.received('initUpload')).toHaveLength(1);

  // Looked at once, it opens again only when it is tapped.
  const whole = page.locator('ion-modal.image-preview-modal');
  for (let looks = 0; looks < 2; looks++) {
    await tile.click();
    await whole.getByRole('button', { name: 'Close' }).click();
    await expect(whole).toBeHidden();
  }
  await library.getByRole('button', { name: 'More about Kick-off.png' }).click();
  await page.keyboard.press('Escape');
  await expect(page.locator('ion-popover')).toBeHidden();
  await expect(whole).toBeHidden();
  expect(server.received('getClubMedia')).toHaveLength(2);
});

test('who is done hears that a name was refused, and sends it again', async ({ page, server }) => {
  const picture = sharp({ create: { width: 90, height: 60, channels: 3, background: '#25a' } });
  await page.goto('/app/media');
  const library = page.locator('app-media-library');
  await library
    .locator('input[type=file]')
    .setInputFiles({ name: 'Corner.png', mimeType: 'image/png', buffer: await picture.png().toBuffer() });
  const tools = page.locator('app-media-tools');
  const done = tools.getByRole('button', { name: 'Done' });
  await expect(done).toBeEnabled();
  server.trouble('editClubMedia', { refuse: 'Not today' });
  await tools.getByRole('textbox', { name: 'Name' }).fill('The corner.png');
  await done.click();
  await expect(tools.getByRole('alert')).toContainText('Not today');
  await done.click();
  await expect(tools).toBeHidden();
  const tile = library.getByRole('button', { name: 'The corner.png', exact: true });
  await expect(tile).toBeVisible();

  // Who only changed a photo is done then: nobody asks for a graphic of it.
  await library.getByRole('button', { name: 'More about The corner.png' }).click();
  await page.locator('app-media-menu').getByText('Edit', { exact: true }).click();
  // A colleague gives it another name meanwhile.
  const items = [...mediaOf(server.world).values()];
  items.find(({ originalFileName }) => originalFileName === 'The corner.png')!.originalFileName = 'Ours.png';
  await tools.getByRole('button', { name: 'Background', exact: true }).click();
  await done.click();
  await expect(tools).toBeHidden();
  const renamed = library.getByRole('button', { name: 'Ours.png', exact: true });
  await expect(renamed).toBeVisible();
  await library.getByRole('button', { name: 'Select several' }).click();
  // Each picture is one stop for the keyboard, with its tick.
  const tick = library.locator('ion-checkbox').first();
  await tick.focus();
  await expect(tick).not.toBeFocused();
  await renamed.click();
  await library.getByRole('button', { name: 'Delete' }).click();
  await page.locator('ion-alert').getByRole('button', { name: 'Delete' }).click();
  await expect(renamed).toBeHidden();
});

test('a photo deleted for good leaves no hole in what others read just then', async ({
  page,
  pageOf,
  server,
}) => {
  const caption = 'The pitch has never looked better';
  const photo = [...mediaOf(server.world).values()].find((item) => item.caption === caption);
  photo!.created = Date.now();
  const reader = await pageOf('Noor Haddad', 'saltmarsh');
  await reader.goto('/app/dashboard');
  const post = reader.locator('app-newsfeed-card-new', { hasText: 'The floodlights are back' });
  await expect(post.locator('lazy-image')).toHaveCount(1);

  await page.goto('/app/media');
  const library = page.locator('app-media-library');
  await library.getByRole('button', { name: 'Select several' }).click();
  await library.getByRole('button', { name: caption, exact: true }).first().click();
  await library.getByRole('button', { name: 'Delete' }).click();
  const question = page.locator('ion-alert');
  await expect(question).toContainText('Posts that show it lose it, too');
  await question.getByRole('button', { name: 'Delete' }).click();
  await expect(post.locator('lazy-image')).toHaveCount(0);
  await expect(post).toBeVisible();
});

test('what can be tapped stays where it is once the app knows who looks', async ({ page, server }) => {
  server.trouble('initUser', { delay: 3000 });
  await page.goto('/app/media');
  const library = page.locator('app-media-library');
  const filter = library.getByRole('button', { name: 'Filter' });
  await expect(filter).toBeVisible();
  const before = await filter.boundingBox();
  await expect(library.locator('ion-segment')).toBeVisible();
  expect(await filter.boundingBox()).toEqual(before);
});

test('who is looked for while the members still come is found once they are there', async ({
  page,
  server,
}) => {
  server.trouble('syncAddressBook', { delay: 4000 });
  await page.goto('/app/media');
  await page.locator('app-media-library').getByRole('button', { name: 'Filter' }).click();
  const picker = page.locator('app-media-tag-picker');
  await picker.getByRole('searchbox').fill('Sami Haddad');
  await expect(picker).toContainText('Loading...');
  await expect(picker.getByRole('checkbox', { name: 'Sami Haddad' })).toBeVisible();
});

test('what was made with a photo says so once that photo is deleted', async ({ page, server }) => {
  const { world } = server;
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  const [clubMedia] = mediaOf(world).values();
  const post = keepPost(new Session(world, userAccountId, 'saltmarsh'), {
    type: 'polaroidReel',
    sections: [{ type: 'Media', data: { clubMedia, mediaPlacement: 'Background' } }],
  });
  const made = { generatedClubMediaId: clubMedia!.clubMediaId, generatedClubMedia: clubMedia };
  postsOf(world).set(post.vimblyPostId, { ...post, ...made, status: 'Generated' });

  await page.goto('/app/vimbly');
  const [tile, shelf] = [page.locator('app-post-tile'), page.locator('app-media-shelf')];
  await expect(tile.getByRole('button', { name: 'Photo reel', exact: true })).toBeVisible();
  await expect(tile.getByText('Changed since')).toBeHidden();
  await shelf
    .getByRole('button', { name: /^More about/ })
    .first()
    .click();
  await page.locator('app-media-menu').getByText('Delete').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(tile.getByText('Changed since')).toBeVisible();
});

test('makes no graphic of a photo that a colleague has deleted since', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/404/);
  await page.goto('/app/media');
  const more = page.locator('app-media-library').getByRole('button', { name: /^More about/ });
  const name = (await more.first().getAttribute('aria-label'))?.replace('More about ', '');
  const items = mediaOf(server.world);
  const item = [...items.values()].find(({ originalFileName }) => originalFileName === name)!;
  items.delete(item.clubMediaId);
  storageOf(server.world).remove(item.mediaDirectory);
  await more.first().click();
  await page.locator('app-media-menu').getByText('Create a graphic').click();
  await expect(page.getByText('This was deleted from the library meanwhile')).toBeVisible();
  await expect(page.locator('app-vimbly-template-chooser .chosen')).toBeHidden();
});

test('takes somebody off a photo on which two colleagues had named them', async ({ page, server }) => {
  const item = [...mediaOf(server.world).values()].find(
    ({ mimeType, resourceTags: [tag] }) => mimeType.startsWith('image/') && tag?.firstName,
  )!;
  const [tag] = item.resourceTags;
  item.resourceTags = [tag!, { ...tag!, resourceTagId: server.world.nextId('resourceTag') }];
  item.originalFileName = 'twice.jpg';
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
  await expect(names).toHaveCount(0);
  expect(item.resourceTags).toEqual([]);
});
