import { expect, test } from '../journey';

/** What the browser and the app note down when files and answers don't come. */
const lost = /WebSocket|ERR_INTERNET_DISCONNECTED|Failed to load resource|imported module|worker/;

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member without a network is told so, until it is back', async ({ page, context, announced }) => {
  announced.push(lost);
  await page.goto('/app/dashboard');
  await expect(page.locator('.band').getByText('Saltmarsh Athletic')).toBeVisible();
  await page.waitForLoadState('networkidle');
  const banner = page.locator('app-off-line').getByRole('status');

  await context.setOffline(true);
  await expect(banner).toContainText('Your device has no network');
  await context.setOffline(false);
  await expect(banner).toBeHidden();
});

test('a dialog that covers a phone’s page says it, too', async ({ page, context, announced, isMobile }) => {
  test.skip(!isMobile, 'Beside a dialog, a wide window shows the bar');
  announced.push(lost);
  await page.goto('/app/dashboard');
  await page.locator('app-upcoming-events .people button').first().click();
  const dialog = page.locator('ion-modal.show-modal');
  await expect(dialog).toBeVisible();
  const said = page.locator('app-covered-state').getByRole('status');
  await context.setOffline(true);
  await expect(said).toContainText('Your device has no network');
  await page.keyboard.press('Escape');
  await expect(dialog).toBeHidden();
  await expect(said).toBeHidden();
});

test.describe('on a new device', () => {
  test.use({ ownContext: true });

  test('who opens something for the first time without a network is told, and can once it is back', async ({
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
    await expect(page.getByText('This needs a connection').first()).toBeVisible();
    await context.setOffline(false);
    await expect(page.getByText('This needs a connection').first()).toBeHidden();
    await page.getByRole('button', { name: 'Change club' }).click();
    await expect(page.getByRole('heading', { name: 'Switch club' })).toBeVisible();
  });
});

test('who logs out without a network hears what would be lost', async ({
  page,
  context,
  announced,
  isMobile,
}) => {
  announced.push(lost);
  await page.goto('/app/dashboard');
  await expect(page.getByRole('button', { name: 'Yes', exact: true }).first()).toBeVisible();
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await expect(page.getByRole('button', { name: 'Log out' })).toBeVisible();
  // A menu that still opens doesn't hear it.
  await expect(async () => {
    await page.keyboard.press('Escape');
    await expect(page.getByRole('button', { name: 'Log out' })).toBeHidden({ timeout: 2000 });
  }).toPass();

  await page.getByRole(isMobile ? 'tab' : 'link', { name: 'Chats' }).click();
  await page.locator('app-chat-row', { hasText: 'Women’s 2nds' }).click();
  await expect(page.getByText('I’ll cycle and regret it').last()).toBeVisible();

  await context.setOffline(true);
  await page.getByPlaceholder('Message').fill('Don’t wait for me');
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await expect(page.getByRole('img', { name: 'Waiting to be sent' }).first()).toBeVisible();
  await page.goBack();
  await page.goBack();
  await page.getByRole('button', { name: 'Yes', exact: true }).first().click();
  await expect(page.locator('app-off-line').getByText('Not sent yet: 2')).toBeVisible();
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await page.getByRole('button', { name: 'Log out' }).click();
  await expect(page.getByText('2 things that you wrote')).toBeVisible();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await expect(page.getByRole('button', { name: 'Your profile and menu' })).toBeVisible();
});
