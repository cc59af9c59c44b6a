import type { EventUser } from '@common/wire/events';

/** A part that somebody can have in one event. */
export interface RoleOption {
  name: string;
  player: boolean;
  manager: boolean;
  /** It says nothing about who manages the event, so that can be switched. */
  managerOptional: boolean;
}

const option = (name: string, player: boolean): RoleOption => ({
  name,
  player,
  manager: false,
  managerOptional: true,
});

export const roleOptions: readonly RoleOption[] = [
  option('captain', true),
  option('viceCaptain', true),
  option('player', true),
  { name: 'manager', player: false, manager: true, managerOptional: false },
  ...['coach', 'nonPlayer', 'umpire', 'referee', 'scorer', 'physio'].map((name) => option(name, false)),
];

/** "captainManager": other screens read the rights from the words in it. */
export function toUserType({ name, managerOptional }: RoleOption, manages: boolean): string {
  return managerOptional && manages ? `${name}Manager` : name;
}

export function fromUserType(userType: string | null | undefined): RoleOption | undefined {
  const known = (name: string | undefined) => roleOptions.find((role) => role.name === name);
  const managing = known(/^(\w+)Manager$/.exec(userType ?? '')?.[1]);
  return managing ? { ...managing, manager: true } : known(userType ?? '');
}

/** What the invitation makes of somebody, from their role on the team. */
export function inviteRole(
  { originalRoleInTeam, roleInTeam = '', player, userType }: EventUser,
  manager: boolean,
): { name: string; player: boolean; manager: boolean } {
  const name = originalRoleInTeam ?? roleInTeam;
  // The part that they were given in the event says nothing about their invitation.
  const plays = userType ? !name : !!player;
  return { name, player: plays || /player/i.test(name), manager };
}
