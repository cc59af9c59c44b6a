/*
 * Takes a member's photo from the file chooser through the crop frame to the server, and then
 * removes it. After both changes, the test compares the picture in the menu with the member's
 * record in the server's world. The picture is held in memory, so no file on disk is needed.
 */
import { expect, test } from '../journey';

test.use({ as: 'Jó Baptista', club: 'saltmarsh' });

/** A picture that consists of one red pixel. */
const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP4z8DwHwAFAAH/iZk9HQAAAABJRU5ErkJggg==',
  'base64',
);

test('a member adds a profile photo, and removes it again', async ({ page, server }) => {
  const jo = server.world.personNamed('Jó Baptista');
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  const photo = page.getByRole('button', { name: 'Change your photo' });
  // Start to wait before the click, because the chooser may open at once.
  const chosen = page.waitForEvent('filechooser');
  await photo.click();
  const choose = page.getByRole('button', { name: 'Choose a picture' });
  // In a window narrower than 568 pixels, the chooser opens only after one more click.
  if ((page.viewportSize()?.width ?? 0) < 568) {
    await choose.click();
  }
  await (await chosen).setFiles({ name: 'me.png', mimeType: 'image/png', buffer: picture });
  // The frame is round, because the app shows members' photos in a circle.
  await expect(page.locator('app-crop-surface .frame.round')).toBeVisible();
  await page.getByRole('button', { name: 'Done' }).first().click();
  await expect.poll(() => jo.hasProfileImage).toBe(true);
  await expect(page.locator('app-side-menu app-user-image img')).toBeVisible();

  await photo.click();
  await page.getByRole('button', { name: /Remove/ }).click();
  await expect(page.locator('app-side-menu app-user-image img')).toHaveCount(0);
  expect(jo.portraitSource).toBe('');
});
