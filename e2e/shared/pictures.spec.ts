import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('shows pictures at once on a second visit, without a network too, until the person logs out', async ({
  page,
  announced,
}) => {
  // The newsfeed shows pictures of outside accounts, of which the device keeps no copy.
  announced.push(/ERR_FAILED/);
  const fetched: string[] = [];
  page.on('request', (request) => fetched.push(request.url()));
  const crest = page.locator('.band .crest img').first();
  const portrait = page.locator('app-profile-menu-button img').first();

  await page.goto('/app/dashboard');
  await expect(crest).toHaveAttribute('src', /^http/);
  await expect(portrait).toHaveAttribute('src', /^http/);
  const own = (await portrait.getAttribute('src')) ?? '';
  // Copies are made when the page has come to rest.
  let before = 0;
  const isComplete = async () => {
    const last = before;
    before = await copies(page);
    return before > 1 && before === last;
  };
  await expect.poll(isComplete, { timeout: 30_000, intervals: [2000] }).toBe(true);
  // What is shown already doesn't blink for its copy.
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

/** How many pictures the device keeps. */
function copies(page: Page): Promise<number> {
  return page.evaluate(async () => {
    try {
      const data = await (await navigator.storage.getDirectory()).getDirectoryHandle('data');
      const folder = (await data.getDirectoryHandle('resources')) as never as {
        keys(): AsyncIterable<string>;
      };
      let count = 0;
      for await (const name of folder.keys()) {
        if (name) {
          count++;
        }
      }
      return count;
    } catch {
      return 0;
    }
  });
}
