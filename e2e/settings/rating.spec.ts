/*
 * Rates the app through the profile menu, and checks what the server receives for a low and for a
 * high rating. The shared helper goes from the dashboard to the Done button, and the tests
 * continue with what the app shows next: three stars lead to a feedback form, and five stars first
 * offer a public review. The offline test opens the menu before it cuts the connection, so that
 * only the rating itself lacks a network.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/**
 * Loads the dashboard anew, which also discards a dialog from an earlier call. It therefore needs
 * a connection.
 */
async function giveStars(page: Page, stars: number) {
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: 'Your profile and menu' }).first().click();
  await page.getByText('Rate the app').click();
  await page.getByRole('button', { name: `${stars} star` }).click();
  await page.getByRole('button', { name: 'Done' }).click();
}

test('a member gives three stars, and her feedback goes to support', async ({ page, server }) => {
  await giveStars(page, 3);
  const send = page.getByRole('button', { name: 'Send' });
  await page.getByRole('textbox', { name: 'FEEDBACK' }).fill('Slow');
  // Four characters are too few and eight are enough: the button stays disabled for "Slow", and
  // the click below waits until "Too slow" has enabled it.
  await expect(send).toBeDisabled();
  await page.getByRole('textbox', { name: 'FEEDBACK' }).fill('Too slow');
  await send.click();
  await expect(page.locator('ion-modal.show-modal')).toHaveCount(0);
  // The lengths of the arrays must match too, so a message that is sent twice fails here.
  await expect
    .poll(() => server.received('sendMessageMkII'))
    .toMatchObject([{ fields: { message: '3 Star Review <br><br>Too slow' } }]);
});

test('a member gives five stars, and can write a public review or send feedback', async ({
  page,
  context,
  server,
}) => {
  // The review opens in a new page. A route on the context covers that page as well, but a route
  // on this page wouldn't.
  await context.route('https://www.trustpilot.com/**', (route) => route.fulfill({ body: 'Reviews' }));
  await giveStars(page, 5);
  await page.getByRole('button', { name: 'Not now' }).click();
  await expect(page.getByRole('heading', { name: 'No problem' })).toBeVisible();
  await expect(page.getByRole('textbox', { name: 'FEEDBACK' })).toBeVisible();

  await giveStars(page, 5);
  const reviews = context.waitForEvent('page');
  await page.getByRole('button', { name: 'Write a review' }).click();
  await expect(await reviews).toHaveURL(/trustpilot/);
  await expect(page.locator('ion-modal.show-modal')).toHaveCount(0);
  // The first round sent no feedback, so the only message comes from the second.
  await expect
    .poll(() => server.received('sendMessageMkII'))
    .toMatchObject([{ fields: { message: '5 star review on Trustpilot' } }]);
});

test('a member tries to rate the app offline, and is told at once', async ({ page, announced }) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket/);
  await giveStars(page, 3);
  await page.getByRole('button', { name: 'Close' }).click();
  await page.getByRole('button', { name: 'Your profile and menu' }).first().click();
  await expect(page.getByText('Rate the app')).toBeVisible();
  await page.context().setOffline(true);
  await page.getByText('Rate the app').click();
  await expect(page.getByText('You’re offline. Please try again')).toBeVisible();
});
