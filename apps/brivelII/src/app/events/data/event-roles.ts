import type { EventUser } from '@common/wire/events';

/** A role that somebody can have in one event. */
export interface RoleOption {
  name: string;
  player: boolean;
  /** Whether people with this role manage the event, unless this is switched off. */
  manager: boolean;
  /** Whether people with this role can also be managers of the event. */
  managerOptional: boolean;
}

const roleOption = (name: string, player: boolean): RoleOption => ({
  name,
  player,
  manager: false,
  managerOptional: true,
});

export const roleOptions: readonly RoleOption[] = [
  roleOption('captain', true),
  roleOption('viceCaptain', true),
  roleOption('player', true),
  { name: 'manager', player: false, manager: true, managerOptional: false },
  // Coaches manage their teams, too. Without this, a coach who stands in for a colleague couldn’t run the training.
  { ...roleOption('coach', false), manager: true },
  ...['nonPlayer', 'umpire', 'referee', 'scorer', 'physio'].map((name) => roleOption(name, false)),
];

/** The role as the server stores it, for example "captainManager". Words such as "Manager" in it give somebody rights. */
export function userTypeFor({ name, managerOptional }: RoleOption, isManager: boolean): string {
  return managerOptional && isManager ? `${name}Manager` : name;
}

export function roleOfUserType(userType: string | null | undefined): RoleOption | undefined {
  const findRole = (name: string | undefined) => roleOptions.find((role) => role.name === name);
  const nameBeforeManager = /^(\w+)Manager$/.exec(userType ?? '')?.[1];
  const managingRole = findRole(nameBeforeManager);
  if (managingRole) return { ...managingRole, manager: true };

  const role = findRole(userType ?? '');
  return role && { ...role, manager: !role.managerOptional };
}

/** The role that somebody has in the event because of their role on the team. */
export function roleFromInvitation(
  { originalRoleInTeam, roleInTeam = '', player, userType }: EventUser,
  manager: boolean,
): { name: string; player: boolean; manager: boolean } {
  const name = originalRoleInTeam ?? roleInTeam;
  // If somebody was given a role for this event, `player` belongs to that role, and not to the invitation.
  const wasInvitedAsPlayer = userType ? !name : !!player;
  return { name, player: wasInvitedAsPlayer || /player/i.test(name), manager };
}
