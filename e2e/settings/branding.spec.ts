/*
 * Changes a club's colours and logo as an administrator, and checks the difference between the
 * preview and the app itself. Choices appear in the preview at once, but reach the app and the
 * server's world only with a successful save. The first test goes through the whole form,
 * including a refused save and a change by somebody else. The other two cover leaving without a
 * real change, and picking a colour with a camera.
 */
import type { Page } from '@playwright/test';
import sharp from 'sharp';
import config from '../../playwright.config';
import { expect, test } from '../journey';

const { executablePath, args = [] } = config.use?.launchOptions ?? {};
/**
 * With these switches, Chromium allows the camera without asking, and shows an artificial picture
 * instead of a real one.
 */
const fakeCamera = ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'];
test.use({
  as: 'Gwenllian Prys-Abercrombie',
  club: 'hollowood',
  launchOptions: { executablePath, args: [...args, ...fakeCamera] },
});

/**
 * Reads the colour set on the root element, which is the one the app uses. The preview has its own
 * style.
 */
const colour = (page: Page) =>
  page.evaluate(() => document.documentElement.style.getPropertyValue('--club-first'));

async function save(page: Page) {
  await page.getByRole('button', { name: 'Save changes' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Ok' }).click();
}

test('an administrator changes the club’s colours and logo', async ({ page, server, isMobile }) => {
  await page.goto('/app/dashboard');
  await page.getByText('Customise the app').click();
  await page.getByRole('radio', { name: 'Colours 5' }).click();
  await expect(page.locator('.preview')).toHaveAttribute('style', /--club-first: #2a4fb0/);
  // Nothing is saved yet, so the app must still have the old colour while the preview has the new
  // one.
  expect(await colour(page)).toBe('#f26a21');
  await page.locator('ion-segment-button', { hasText: 'My own' }).click();
  await expect(page.getByText('The quick brown fox')).toBeVisible();

  // The web search finds different images for the cover and for the logo. Those for the cover must not be offered as
  // logos.
  const found = page.locator('app-images .found');
  await page.locator('ion-segment-button', { hasText: 'Cover Image' }).click();
  await page.getByRole('button', { name: 'Choose a cover' }).click();
  await page.getByText('Search the web').click();
  await expect(found.getByRole('button').first()).toBeVisible();
  await page.locator('ion-segment-button', { hasText: 'Logo' }).click();
  await expect(found).toHaveCount(0);
  await page.getByRole('button', { name: 'Choose a logo' }).click();
  // The test must listen before the click that opens the file chooser. On a mobile device, one
  // more button has to be pressed first.
  const chooser = page.waitForEvent('filechooser');
  await page.getByText('Upload a picture').click();
  if (isMobile) {
    await page.getByRole('button', { name: 'Choose a picture' }).click();
  }
  // Makes a plain green square of 500 by 500 pixels, so the test needs no picture file.
  const buffer = await sharp({ create: { width: 500, height: 500, channels: 3, background: '#00aa55' } })
    .png()
    .toBuffer();
  await (await chooser).setFiles({ name: 'logo.png', mimeType: 'image/png', buffer });
  await page.getByRole('button', { name: 'Done' }).click();
  const logo = page.locator('.logo-preview img');
  await expect(logo).toHaveAttribute('src', /^data:image\/png/);
  // Keeps the picture without a border for comparison. Adding the border must change it, and
  // removing the border must give exactly the same data again.
  const plain = (await logo.getAttribute('src')) ?? '';

  // The administrator switches to the colours and back. After this, the white border can still be removed.
  const border = page.getByText('White border');
  await border.click();
  await expect(logo).not.toHaveAttribute('src', plain);
  await page.locator('app-app-branding ion-segment-button', { hasText: 'Colours' }).click();
  await page.locator('ion-segment-button', { hasText: 'Logo' }).click();
  await border.click();
  await expect(logo).toHaveAttribute('src', plain);

  // The logo has no frame until the administrator chooses a shape.
  const frame = page.locator('.preview .circleShape');
  // The number says how many round frames the preview must contain. Going back to “As it is” has
  // to remove the frame again.
  for (const [shape, frames] of [
    ['Circle', 1],
    ['As it is', 0],
  ] as const) {
    await page.locator('app-images ion-select').click();
    await page.getByRole('radio', { name: shape }).click();
    await expect(frame).toHaveCount(frames);
  }

  // The first save is refused, and the form must stay open with its changes. The second save can
  // only succeed because the refusal applies to one request.
  server.trouble('setVoucherBranding', { refuse: 'Not today' });
  await save(page);
  await expect(page.getByText('Not today')).toBeVisible();
  await expect(page.locator('app-app-branding')).toBeVisible();
  // At the same time, another administrator changes the shape of the logo. Both changes must be saved.
  const club = server.world.clubs.get('hollowood')!;
  // Changes the server's world directly, so the open form knows nothing of it. If saving sent the
  // whole branding, the form's older shape would replace “square”.
  server.world.clubs.set('hollowood', { ...club, branding: { ...club.branding, logoShape: 'square' } });
  await save(page);
  await expect(page.locator('app-app-branding')).toHaveCount(0);
  expect(await colour(page)).toBe('#2a4fb0');
  const { branding, groupIcon } = server.world.clubs.get('hollowood') ?? {};
  // The logo in the branding and the club's icon must be the same stored file, and no longer the
  // data of the upload.
  expect(branding).toMatchObject({ bgColor: '#2a4fb0', logo: groupIcon, logoShape: 'square' });
  expect(groupIcon).toMatch(/^\/storage\/clubs\/hollowood/);
});

test('an administrator chooses the old colours again, and can leave without a question', async ({ page }) => {
  await page.goto('/app/dashboard');
  await page.getByText('Customise the app').click();
  const own = (await page.getByRole('radio', { checked: true }).getAttribute('aria-label')) ?? '';
  await page.getByRole('radio', { name: 'Colours 5' }).click();
  // The name must match exactly, because “Colours 1” would otherwise also find a name like
  // “Colours 10”.
  await page.getByRole('radio', { name: own, exact: true }).click();
  // If the form still counted the two clicks as a change, a question would appear here and keep it
  // open.
  await page.locator('app-app-branding').getByRole('button', { name: 'Close' }).click();
  await expect(page.locator('app-app-branding')).toHaveCount(0);
});

test('an administrator takes a colour from the kit with the camera', async ({ page }) => {
  await page.goto('/app/dashboard');
  await page.getByText('Customise the app').click();
  await page.getByRole('button', { name: 'Scan your kit' }).click();
  const sampler = page.locator('app-colour-scan-overlay');
  // The scanned colour goes to the part chosen here. The first colour must therefore keep its
  // value.
  await sampler.getByRole('button', { name: 'Secondary' }).click();
  await sampler.getByRole('button', { name: 'Use this colour' }).click();
  await sampler.getByRole('button', { name: 'Done' }).click();
  await expect(sampler).toHaveCount(0);
  // The new colour depends on the artificial camera picture, so the test only checks that the old
  // one is gone.
  await expect(page.locator('.preview')).not.toHaveAttribute('style', /--club-second: #0b0c0f/);
  await expect(page.locator('.preview')).toHaveAttribute('style', /--club-first: #f26a21/);
});
