import { expect, test } from '../journey';

test('a picture from elsewhere is refused, and the journey hears of it', async ({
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
