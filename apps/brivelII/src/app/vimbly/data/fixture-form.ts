import type { EventFixture, MatchStatistic } from '@common/wire/events';

/** Sorts by time. Entries without a time come last. */
export function sortByMinute<Entry extends Pick<MatchStatistic, 'time'>>(
  statistics: readonly Entry[],
): Entry[] {
  const minute = ({ time }: Entry) => Number(time) || Infinity;
  return [...statistics].sort((one, other) => {
    const [first, second] = [minute(one), minute(other)];
    return first === second ? 0 : first - second;
  });
}

/** A match with the texts that only the builder adds. */
export type EditableFixture = Partial<EventFixture> & {
  teamName?: string;
  contactLabels?: { name: string }[];
  location?: string;
  competition?: string;
};
