import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

const kept = (page: Page) =>
  page.evaluate(async () => ({
    databases: (await indexedDB.databases()).map(({ name }) => name),
    texts: Object.entries(localStorage).flat(),
  }));

test.describe('who is remembered', () => {
  test.use({ as: 'Noor Haddad', club: 'tern' });

  test('is in at once after a reload, without the server', async ({ page, server, announced }) => {
    await page.goto('/');
    await expect(page.getByText('Tern Point').first()).toBeVisible();
    await expect.poll(async () => (await kept(page)).databases).toContain('managerMasterDB');

    announced.push(/WebSocket|Failed to load/);
    server.trouble('initUser', { drop: true });
    await page.reload();
    await expect(page.getByText('Tern Point').first()).toBeVisible();
  });

  test('logs out, and the device forgets', async ({ page }) => {
    await page.goto('/');
    await page.getByRole('button', { name: 'Menu' }).first().click();
    await page.getByText('Log out').click();
    await expect(page.getByText('We logged you out Noor')).toBeVisible();
    await expect(page).toHaveURL(/\/welcome/);
    await expect.poll(async () => (await kept(page)).databases).toEqual([]);
    expect((await kept(page)).texts.filter((text) => /hash|user/i.test(text))).toEqual([]);
    await page.goto('/app/events');
    await expect(page).toHaveURL(/\/welcome\?returnUrl=%2Fapp%2Fevents/);
  });
});
