import type { Page } from '@playwright/test';
import sharp from 'sharp';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'hollowood' });

const LOGO_WIDTH_PX = 400;

/** Creates a picture with four squares in a row: red, green, blue and white. */
const flag = () =>
  sharp(
    Buffer.from(
      '<svg xmlns="http://www.w3.org/2000/svg" width="1600" height="400"><path fill="red" d="M0 0h400v400H0z"/><path fill="lime" d="M400 0h400v400H400z"/><path fill="blue" d="M800 0h400v400H800z"/><path fill="white" d="M1200 0h400v400h-400z"/></svg>',
    ),
  )
    .png()
    .toBuffer();

test('an administrator crops a logo with the keyboard, the mouse or two fingers', async ({
  page,
  isMobile,
}) => {
  await page.goto('/app/dashboard');
  await page.getByText('Customise the app').click();
  await page.locator('ion-segment-button', { hasText: 'Logo' }).click();

  await choose(page, isMobile, { name: 'logo.png', mimeType: 'image/png', buffer: Buffer.from('nothing') });
  await page.getByRole('alertdialog').getByRole('button', { name: 'Ok' }).click();
  await expect(page.locator('app-image-crop')).toHaveCount(0);

  const buffer = await flag();
  const file = { name: 'logo.png', mimeType: 'image/png', buffer };
  await choose(page, isMobile, file);
  const picture = page.getByRole('application');
  const drawn = () => picture.locator('canvas').hover();
  await drawn();
  expect(await cut(page)).toEqual(['255,0,0', '255,255,255']);

  // Chooses the picture and zooms in until one square fills the frame.
  const chooseAndEnlarge = async () => {
    await choose(page, isMobile, file);
    await drawn();
    for (let press = 0; press < 4; press++) {
      await picture.press('+');
    }
  };
  await chooseAndEnlarge();
  const frame = (await page.locator('app-crop-surface .frame').boundingBox())!;
  // Move the picture to the left until the frame contains the white square, which is the last one.
  for (let moved = 0; moved < 1.5 * LOGO_WIDTH_PX; moved += 50) {
    await picture.press('Shift+ArrowLeft');
  }
  expect(await cut(page)).toEqual(['255,255,255', '255,255,255']);

  await chooseAndEnlarge();
  const [x, y] = [frame.x + frame.width / 2, frame.y + frame.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 1.5 * frame.width, y, { steps: 3 });
  await page.mouse.up();
  await page.getByRole('button', { name: 'Mirror' }).click();
  await page.getByRole('button', { name: 'Turn right' }).click();
  expect(await cut(page)).toEqual(['255,0,0', '255,0,0']);

  await chooseAndEnlarge();
  if (isMobile) {
    // Zoom in with two fingers on the green square, which is left of the middle.
    const touch = await page.context().newCDPSession(page);
    const fingers = (apart: number) => [x - 60 - apart, x - 60 + apart].map((at, id) => ({ x: at, y, id }));
    await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: fingers(20) });
    for (let apart = 30; apart <= 100; apart += 10) {
      await touch.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: fingers(apart) });
    }
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    await expect(page.getByRole('slider', { name: 'ZOOM' })).toHaveAttribute('aria-valuenow', /^[3-6]/);
    expect(await cut(page)).toEqual(['0,255,0', '0,255,0']);
    await chooseAndEnlarge();
  }
  await page.getByRole('button', { name: 'Mirror' }).click();
  // In the original picture, the green square is left of the blue one. After mirroring, it is on the right.
  expect(await cut(page)).toEqual(['0,0,255', '0,255,0']);
});

async function choose(
  page: Page,
  isMobile: boolean,
  file: { name: string; mimeType: string; buffer: Buffer },
) {
  await page.getByRole('button', { name: 'Choose a logo' }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByText('Upload a picture').click();
  if (isMobile) {
    await page.getByRole('button', { name: 'Choose a picture' }).click();
  }
  await (await chooser).setFiles(file);
}

/** Saves the cropped picture, and returns the colours at its left and right edge. */
async function cut(page: Page): Promise<string[]> {
  const logo = page.locator('.logo-preview img');
  const before = (await logo.count()) ? await logo.getAttribute('src') : '';
  await page.getByRole('button', { name: 'Done' }).click();
  await expect(page.locator('app-image-crop')).toHaveCount(0);
  await expect(logo).not.toHaveAttribute('src', before ?? '');
  const source = (await logo.getAttribute('src')) ?? '';
  const { data, info } = await sharp(Buffer.from(source.split(',')[1] ?? '', 'base64'))
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  return [0.1, 0.9].map((across) => {
    const at = (Math.floor(info.height / 2) * info.width + Math.floor(info.width * across)) * 3;
    return [...data.subarray(at, at + 3)].join();
  });
}
