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

/** Groups matches by team, in the order of the teams. Teams without matches are left out. */
export function fixSections(
  teams: readonly ContactLabel[],
  events: Iterable<EventFixture>,
  now = Date.now(),
): FixSection[] {
  const matches = [...events]
    .filter((event) => event.eventType === 'Fixture' && isExistingEvent(event) && !isCancelled(event))
    .sort((one, other) => eventStart(one) - eventStart(other));
  const results = matches
    .filter(
      (event) => eventStart(event) < now && !!scoreText(event.homeScore) && !!scoreText(event.awayScore),
    )
    .reverse();
  const fixtures = matches.filter((event) => eventStart(event) >= now);
  return teams
    .map((contactLabel) => {
      const own = (list: EventFixture[]) =>
        list
          .filter(({ contactLabelIds }) => contactLabelIds.includes(contactLabel.contactLabelId))
          .slice(0, MAX_MATCHES);
      return { contactLabel, results: own(results), fixtures: own(fixtures) };
    })
    .filter((section) => section.results.length || section.fixtures.length);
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
  const played = sections.find(({ results }) => results.length);
  if (played) return { segment: 'results', section: played };
  return {
    segment: 'fixtures',
    section: sections.find(({ fixtures }) => fixtures.length) ?? sections.at(-1),
  };
}
