import { isInCurrentSeason, isLive } from '@common/members';
import type { World } from '../world';
import { labelsOf } from './records';
import { directoryOf } from './state';

/**
 * Stores how the club was at the end of a season: a copy of each team, group and section, with its members. The teams
 * themselves continue in the next season, so everything that refers to them stays valid.
 */
export function archiveTeams(world: World, club: string, archiveSeasonId: number): void {
  const { labels } = directoryOf(world);
  const current = labelsOf(world, club).filter((label) => isLive(label) && isInCurrentSeason(label));
  const copies = new Map(current.map(({ contactLabelId }) => [contactLabelId, world.nextId('team')]));
  const copyOf = (id: number | undefined) => copies.get(id ?? 0) ?? 0;
  for (const label of current) {
    const contactLabelId = copyOf(label.contactLabelId);
    labels.set(contactLabelId, {
      ...label,
      contactLabelId,
      archiveSeasonId,
      newSeasonId: label.contactLabelId,
      parentContactLabelId: copyOf(label.parentContactLabelId),
      parentSectionContactLabelId: copyOf(label.parentSectionContactLabelId),
      parentSubSectionContactLabelId: copyOf(label.parentSubSectionContactLabelId),
      displayRegistration: false,
      // The team’s page on the website and its fitness league also continue in the new season.
      sitesData: undefined,
      fitnessLeague: -1,
    });
  }
  for (const member of world.members(club)) {
    const places = member.roles.filter(({ teamId }) => copies.has(teamId));
    if (!places.length) continue;
    for (const place of places) {
      const [addressLabelId, teamId] = [world.nextId('addressLabel'), copyOf(place.teamId)];
      member.roles.push({ ...place, addressLabelId, teamId });
    }
    member.edited = Date.now();
  }
  const record = world.clubs.get(club);
  // Other devices load the teams again when the club’s record is newer than theirs.
  if (record) {
    record.lastEditedTimestamp = Date.now();
  }
}
