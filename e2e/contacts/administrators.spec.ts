/*
 * Takes one member from the payments page to the contact of the treasurer and on to a chat with
 * that person, and passes once the chat shows its message field.
 */
import { expect, test } from '../journey';
import { createClub } from '../new-club';

test('a member with a question about a payment finds the treasurer and writes to them', async ({
  pageOf,
  server,
}) => {
  const page = await pageOf('Sian Webb', await createClub(server.world));
  await page.goto('/app/payments');
  await page.getByRole('button', { name: /Ask your club/ }).click();
  await page.locator('app-contact', { hasText: 'Marta López' }).getByText('Treasurer, Administrator').click();
  // Takes the last detail view on the page, so that the Chat button of the contact just opened is
  // used.
  const member = page.locator('app-contact-detail').last();
  await member.getByRole('button', { name: 'Chat', exact: true }).click();
  await expect(page.getByPlaceholder('Message')).toBeVisible();
});
