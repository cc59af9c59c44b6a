/*
 * Causes trouble on purpose and checks that people learn what has happened and can go on. The
 * storage is full, the server refuses a member, an address doesn't exist, or a sign-in ends while
 * a form is open. In the last case the order matters: the form may disappear only after the coach
 * has agreed to it.
 */
import { fillTraining } from '../events/new-training';
import { expect, test } from '../journey';
import { lastLoginCode, requestLoginCode } from '../sign-in';

test('a member signs in on a full device, and is told that they won’t stay signed in', async ({
  page,
  server,
}) => {
  await page.addInitScript(() => {
    const full = () => {
      throw new DOMException('Full', 'QuotaExceededError');
    };
    // Replacing the method on the prototype affects the local and the session storage alike.
    // Reading still works, so only attempts to keep something fail, with the error that a browser
    // reports when its quota is used up.
    Storage.prototype.setItem = full;
    IDBObjectStore.prototype.put = full;
  });
  const { email } = server.world.personNamed('Noor Haddad');
  await requestLoginCode(page, email);
  await page.keyboard.type(lastLoginCode(server, email));
  await expect(
    page.getByText('There isn’t enough space on this device to keep you signed in.'),
  ).toBeVisible();
  await expect(page.locator('.band').first()).toContainText('Saltmarsh');
});

test.describe('a signed-in member', () => {
  test.use({ as: 'Noor Haddad' });

  test('is signed out when the server refuses them, and is told why', async ({ page, server, announced }) => {
    announced.push(/SocketError/);
    server.trouble('initUser', { refuse: 'This account was closed' });
    await page.goto('/app/events');
    await expect(page.getByText('This account was closed')).toBeVisible();
    await expect(page).toHaveURL(/\/welcome/);
  });

  test('opens an unknown address, and gets to home with an explanation', async ({ page }) => {
    await page.goto('/app/nowhere/at/all?x=1');
    // The pattern ends after “dashboard”, so the query of the unknown address must be gone as
    // well.
    await expect(page).toHaveURL(/\/app\/dashboard$/);
    await expect(page.getByText('There’s no page at this address')).toBeVisible();
    await page.goto('/');
    await expect(page.locator('.band').first()).toContainText('Saltmarsh');
  });
});

test.describe('a coach who has been signed out from another device', () => {
  test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

  test('is asked before the sign-in page replaces an unfinished form', async ({
    page,
    server,
    announced,
  }) => {
    announced.push(/SocketError/);
    await page.goto('/app/events');
    await fillTraining(page, 'Bring the benches');
    const form = page.locator('app-edit-event');
    await form.getByRole('button', { name: 'Done', exact: true }).press('Enter');
    // Ends the sign-in on the server only. The browser still has its credential, and the form
    // still has its changes.
    server.world.endCredential(await page.evaluate(() => localStorage.getItem('brivel.userHash') ?? ''));
    // The app may show the question before the coach presses “Save”, because the server also tells it that the sign-in
    // has ended.
    await form.getByRole('button', { name: 'Save', exact: true }).press('Enter');
    // Two questions follow each other. Agreeing to sign in doesn't discard the form yet, so the
    // test waits for the text of the second one before it presses “Yes”.
    await page.getByRole('alertdialog').getByRole('button', { name: 'Sign in' }).click();
    await expect(page.getByText('Leave without saving your changes?')).toBeVisible();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Yes' }).click();
    await expect(form).toHaveCount(0);
    await expect(page.getByLabel('Email')).toBeVisible();
  });
});
