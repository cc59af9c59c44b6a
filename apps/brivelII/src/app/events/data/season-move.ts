import { isExistingEvent } from '@common/events';
import { isInCurrentSeason, isLive, labelsById } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

export interface SeasonMove {
  event: EventFixture;
  contactLabelIds: number[];
}

/**
 * The events after the start of a season that have to move to its teams. An event is left out if one of its teams has
 * no counterpart in the new season, or several.
 */
export function movesToSeason(
  events: readonly EventFixture[],
  allLabels: readonly ContactLabel[],
  seasonStart: number,
): SeasonMove[] {
  const labels = labelsById(allLabels);
  const current = allLabels.filter((label) => isInCurrentSeason(label) && isLive(label));
  return events.flatMap((event) => {
    if (event.startDate <= seasonStart || !isExistingEvent(event)) return [];
    const moved = event.contactLabelIds.map((id) => counterpartId(labels.get(id), current));
    if (!moved.every((id) => id !== undefined)) return [];
    return moved.join() === event.contactLabelIds.join() ? [] : [{ event, contactLabelIds: moved }];
  });
}

function counterpartId(
  label: ContactLabel | undefined,
  current: readonly ContactLabel[],
): number | undefined {
  if (!label) return undefined;

  const known = (id: number | undefined) => current.find(({ contactLabelId }) => contactLabelId === id);
  const same = known(label.contactLabelId) ?? known(label.newSeasonId);
  if (same || label.newSeasonId) return same?.contactLabelId;

  // A girls' team may have the same name as the boys', so the name only counts if it is unique.
  const [alike, another] = current.filter(({ name }) => name === label.name);
  return another ? undefined : alike?.contactLabelId;
}
