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
  edits: ResultEdits,
  seen: EventFixture = event,
): EventFixture {
  const { fields, before: previousResult = seen, added, removed } = edits;
  const score = mergeResult(event, previousResult, { ...previousResult, ...fields });
  const hasNewStatistics = added.length + removed.length > 0;
  const statistics = hasNewStatistics
    ? mergeStatistics(event.statistics ?? [], removed, added, seen.statistics ?? [])
    : event.statistics;
  return { ...event, ...score, statistics };
}

export const resultOf = ({ homeScore, awayScore, homeFixture, statistics }: EventFixture): MatchResult => ({
  homeScore,
  awayScore,
  homeFixture,
  statistics,
});

/** The club's score and the opponent's, no matter who played at home. */
export function clubAndOpponentScores(match: MatchResult): string[] {
  const asHomeMatch = { ...match, ...withHomeOrAway(match, 'Home') };
  return [scoreText(asHomeMatch.homeScore), scoreText(asHomeMatch.awayScore)];
}

/** The changed parts of a result, as they are sent to the server. */
export type ResultChange = Pick<EventSaveRequest, 'updateFields' | 'statisticsBefore' | 'before'>;

export function resultChange(before: MatchResult, after: MatchResult): ResultChange {
  const { homeScore, awayScore, homeFixture, statistics = [] } = after;
  const statisticsBefore = before.statistics ?? [];
  const hasNewScore = !isDeepEqual([before.homeScore, before.awayScore], [homeScore, awayScore]);
  const hasNewSide = homeFixture !== before.homeFixture;
  const hasNewStatistics = !isDeepEqual(statisticsBefore, statistics);

  const updateFields: Partial<EventFixture> = {};
  const change: ResultChange = { updateFields };
  if (hasNewScore) {
    updateFields.homeScore = homeScore;
    updateFields.awayScore = awayScore;
  }
  if (hasNewSide) {
    updateFields.homeFixture = homeFixture;
  }
  if (hasNewScore || hasNewSide) {
    change.before = resultToSend(before);
  }
  if (hasNewStatistics) {
    updateFields.statistics = statistics;
    change.statisticsBefore = statisticsBefore;
  }
  return change;
}

/** Whether a change of an event only concerns its result. */
export function isOnlyResultChange({ updateFields }: ResultChange): boolean {
  const changedFields = Object.keys(updateFields ?? {});
  return changedFields.length > 0 && changedFields.every((field) => resultFields.includes(field));
}

const resultFields = ['homeScore', 'awayScore', 'homeFixture', 'statistics'];

/** The match as it will be once the server has applied the change. */
export function applyResultChange(event: EventFixture, change: ResultChange): EventFixture {
  const { updateFields, statisticsBefore, before } = change;
  const changedEvent = { ...event, ...updateFields };
  if (before) {
    const seenEvent = { ...event, ...before };
    Object.assign(changedEvent, mergeResult(event, seenEvent, { ...seenEvent, ...updateFields }));
  }
  if (statisticsBefore) {
    const statisticsAfter = updateFields?.statistics ?? [];
    changedEvent.statistics = mergeStatistics(event.statistics ?? [], statisticsBefore, statisticsAfter);
  }
  return changedEvent;
}
