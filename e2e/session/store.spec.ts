import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test.use({ as: 'Maëlle Kowalczyk' });

test('a member starts from what the device keeps, until they log out', async ({ page, server }) => {
  await page.goto('/app/dashboard');
  await expect.poll(() => stored(page)).toMatchObject({ managerMasterDB: expect.arrayContaining(['clubs']) });

  server.trouble('initUser', { drop: true });
  await page.reload();
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await page.getByRole('button', { name: 'Log out' }).click();
  await expect(page).toHaveURL(/\/welcome/);
  // The app is loaded anew then, and nothing can be read in that moment.
  await expect.poll(() => stored(page).catch(() => 'loading')).toEqual({});
});

test.describe('with little room', () => {
  test.use({ ownContext: true });

  test('a full device is told as such, and the app goes on', async ({ page, server }) => {
    const device = await page.context().newCDPSession(page);
    await device.send('Storage.overrideQuotaForOrigin', { origin: server.url, quotaSize: 1000 });
    await page.goto('/app/events');
    await expect(page.getByText('This device is full.')).toBeVisible();
    await expect(page.getByRole('heading', { name: 'Hillside Rovers' }).first()).toBeVisible();
  });
});

test('a browser without workers does the same by itself', async ({ page }) => {
  await page.addInitScript(() => Reflect.deleteProperty(window, 'Worker'));
  await page.goto('/app/dashboard');
  await expect.poll(() => stored(page)).toMatchObject({ managerMasterDB: expect.arrayContaining(['clubs']) });
});

/** The databases on the device with what each holds. */
function stored(page: Page): Promise<Record<string, string[]>> {
  return page.evaluate(async () => {
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
    const databases: Record<string, string[]> = {};
    for (const { name = '' } of await indexedDB.databases()) {
      const db = await done(indexedDB.open(name));
      const chunks = await done(db.transaction('chunks').objectStore('chunks').getAllKeys());
      databases[name] = [...new Set(chunks.map((chunk) => String(chunk).split(':')[0] ?? ''))];
      db.close();
    }
    return databases;
  });
}
