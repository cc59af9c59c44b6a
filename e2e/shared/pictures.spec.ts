import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member sees stored pictures on the second visit, even offline, until she logs out', async ({
  page,
  announced,
}) => {
  // The newsfeed also contains pictures from other websites. The device doesn't store them, so they cause errors in
  // this test.
  announced.push(/ERR_FAILED/);
  const fetched: string[] = [];
  page.on('request', (request) => fetched.push(request.url()));
  const crest = page.locator('.band .crest img').first();
  const portrait = page.locator('app-profile-menu-button img').first();

  await page.goto('/app/dashboard');
  await expect(crest).toHaveAttribute('src', /^http/);
  await expect(portrait).toHaveAttribute('src', /^http/);
  const own = (await portrait.getAttribute('src')) ?? '';
  // When the page has finished loading, the app starts to store copies of its pictures. Wait until all are stored.
  let before = 0;
  const isComplete = async () => {
    const last = before;
    before = await copies(page);
    return before > 1 && before === last;
  };
  await expect.poll(isComplete, { timeout: 30_000, intervals: [2000] }).toBe(true);
  // This picture is already visible. The app must not replace it with the stored copy, because it would flicker.
  await expect(portrait).toHaveAttribute('src', own);

  await page.route('**/media/{portraits,crests}/**', (route) => route.abort());
  fetched.length = 0;
  await page.reload();
  for (const picture of [crest, portrait]) {
    await expect(picture).toHaveAttribute('src', /^blob:/);
    await expect(picture).toHaveClass('img-loaded');
  }
  expect(fetched).not.toContain(own);

  await page.getByRole('button', { name: 'Your profile and menu' }).first().click();
  await page.getByRole('button', { name: 'Log out' }).click();
  await expect.poll(() => copies(page)).toBe(0);
});

/** The number of pictures that the device has stored. */
function copies(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const folder = await caches.open('data/resources');
    return (await folder.keys()).length;
  });
}
