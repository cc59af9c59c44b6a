/*
 * Runs the newsfeed service against a simulated server, whose feed the tests edit directly, and on
 * a fake clock. Each test signs a device in first, because the device also gives access to the
 * server's world, the store and the current user. `open` then subscribes to the feed and enters a
 * club. After that, the tests change something on the server or the device, advance the clock and
 * compare the latest view or the stored posts. An edit on the server reaches the device only
 * through a later sync, a reply or an explicit push.
 */
import { TestBed } from '@angular/core/testing';
import { ClubService } from '@app/session/data/club.service';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoredLoginService } from '@app/session/data/stored-login.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { MINUTE_MS } from '@common/time';
import { beforeEach, expect, it, vi } from 'vitest';
import { feedOf } from '../../../../../server/src/newsfeed/feed';
import { signIn } from '../../../../../server/src/testing/device';
import { FeedPostsService, type FeedView } from './feed-posts.service';
import { NewsfeedService } from './newsfeed.service';
import { PostDraftsService } from './post-drafts.service';

// The fake clock also drives `Date.now()`, so advancing it both fires timers and makes later edits
// newer than earlier sync times.
beforeEach(() => vi.useFakeTimers());

type Device = Awaited<ReturnType<typeof signIn>>;

/**
 * Subscribes before entering the club, so `views` also records what is shown while the first posts
 * are still loading. `shown` is a function because it has to read the latest view at each call;
 * before the first view it returns an empty list.
 */
async function open(device: Device, club = 'saltmarsh') {
  const service = TestBed.inject(NewsfeedService);
  const views: FeedView[] = [];
  service.watchNewsFeed().subscribe((view) => views.push(view));
  device.enter(club);
  await vi.advanceTimersByTimeAsync(7000);
  return { service, views, shown: () => views.at(-1)?.feedPosts ?? [] };
}

const stored = ({ store }: Device) => store.getCollectionData(StoreCollection.NEWSFEED);

it('loads everything at first, shows it immediately after a restart, and then only requests new posts', async () => {
  const first = await signIn('Noor Haddad');
  const { shown } = await open(first);
  // Comparing the whole list checks two things: there was exactly one request, and it carried -1,
  // which asks for everything.
  expect(first.asked('syncNewsfeed').map(({ fields }) => fields['syncTimestamp'])).toEqual([-1]);
  const members = shown().filter(({ userAccountId }) => userAccountId > 0);
  expect(members.length).toBeGreaterThan(8);
  expect(shown().some(({ isInstaFeed }) => isInstaFeed)).toBe(true);
  expect((await stored(first)).some(({ brivelPost }) => brivelPost)).toBe(false);

  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  const { world, store } = first;
  const [newest] = members;
  const entry = feedOf(world).get(newest!.newsfeedPostId)!;
  // The server's entry changes without a push, so the device can only learn of the deletion by
  // syncing. The minute that passed before makes `edited` later than the first sync.
  Object.assign(entry, { edited: Date.now(), post: { ...entry.post, deleted: Date.now() } });
  // Handing over the same world and store acts as a restart: the server and the saved posts
  // remain, while the count of requests starts again.
  const second = await signIn('Noor Haddad', { world, store });
  const later = await open(second);
  expect(second.asked('syncNewsfeed')).toHaveLength(1);
  expect(Number(second.asked('syncNewsfeed')[0]?.fields['syncTimestamp'])).toBeGreaterThan(0);
  // A deleted post stays in the view with the time of its deletion, so it must be found here and
  // not be missing.
  const gone = later.shown().find(({ newsfeedPostId }) => newsfeedPostId === newest?.newsfeedPostId);
  expect(gone?.deleted).toBeGreaterThan(0);
  // A check so soon after a sync must not send another request, which is why the count stays at
  // one.
  await later.service.doFetchChecks();
  expect(second.asked('syncNewsfeed')).toHaveLength(1);
});

