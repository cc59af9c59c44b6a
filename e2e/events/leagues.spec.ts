/*
 * Checks how the app uses match data from outside leagues: a new date and time from a football
 * league, and the scorecard of a cricket match. Each test searches the server's world for a
 * suitable event and opens it in the app. The two groups exist because each signs in as another
 * person in another club.
 */
import { isExistingEvent } from '@common/events';
import { platformMatches } from '../../apps/server/src/events/platform-matches';
import { eventsOf } from '../../apps/server/src/events/state';
import { expect, test } from '../journey';

test.describe('an administrator', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('updates a match that the football league has moved to another date and time', async ({
    page,
    server,
  }) => {
    // Finds a future event whose start differs from the league's. An event without a league ID
    // finds no counterpart in the map and is skipped.
    const moved = [...eventsOf(server.world)('saltmarsh').values()].find((event) => {
      const there = platformMatches(server.world).get(String(event.platformData?.fixtureId));
      return (
        isExistingEvent(event) && event.startDate > Date.now() && there && there.start !== event.matchTime
      );
    });
    await page.goto(`/app/events/open/${moved?.eventFixtureId}`);
    const event = page.locator('app-open-event');
    const question = page.getByRole('alertdialog');
    await expect(question).toContainText('a change in date', { timeout: 30_000 });
    await question.getByRole('button', { name: 'Yes' }).click();
    await expect(question).toContainText('from 14:00 to 11:30');
    await question.getByRole('button', { name: 'Yes' }).click();
    await expect(event.getByText('11:30', { exact: true })).toBeVisible();
    // The page must also show 10:45, which is 45 minutes before the new start.
    await expect(event.getByText('10:45', { exact: true })).toBeVisible();
  });
});

test.describe('a member', () => {
  test.use({ as: 'Wren Ito', club: 'tern' });

  test('opens the scorecard of a match in a cricket league', async ({ page, server, announced }) => {
    // The server doesn't have this scorecard yet, which causes a 404. It loads the scorecard when somebody opens it for
    // the first time.
    announced.push(/404/);
    // A score is required, because a match that hasn't been played has no result to show.
    const played = [...eventsOf(server.world)('tern').values()].find(
      ({ platformData, homeScore }) => platformData?.platformName === 'playCricket' && !!homeScore,
    );
    await page.goto(`/app/events/open/${played?.eventFixtureId}`);
    await page.getByRole('button', { name: 'Scorecard' }).click();
    const card = page.locator('app-cricket-scorecard');
    await expect(card.getByRole('heading', { name: /Result: .* Won by/ })).toBeVisible();
    await expect(card.getByText('Fall of wickets')).toBeVisible();
  });
});
