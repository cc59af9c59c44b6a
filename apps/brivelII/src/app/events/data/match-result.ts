import { isDeepEqual } from '@common/merge-changes';
import { mergeResult, mergeStatistics, scoreText, withHomeOrAway } from '@common/scores';
import type { EventFixture, EventSaveRequest, MatchStatistic } from '@common/wire/events';
import { resultToSend } from './event-saving';

/** The score of a match, and what happened in it. */
export type MatchResult = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture' | 'statistics'>;

/** What one person enters about a result. Somebody else may do the same at the same time. */
export interface ResultEdits {
  fields: Partial<Omit<MatchResult, 'statistics'>>;
  /** The stored result at the moment when the person last changed the score. */
  before?: MatchResult;
  added: MatchStatistic[];
  removed: MatchStatistic[];
}

export const noResultEdits: ResultEdits = { fields: {}, added: [], removed: [] };

/**
 * Applies a person's entries to the current match, and keeps what others have recorded. `seen` is the match as the
 * person saw it.
 */
export function applyResultEdits(
  event: EventFixture,
  { fields, before, added, removed }: ResultEdits,
  seen: EventFixture = event,
): EventFixture {
  const { statistics: now = [] } = event;
  const isChanged = added.length + removed.length > 0;
  const statistics = isChanged
    ? mergeStatistics(now, removed, added, seen.statistics ?? [])
    : event.statistics;
  const known = before ?? seen;
  return { ...event, ...mergeResult(event, known, { ...known, ...fields }), statistics };
}

export const resultOf = ({ homeScore, awayScore, homeFixture, statistics }: EventFixture): MatchResult => ({
  homeScore,
  awayScore,
  homeFixture,
  statistics,
});

/** The club's score and the opponent's, no matter who played at home. */
export function clubAndOpponentScores(match: MatchResult): string[] {
  const { homeScore, awayScore } = { ...match, ...withHomeOrAway(match, 'Home') };
  return [scoreText(homeScore), scoreText(awayScore)];
}

/** The changed parts of a result, as they are sent to the server. */
export type ResultChange = Pick<EventSaveRequest, 'updateFields' | 'statisticsBefore' | 'before'>;

export function resultChange(before: MatchResult, after: MatchResult): ResultChange {
  const { homeScore, awayScore, homeFixture, statistics = [] } = after;
  const isScored = !isDeepEqual([before.homeScore, before.awayScore], [homeScore, awayScore]);
  const statisticsBefore = before.statistics ?? [];
  const isNoted = !isDeepEqual(statisticsBefore, statistics);
  const isOnOtherSide = homeFixture !== before.homeFixture;
  return {
    updateFields: {
      ...(isScored && { homeScore, awayScore }),
      ...(isOnOtherSide && { homeFixture }),
      ...(isNoted && { statistics }),
    },
    ...((isScored || isOnOtherSide) && { before: resultToSend(before) }),
    ...(isNoted && { statisticsBefore }),
  };
}

/** Whether a change of an event only concerns its result. */
export function isOnlyResultChange({ updateFields }: ResultChange): boolean {
  const names = Object.keys(updateFields ?? {});
  return names.length > 0 && names.every((name) => Object.hasOwn(resultOf({} as EventFixture), name));
}

/** The match as it will be once the server has applied the change. */
export function applyResultChange(
  event: EventFixture,
  { updateFields, statisticsBefore, before }: ResultChange,
): EventFixture {
  const { statistics = [] } = updateFields ?? {};
  const seen = { ...event, ...before };
  return {
    ...event,
    ...updateFields,
    ...(before && mergeResult(event, seen, { ...seen, ...updateFields })),
    ...(statisticsBefore && {
      statistics: mergeStatistics(event.statistics ?? [], statisticsBefore, statistics),
    }),
  };
}
