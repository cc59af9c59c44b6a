import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('home shows the events without their teams, and lets a member try again', async ({ page, server }) => {
  server.trouble('getContactLabels', { refuse: 'Not today' });
  await page.goto('/app/dashboard');
  const events = page.locator('app-upcoming-events');
  await expect(page.getByText('Not everything could be loaded')).toBeVisible();
  await expect(events.getByText('Hillside Rovers')).toBeVisible();
  await expect(events.getByText('Women’s 2nds')).toBeHidden();

  await page.getByRole('button', { name: 'Try again' }).first().click();
  await expect(events.getByText('Women’s 2nds').first()).toBeVisible();
  await expect(page.getByText('Not everything could be loaded')).toBeHidden();
});

test('home tells of no empty week while the club does not say who somebody is', async ({ page, server }) => {
  // Home may miss the person before the start asks for the family.
  for (let time = 0; time < 2; time++) {
    server.trouble('getContacts', { refuse: 'Not today' });
  }
  await page.goto('/app/dashboard');
  const events = page.locator('app-upcoming-events');
  await expect(page.getByText('Not everything could be loaded')).toBeVisible();
  await expect(events.getByText('You may have more events')).toBeVisible();
  await expect(events.getByText('Hillside Rovers')).toBeHidden();
  // All members come a little later, and with them the person.
  await expect(events.getByText('Hillside Rovers')).toBeVisible();
  await expect(events.getByText('You may have more events')).toBeHidden();
  await expect(page.getByText('Not everything could be loaded')).toBeHidden();
});
