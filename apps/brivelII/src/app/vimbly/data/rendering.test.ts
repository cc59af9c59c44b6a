/*
 * Tests how RenderingService follows a post from the request to the result, against a simulated
 * device and server. The first test lets the result arrive while the device is connected. The
 * second cuts the connection, so the result has to come from the regular check of the list, and
 * then lets a post run into the time limit. Both begin with start(), which signs in, saves a post
 * and waits for its list.
 */
import { TestBed } from '@angular/core/testing';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstDefinedValue } from '@common/loadable';
import { MINUTE_MS } from '@common/time';
import { firstValueFrom } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { postsOf } from '../../../../../server/src/vimbly/posts';
import { NewPostService } from './new-post.service';
import { RenderingService } from './rendering.service';
import { VimblyPostsService } from './vimbly-posts.service';
import { VimblyProgressService } from './vimbly-progress.service';

/** Creates a post and the list that shows it. */
async function start() {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  const { clubService, getCurrentUser } = TestBed.inject(UserAccountService);
  const club = clubService.getCurrentClub();
  const post = await TestBed.inject(NewPostService).createPost('profile', club, getCurrentUser(), {});
  const { vimblyPost } = await TestBed.inject(VimblyPostsService).saveVimblyPost({
    ...post,
    playMode: 'imagePause',
  });
  const list = TestBed.inject(VimblyPostsService).allSocialPostsSub(
    device.userAccountId,
    club.dravoVoucherId,
  );
  await firstDefinedValue(list);
  return { device, club, vimblyPost, list };
}

afterEach(() => vi.useRealTimers());

it('shows in the list that a post is being generated, and then that it is finished', async () => {
  const { club, vimblyPost, list } = await start();
  // Reads the list anew on each call, so that polling sees later changes.
  const status = async () =>
    (await firstDefinedValue(list)).find((post) => post.vimblyPostId === vimblyPost.vimblyPostId)?.status;
  // Taken before the request, so the time at which the post is finished is later and trackProgress
  // returns without touching the list.
  const asked = Date.now();
  const answer = await TestBed.inject(RenderingService).generate(vimblyPost, club, 'Player');
  expect(await status()).toBe('Generating');
  await expect.poll(status, { timeout: 45_000 }).toBe('Generated');
  // A confirmation that arrives late doesn't change the status back.
  TestBed.inject(RenderingService).trackProgress(answer, asked);
  expect(await status()).toBe('Generated');
});

it('reports a picture that was finished while there was no connection', async () => {
  // setTimeout stays real, so waiting for the server works as usual, while the check every 20
  // seconds runs only when the test advances the clock.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  // The list on the device is loaded before the picture is finished.
  const { device, club, vimblyPost } = await start();
  const progress = TestBed.inject(VimblyProgressService);
  // Subscribes now, so the promise keeps a result that is reported before the test awaits it.
  const told = firstValueFrom(progress.missedResults);

  await TestBed.inject(RenderingService).generate(vimblyPost, club, 'Player');
  device.setOnline(false);
  const onServer = () => postsOf(device.world).get(vimblyPost.vimblyPostId)?.status;
  await expect.poll(onServer, { timeout: 45_000 }).toBe('Generated');
  // While the list can't be loaded, the check ends before it lowers the count, so the post still
  // counts as being generated.
  device.trouble('findVimblyPosts', { refuse: 'Busy' });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await firstValueFrom(progress.vimblyProgress)).toBe(1);

  device.setOnline(true);
  // The next check finds the status "Generated" and a new media id, so it reports the post without
  // an error.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await told).toMatchObject({ error: undefined, vimblyPost: { status: 'Generated' } });
  expect(await firstValueFrom(progress.vimblyProgress)).toBe(0);

  // If the server has lost the post, its status would stay "Generating" forever.
  const stuck = { ...postsOf(device.world).get(vimblyPost.vimblyPostId)!, status: 'Generating' as const };
  postsOf(device.world).set(stuck.vimblyPostId, stuck);
  const lost = firstValueFrom(progress.missedResults);
  TestBed.inject(RenderingService).trackProgress(stuck);
  // Checks run every 20 seconds, so the 45th, after 900 seconds, reaches the limit of 15 minutes;
  // 17 minutes leave some room.
  for (let minute = 0; minute < 17; minute++) {
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
  }
  // The media id is the same as when tracking began, which counts as a failure.
  expect((await lost).error).toBeTruthy();
  expect(await firstValueFrom(progress.vimblyProgress)).toBe(0);
});
