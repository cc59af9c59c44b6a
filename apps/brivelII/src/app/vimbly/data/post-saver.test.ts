/*
 * Drives a `PostSaver` through edits, failed requests and other people's changes, on fake timers.
 * In most tests, an edit goes through the `PostUpdater`, whose subscription schedules a save, and
 * the request then waits in a fake server until the test calls `answer()`. Such a test has to
 * start the save, answer it and only then await its promise, because awaiting first would hang.
 * `elsewhere()` edits the server's copy directly, as another person would.
 */
import { RequestError } from '@app/session/data/websocket.service';
import { mergePosts, postToSend } from '@common/posts/merge-posts';
import type { VimblyPost } from '@common/wire/vimbly';
import { beforeEach, expect, it, vi } from 'vitest';
import { PostSaver } from './post-saver';
import { PostUpdater } from './sections';

const draft = {
  vimblyPostId: -1,
  type: 'result',
  format: 'Post',
  status: 'Draft',
  modified: -1,
  directory: null,
  thumbnailFileName: null,
  generatedClubMediaId: -1,
  sections: [
    { type: 'Layout', data: { headline: 'Full time', alignment: 'Left' } },
    { type: 'EventInfo', data: { eventFixtureId: 7, eventFixture: { eventFixtureId: 7 } } },
  ],
} as unknown as VimblyPost;

/** A fake server with one post. It replies when the test calls `answer()`. */
function open() {
  const answers: ((error?: RequestError) => void)[] = [];
  const updater = new PostUpdater(draft);
  let stored: VimblyPost | undefined;
  let lastId = 40;
  const saveVimblyPost = vi.fn(async (post: VimblyPost, base?: VimblyPost) => {
    // Each request parks its callback here, so a test can edit the post or stop the saver while
    // the save is still running.
    await new Promise<void>((done, fail) => answers.push((error) => (error ? fail(error) : done())));
    // The JSON round trip gives the server its own copy, so it shares no objects with the open
    // post.
    const sent = JSON.parse(JSON.stringify(postToSend(post))) as VimblyPost;
    const merged = stored && base ? mergePosts(base, sent, stored) : sent;
    // An id above 0 is kept; the draft's -1 gets the next number, so the first save returns 41.
    const vimblyPostId = post.vimblyPostId > 0 ? post.vimblyPostId : ++lastId;
    stored = { ...merged, vimblyPostId, modified: Date.now(), directory: 'posts/a' };
    return { vimblyPost: stored };
  });
  const backUp = vi.fn();
  const thumbnail = vi.fn(async (): Promise<VimblyPost | undefined> => undefined);
  const saver = new PostSaver(updater, { posts: { saveVimblyPost }, createThumbnail: thumbnail, backUp });
  updater.subscribe(() => updater.value !== draft && saver.scheduleSave());
  const answer = async (error?: RequestError) => {
    // Lets pending steps run, so that the request has reached the queue; the second pass lets the
    // saver handle the reply.
    await vi.advanceTimersByTimeAsync(0);
    answers.shift()?.(error);
    await vi.advanceTimersByTimeAsync(0);
  };
  const layout = () => updater.value.sections[0]?.data;
  const elsewhere = (change: (post: VimblyPost) => VimblyPost) => (stored = stored && change(stored));
  return { updater, saver, saveVimblyPost, thumbnail, backUp, answer, layout, elsewhere };
}

beforeEach(() => {
  vi.useFakeTimers();
});

it('keeps text that is typed during a save, and creates the post only once', async () => {
  const { updater, saver, saveVimblyPost, answer, layout } = open();
  updater.changeSection('Layout', { headline: 'Final' });
  // A new post is saved after 1000 ms, so the first request is now open and carries "Final".
  await vi.advanceTimersByTimeAsync(1000);
  updater.changeSection('Layout', { headline: 'Final whistle' });
  await answer();
  expect(layout()).toMatchObject({ headline: 'Final whistle' });
  expect(updater.value).toMatchObject({ vimblyPostId: 41, directory: 'posts/a' });
  expect(updater.value.sections[1]?.data).toHaveProperty('eventFixture.eventFixtureId', 7);

  const closed = saver.saveAll();
  await answer();
  expect(await closed).toBe(true);
  expect(saveVimblyPost).toHaveBeenCalledTimes(2);
  expect(saveVimblyPost.mock.lastCall?.[0]).toMatchObject({ vimblyPostId: 41 });
});

