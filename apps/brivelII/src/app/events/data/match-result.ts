import { isSame } from '@common/merge-changes';
import type { EventFixture, MatchStatistic } from '@common/wire/events';
import { byMinute } from './match-statistics';

/** How a match ended, and what happened in it. */
export type MatchResult = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture' | 'statistics'>;

/** What one person enters of it. Somebody else may do the same meanwhile. */
export interface ResultEdits {
  fields: Partial<Omit<MatchResult, 'statistics'>>;
  added: MatchStatistic[];
  removed: MatchStatistic[];
}

export const noEdits: ResultEdits = { fields: {}, added: [], removed: [] };

/** The match as it is by now, with what the person entered: what others noted stays. */
export function withResult(event: EventFixture, { fields, added, removed }: ResultEdits): EventFixture {
  const left = [...(event.statistics ?? [])];
  for (const stat of removed) {
    const place = left.findIndex((other) => isSame(other, stat));
    if (place >= 0) left.splice(place, 1);
  }
  const isChanged = added.length + removed.length > 0;
  return { ...event, ...fields, statistics: isChanged ? byMinute([...left, ...added]) : event.statistics };
}

export const resultOf = ({ homeScore, awayScore, homeFixture, statistics }: EventFixture): MatchResult => ({
  ...{ homeScore, awayScore, homeFixture, statistics },
});