it('finds new posts even if the clock of the device is ahead', async () => {
  const device = await signIn('Noor Haddad');
  const { service, shown } = await open(device);
  const feed = feedOf(device.world);
  const [known] = shown().filter(({ userAccountId }) => userAccountId > 0);
  // Example: if it is 12:00 on the device, the stored sync time becomes 12:20. The post added at
  // 12:01 is older than that, so asking only for changes after the stored time would miss it.
  await device.store.storeClubSyncTime(SyncTimeKey.newsFeedSyncTime, Date.now() + 20 * MINUTE_MS);
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  const post = { ...feed.get(known!.newsfeedPostId)!.post, newsfeedPostId: 987_654, posted: Date.now() };
  feed.set(post.newsfeedPostId, { post, reactions: [], edited: Date.now() });
  await service.refreshNewsFeed();
  expect(shown().some(({ newsfeedPostId }) => newsfeedPostId === post.newsfeedPostId)).toBe(true);
});

it('shows no posts of another club, even if they arrive after a switch', async () => {
  const device = await signIn('Noor Haddad');
  const { service, shown } = await open(device);
  device.trouble('syncNewsfeed', { delay: 2000 });
  await vi.advanceTimersByTimeAsync(2000);
  // The club changes while this request is pending, so it may fail. Turning an error into a value
  // lets the test await it later whatever the outcome, without an unhandled rejection in between.
  const refreshed = service.refreshNewsFeed().catch((error: Error) => error.message);
  device.enter('tern');
  // No time has passed since the switch, so the old posts must disappear at once and not when the
  // new club's posts arrive.
  expect(shown()).toEqual([]);
  await vi.advanceTimersByTimeAsync(7000);
  await refreshed;
  const clubs = new Set(shown().map(({ addressBookId }) => addressBookId));
  // If the delayed reply were merged into the new club, two positive ids would be left here. Posts
  // with an id of zero or less don't count.
  expect([...clubs].filter((id) => id > 0)).toHaveLength(1);
  expect((await stored(device)).every(({ addressBookId }) => clubs.has(addressBookId))).toBe(true);
});

it('removes a post that was deleted while the device was asleep, once somebody comments on it', async () => {
  const device = await signIn('Noor Haddad');
  const { service, shown } = await open(device);
  const { newsfeedPostId } = shown().find(({ userAccountId }) => userAccountId > 0)!;
  const entry = feedOf(device.world).get(newsfeedPostId)!;
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  Object.assign(entry, { edited: Date.now(), post: { ...entry.post, deleted: Date.now() } });
  const comment = { comment: 'Well done', commentId: -1, postItemId: -1 };
  // The refusal makes the service load the latest changes, and these bring the deletion. The two
  // seconds below leave time for that.
  expect(await service.postComment(comment, newsfeedPostId)).toBe(false);
  await vi.advanceTimersByTimeAsync(2000);
  // The post may be gone or kept as deleted; only a copy with a negative `deleted`, which means
  // not deleted, would be wrong.
  const left = shown().filter((post) => post.newsfeedPostId === newsfeedPostId && post.deleted < 0);
  expect(left).toEqual([]);
});

