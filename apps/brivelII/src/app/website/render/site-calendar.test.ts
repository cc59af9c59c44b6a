/*
 * Checks which events end up in a team's calendar for a given choice of fixtures and results, and
 * which teams' events it takes in.
 */
import { HOUR_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { expect, it } from 'vitest';
import { findCalendarTeamIds, isInTeamCalendar } from './site-calendar.service';

const today = Date.UTC(2026, 5, 13);
const now = today + 15 * HOUR_MS;
const at = (hours: number, eventType = 'Fixture') =>
  ({ title: `${eventType} ${hours}`, eventType, startDate: today + hours * HOUR_MS }) as EventFixture;
/**
 * At 15:00, the match of 14:00 began exactly an hour ago, so it is expected both as a fixture and
 * as a result.
 */
const events = [at(-48), at(14), at(20), at(48), at(-48, 'Training'), at(48, 'Training')];

it.each([
  [{ fixtures: true }, ['Fixture 14', 'Fixture 20', 'Fixture 48']],
  [{ results: true }, ['Fixture -48', 'Fixture 14']],
  [{ fixtures: true, results: true }, ['Fixture -48', 'Fixture 14', 'Fixture 20', 'Fixture 48']],
  [{}, []],
])('shows only the selected matches of a team: %j', (chosen, matches) => {
  const shown = events
    .filter((event) => isInTeamCalendar(event, chosen, now, today))
    .map(({ title }) => title);
  // Training is expected with every choice, even the empty one, because the choice only concerns
  // matches.
  expect(shown).toEqual([...matches, 'Training -48', 'Training 48']);
});

it('includes the events of a team’s section, but not those of other teams in it', () => {
  const label = (contactLabelId: number, parentContactLabelId: number, deletedDate = -1) => ({
    contactLabelId,
    parentContactLabelId,
    deletedDate,
  });
  const [club, juniors, otters, squad, herons, gone] = [1, 2, 3, 4, 5, 6];
  const labels = [
    label(club, 0),
    label(juniors, club),
    label(otters, juniors),
    label(squad, otters),
    label(herons, juniors),
    label(gone, juniors, 5),
  ];
  // The otters bring in their parents, juniors and club, and the squad below them, but not their
  // sibling herons.
  expect([...findCalendarTeamIds([otters], labels)].sort()).toEqual([club, juniors, otters, squad]);
  expect([...findCalendarTeamIds([gone], labels)]).toEqual([]);
});
