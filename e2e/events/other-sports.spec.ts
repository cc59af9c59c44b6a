/*
 * Checks that an old match keeps the scoring of its own sport after its team has moved to another
 * one. Both tests call `played`, which edits the server's world before any page opens and returns
 * the paths of the match and of its team. The match is given scores but no sport of its own: JSON
 * innings in one test, plain numbers in the other, while the team gets the opposite sport.
 */
import { CRICKET, FOOTBALL, MULTI_SPORT } from '@common/sports';
import { HOUR_MS } from '@common/time';
import { labelsOf } from '../../apps/server/src/contacts/records';
import { eventsOf } from '../../apps/server/src/events/state';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/**
 * A cricket score is one string of JSON, so innings(84, 3) gives
 * {"runs":84,"wickets":3,"overs":10}.
 */
const innings = (runs: number, wickets: number) => JSON.stringify({ runs, wickets, overs: 10 });

/** Moves the Otters' next match to two hours ago and gives it a result. It also changes the team's sport. */
function played(world: World, scores: { homeScore: string; awayScore: string }, sportCodeId: number) {
  // Only in clubs with several sports, teams have a sport of their own.
  world.clubs.get('saltmarsh')!.sportCodeId = MULTI_SPORT;
  const team = labelsOf(world, 'saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const events = eventsOf(world)('saltmarsh');
  const match = [...events.values()].find(
    ({ eventType, contactLabelIds, startDate, cancelledDate }) =>
      eventType === 'Fixture' &&
      contactLabelIds.includes(team.contactLabelId) &&
      startDate > Date.now() &&
      cancelledDate === -1,
  )!;
  const matchTime = Date.now() - 2 * HOUR_MS;
  const then = { startDate: matchTime, matchTime, meetTime: -1, endDate: -1 };
  // The later spreads win, so the new dates and scores replace those of the match. The event is
  // swapped for a copy under the same id, while the team below is changed in place.
  events.set(match.eventFixtureId, { ...match, ...then, ...scores, homeFixture: 'Home' });
  Object.assign(team, { sportCodeId });
  return { match: `/app/events/open/${match.eventFixtureId}`, team: `/app/club/team/${team.contactLabelId}` };
}

test('a manager changes the result of an old cricket match of a team that now plays football', async ({
  page,
  server,
}) => {
  const scores = { homeScore: innings(84, 3), awayScore: innings(71, 5) };
  await page.goto(played(server.world, scores, FOOTBALL).match);
  await page.getByRole('button', { name: 'Change result' }).click();
  const form = page.locator('app-fixture-result');
  await expect(form.getByLabel('Runs').first()).toHaveValue('84');
  // An over has six balls, so the digit after the point runs from 0 to 5. 40.8 is therefore no
  // valid number of overs, and the form must block saving.
  await form.getByLabel('Overs').first().fill('40.8');
  await expect(form.getByText('40.5 is followed by 41')).toBeVisible();
  await expect(form.getByRole('button', { name: 'Save result' })).toBeDisabled();
  await form.getByRole('button', { name: 'Add a key moment' }).click();
  await form.locator('ion-select').last().click();
  await expect(page.getByRole('radio', { name: 'Player of the match' })).toBeVisible();
  // "Goal" would show that the form had taken its key moments from the team's present sport,
  // football.
  await expect(page.getByRole('radio', { name: 'Goal', exact: true })).toHaveCount(0);
});

test('the page of a team still counts the matches that it won in another sport', async ({ page, server }) => {
  // The match is a home match, so 14 to 9 is a win for the team.
  await page.goto(played(server.world, { homeScore: '14', awayScore: '9' }, CRICKET).team);
  await expect(page.locator('app-team-stats-box')).toContainText('won');
});