it('does not keep requesting a picture that the server does not have', async () => {
  const { service, shown } = await open(await signIn('Noor Haddad'));
  const post = shown().find(({ userAccountId }) => userAccountId > 0)!;
  const request = vi.spyOn(TestBed.inject(WebsocketService), 'request');
  // The first five requests get a reply without a picture and later ones are refused, so a
  // repeated attempt would show up in the count whichever answer it got.
  for (let time = 0; time < 5; time++) {
    request.mockResolvedValueOnce({} as never);
  }
  request.mockRejectedValue(new RequestError('Not today'));
  const practice = { caption: '', customPracticeId: 77, link: '', deleted: -1 };
  await service.mergeNew([{ ...post, postItems: [practice] }]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(request.mock.calls.filter(([method]) => method === 'getCustomPracticeJson')).toHaveLength(1);
});

it('hides the posts of blocked members, even after their comments are moderated, and shows them again later', async () => {
  const device = await signIn('Noor Haddad');
  const { shown, views } = await open(device);
  const [post] = shown().filter(({ comments }) => comments?.length);
  const has = () => shown().some(({ newsfeedPostId }) => newsfeedPostId === post?.newsfeedPostId);
  // Emits a changed user and sends nothing to the server. The checks follow without advancing the
  // clock, so the feed has to react to the user immediately.
  const block = (blockedUserAccountIds: number[]) =>
    device.user.next({
      ...device.user.value,
      brivelSettings: { contactsFilter: { blockedUserAccountIds } as never },
    });
  block([post!.userAccountId]);
  expect(has()).toBe(false);
  const newsfeedPost = { ...post!, comments: [] };
  device.world.push('deleteComment', 'saltmarsh', { interactionData: { newsfeedPost } });
  await vi.advanceTimersByTimeAsync(100);
  // Proves that the pushed change was processed; otherwise the post could be hidden merely because
  // nothing had happened yet.
  expect(views.at(-1)?.event).toBe('commentUpdate');
  expect(has()).toBe(false);
  block([]);
  expect(has()).toBe(true);
  // The empty comments show that the push was merged while the post was hidden, not dropped.
  expect(shown().find(({ newsfeedPostId }) => newsfeedPostId === post?.newsfeedPostId)?.comments).toEqual([]);
});

it('keeps fifty posts, and all posts that the person scrolled to', async () => {
  const device = await signIn('Noor Haddad');
  const { service, shown } = await open(device);
  const [template] = shown().filter(({ userAccountId }) => userAccountId > 0);
  const feed = feedOf(device.world);
  // Seventy posts dated 1000 to 1069 milliseconds after 1970, so they are older than the rest and
  // a higher id is newer. With `edited` at 1, a sync for recent changes doesn't return them; they
  // have to come from `getOlder`.
  for (let id = 1000; id < 1070; id++) {
    const post = { ...template!, newsfeedPostId: id, posted: id, postItems: [], unseen: true as const };
    feed.set(id, { post, reactions: [], edited: 1 });
  }
  const members = () => shown().filter(({ userAccountId }) => userAccountId > 0);
  for (let page = 0; page < 3; page++) {
    await vi.advanceTimersByTimeAsync(2 * MINUTE_MS);
    // The last post is looked up again in each round, because every page moves the end of the
    // list.
    expect(await service.getOlder(members().at(-1)!.newsfeedPostId)).toBe(true);
  }
  expect(members().length).toBeGreaterThan(60);
  await vi.advanceTimersByTimeAsync(2 * MINUTE_MS);
  await service.refreshNewsFeed();
  expect(await stored(device)).toHaveLength(50);
  expect(members().length).toBeLessThanOrEqual(50);
});

it('leaves no gap after a comment on a very old post, and can still open that post', async () => {
  const device = await signIn('Noor Haddad');
  const feed = feedOf(device.world);
  const [template] = [...feed.values()].filter(({ post }) => post.posted > 0);
  const { addressBookId } = device.world.clubs.get('saltmarsh')!;
  for (let id = 1000; id < 1050; id++) {
    const post = { ...template!.post, addressBookId, newsfeedPostId: id, posted: id, deleted: -1 };
    feed.set(id, { post, reactions: [], edited: 1 });
  }
  const { service, shown } = await open(device);
  const ids = () =>
    shown().flatMap(({ userAccountId, newsfeedPostId }) => (userAccountId > 0 ? newsfeedPostId : []));
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  // Acts like a new comment on the oldest of the fifty posts: the next sync returns it, although
  // posts between it and the loaded ones may still be absent.
  feed.get(1000)!.edited = Date.now();
  await service.refreshNewsFeed();
  // Showing it now would hide the fact that posts before it are not loaded yet. It is held back
  // from the view but kept in memory, so it can still be opened.
  expect(ids()).not.toContain(1000);
  expect(TestBed.inject(FeedPostsService).posts.map(({ newsfeedPostId }) => newsfeedPostId)).toContain(1000);
  while (await service.getOlder()) {}
  // Fewer than fifty would mean a gap, and more would mean that post 1000 or another one appears
  // twice.
  expect(ids().filter((id) => id >= 1000 && id < 1050)).toHaveLength(50);
});

it('loads older posts even if a whole page of them is by a blocked member', async () => {
  const device = await signIn('Noor Haddad');
  const feed = feedOf(device.world);
  const [template] = [...feed.values()].filter(({ post }) => post.posted > 0);
  const { addressBookId } = device.world.clubs.get('saltmarsh')!;
  const { userAccountId } = device.world.personNamed('Gwenllian Prys-Abercrombie');
  for (let id = 1000; id < 1050; id++) {
    // Only the oldest post, 1000, has a visible author. The 49 newer ones, 1001 to 1049, are
    // hidden, so paging must get past them to reach it.
    const author = id === 1000 ? device.world.personNamed('Wren Ito').userAccountId : userAccountId;
    const post = { ...template!.post, addressBookId, newsfeedPostId: id, posted: id, userAccountId: author };
    feed.set(id, { post, reactions: [], edited: 1 });
  }
  const { service, shown } = await open(device);
  device.user.next({
    ...device.user.value,
    brivelSettings: { contactsFilter: { blockedUserAccountIds: [userAccountId] } as never },
  });
  // Stops at the first false, so `getOlder` must also return true for a page on which every post
  // is hidden.
  while (await service.getOlder()) {}
  expect(
    shown()
      .filter(({ posted }) => posted < 2000)
      .map(({ posted }) => posted),
  ).toEqual([1000]);
});

it('publishes a post in the club it was written for, even if the person has switched clubs', async () => {
  const device = await signIn('Noor Haddad');
  const { service, shown } = await open(device);
  const has = () => shown().some(({ postItems }) => postItems[0]?.caption === 'Bring a mug');
  const post = TestBed.inject(PostDraftsService).emptyPost(device.userAccountId);
  post.postItems[0]!.caption = 'Bring a mug';
  device.trouble('createNewsfeedPost', { delay: 3000 });
  // Not awaited, because the switch has to happen during sending: the reply takes three seconds
  // and the club changes after one. The club is passed as it is now, so the post must not follow
  // the later switch.
  const posted = service.doPost(TestBed.inject(ClubService).getCurrentClub(), post, () => undefined);
  await vi.advanceTimersByTimeAsync(1000);
  device.enter('tern');
  await vi.advanceTimersByTimeAsync(9000);
  expect(await posted).toBe('success');
  expect(device.toasts).not.toHaveBeenCalled();
  expect(has()).toBe(false);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(9000);
  expect(has()).toBe(true);
});

it('keeps the draft of a post after a reload, until its author signs out', async () => {
  const device = await signIn('Noor Haddad');
  const { service } = await open(device);
  const draft = () => service.getSavedPost(1).postItems[0]?.caption;
  // Saves both kinds of draft, the post and the text for an event. The exclamation mark tells them
  // apart when they are read back.
  const write = (caption: string) => {
    const post = TestBed.inject(PostDraftsService).emptyPost(1);
    service.setSavedPost({ ...post, postItems: [{ ...post.postItems[0]!, caption }] });
    TestBed.inject(PostDraftsService).saveDraftText('event 7', 1, `${caption}!`);
    // Switching clubs clears the memory, so only the tab's session storage remains.
    device.enter('tern');
    device.enter('saltmarsh');
  };
  write('Bring a mug');
  expect(draft()).toBe('Bring a mug');
  // Each of these differs from the saved draft in one respect: the number, the kind or the
  // account. None may return its text.
  const others = [
    TestBed.inject(PostDraftsService).draftText('event 8', 1),
    TestBed.inject(PostDraftsService).draftText('comment 7', 1),
    TestBed.inject(PostDraftsService).draftText('event 7', 2),
  ];
  expect([TestBed.inject(PostDraftsService).draftText('event 7', 1), ...others]).toEqual([
    'Bring a mug!',
    '',
    '',
    '',
  ]);
  write('Bring a mug');
  await TestBed.inject(StoredLoginService).deleteLoginAndDrafts();
  // Without a draft, `getSavedPost` still returns a post, with an empty caption, so both values
  // are empty strings.
  expect([draft(), TestBed.inject(PostDraftsService).draftText('event 7', 1)]).toEqual(['', '']);
});

it('shows no introduction before the posts are loaded, and reports if loading fails', async () => {
  const device = await signIn('Noor Haddad');
  feedOf(device.world).clear();
  device.trouble('syncNewsfeed', { refuse: 'The server is tired' });
  const { service, views, shown } = await open(device, 'brannocs');
  // Looks through all views and not just the last, because an introduction that appears only
  // briefly during loading would also be wrong.
  expect(views.flatMap(({ feedPosts }) => feedPosts.filter(({ introSlider }) => introSlider))).toEqual([]);
  // Tells a failed load apart from a club without posts, for which the introduction appears once
  // the refresh below succeeds.
  expect(views.at(-1)?.failed).toBe(true);
  await service.refreshNewsFeed();
  expect(shown().some(({ introSlider }) => introSlider)).toBe(true);
});
