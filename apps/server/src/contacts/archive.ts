import { isInCurrentSeason, isLive } from '@common/members';
import type { World } from '../world';
import { labelsOf, makeDevicesReloadLabels } from './records';
import { directoryOf } from './state';

/**
 * Stores how the club was at the end of a season: a copy of each team, group and section, with its members. The teams
 * themselves continue in the next season, so everything that refers to them stays valid.
 */
export function archiveTeams(world: World, club: string, archiveSeasonId: number): void {
  const { labels } = directoryOf(world);
  const currentLabels = labelsOf(world, club).filter((label) => isLive(label) && isInCurrentSeason(label));
  const copyIds = new Map(currentLabels.map(({ contactLabelId }) => [contactLabelId, world.nextId('team')]));
  const copyIdOf = (contactLabelId: number | undefined) => copyIds.get(contactLabelId ?? 0) ?? 0;
  for (const label of currentLabels) {
    const contactLabelId = copyIdOf(label.contactLabelId);
    labels.set(contactLabelId, {
      ...label,
      contactLabelId,
      archiveSeasonId,
      newSeasonId: label.contactLabelId,
      parentContactLabelId: copyIdOf(label.parentContactLabelId),
      parentSectionContactLabelId: copyIdOf(label.parentSectionContactLabelId),
      parentSubSectionContactLabelId: copyIdOf(label.parentSubSectionContactLabelId),
      displayRegistration: false,
      // The website page and the fitness league stay with the current team, so the archived copy has neither.
      sitesData: undefined,
      fitnessLeague: -1,
    });
  }
  addMembersToCopies(world, club, copyIds);

  const clubRecord = world.clubs.get(club);
  if (clubRecord) {
    makeDevicesReloadLabels(clubRecord);
  }
}

/** Gives each member the same roles in the archived copies of their teams. */
function addMembersToCopies(world: World, club: string, copyIds: ReadonlyMap<number, number>): void {
  for (const member of world.members(club)) {
    const archivedRoles = member.roles.flatMap((role) => {
      const teamId = copyIds.get(role.teamId);
      return teamId ? { ...role, addressLabelId: world.nextId('addressLabel'), teamId } : [];
    });
    if (archivedRoles.length) {
      member.roles.push(...archivedRoles);
      member.edited = Date.now();
    }
  }
}
