import { CRICKET, FOOTBALL, MULTI_SPORT } from '@common/sports';
import { HOUR_MS } from '@common/time';
import { labelsOf } from '../../apps/server/src/contacts/records';
import { eventsOf } from '../../apps/server/src/events/state';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

const innings = (runs: number, wickets: number) => JSON.stringify({ runs, wickets, overs: 10 });

/** The Otters' next match was two hours ago, and ended like this. Since then they play another sport. */
function played(world: World, scores: { homeScore: string; awayScore: string }, sportCodeId: number) {
  // Only there each team has a sport of its own.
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
  events.set(match.eventFixtureId, { ...match, ...then, ...scores, homeFixture: 'Home' });
  Object.assign(team, { sportCodeId });
  return { match: `/app/events/open/${match.eventFixtureId}`, team: `/app/club/team/${team.contactLabelId}` };
}

test('changes a result after the team turned from cricket to football, and scores no goal in cricket', async ({
  page,
  server,
}) => {
  const scores = { homeScore: innings(84, 3), awayScore: innings(71, 5) };
  await page.goto(played(server.world, scores, FOOTBALL).match);
  await page.getByRole('button', { name: 'Change result' }).click();
  const form = page.locator('app-fixture-result');
  await expect(form.getByLabel('Runs').first()).toHaveValue('84');
  await form.getByLabel('Overs').first().fill('40.8');
  await expect(form.getByText('after 40.5 comes 41')).toBeVisible();
  await expect(form.getByRole('button', { name: 'Save result' })).toBeDisabled();
  await form.getByRole('button', { name: 'Add what happened' }).click();
  await form.locator('ion-select').last().click();
  await expect(page.getByRole('radio', { name: 'Player of the match' })).toBeVisible();
  await expect(page.getByRole('radio', { name: 'Goal', exact: true })).toHaveCount(0);
});

test('counts what a team won before it turned to cricket', async ({ page, server }) => {
  await page.goto(played(server.world, { homeScore: '14', awayScore: '9' }, CRICKET).team);
  await expect(page.locator('app-team-stats-box')).toContainText('won');
});
