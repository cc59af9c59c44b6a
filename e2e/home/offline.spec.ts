/*
 * Cuts the connection of a browser context and checks what a member is told about it. The notices
 * appear on the page itself, over a phone's dialog, in place of the list of clubs, and when
 * someone logs out with unsent entries. The tests first add the expected connection errors to the
 * announced list, and wait for the content that they need before they go offline. The last test
 * collects two unsent entries on its way, so its steps depend on each other.
 */
import { expect, test } from '../journey';

/** Errors that the browser and the app report while they are offline. */
const lost = /WebSocket|ERR_INTERNET_DISCONNECTED|Failed to load resource|imported module|worker/;

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member sees a notice while their device is offline', async ({ page, context, announced }) => {
  // Added before the page opens, so that the pattern is already in the list when the first of
  // these errors is reported.
  announced.push(lost);
  await page.goto('/app/dashboard');
  await expect(page.locator('.band').getByText('Saltmarsh Athletic')).toBeVisible();
  // Go offline only when loading has finished. Otherwise, a request that is still under way would
  // fail, and parts of the page could be missing.
  await page.waitForLoadState('networkidle');
  const banner = page.locator('app-off-line').getByRole('status');

  await context.setOffline(true);
  await expect(banner).toContainText('Your device isn’t connected to the internet');
  await context.setOffline(false);
  await expect(banner).toBeHidden();
});

test('a member sees the offline notice in a dialog that covers a phone’s page', async ({
  page,
  context,
  announced,
  isMobile,
}) => {
  test.skip(!isMobile, 'In a wide window, the notice stays visible beside the dialog.');
  announced.push(lost);
  await page.goto('/app/dashboard');
  await page.locator('app-upcoming-events .people button').first().click();
  const dialog = page.locator('ion-modal.show-modal');
  await expect(dialog).toBeVisible();
  // This notice is in app-covered-state, not in app-off-line as in the test above.
  const said = page.locator('app-covered-state').getByRole('status');
  await context.setOffline(true);
  await expect(said).toContainText('Your device isn’t connected to the internet');
  await page.keyboard.press('Escape');
  await expect(dialog).toBeHidden();
  // The device is still offline at this point. The notice goes because the dialog no longer covers
  // the page.
  await expect(said).toBeHidden();
});

test.describe('a member on a new device', () => {
  test.use({ ownContext: true });

  test('can’t open the list of clubs offline, but can do so once they are back online', async ({
    page,
    context,
    announced,
  }) => {
    announced.push(lost);
    await page.goto('/app/dashboard');
    await expect(page.getByRole('button', { name: 'Change club' })).toBeVisible();
    await page.waitForLoadState('networkidle');

    await context.setOffline(true);
    await page.getByRole('button', { name: 'Change club' }).click();
    await expect(page.getByText('You need to be online to do this').first()).toBeVisible();
    await context.setOffline(false);
    // The message has to disappear without a click, as soon as the connection is back. Only then
    // is the button tried again.
    await expect(page.getByText('You need to be online to do this').first()).toBeHidden();
    await page.getByRole('button', { name: 'Change club' }).click();
    await expect(page.getByRole('heading', { name: 'Switch club' })).toBeVisible();
  });
});

test('a member who logs out offline is told what hasn’t been sent yet', async ({
  page,
  context,
  announced,
  isMobile,
}) => {
  announced.push(lost);
  await page.goto('/app/dashboard');
  // An event without an answer is needed later, for the second of the two unsent entries.
  await expect(page.getByRole('button', { name: 'Yes', exact: true }).first()).toBeVisible();
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await expect(page.getByRole('button', { name: 'Log out' })).toBeVisible();
  // The menu ignores the key while it is still opening.
  await expect(async () => {
    await page.keyboard.press('Escape');
    await expect(page.getByRole('button', { name: 'Log out' })).toBeHidden({ timeout: 2000 });
  }).toPass();

  // The same tabs have the role of a tab on a phone, and of a link in a wide window.
  await page.getByRole(isMobile ? 'tab' : 'link', { name: 'Chats' }).click();
  await page.locator('app-chat-row', { hasText: 'Women’s 2nds' }).click();
  // The old messages must be there before the connection is cut, because the chat can't load them
  // afterwards.
  await expect(page.getByText('I’ll cycle and regret it').last()).toBeVisible();

  await context.setOffline(true);
  await page.getByPlaceholder('Message').fill('Don’t wait for me');
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await expect(page.getByRole('img', { name: 'Waiting to be sent' }).first()).toBeVisible();
  // The first step back leaves the chat, and the second leaves the list of chats, so that the
  // events on home can be answered.
  await page.goBack();
  await page.goBack();
  await page.getByRole('button', { name: 'Yes', exact: true }).first().click();
  // The message and the answer to the event make 1 + 1 = 2. The question on logging out has to
  // name the same number.
  await expect(page.locator('app-off-line').getByText('Not sent yet: 2')).toBeVisible();
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await page.getByRole('button', { name: 'Log out' }).click();
  await expect(page.getByText('2 things you wrote')).toBeVisible();
  await page.getByRole('button', { name: 'Cancel' }).click();
  // The menu button is still there, so cancelling has kept the member signed in.
  await expect(page.getByRole('button', { name: 'Your profile and menu' })).toBeVisible();
});
