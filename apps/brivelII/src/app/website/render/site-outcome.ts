import { outcomeOf, type Outcome } from '@common/scores';
import { MINUTE_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';

/** A football match takes this long, with its break. */
const MATCH_DURATION_MS = 105 * MINUTE_MS;

/** How a match ended for the club. Undefined without a result, and while the match is still being played. */
export function finalOutcomeOf(match: EventFixture, now = Date.now()): Outcome | undefined {
  const { matchTime, notes } = match;
  const isBeingPlayed = matchTime > 0 && now < matchTime + MATCH_DURATION_MS;
  return isBeingPlayed || notes?.includes('In Progress') ? undefined : outcomeOf(match);
}
