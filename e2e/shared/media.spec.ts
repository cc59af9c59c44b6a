/*
 * Uploads files to the media library and follows them through blocked storage, a refusal, a lost
 * connection and reloads. The app keeps a file in the browser's cache storage until its upload is
 * complete. The kept function adds up the bytes there, so the tests can tell that a file survives
 * a restart and is removed afterwards. The last group opens a large library, and checks that
 * scrolling doesn't fill the page with pictures.
 */
import type { Page } from '@playwright/test';
import { readFileSync } from 'node:fs';
import { warmUp } from '../../tools/bench/warm-up';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/**
 * The path is relative to the working directory and not to this file, so the tests must be started
 * from the root of the repository.
 */
const film = { mimeType: 'video/mp4', buffer: readFileSync('apps/server/src/demo/films/cup.mp4') };
const add = (page: Page, ...files: { name: string; mimeType: string; buffer: Buffer }[]) =>
  page.locator('app-media-library input[type=file]').setInputFiles(files);
/**
 * The name must match exactly, because a part of a longer file name would otherwise be enough.
 */
const tiles = (page: Page, name: string) =>
  page.locator('app-media-library').getByRole('button', { name, exact: true });
const uploads = (page: Page) => page.locator('app-pending-uploads');

test('a member closes the app during an upload, which continues later, and tries again after a refusal', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/ERR_FAILED/);
  await page.goto('/app/media');
  await expect(page.getByText('No photos or videos yet')).toBeVisible();

  // Block the storage before adding the file, so that the upload can't finish before the reload.
  await page.route('**/storage/uploads/**', (route) => route.abort());
  const second = { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('x') };
  // Of the first name, only the part after the last slash remains, which is "b> 🏆.mp4". Without
  // the bracket, the app shows "b 🏆.mp4". The text file is refused: its single byte would
  // otherwise make the stored size differ from the film's length below.
  await add(page, { name: '../../<b>Cup</b> 🏆.mp4', ...film }, second);
  await expect(uploads(page)).toContainText('b 🏆.mp4');
  await expect(uploads(page).getByRole('progressbar')).toBeVisible();
  // The device stores the file until the upload is complete.
  await expect.poll(() => kept(page)).toBe(film.buffer.length);

  await page.unroute('**/storage/uploads/**');
  // Set this up before the reload, because the app then continues the upload by itself. The file
  // now gets through, but its confirmation fails.
  server.trouble('uploadSuccess', { refuse: 'The club’s storage is full' });
  await page.reload();
  // The list of uploads opens from a different element depending on the layout. Taking the first
  // match avoids an error if both are present.
  await page
    .getByRole('button', { name: 'Show uploads' })
    .or(page.locator('.corner.uploads'))
    .first()
    .click();
  await expect(uploads(page)).toContainText('The club’s storage is full');
  await uploads(page).getByRole('button', { name: 'Try again' }).click();
  await expect(uploads(page)).toContainText('All files uploaded');
  await expect(uploads(page)).toBeHidden();
  await expect(tiles(page, 'b 🏆.mp4')).toBeVisible();
  expect(await kept(page)).toBe(0);

  await tiles(page, 'b 🏆.mp4').click();
  const video = page.locator('app-video-player video');
  // A state above 1 means that the browser has decoded data for the current position, so the film
  // really plays and isn't just a player without content.
  await expect.poll(() => video.evaluate((shown: HTMLVideoElement) => shown.readyState)).toBeGreaterThan(1);
});

test('a member adds files offline, and they are uploaded after a restart', async ({ page, announced }) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket/);
  await page.goto('/app/media');
  await expect(page.getByText('No photos or videos yet')).toBeVisible();
  // Wait until the app has loaded the list of uploads, because it can't do this offline.
  await page.waitForLoadState('networkidle');
  await page.context().setOffline(true);
  // Both files have the same content. The app must store them separately, which gives twice the
  // length of the film.
  await add(page, { name: 'cup.mp4', ...film }, { name: 'again.mp4', ...film });
  await expect.poll(() => kept(page)).toBe(2 * film.buffer.length);
  await page.context().setOffline(false);
  await page.reload();
  await expect(tiles(page, 'cup.mp4')).toBeVisible();
  await expect(tiles(page, 'again.mp4')).toBeVisible();
  await expect.poll(() => kept(page)).toBe(0);
});

test('a member drops several files, and is told which of them can’t be uploaded', async ({ page }) => {
  await page.goto('/app/media');
  await expect(page.getByText('No photos or videos yet')).toBeVisible();
  // The drop is simulated inside the page, because a test can't drag files in from the desktop.
  // This function runs in the browser and can't use variables of the test.
  await page.locator('app-media-library .dropReady').evaluate(async (zone) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 300, height: 200 });
    // Draw a real picture, so that the file which should be accepted can also be decoded.
    const drawn = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
    const dropped = new DataTransfer();
    dropped.items.add(new File([drawn as Blob], 'rain.png', { type: 'image/png' }));
    // This is one byte more than 50 million, and must be refused for its size.
    dropped.items.add(new File([new Uint8Array(50_000_001)], 'poster.png', { type: 'image/png' }));
    dropped.items.add(new File(['x'], 'list.txt', { type: 'text/plain' }));
    // A real drop event bubbles and can be cancelled, so this one has to do the same for the app's
    // handlers to work.
    zone.dispatchEvent(new DragEvent('drop', { dataTransfer: dropped, bubbles: true, cancelable: true }));
  });
  const alert = page.getByRole('alertdialog');
  await expect(alert).toContainText('poster.png: This picture is too large');
  await expect(alert).toContainText('list.txt: You can only add photos and videos');
  await alert.getByRole('button', { name: 'Ok' }).click();
  // The refused files must not stop the valid one.
  await expect(tiles(page, 'rain.png')).toBeVisible();
});

test.describe('an administrator with a large media library', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', size: 'big' });

  test('scrolls to the oldest pictures, and the page only draws the visible ones', async ({
    page,
    server,
  }) => {
    await warmUp(server, 'Gwenllian Prys-Abercrombie');
    await page.goto('/app/media');
    const list = page.locator('app-media-library cdk-virtual-scroll-viewport');
    await expect(list.locator('img').first()).toBeVisible();
    await list.evaluate((element) => element.scrollTo(0, element.scrollHeight));
    await expect(list.locator('img[src*="demo-1999/"]')).toBeVisible();
    // Pictures from the start and the end of the list have been shown by now, but those out of
    // view must not pile up in the page.
    expect(await list.locator('img').count()).toBeLessThan(100);
  });
});

/** The size of the files that still have to be uploaded, in bytes. */
function kept(page: Page): Promise<number> {
  // Cache storage belongs to the page's origin, so this has to run there. Opening a missing folder
  // creates it, which gives 0 and no error. A file that is removed during the loop also counts as
  // 0.
  return page.evaluate(async () => {
    const folder = await caches.open('data/uploads');
    let size = 0;
    for (const { url } of await folder.keys()) {
      const file = await (await folder.match(url))?.blob();
      size += file?.size ?? 0;
    }
    return size;
  });
}
