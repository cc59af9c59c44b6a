/*
 * Follows the two ways from the profile menu into the older app. An administrator goes through the
 * roadmap and gets a second browser page, while a support user gets a frame inside the current
 * page. The last test checks that an administrator without the support flag has neither of the
 * frames.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

const menu = { name: 'Your profile and menu' };

test('an administrator looks at the roadmap, and opens the older app from there', async ({
  page,
  context,
}) => {
  await page.goto('/app/dashboard');
  await page.getByRole('button', menu).first().click();
  await page.getByText('Brivel Roadmap').click();
  await expect(page.getByRole('heading', { name: 'Session planner' })).toBeVisible();
  // Start waiting before the click. The page could otherwise open before anybody listens, and its
  // event would be lost.
  const older = context.waitForEvent('page');
  await page.getByRole('button', { name: 'Goto Old Brivel' }).click();
  await expect((await older).getByText('Hello Gwenllian, welcome back to Saltmarsh Athletic')).toBeVisible();
  expect(await page.locator('input[name=jsonInput]').first().inputValue()).toBe('');
});

test('a support user opens the older app and the club administration within this app @wide', async ({
  page,
  server,
  isMobile,
}) => {
  test.skip(isMobile, 'This needs a wide window.');
  // The flag has to be set before the first navigation, so that the app finds it while loading.
  Object.assign(server.world.personNamed('Gwenllian Prys-Abercrombie'), { isSupportUser: true });
  await page.goto('/app/dashboard');
  await expect(page.getByRole('button', { name: 'Club administration' })).toBeVisible();
  await page.getByRole('button', menu).first().click();
  await page.getByText('Brivel 1.0', { exact: true }).click();
  const older = page.frameLocator('#oldBrivelIFrame');
  await expect(older.getByText(/^Hello Gwenllian/)).toBeInViewport();
  await older.getByRole('button').click();
  await expect(page.locator('#oldBrivelIFrame')).toHaveCount(0);
});

test('an administrator doesn’t see the tools of support users', async ({ page }) => {
  await page.goto('/app/dashboard');
  // A count of 0 also holds on a page that is still empty, so wait for the menu button first.
  await expect(page.getByRole('button', menu).first()).toBeVisible();
  await expect(page.locator('#adminFrame, #oldBrivelIFrame')).toHaveCount(0);
});
