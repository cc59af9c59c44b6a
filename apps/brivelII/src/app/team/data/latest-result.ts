import { resultOf } from '@app/events/data/match-result';
import type { EventFixture } from '@common/wire/events';

/** What may have changed in a match after a page has loaded it: its result, and whether it still takes place. */
export const changeableFieldsOf = (match: EventFixture) => ({
  ...resultOf(match),
  cancelledDate: match.cancelledDate,
  deletedDate: match.deletedDate,
});

/** Returns the loaded matches with their latest results. `currentEvents` are the club's events by their ids. */
export function withLatestResults(
  matches: readonly EventFixture[],
  currentEvents: ReadonlyMap<number, EventFixture> | undefined,
): EventFixture[] {
  return matches.map((match) => {
    const currentMatch = currentEvents?.get(match.eventFixtureId);
    return currentMatch ? { ...match, ...changeableFieldsOf(currentMatch) } : match;
  });
}
