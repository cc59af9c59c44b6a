import type { EventFixture, MatchStatistic } from '@common/wire/events';

/** In the order of the match; what nobody timed comes last. */
export function byMinute<Entry extends Pick<MatchStatistic, 'time'>>(statistics: readonly Entry[]): Entry[] {
  const minute = ({ time }: Entry) => Number(time) || Infinity;
  return [...statistics].sort((one, other) => {
    const [first, second] = [minute(one), minute(other)];
    return first === second ? 0 : first - second;
  });
}

/** What the builder may know besides the match itself. */
export type ShownFixture = Partial<EventFixture> & {
  teamName?: string;
  contactLabels?: { name: string }[];
  location?: string;
  competition?: string;
};
