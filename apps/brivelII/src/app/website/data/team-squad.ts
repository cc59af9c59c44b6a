import { hasRefusedToBeNamed, isLive, parsePosition } from '@common/members';
import type { Contact, SquadEntry } from '@common/wire/contacts';
import { type SquadRow, squadRows } from '../render/squad-html.service';

/** A row in the editor of a squad. The shirt number helps to find people, but isn't published. */
export type SquadPerson = SquadRow & { shirtNo?: string; position?: string };

/** Whether somebody is on the team. Guardians aren't counted, because they only receive its messages. */
export const isOnTeam =
  (teamId: number) =>
  ({ addressLabels: roles }: Pick<Contact, 'addressLabels'>): boolean =>
    roles.some((role) => role.contactLabelId === teamId && isLive(role) && role.clubRole.name !== 'Guardian');

const sortName = ({ lastName, firstName }: Contact) => `${lastName} ${firstName}`;

/** The members of a team, sorted by name. Members who don't want to be published are in `excluded`. */
export function createSquad(
  members: Iterable<Contact>,
  teamId: number,
): { squad: SquadPerson[]; excluded: SquadPerson[] } {
  const teamMembers = [...members]
    .filter(isOnTeam(teamId))
    .sort((first, second) => sortName(first).localeCompare(sortName(second)));
  const toSquadPerson = (contact: Contact): SquadPerson => ({
    userAccountId: contact.userAccountId,
    contact,
    ...roleInTeam(teamId, contact),
    useProfileImage: true,
    canMessage: false,
  });
  const publishedMembers = teamMembers.filter((member) => !hasRefusedToBeNamed(member));
  const excludedMembers = teamMembers.filter((member) => hasRefusedToBeNamed(member));
  return { squad: publishedMembers.map(toSquadPerson), excluded: excludedMembers.map(toSquadPerson) };
}

/** Combines a saved squad with the data of its members. */
export function loadSquadPeople(
  squad: readonly SquadEntry[],
  members: ReadonlyMap<number, Contact>,
): SquadPerson[] {
  return squadRows(squad, members).map((row) => {
    // A heading that was saved without text has no field `subtitle`.
    if (!row.contact) return { subtitle: row.subtitle ?? '' };
    return { ...row, clubRole: row.clubRole ?? '', shirtNo: playerPosition(row.contact).shirtNo };
  });
}

/** Converts a squad into the data to save, without the members' records and without unselected options. */
export function squadInfo(squad: readonly SquadPerson[]): SquadEntry[] {
  return squad.map(({ subtitle, userAccountId, clubRole, useProfileImage, canMessage }) => {
    if (subtitle) return { subtitle };
    return {
      ...(userAccountId && { userAccountId }),
      ...(canMessage && { canMessage }),
      ...(clubRole && { clubRole }),
      ...(useProfileImage && { useProfileImage }),
    };
  });
}

/**
 * The member's role and shirt number in this team. If the member only coaches this team, their position as a player in
 * another team isn't used.
 */
function roleInTeam(teamId: number, contact: Contact): { clubRole: string; shirtNo: string } {
  const roles = contact.addressLabels
    .filter((role) => role.contactLabelId === teamId && isLive(role))
    .map(({ clubRole }) => clubRole);
  const isPlayer = roles.some((role) => role.isPlayer);
  const ownRole = roles.find(({ name }) => name !== 'Guardian');
  if (isPlayer || !ownRole) return playerPosition(contact);
  return { clubRole: ownRole.name, shirtNo: '' };
}

/** The position and shirt number that the club has stored for a player. */
function playerPosition({ address }: Contact): { clubRole: string; shirtNo: string } {
  const { position = '', shirtNo = '' } = parsePosition(address.position) ?? {};
  return { clubRole: position, shirtNo };
}
