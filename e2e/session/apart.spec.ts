/*
 * Checks that data on one device stays with the right club and the right person. The tests read
 * the app's IndexedDB databases or its local storage directly, since mixed-up data might not show
 * on the screen. The server is told to answer slowly where the order of answers or an unsent
 * message matters. Saving happens in the background, so the databases are polled until they hold
 * what is expected.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';
import { lastLoginLink, requestLoginCode } from '../sign-in';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** Returns the content of each database on the device, as text. */
const kept = (page: Page) =>
  page.evaluate(async () => {
    const texts: Record<string, string> = {};
    for (const { name = '' } of await indexedDB.databases()) {
      const request = indexedDB.open(name);
      await new Promise((opened) => (request.onsuccess = opened));
      // Each database on the device needs a store called “chunks”, or opening the transaction
      // throws.
      const all = request.result.transaction('chunks').objectStore('chunks').getAll();
      await new Promise((read) => (all.onsuccess = read));
      // An open connection could block the app from upgrading or deleting its database.
      request.result.close();
      texts[name] = JSON.stringify(all.result);
    }
    return texts;
  });

test('a member quickly switches between clubs, and their data isn’t mixed up', async ({ page, server }) => {
  // The delays are uneven, so that answers can overtake each other: a request delayed by 100 ms
  // finishes before one that started just earlier with 900 ms.
  const delays = [900, 100, 600, 300, 1200, 50];
  for (const delay of delays) {
    server.trouble('syncAddressBook', { delay });
  }
  await page.goto('/');
  for (const title of ['Tern Point', 'Saltmarsh', 'Tern Point', 'Saltmarsh']) {
    await page.getByRole('button', { name: 'Change club' }).first().click();
    await page.locator('ion-modal.show-modal').getByRole('button', { name: title }).first().click();
    await expect(page.locator('.band').first()).toContainText(title);
  }

  const membersOf = async (club: string) => {
    const text = (await kept(page))[`managerDB-${club}`] ?? '';
    // The stored chunks may be JSON text that was turned into JSON again, so any number of
    // backslashes can precede the quote. Both addressBookId":12 and addressBookId\":12 give 12.
    return new Set([...text.matchAll(/addressBookId\\*":(\d+)/g)].map(([, id]) => Number(id)));
  };
  for (const club of ['saltmarsh', 'tern']) {
    const own = server.world.clubs.get(club)?.addressBookId;
    // The set must hold the club's own id and nothing else. A missing database gives an empty set,
    // so polling goes on.
    await expect.poll(() => membersOf(club)).toEqual(new Set([own]));
  }
});

test('a second person signs in on the same device, and doesn’t see the first one’s data', async ({
  page,
  browser,
  server,
}) => {
  await page.goto('/');
  await expect(page.locator('.band').first()).toContainText('Saltmarsh');
  // Her data must be stored first, or its absence later would prove nothing.
  await expect.poll(async () => (await kept(page))['managerMasterDB']).toContain('Noor');

  const { email } = server.world.personNamed('Bo Li');
  // The code is requested in a separate context, so that the first device stays signed in as Noor
  // until the link is opened.
  const elsewhere = await (await browser.newContext({ baseURL: server.url })).newPage();
  await requestLoginCode(elsewhere, email);
  await page.goto(lastLoginLink(server, email));
  await expect(page.locator('.band').first()).toContainText('Saltmarsh');
  // The band reads the same for both people, so only the stored data tells when the change is
  // complete.
  await expect.poll(async () => (await kept(page))['managerMasterDB']).toContain('Bo');
  const { managerMasterDB: own = '' } = await kept(page);
  // His chats may mention her name. Her email address is only in the data of her own account.
  expect(own).not.toContain(server.world.personNamed('Noor Haddad').email);
  expect(own).not.toContain('Tern Point');
});

test('a member opens another person’s sign-in link, and is warned about an unsent message', async ({
  page,
  pageOf,
  server,
}) => {
  const { email } = server.world.personNamed('Bo Li');
  await requestLoginCode(await pageOf(''), email);
  await page.goto('/app/chats');
  await page.locator('app-chat-row', { hasText: 'Women’s 2nds' }).click();
  // Holds back several attempts, so that the message is still unsent when the link is opened.
  for (let attempt = 0; attempt < 9; attempt++) {
    server.trouble('sendMessageMkII', { delay: 20_000 });
  }
  await page.getByPlaceholder('Message').fill('I will be late');
  await page.getByRole('button', { name: 'Send' }).click();
  await expect(page.locator('app-chat-message').last()).toContainText('I will be late');

  await page.goto(lastLoginLink(server, email));
  const question = page.locator('ion-alert', { hasText: 'Some things haven’t been sent yet' });
  await question.getByRole('button', { name: 'Cancel' }).click();
  await expect(page).toHaveURL(/dashboard$/);
  await expect(page.getByText('You’re still logged in to the same account')).toBeVisible();
  // Cancelling must leave the device signed in as Noor.
  const kept = await page.evaluate(() => localStorage.getItem('brivel.userAccountId'));
  expect(kept).toBe(String(server.world.personNamed('Noor Haddad').userAccountId));
});
