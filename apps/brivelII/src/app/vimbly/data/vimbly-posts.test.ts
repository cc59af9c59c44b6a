/*
 * Checks that the post lists stay correct when loading fails, a reply is late or a post disappears
 * on the server. The tests sign in a device against the server's test code, save posts through the
 * service and read the list back. Troubles set on the device and direct edits of the server's
 * store create the special cases.
 */
import { TestBed } from '@angular/core/testing';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstDefinedValue } from '@common/loadable';
import { expect, it } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { postsOf } from '../../../../../server/src/vimbly/posts';
import { NewPostService } from './new-post.service';
import { VimblyPostsService } from './vimbly-posts.service';

async function open() {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  const { clubService, getCurrentUser } = TestBed.inject(UserAccountService);
  const club = clubService.getCurrentClub();
  const posts = TestBed.inject(VimblyPostsService);
  const make = async () => {
    const post = await TestBed.inject(NewPostService).createPost('profile', club, getCurrentUser(), {});
    return (await posts.saveVimblyPost({ ...post, playMode: 'imagePause' })).vimblyPost.vimblyPostId;
  };
  const asked = [device.userAccountId, club.dravoVoucherId] as const;
  // Subscribing loads the list only while its value is undefined. An empty array counts as loaded.
  const listed = async () =>
    (await firstDefinedValue(posts.allSocialPostsSub(...asked))).map(({ vimblyPostId }) => vimblyPostId);
  return { device, posts, make, asked, listed };
}

it('does not show a new post as the whole list after the other posts failed to load', async () => {
  const { device, posts, make, asked, listed } = await open();
  const known = await make();
  device.trouble('findVimblyPosts', { refuse: 'Not now' });
  await posts.findVimblyPosts(...asked);
  // While hasFailed is set, saving leaves the lists alone, so the list stays empty until the next
  // successful load.
  const added = await make();
  expect(await listed()).toEqual([]);
  expect(posts.hasFailed()).toBe(true);
  await posts.findVimblyPosts(...asked);
  expect(await listed()).toEqual([added, known]);
});

it('lists the latest posts, even if the same list was requested a moment ago', async () => {
  const { device, posts, make, asked, listed } = await open();
  const first = await make();
  await posts.findVimblyPosts(...asked);
  const second = await make();
  // Saving the second post reset the cached reply's start time. Otherwise the reply from a moment
  // ago, without that post, would be reused for up to 3000 ms.
  await posts.findVimblyPosts(...asked);
  expect(await listed()).toEqual(expect.arrayContaining([first, second]));

  // A list that is already loading doesn't know about the deletion.
  device.trouble('findVimblyPosts', { delay: 300 });
  // The deletion raises changeCount while this request is running, so its reply is dropped and the
  // list is requested again.
  const late = posts.findVimblyPosts(...asked, 0);
  await posts.deleteVimblyPostSS(first);
  await late;
  expect(await listed()).not.toContain(first);
  expect(await listed()).toContain(second);
});

it('removes a post from the list that was deleted on another device', async () => {
  const { device, posts, make, asked, listed } = await open();
  const [gone, stays] = [await make(), await make()];
  // The reload after a failed deletion skips empty lists, so this one must be filled first.
  await posts.findVimblyPosts(...asked);
  postsOf(device.world).delete(gone);
  expect(await posts.deleteVimblyPostSS(gone)).toBe(false);
  // The reload isn't awaited by the deletion, hence the polling.
  await expect.poll(listed).toEqual([stays]);
});

it('returns the latest version of a post, or the given one without a connection', async () => {
  const { device, posts, make, asked } = await open();
  const id = await make();
  const told = (await firstDefinedValue(posts.allSocialPostsSub(...asked))).find(
    (post) => post.vimblyPostId === id,
  )!;
  const stored = postsOf(device.world);
  stored.set(id, { ...stored.get(id)!, status: 'Generated' });
  // With 0, no earlier reply is reused. loadLatestVersion itself accepts one that is up to 3000 ms
  // old.
  await posts.findVimblyPosts(...asked, 0);
  expect(await posts.loadLatestVersion(told)).toMatchObject({ vimblyPostId: id, status: 'Generated' });
  stored.delete(id);
  await posts.findVimblyPosts(...asked, 0);
  expect(await posts.loadLatestVersion(told)).toBe(told);
});
