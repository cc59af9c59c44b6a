import { fillTraining } from '../events/new-training';
import { expect, test } from '../journey';
import { askForCode, codeTo } from '../sign-in';

test('a full device signs a person in all the same, and says what it can’t do', async ({ page, server }) => {
  await page.addInitScript(() => {
    const full = () => {
      throw new DOMException('Full', 'QuotaExceededError');
    };
    Storage.prototype.setItem = full;
    IDBObjectStore.prototype.put = full;
  });
  const { email } = server.world.personNamed('Noor Haddad');
  await askForCode(page, email);
  await page.keyboard.type(codeTo(server, email));
  await expect(page.getByText('This device has no room to keep you signed in.')).toBeVisible();
  await expect(page.locator('.band').first()).toContainText('Saltmarsh');
});

test.describe('without the server', () => {
  test.use({ as: 'Noor Haddad' });

  test('a new sign-in that is refused leads to the start, and says why', async ({
    page,
    server,
    announced,
  }) => {
    announced.push(/SocketError/);
    server.trouble('initUser', { refuse: 'This account was closed' });
    await page.goto('/app/events');
    await expect(page.getByText('This account was closed')).toBeVisible();
    await expect(page).toHaveURL(/\/welcome/);
  });

  test('an unknown address leads home, and says so', async ({ page }) => {
    await page.goto('/app/nowhere/at/all?x=1');
    await expect(page).toHaveURL(/\/app\/dashboard$/);
    await expect(page.getByText('There’s no page at this address')).toBeVisible();
    await page.goto('/');
    await expect(page.locator('.band').first()).toContainText('Saltmarsh');
  });
});

test.describe('signed out from another device', () => {
  test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

  test('a person leaves the form that they are filling in for where people sign in, but not unasked', async ({
    page,
    server,
    announced,
  }) => {
    announced.push(/SocketError/);
    await page.goto('/app/events');
    await fillTraining(page, 'Bring the benches');
    const form = page.locator('app-edit-event');
    await form.getByRole('button', { name: 'Done', exact: true }).press('Enter');
    server.world.signOut(await page.evaluate(() => localStorage.getItem('brivel.userHash') ?? ''));
    // They may hear of it before.
    await form.getByRole('button', { name: 'Save', exact: true }).press('Enter');
    await page.getByRole('alertdialog').getByRole('button', { name: 'Sign in' }).click();
    await expect(page.getByText('Leave without saving your changes?')).toBeVisible();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Yes' }).click();
    await expect(form).toHaveCount(0);
    await expect(page.getByLabel('Email')).toBeVisible();
  });
});
