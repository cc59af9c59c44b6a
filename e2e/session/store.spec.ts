/*
 * Looks into the databases on the device to check that the app fills them, starts from them and
 * deletes them at logout. The tests poll one helper at the end, because the app saves at its own
 * pace. One test makes the storage too small instead, and expects a message and a working page.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test.use({ as: 'Maëlle Kowalczyk' });

test('a member starts the app from the data on the device, which is deleted when they log out', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  await expect.poll(() => stored(page)).toMatchObject({ managerMasterDB: expect.arrayContaining(['clubs']) });

  // The answer to this request gets lost, so the menu after the reload can only come from the
  // stored data.
  server.trouble('initUser', { drop: true });
  await page.reload();
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await page.getByRole('button', { name: 'Log out' }).click();
  await expect(page).toHaveURL(/\/welcome/);
  // After the logout, the page reloads. The databases can't be read during that time, so try again.
  await expect.poll(() => stored(page).catch(() => 'loading')).toEqual({});
});

test.describe('a member with a full device', () => {
  test.use({ ownContext: true });

  test('is told that the device is full, and can still use the app', async ({ page, server }) => {
    // Such a session exists only in browsers based on Chromium. It limits the storage for the
    // server's origin to 1000 bytes.
    const device = await page.context().newCDPSession(page);
    await device.send('Storage.overrideQuotaForOrigin', { origin: server.url, quotaSize: 1000 });
    await page.goto('/app/events');
    await expect(page.getByText('This device is full.')).toBeVisible();
    await expect(page.getByRole('heading', { name: 'Hillside Rovers' }).first()).toBeVisible();
  });
});

test('a member with a browser that has no workers also gets data on the device', async ({ page }) => {
  // Runs before the page's own scripts, so the app finds no workers from the start.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'Worker'));
  await page.goto('/app/dashboard');
  await expect.poll(() => stored(page)).toMatchObject({ managerMasterDB: expect.arrayContaining(['clubs']) });
});

/** The names of the databases on the device, with the collections in each. */
function stored(page: Page): Promise<Record<string, string[]>> {
  return page.evaluate(async () => {
    // Defined in here because this function runs in the page, where nothing from the test file
    // exists.
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
    const databases: Record<string, string[]> = {};
    for (const { name = '' } of await indexedDB.databases()) {
      const db = await done(indexedDB.open(name));
      const chunks = await done(db.transaction('chunks').objectStore('chunks').getAllKeys());
      // A key begins with the name of its collection, up to the first colon. The keys “clubs:1”
      // and “clubs:2” give “clubs” once.
      databases[name] = [...new Set(chunks.map((chunk) => String(chunk).split(':')[0] ?? ''))];
      db.close();
    }
    return databases;
  });
}
