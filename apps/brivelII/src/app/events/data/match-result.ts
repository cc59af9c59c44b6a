import { isSame } from '@common/merge-changes';
import { joinStatistics } from '@common/scores';
import type { EventFixture, EventSaveRequest, MatchStatistic } from '@common/wire/events';

/** How a match ended, and what happened in it. */
export type MatchResult = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture' | 'statistics'>;

/** What one person enters of it. Somebody else may do the same meanwhile. */
export interface ResultEdits {
  fields: Partial<Omit<MatchResult, 'statistics'>>;
  added: MatchStatistic[];
  removed: MatchStatistic[];
}

export const noEdits: ResultEdits = { fields: {}, added: [], removed: [] };

/** The match as it is by now, with what the person entered who saw `seen` before: what others noted stays. */
export function withResult(
  event: EventFixture,
  { fields, added, removed }: ResultEdits,
  seen: EventFixture = event,
): EventFixture {
  const { statistics: now = [] } = event;
  const isChanged = added.length + removed.length > 0;
  const statistics = isChanged
    ? joinStatistics(now, removed, added, seen.statistics ?? [])
    : event.statistics;
  return { ...event, ...fields, statistics };
}

export const resultOf = ({ homeScore, awayScore, homeFixture, statistics }: EventFixture): MatchResult => ({
  homeScore,
  awayScore,
  homeFixture,
  statistics,
});

/** How a result travels: only what is another. */
export type ResultChange = Pick<EventSaveRequest, 'updateFields' | 'statisticsBefore'>;

export function resultChange(before: MatchResult, after: MatchResult): ResultChange {
  const { homeScore, awayScore, homeFixture, statistics = [] } = after;
  const isScored = !isSame([before.homeScore, before.awayScore], [homeScore, awayScore]);
  const statisticsBefore = before.statistics ?? [];
  const isNoted = !isSame(statisticsBefore, statistics);
  return {
    updateFields: {
      ...(isScored && { homeScore, awayScore }),
      ...(homeFixture !== before.homeFixture && { homeFixture }),
      ...(isNoted && { statistics }),
    },
    ...(isNoted && { statisticsBefore }),
  };
}

/** Whether a change of an event is one of its result alone. */
export function isResultChange({ updateFields }: ResultChange): boolean {
  const names = Object.keys(updateFields ?? {});
  return names.length > 0 && names.every((name) => Object.hasOwn(resultOf({} as EventFixture), name));
}

/** The match as it will be once the server has the change. */
export function withChange(
  event: EventFixture,
  { updateFields, statisticsBefore }: ResultChange,
): EventFixture {
  const { statistics = [] } = updateFields ?? {};
  return {
    ...event,
    ...updateFields,
    ...(statisticsBefore && {
      statistics: joinStatistics(event.statistics ?? [], statisticsBefore, statistics),
    }),
  };
}
