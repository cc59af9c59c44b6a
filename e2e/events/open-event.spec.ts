import { eventsOf } from '../../apps/server/src/events/state';
import { expect, test } from '../journey';

test.describe('a player', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('answers on the page of a match; what the server refuses is taken back', async ({ page, server }) => {
    await page.goto('/app/events');
    await page.getByRole('link', { name: /Women’s 2nds.*Hillside Rovers/ }).click();
    const answer = (name: string) =>
      page.locator('app-open-event').getByRole('button', { name, exact: true });
    await answer('Yes').click();
    await expect(answer('Yes')).toHaveAttribute('aria-pressed', 'true');
    await expect.poll(() => server.received('respondToEvent').length).toBe(1);

    server.trouble('respondToEvent', { refuse: 'It is too late to answer' });
    await answer('No').click();
    await page.getByRole('button', { name: 'Change it' }).click();
    await expect(page.getByText('It is too late to answer')).toBeVisible();
    await expect(answer('Yes')).toHaveAttribute('aria-pressed', 'true');
  });
});

test('the server draws an event in the name of a member, whom the address names', async ({
  page,
  server,
}) => {
  const { world } = server;
  const { userAccountId } = world.personNamed('Noor Haddad');
  const events = [...eventsOf(world)('saltmarsh').values()];
  const event = events.find(({ opponent }) => opponent === 'Hillside Rovers');
  const who = new URLSearchParams({
    ...{ pr: 'true', e: 'order', clubCode: 'saltmarsh' },
    ...{
      uaId: String(userAccountId),
      userHash: world.issuePass({ userAccountId, club: 'saltmarsh', eventFixtureId: event?.eventFixtureId }),
    },
  });
  await page.goto(`/app/events/open/${event?.eventFixtureId}?${who}`);
  // As the club's website shows it, over the app's own page.
  const card = page.locator('app-publish-event-page').getByRole('heading', { name: 'vs Hillside Rovers' });
  await expect(card).toBeVisible({ timeout: 40_000 });
});
