/*
 * Adds a picture from a foreign address to the page, and checks that the browser's refusal reaches
 * the errors that the test collects.
 */
import { expect, test } from '../journey';

test('the app can’t load pictures from unknown websites, and the test sees the error', async ({
  page,
  errors,
  announced,
}) => {
  announced.push(/Content Security Policy/);
  await page.goto('/');
  await page.evaluate(() =>
    document.body.append(Object.assign(new Image(), { src: 'https://elsewhere.test/' })),
  );
  await expect.poll(() => errors).toEqual([expect.stringContaining('https://elsewhere.test/')]);
});
