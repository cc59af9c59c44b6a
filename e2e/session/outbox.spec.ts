/*
 * Puts an email and a text message into the server's outbox while its page is open, and checks
 * that they appear without a reload.
 */
import { expect, test } from '../journey';

test('a developer sees new emails in the outbox, and any HTML in them stays text', async ({
  page,
  server,
}) => {
  await page.goto('/outbox');
  await expect(page.getByText('Nothing yet')).toBeVisible();
  server.world.outbox.sendEmail('noor@club.example', 'Welcome', 'Open http://127.0.0.1/welcome <img src=x>');
  await expect(page.getByRole('link', { name: 'http://127.0.0.1/welcome' })).toBeVisible();
  // If the page used the HTML, there would be a picture here and not this text.
  await expect(page.getByText('<img src=x>')).toBeVisible();

  server.world.outbox.sendTextMessage('+447700900001', '48213 is your code');
  await expect(page.getByRole('listitem').first()).toContainText('48213');
  await expect(page.getByRole('listitem')).toHaveCount(2);
});
