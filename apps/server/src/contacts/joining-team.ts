import type { ClubRole } from '@common/wire/contacts';
import { chatsOf } from '../chats/state';
import { inviteToFutureEvents, updateRoleInFutureEvents } from '../events/joining-team';
import { notificationsOf } from '../newsfeed/notifications';
import { reopenFormForNewQuestions } from '../registration/questions';
import { mayNeedGuardian } from '../sign-up/accounts';
import type { Member, TeamRole, World } from '../world';
import { rolesOf } from './records';
import { directoryOf } from './state';

/**
 * Adds a member to a team, or changes the member’s role there. Returns the id of the member’s place on the team, which
 * stays the same when the role changes.
 */
export function putOnTeam(
  world: World,
  member: Member,
  teamId: number,
  { name, isManager, isPlayer }: ClubRole,
): number {
  const roleFields = { name, isManager, isPlayer };
  const previousRole = member.roles.find((role) => role.teamId === teamId);
  const wasOnlyGuardian = previousRole?.name === 'Guardian';
  const role = previousRole ?? { addressLabelId: world.nextId('addressLabel'), teamId, ...roleFields };
  reopenFormForNewQuestions(world, member, () => {
    if (previousRole) {
      Object.assign(previousRole, roleFields);
    } else {
      member.roles.push(role);
    }
  });

  if (previousRole) {
    updateRoleInFutureEvents(world, member, teamId);
  } else {
    recordTeamChange(world, member, role, { added: true });
    inviteToFutureEvents(world, member, [teamId]);
    chatsOf(world).updateTeamChats(member, [teamId]);
  }
  const isNewOnTeam = !previousRole || (wasOnlyGuardian && isPlayer);
  if (isNewOnTeam) {
    notificationsOf(world).removeTeamRequests(member.userAccountId, teamId);
  }
  member.edited = Date.now();
  return role.addressLabelId;
}

/** Adds the guardians of a child to its team, so that they get the team’s news. */
export function addGuardiansToTeam(
  world: World,
  { club, userAccountId, guardianIds }: Member,
  teamId: number,
  guardianIdsToAdd = guardianIds,
): void {
  const record = world.familyRecordOf(club, userAccountId);
  const guardianRole = rolesOf(world, club).find(({ name }) => name === 'Guardian');
  if (!record || !mayNeedGuardian(record) || !guardianRole) return;

  for (const guardianId of guardianIdsToAdd) {
    const guardian = world.membership(club, guardianId);
    const isOnTeam = guardian?.roles.some((role) => role.teamId === teamId);
    if (guardian && !isOnTeam) {
      putOnTeam(world, guardian, teamId, guardianRole);
    }
  }
}

/** Adds the guardians of a child to all its teams, for example after the child has got a new guardian. */
export function addGuardiansToAllTeams(world: World, child: Member): void {
  // The teams of earlier seasons stay as they were.
  const currentTeams = child.roles.filter(({ teamId, isPlayer }) => isPlayer && world.teams.has(teamId));
  for (const { teamId } of currentTeams) {
    addGuardiansToTeam(world, child, teamId);
  }
}

export function recordTeamChange(
  world: World,
  { addressId }: Member,
  { teamId, name: role }: TeamRole,
  { added }: { added: boolean },
): void {
  const { teamHistory } = directoryOf(world);
  const earlierChanges = teamHistory.get(addressId) ?? [];
  teamHistory.set(addressId, [...earlierChanges, { teamId, role, added, time: Date.now() }]);
}
