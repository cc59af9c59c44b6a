/*
 * Checks that a video can be cropped to a square and then trimmed by recording a part of it.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator crops a video to a square, and trims it', async ({ page }) => {
  await page.goto('/app/vimbly/vimbly-over');
  await page.getByLabel('Choose a video').setInputFiles('apps/server/src/demo/films/cup.mp4');
  const made = page.locator('app-resize-video video[controls]');
  // Gives NaN until the video's size is known, so callers have to poll it.
  const ratio = () => made.evaluate((video: HTMLVideoElement) => video.videoWidth / video.videoHeight);
  await page.getByRole('button', { name: 'Apply Trim' }).click();
  await expect.poll(ratio).toBeCloseTo(1, 1);

  const cut = await made.getAttribute('src');
  const record = page.getByRole('button', { name: 'record' });
  await record.click();
  const film = page.locator('app-resize-video video[loop]');
  await expect.poll(() => film.evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(0.5);
  await record.click();
  // The square shape was there before, so only a new src proves that the recording replaced the
  // video.
  await expect(made).not.toHaveAttribute('src', cut ?? '');
  await expect.poll(ratio).toBeCloseTo(1, 1);
});
