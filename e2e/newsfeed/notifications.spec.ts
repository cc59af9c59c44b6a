/*
 * Drives the notification list in the browser as one signed-in administrator: it enters from the
 * badge on the dashboard, deletes an entry, and checks both what the page shows and what the
 * server received. The phone and desktop layouts differ in their steps but meet in the same
 * checks.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator reads notifications, and deletes one', async ({ page, server, isMobile }) => {
  await page.goto('/app/dashboard');
  const way = isMobile
    ? page.locator('ion-tab-button', { hasText: 'Notifications' })
    : page.locator('ion-button', { has: page.locator('[name="notifications-outline"]') });
  await expect(way.locator('ion-badge')).toHaveText(/^\d+/, { timeout: 20_000 });
  await way.click();
  const rows = page.locator('app-notification-item');
  await expect(rows.filter({ hasText: 'Laila, Íñigo & Priyanka are in the waiting room' })).toBeVisible();

  const change = rows.filter({ hasText: 'has changed' });
  if (isMobile) {
    // The phone layout keeps Delete behind a swipe, so the element's own open method stands in for
    // the gesture.
    await change.locator('ion-item-sliding').evaluate((row: HTMLIonItemSlidingElement) => row.open('end'));
    await change.getByText('Delete', { exact: true }).click();
  } else {
    await change.hover();
    await change.getByRole('button', { name: 'Delete' }).last().click();
  }
  await expect(change).toHaveCount(0);
  expect(server.received('deleteInteractionNotification')).toHaveLength(1);

  // Important notifications stay new until they are opened.
  const debit = rows.filter({ hasText: 'Direct debit active' });
  await expect(debit.locator('ion-item')).toHaveClass(/new/);
});
