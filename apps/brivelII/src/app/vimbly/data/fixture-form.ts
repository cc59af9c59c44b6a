import type { EventFixture, MatchStatistic } from '@common/wire/events';

/** Sorts the goals and other incidents of a match by their minute. Those without a minute come last. */
export function sortByMinute<Incident extends Pick<MatchStatistic, 'time'>>(
  incidents: readonly Incident[],
): Incident[] {
  const minuteOf = (incident: Incident) => Number(incident.time) || Infinity;
  return [...incidents].sort((first, second) => {
    const firstMinute = minuteOf(first);
    const secondMinute = minuteOf(second);
    // Infinity minus infinity is no number, so compare first.
    return firstMinute === secondMinute ? 0 : firstMinute - secondMinute;
  });
}

/** A match in the form. It can have texts that are only stored on a post, such as another name for the team. */
export type EditableFixture = Partial<EventFixture> & {
  teamName?: string;
  contactLabels?: { name: string }[];
  location?: string;
  competition?: string;
};
