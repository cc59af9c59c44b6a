import { canManageMembers } from '@common/rights';
import { addGuardiansToTeam, putOnTeam } from '../contacts/joining-team';
import { Contacts, labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import { notificationsOf } from '../newsfeed/notifications';
import type { Member, World } from '../world';

const playerRole = { clubRoleId: 0, name: 'Player', isManager: false, isPlayer: true };

/**
 * Adds a member to more teams. If a team isn’t open to them, its managers are asked instead. Returns the ids of the
 * teams that aren’t open.
 */
export function joinMoreTeams(
  world: World,
  member: Member,
  chosenTeamIds: readonly number[],
  isOpen: (teamId: number) => boolean,
): number[] {
  // Guardians of a player can also join the team as players.
  const isAlreadyOnTeam = (id: number) =>
    member.roles.some(({ teamId, name }) => teamId === id && name !== 'Guardian');
  const newTeamIds = chosenTeamIds.filter((id) => !isAlreadyOnTeam(id));
  const openTeamIds = newTeamIds.filter((id) => isOpen(id));
  const closedTeamIds = newTeamIds.filter((id) => !openTeamIds.includes(id));
  for (const teamId of openTeamIds) {
    putOnTeam(world, member, teamId, playerRole);
    if (!member.waiting) {
      addGuardiansToTeam(world, member, teamId);
    }
  }
  if (!member.waiting) {
    notifyTeamManagers(world, member, openTeamIds, 'joined');
  }
  notifyTeamManagers(world, member, closedTeamIds, 'asked');
  return closedTeamIds;
}

/** Whether the club has entered this member’s details, and the member hasn’t filled in a form yet. */
export function isEnteredByClub(world: World, member: Member): boolean {
  return new Contacts(world, member.club).contactOf(member).address.contactAccount;
}

/** Stores that a member has filled in their own details. */
export function markAsSelfRegistered(world: World, { addressId }: Member): void {
  const { addresses } = directoryOf(world);
  addresses.set(addressId, { ...addresses.get(addressId), contactAccount: false });
}

/**
 * The ids of the people who are told something about a member of a team: its managers or, if it has none, the
 * administrators who decide about members. People who are `involved` themselves don’t count.
 */
export function teamManagersOrAdministrators(
  world: World,
  club: string,
  teamId: number,
  involved: ReadonlySet<number>,
): number[] {
  const otherMembers = world
    .members(club)
    .filter(({ waiting, userAccountId }) => !waiting && !involved.has(userAccountId));
  const managers = otherMembers.filter(({ roles }) =>
    roles.some((role) => role.teamId === teamId && role.isManager),
  );
  const contacts = new Contacts(world, club);
  const recipients = managers.length
    ? managers
    : otherMembers.filter((member) => canManageMembers(contacts.contactOf(member)));
  return recipients.map(({ userAccountId }) => userAccountId);
}

/** Notifies people that somebody has joined these teams or would like to join them. */
export function notifyTeamManagers(
  world: World,
  newMember: Member,
  teamIds: readonly number[],
  interaction: 'joined' | 'asked',
): void {
  const { club, userAccountId: newMemberId } = newMember;
  const teams = labelsOf(world, club).filter(({ contactLabelId }) => teamIds.includes(contactLabelId));
  for (const { contactLabelId, name, displayTeam } of teams) {
    const team = { contactLabelId, name, displayTeam };
    const content = { contentType: 'ContactLabel', contactLabel: team };
    const involved = new Set([newMemberId]);
    for (const recipientId of teamManagersOrAdministrators(world, club, contactLabelId, involved)) {
      if (interaction === 'joined') {
        notificationsOf(world).addOrExtend(recipientId, club, interaction, newMemberId, content);
      } else {
        notificationsOf(world).add(recipientId, club, interaction, [newMemberId], Date.now(), content);
      }
    }
  }
}

/** Sends people a message about a member, which opens the member’s profile. `actorId` is who it tells about. */
export function notifyAboutMember(
  world: World,
  { club, userAccountId }: Member,
  readerIds: readonly number[],
  actorId: number,
  message: string,
): void {
  const directMessage = { message, targetUrl: `/app/contacts/open/${userAccountId}` };
  const content = { contentType: 'DirectMessage', directMessage };
  for (const readerId of new Set(readerIds)) {
    notificationsOf(world).add(readerId, club, 'created', [actorId], Date.now(), content);
  }
}
