/*
 * Refuses single requests while home is loading, and checks that the page shows what it has,
 * admits that something is missing, and recovers. In the first test, the member recovers with a
 * button, and in the second, the app does so by itself. The refusals must be set up before the
 * page opens, because the requests are sent at the start.
 */
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member sees events on home although the teams can’t be loaded, and tries again', async ({
  page,
  server,
}) => {
  server.trouble('getContactLabels', { refuse: 'Not today' });
  await page.goto('/app/dashboard');
  const events = page.locator('app-upcoming-events');
  await expect(page.getByText('We couldn’t load everything')).toBeVisible();
  await expect(events.getByText('Hillside Rovers')).toBeVisible();
  await expect(events.getByText('Women’s 2nds')).toBeHidden();

  // Only one refusal was set up, so the repeated request gets its answer.
  await page.getByRole('button', { name: 'Try again' }).first().click();
  await expect(events.getByText('Women’s 2nds').first()).toBeVisible();
  await expect(page.getByText('We couldn’t load everything')).toBeHidden();
});

test('home doesn’t say that there are no events while the member’s own details can’t be loaded', async ({
  page,
  server,
}) => {
  // When the app starts, it sends this request twice. Refuse both.
  for (let time = 0; time < 2; time++) {
    server.trouble('getContacts', { refuse: 'Not today' });
  }
  await page.goto('/app/dashboard');
  const events = page.locator('app-upcoming-events');
  await expect(page.getByText('We couldn’t load everything')).toBeVisible();
  await expect(events.getByText('You may have more events')).toBeVisible();
  // This must be checked before the list of all members arrives, because the same event is
  // expected right afterwards.
  await expect(events.getByText('Hillside Rovers')).toBeHidden();
  // The app also loads the list of all members, which contains the missing details.
  await expect(events.getByText('Hillside Rovers')).toBeVisible();
  await expect(events.getByText('You may have more events')).toBeHidden();
  await expect(page.getByText('We couldn’t load everything')).toBeHidden();
});
