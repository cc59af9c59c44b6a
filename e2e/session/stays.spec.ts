/*
 * Checks what the app keeps on the device while a member is signed in, and what is left after a
 * logout. The helpers read the databases, the cached files and the stored keys in the page, and
 * the tests combine them with slow answers, reloads and further windows. Tests that start again
 * from stored data first wait until it has been saved, because a reload that comes too early would
 * find nothing. The last test covers a member who chose not to stay signed in.
 */
import type { Page, Request, Route } from '@playwright/test';
import { expect, test } from '../journey';
import { lastLoginCode, requestLoginCode } from '../sign-in';

const band = (page: Page) => page.locator('.band').first();
const databases = (page: Page) =>
  page.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name));
/** Waits until these rows are on the device. The app saves its data there every two seconds. */
const saved = (page: Page, rows = 'clubs') =>
  expect
    .poll(() =>
      page.evaluate(async () => {
        // Gathers the keys from the databases in one text, so a name like “clubs” is also found as
        // the beginning of a longer key.
        const found: IDBValidKey[] = [];
        for (const { name } of await indexedDB.databases()) {
          const request = indexedDB.open(name ?? '');
          await new Promise((opened) => (request.onsuccess = opened));
          const { result } = request;
          // Opening a transaction on a store that doesn't exist throws an error, so databases
          // without this store are skipped.
          if (result.objectStoreNames.contains('chunks')) {
            const keys = result.transaction('chunks').objectStore('chunks').getAllKeys();
            await new Promise((read) => (keys.onsuccess = read));
            found.push(...keys.result);
          }
          // A connection that stays open would block the app when it wants to delete this
          // database.
          result.close();
        }
        return found.join();
      }),
    )
    .toContain(rows);
/**
 * Returns the names of the stored keys that contain “user” in upper or lower case, such as
 * “brivel.userHash”, and not their values.
 */
const credentials = (page: Page) =>
  page.evaluate(() => Object.keys(localStorage).filter((key) => /user/i.test(key)));

const fileFolders = (page: Page) => page.evaluate(() => caches.keys());

async function choose(page: Page, entry: string) {
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  // Searches in the menu only, because the same words may also be on the page behind it.
  await page.locator('ion-menu').getByText(entry).click();
}

