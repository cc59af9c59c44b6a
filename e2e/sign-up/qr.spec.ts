/*
 * Signs in a browser by scanning its QR code with the phone of a member who is already signed in.
 * The screenshot of the code on the computer is the photo that the phone uploads, so the two pages
 * work together.
 */
import { expect, test } from '../journey';

test('a member scans a code with her phone to sign in on a computer, and gets to the page she wanted @wide', async ({
  page,
  pageOf,
  isMobile,
}) => {
  test.skip(isMobile, 'The code is only shown in a wide window.');
  // Decoded, this is /login?targetUrl=/app/settings, one address inside the other. It has to
  // survive the whole sign-in.
  await page.goto('/welcome?returnUrl=%2Flogin%3FtargetUrl%3D%2Fapp%2Fsettings');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  await page.getByRole('button', { name: 'Scan QR Code' }).click();
  const code = await page.getByRole('img', { name: 'QR code for signing in on this browser' }).screenshot();

  const phone = await pageOf('Noor Haddad');
  await phone.goto('/app/desktopLogin');
  await phone.getByRole('button', { name: 'Scan the code' }).click();
  const scan = { name: 'code.png', mimeType: 'image/png', buffer: code };
  await phone.getByLabel('Use a photo of the code').setInputFiles(scan);
  await expect(phone.getByRole('heading', { name: 'You’re signed in on your computer' })).toBeVisible();
  await expect(page).toHaveURL(/\/app\/settings$/);

  // Use the same picture again, because a code may work only once.
  await phone.getByRole('button', { name: 'Scan the code' }).click();
  await phone.getByLabel('Use a photo of the code').setInputFiles(scan);
  await expect(phone.getByRole('alert')).toContainText('This code has expired');
});
