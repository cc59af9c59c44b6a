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
  const currentTeams = allLabels.filter((label) => isInCurrentSeason(label) && isLive(label));
  return events.flatMap((event) => {
    if (event.startDate <= seasonStart || !isExistingEvent(event)) return [];

    const newTeamIds = event.contactLabelIds.map((id) => counterpartId(labels.get(id), currentTeams));
    if (!newTeamIds.every((id) => id !== undefined)) return [];

    const hasSameTeams = newTeamIds.join() === event.contactLabelIds.join();
    return hasSameTeams ? [] : [{ event, contactLabelIds: newTeamIds }];
  });
}

/** The id of the team in the new season that corresponds to this one. */
function counterpartId(
  team: ContactLabel | undefined,
  currentTeams: readonly ContactLabel[],
): number | undefined {
  if (!team) return undefined;

  const findCurrentTeam = (id: number | undefined) =>
    currentTeams.find(({ contactLabelId }) => contactLabelId === id);
  const successor = findCurrentTeam(team.contactLabelId) ?? findCurrentTeam(team.newSeasonId);
  if (successor || team.newSeasonId) return successor?.contactLabelId;

  // A girls' team may have the same name as the boys', so the name only counts if it is unique.
  const teamsWithSameName = currentTeams.filter(({ name }) => name === team.name);
  return teamsWithSameName.length === 1 ? teamsWithSameName[0]?.contactLabelId : undefined;
}
