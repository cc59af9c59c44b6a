/*
 * Opens the app through links that show it as another member. A link with a fresh time leads to
 * that member's view in a second window, while a link with an old time ends in a message. Both
 * tests begin as the same administrator in one club, so they can check that this club is still
 * shown afterwards.
 */
import { createPass } from '../../apps/server/src/passes';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/** Returns the link with which an administrator sees the app as another member. */
const link = (userAccountId: number, userHash: string, time = Date.now()) =>
  `/logAdminIn/${userAccountId}/${userHash}/tern/${[...String(time)].reverse().join('')}`;

test('an administrator sees the app as another member in a new window, and the first window doesn’t change', async ({
  page,
  context,
  server,
}) => {
  await page.goto('/app/dashboard');
  await expect(page.locator('.band').first()).toContainText('Saltmarsh');
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  const userHash = server.world.issuePass(createPass('assume', userAccountId, 'tern'));
  const window = await context.newPage();
  // The time is read in the page, so the link is fresh by the browser's own clock.
  await window.goto(link(userAccountId, userHash, await page.evaluate(() => Date.now())));
  await expect(window.getByText('Welcome Noor')).toBeVisible();
  await expect(window.locator('.band').first()).toContainText('Tern Point');
  // An error from going back is ignored. What counts is the address that remains: the hash must
  // not return through the window's history.
  await window.goBack().catch(() => undefined);
  expect(window.url()).not.toContain(userHash);

  await page.reload();
  await expect(page.locator('.band').first()).toContainText('Saltmarsh');
});

test('an administrator opens an expired link to another member’s view, and is told so', async ({
  page,
  server,
}) => {
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  // 360,000 ms puts the link six minutes in the past.
  await page.goto(link(userAccountId, 'old', Date.now() - 360_000));
  await expect(page.getByText('The secure link has timed out')).toBeVisible();
  await expect(page.locator('.band').first()).toContainText('Saltmarsh');
});