it('retries a failed save later, and keeps the changes on the device until then', async () => {
  const { updater, saver, answer, backUp } = open();
  updater.changeSection('Layout', { headline: 'Final' });
  const first = saver.saveAll();
  await answer(new RequestError('No connection', 'lost'));
  expect(await first).toBe(false);
  expect(saver.saveError()).toBe('No connection');
  // The edit backed up the post and the failed save left that backup alone; only a successful save
  // without newer changes calls `backUp()` with no arguments.
  expect(backUp.mock.lastCall?.[0]).toBeDefined();
  const second = saver.saveAll();
  await answer();
  expect(await second).toBe(true);
  expect(backUp.mock.lastCall?.[0]).toBeUndefined();
});

it('does not retry after the post is closed', async () => {
  const { updater, saver, saveVimblyPost, answer } = open();
  updater.changeSection('Layout', { headline: 'Final' });
  const last = saver.saveOnce();
  saver.stop();
  await answer(new RequestError('No connection', 'lost'));
  expect(await last).toBe(false);
  // This is four times the retry delay of 30 seconds, so a retry that was still scheduled would
  // show up as a second call.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(saveVimblyPost).toHaveBeenCalledTimes(1);
});

it('continues to save if a thumbnail never arrives', async () => {
  const { updater, saver, thumbnail, answer } = open();
  // This promise never settles, so a save that awaited its thumbnail would hang in the first
  // round.
  thumbnail.mockReturnValue(new Promise(() => {}));
  for (const headline of ['One', 'Two']) {
    updater.changeSection('Layout', { headline });
    const saved = saver.saveAll();
    await answer();
    expect(await saved).toBe(true);
  }
});

it('updates the thumbnail of a post that was changed before it is generated', async () => {
  const { updater, saver, thumbnail, answer, elsewhere } = open();
  thumbnail.mockImplementation(async () => ({ ...updater.value, thumbnailFileName: 'a.png' }));
  for (const headline of ['One', 'Two']) {
    updater.changeSection('Layout', { headline });
    const saved = saver.saveAll();
    await answer();
    await saved;
    // Puts the file name in the server's copy as well, because a reply without one makes the saver
    // create a thumbnail again.
    elsewhere((post) => ({ ...post, thumbnailFileName: 'a.png' }));
  }
  expect(thumbnail).toHaveBeenCalledTimes(1);
  // One save has followed the thumbnail, so this call creates a new one and resets the counter;
  // the next call finds 0 and does nothing.
  saver.refreshThumbnail();
  saver.refreshThumbnail();
  expect(thumbnail).toHaveBeenCalledTimes(2);
});

it('takes over changes that somebody else made in another section', async () => {
  const { updater, saver, answer, layout, elsewhere } = open();
  updater.changeSection('Layout', { headline: 'Final' });
  const first = saver.saveAll();
  await answer();
  await first;
  // Changes the format and one field of the section whose headline the user edits next. The user
  // never touched the alignment, so "Right" replaces "Left".
  elsewhere((post) => ({
    ...post,
    format: 'Reel',
    sections: post.sections.map((section) =>
      section.type === 'Layout' ? { ...section, data: { ...section.data, alignment: 'Right' } } : section,
    ),
  }));
  updater.changeSection('Layout', { headline: 'Full time again' });
  const second = saver.saveAll();
  await answer();
  await second;
  expect(layout()).toMatchObject({ headline: 'Full time again', alignment: 'Right' });
  expect(updater.value.format).toBe('Reel');
});

it('generates the latest version of a post, even if only somebody else has changed it', async () => {
  const { updater, saver, answer, layout, elsewhere } = open();
  updater.changeSection('Layout', { headline: 'Final' });
  const saved = saver.saveAll();
  await answer();
  await saved;
  elsewhere((post) => ({ ...post, playMode: 'imagePause' }));
  // No change is unsaved here, so a plain `saveAll()` would send nothing; the option forces one
  // request, whose reply brings `playMode`.
  const made = saver.saveAll({ isBeforeGenerating: true });
  await answer();
  expect(await made).toBe(true);
  expect(updater.value.playMode).toBe('imagePause');
  expect(layout()).toMatchObject({ headline: 'Final' });
});

it('saves changes that were stored on the device, and keeps changes that were made elsewhere', async () => {
  const base = { ...draft, vimblyPostId: 40 };
  const updater = new PostUpdater({ ...base, format: 'Reel' });
  // This has to be set before the saver is created: its constructor then starts with an unsaved
  // change and sends `base` along as the version to compare with.
  updater.serverPost = base;
  const saveVimblyPost = vi.fn(async (post: VimblyPost) => ({ vimblyPost: { ...post, modified: 5 } }));
  const helpers = { posts: { saveVimblyPost }, createThumbnail: async () => undefined, backUp: vi.fn() };
  const saver = new PostSaver(updater, helpers);
  expect(saver.isSaved).toBe(false);
  await saver.saveAll();
  expect(saveVimblyPost).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ format: 'Reel' }), base);
  expect(saver.isSaved).toBe(true);
});
