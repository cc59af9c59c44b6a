import { isDemoVenue } from '@app/events/data/demo-fixture';
import { eventStart, isCancelled, isExistingEvent } from '@common/events';
import { scoreText } from '@common/scores';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

/** A team's latest results and next matches. */
export interface FixSection {
  contactLabel: ContactLabel;
  results: EventFixture[];
  fixtures: EventFixture[];
}

const MAX_MATCHES = 4;

/**
 * Groups matches by team, in the order of the teams. Leaves out teams without matches, and the sample match that each
 * new club gets.
 */
export function groupMatchesByTeam(
  teams: readonly ContactLabel[],
  events: Iterable<EventFixture>,
  now = Date.now(),
): FixSection[] {
  const isSampleMatch = (event: EventFixture) => isDemoVenue(event.locationAddress);
  const takesPlace = (event: EventFixture) =>
    isExistingEvent(event) && !isCancelled(event) && !isSampleMatch(event);
  const matches = [...events]
    .filter((event) => event.eventType === 'Fixture' && takesPlace(event))
    .sort((one, other) => eventStart(one) - eventStart(other));
  const nextMatches = matches.filter((match) => eventStart(match) >= now);
  const results = matches.filter((match) => eventStart(match) < now && hasScores(match));
  const latestResults = results.reverse();
  return teams
    .map((team) => ({
      contactLabel: team,
      results: firstMatchesOf(team, latestResults),
      fixtures: firstMatchesOf(team, nextMatches),
    }))
    .filter((section) => section.results.length || section.fixtures.length);
}

function hasScores({ homeScore, awayScore }: EventFixture): boolean {
  return !!scoreText(homeScore) && !!scoreText(awayScore);
}

function firstMatchesOf({ contactLabelId }: ContactLabel, matches: EventFixture[]): EventFixture[] {
  const matchesOfTeam = matches.filter(({ contactLabelIds }) => contactLabelIds.includes(contactLabelId));
  return matchesOfTeam.slice(0, MAX_MATCHES);
}

export type Segment = 'results' | 'fixtures';

/**
 * Chooses the team and tab that are shown first: a team with results if there is one, and otherwise a team with
 * upcoming matches.
 */
export function chooseInitialSection(sections: readonly FixSection[]): {
  segment: Segment;
  section?: FixSection;
} {
  const sectionWithResults = sections.find(({ results }) => results.length);
  if (sectionWithResults) return { segment: 'results', section: sectionWithResults };

  const sectionWithFixtures = sections.find(({ fixtures }) => fixtures.length);
  return { segment: 'fixtures', section: sectionWithFixtures ?? sections.at(-1) };
}