test.describe('a member who stays signed in', () => {
  test.use({ as: 'Noor Haddad', club: 'tern' });

  test('opens the app again without waiting for the server', async ({ page, server }) => {
    await page.goto('/');
    await expect(band(page)).toContainText('Tern Point');
    await saved(page);

    // The server's answer takes a minute, so the club that appears after the reload comes from the
    // device.
    server.trouble('initUser', { delay: 60_000 });
    await page.reload();
    await expect(band(page)).toContainText('Tern Point');
  });

  test('stays signed in on a very slow connection', async ({ page, server }) => {
    // The answer needs 20 seconds, which fits into the 30 seconds that the checks below allow. The
    // trial click tests whether the button can be pressed, but doesn't log the member out.
    server.trouble('initUser', { delay: 20_000 });
    await page.goto('/');
    // While the app is waiting for the server, it shows a button to log out.
    await page.getByRole('button', { name: 'Log out' }).click({ trial: true, timeout: 30_000 });
    await expect(band(page)).toContainText('Tern Point', { timeout: 30_000 });
    await expect(page.getByRole('button', { name: 'Log out' })).toBeHidden();
  });

  test('opens home, and the app requests each kind of data only once', async ({ page, server }) => {
    // Counts the requests so far, in a fixed order: user, labels, events, contacts. A request for
    // contacts counts if it asks for exactly the member's own id, so requests for other people
    // don't disturb the result.
    const asked = () =>
      [
        server.received('initUser'),
        server.received('getContactLabels'),
        server.received('syncEvents'),
        server
          .received('getContacts')
          .filter(({ fields, userAccountId }) => String(fields['userAccountIds']) === String(userAccountId)),
      ].map(({ length }) => length);
    const late = async (route: Route) => {
      await new Promise((over) => setTimeout(over, 1000));
      await route.continue();
    };
    // Holds the main script back for a second. This happens once, so the reload further down isn't
    // delayed.
    await page.route(/\/main-\w+\.js$/, late, { times: 1 });
    await page.goto('/app/dashboard');
    await expect(page.locator('app-upcoming-events')).toBeVisible();
    await expect(page.locator('ion-skeleton-text')).toHaveCount(0);
    await expect.poll(asked).toEqual([1, 1, 1, 1]);
    await saved(page);
    await saved(page, 'contactLabels');
    await saved(page, 'eventFixtures');
    // A little later, the app also saves the time of the last sync. Wait for this.
    await page.waitForTimeout(2500);

    await page.reload();
    await expect(page.locator('app-upcoming-events')).toBeVisible();
    // The events are already on the device. So the app only requests what has changed since then.
    await expect.poll(() => asked().slice(0, 3)).toEqual([2, 1, 2]);
    // Wait a moment, in case the app sends more requests than necessary.
    await page.waitForTimeout(1500);
    // The counts continue from the first start: user and events go from 1 to 2, while the labels
    // stay at 1 because they come from the device. Contacts are left out of this comparison.
    expect(asked().slice(0, 3)).toEqual([2, 1, 2]);
  });

  test('logs out, and nothing stays on the device', async ({ page }) => {
    // The app is still storing a copy of a picture when the member logs out. This copy must not stay on the device.
    const isOut = page.waitForURL(/\/welcome/, { timeout: 0 });
    // A picture that an element shows has the type “image”. Only a request made by a script counts
    // as the copy.
    const isCopy = (request: Request) => request.resourceType() === 'fetch' && /svg$/.test(request.url());
    await page.route(/svg$/, async (route) => {
      if (isCopy(route.request())) {
        // The copy continues when the welcome page opens, which is after the logout. Other
        // pictures pass at once.
        await isOut;
      }
      await route.continue();
    });
    const copy = page.waitForRequest(isCopy);
    await page.goto('/');
    await copy;
    // The page loads again after the logout. The test must listen before the click, or it could
    // miss this, and it must not read the storage before the load is over.
    const anew = page.waitForEvent('load');
    await choose(page, 'Log out');
    await expect(page.getByText('We logged you out Noor')).toBeVisible();
    await expect(page).toHaveURL(/\/welcome/);
    await anew;
    await expect.poll(() => databases(page)).toEqual([]);
    expect(await fileFolders(page)).toEqual([]);
    expect(await credentials(page)).toEqual([]);
    await page.goto('/app/events');
    // The address that the member wanted is kept in the query, where %2F stands for a slash.
    await expect(page).toHaveURL(/\/welcome\?returnUrl=%2Fapp%2Fevents/);
  });

  test('logs out in one window, and is signed out in all others', async ({ page, context }) => {
    await page.goto('/');
    await expect(band(page)).toContainText('Tern Point');
    const other = await context.newPage();
    await other.goto('/');
    await choose(other, 'Log out');
    // Nothing was pressed in this window, so it must have learned of the logout from the other
    // one.
    await expect(page).toHaveURL(/\/welcome/);
  });

  test('logs out, and unfinished forms in other windows are removed', async ({ page, context }) => {
    await page.goto('/welcome/create');
    // The form already contains the member's name, so it would show personal data to the next
    // person at this device.
    await expect(page.getByLabel('First name')).toHaveValue('Noor');
    const joining = await context.newPage();
    await joining.goto('/club/register/saltmarsh');
    await expect(joining.getByRole('checkbox').first()).toBeVisible();
    const other = await context.newPage();
    await other.goto('/');
    // Both windows are watched before the logout, since their reloads can come right after it.
    const anew = [page, joining].map((one) => one.waitForEvent('load'));
    await choose(other, 'Log out');
    for (const one of await Promise.all(anew)) {
      // Each window has its own session storage, so the keys are read in both.
      const kept = await one.evaluate(() => Object.keys(sessionStorage));
      expect(kept.filter((key) => /newClub|registration/.test(key))).toEqual([]);
    }
  });

  test('is told that she has been added to another club', async ({ page, server }) => {
    await page.goto('/');
    await expect(band(page)).toContainText('Tern Point');
    await saved(page);
    // The member joins after the old list of clubs has been saved. The reload then finds a club
    // that the device doesn't know yet.
    server.world.joinClub('hollowood', server.world.personNamed('Noor Haddad').userAccountId);
    await page.reload();
    const prompt = page.locator('ion-modal.show-modal');
    await expect(prompt).toContainText('New club added!');
    await expect(prompt).toContainText('Hollowood Harriers');
    await prompt.getByRole('button', { name: 'Go' }).click();
    await expect(band(page)).toContainText('Hollowood Harriers');
  });
});

test('a member who doesn’t want to stay signed in leaves no data on the device', async ({ page, server }) => {
  const email = server.world.personNamed('Noor Haddad').email;
  // The last argument is the choice not to stay signed in.
  await requestLoginCode(page, email, false);
  await page.keyboard.type(lastLoginCode(server, email));
  await expect(band(page)).toContainText('Saltmarsh');
  expect([await databases(page), await credentials(page)]).toEqual([[], []]);

  // Refreshing from the menu takes a way through an address ending in “resume”, and keeps the
  // member signed in without storing anything. The browser's own reload at the end doesn't, and
  // leads to the welcome page.
  await choose(page, 'Refresh');
  await expect(page).toHaveURL(/resume$/);
  await expect(page).toHaveURL(/dashboard$/);
  await expect(band(page)).toContainText('Saltmarsh');
  expect([await databases(page), await credentials(page)]).toEqual([[], []]);

  await page.reload();
  await expect(page).toHaveURL(/\/welcome/);
});
