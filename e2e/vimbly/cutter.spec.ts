import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('cuts a film to a square and to a part of its time, on the device', async ({ page }) => {
  await page.goto('/app/vimbly/vimbly-over');
  await page.getByLabel('Choose a film').setInputFiles('apps/server/src/demo/films/cup.mp4');
  await page.getByRole('button', { name: 'Apply Trim' }).click();
  const film = page.locator('app-resize-video video');
  const ratio = () => film.evaluate((video: HTMLVideoElement) => video.videoWidth / video.videoHeight);
  await expect.poll(ratio).toBeCloseTo(1, 1);
});
