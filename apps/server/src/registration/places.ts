import { Contacts, labelsOf } from '../contacts/records';
import { addGuardiansToTeam, putOnTeam } from '../contacts/roles';
import { directoryOf } from '../contacts/state';
import { notificationsOf } from '../newsfeed/notifications';
import type { Member, World } from '../world';

const playerRole = { clubRoleId: 0, name: 'Player', isManager: false, isPlayer: true };

/**
 * Adds somebody who is in the club already to more teams, and keeps the earlier ones. For teams that aren’t open to
 * them, the managers are asked. Returns the ids of these teams.
 */
export function joinMoreTeams(
  world: World,
  member: Member,
  chosenTeamIds: readonly number[],
  isOpen: (teamId: number) => boolean,
): number[] {
  // Somebody who is only on a team as a guardian isn’t a player yet.
  const missing = chosenTeamIds.filter(
    (id) => !member.roles.some(({ teamId, name }) => teamId === id && name !== 'Guardian'),
  );
  const closed = missing.filter((id) => !isOpen(id));
  for (const teamId of missing.filter((id) => !closed.includes(id))) {
    putOnTeam(world, member, teamId, playerRole);
    if (!member.waiting) {
      addGuardiansToTeam(world, member, teamId);
    }
  }
  notifyTeamManagers(world, member, closed);
  return closed;
}

/**
 * Whether the club had entered this person, and they had never filled in their own details. Also marks that they have
 * done so now.
 */
export function wasEntered(world: World, member: Member): boolean {
  const { address } = new Contacts(world, member.club).contactOf(member);
  const { addresses } = directoryOf(world);
  addresses.set(member.addressId, { ...addresses.get(member.addressId), contactAccount: false });
  return address.contactAccount;
}

/**
 * Notifies the managers of these teams that somebody would like to join. If a team has no manager, the administrators
 * are notified.
 */
function notifyTeamManagers(world: World, member: Member, teamIds: readonly number[]): void {
  const { club, userAccountId } = member;
  const others = world.members(club).filter((one) => !one.waiting && one !== member);
  for (const { contactLabelId, name, displayTeam } of labelsOf(world, club)) {
    if (!teamIds.includes(contactLabelId)) continue;
    const managers = others.filter(({ roles }) =>
      roles.some(({ teamId, isManager }) => teamId === contactLabelId && isManager),
    );
    const readers = managers.length ? managers : others.filter(({ isAdministrator }) => isAdministrator);
    for (const reader of readers) {
      const contactLabel = { contactLabelId, name, displayTeam };
      const news = { contentType: 'ContactLabel', contactLabel };
      notificationsOf(world).add(reader.userAccountId, club, 'asked', [userAccountId], Date.now(), news);
    }
  }
}
