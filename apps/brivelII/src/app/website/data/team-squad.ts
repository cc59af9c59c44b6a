import { hasRefusedToBeNamed, isLive, parsePosition } from '@common/members';
import type { Contact, SquadEntry } from '@common/wire/contacts';
import { type SquadRow, squadRows } from '../render/squad-html.service';

/** A row in the editor of a squad. The shirt number helps to find people, but isn't published. */
export type SquadPerson = SquadRow & { shirtNo?: string; position?: string };

/** Whether somebody is on the team. Guardians aren't counted, because they only receive its messages. */
export const isOnTeam =
  (contactLabelId: number) =>
  ({ addressLabels }: Pick<Contact, 'addressLabels'>): boolean =>
    addressLabels.some(
      (place) =>
        place.contactLabelId === contactLabelId && isLive(place) && place.clubRole.name !== 'Guardian',
    );

const sortName = ({ lastName, firstName }: Contact) => `${lastName} ${firstName}`;

/** The members of a team sorted by name. Those who don't want to be published are returned separately. */
export function squadOf(
  members: Iterable<Contact>,
  contactLabelId: number,
): { squad: SquadPerson[]; excluded: SquadPerson[] } {
  const people = [...members]
    .filter(isOnTeam(contactLabelId))
    .sort((one, other) => sortName(one).localeCompare(sortName(other)));
  const entry = (contact: Contact): SquadPerson => ({
    userAccountId: contact.userAccountId,
    contact,
    ...roleOn(contactLabelId, contact),
    useProfileImage: true,
    canMessage: false,
  });
  return {
    squad: people.filter((one) => !hasRefusedToBeNamed(one)).map(entry),
    excluded: people.filter(hasRefusedToBeNamed).map(entry),
  };
}

/** Combines a saved squad with the data of its members. */
export function storedSquad(
  squad: readonly SquadEntry[],
  members: ReadonlyMap<number, Contact>,
): SquadPerson[] {
  return squadRows(squad, members).map((row) => {
    // A heading without text is saved without the field.
    if (!row.contact) return { subtitle: row.subtitle ?? '' };
    return { ...row, clubRole: row.clubRole ?? '', shirtNo: placeOf(row.contact).shirtNo };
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
 * The role and shirt number in this team. Coaches may have a position as a player in another team, which isn't used
 * here.
 */
function roleOn(contactLabelId: number, contact: Contact): { clubRole: string; shirtNo: string } {
  const roles = contact.addressLabels
    .filter((place) => place.contactLabelId === contactLabelId && isLive(place))
    .map(({ clubRole }) => clubRole);
  const own = roles.find(({ name }) => name !== 'Guardian');
  return roles.some(({ isPlayer }) => isPlayer) || !own
    ? placeOf(contact)
    : { clubRole: own.name, shirtNo: '' };
}

function placeOf({ address }: Contact): { clubRole: string; shirtNo: string } {
  const { position = '', shirtNo = '' } = parsePosition(address.position) ?? {};
  return { clubRole: position, shirtNo };
}
