import { hasRefusedToBeNamed, isLive, parsePosition } from '@common/members';
import type { Contact, SquadEntry } from '@common/wire/contacts';
import { type SquadRow, squadRows } from '../render/squad-html.service';

/** As it is put in order: the shirt number helps to find people, and isn't published. */
export type SquadPerson = SquadRow & { shirtNo?: string; position?: string };

/** Parents are on the team as well, to hear what it is told: visitors have nothing to do with them. */
export const isOnTeam =
  (contactLabelId: number) =>
  ({ addressLabels }: Pick<Contact, 'addressLabels'>): boolean =>
    addressLabels.some(
      (place) =>
        place.contactLabelId === contactLabelId && isLive(place) && place.clubRole.name !== 'Guardian',
    );

const sortName = ({ lastName, firstName }: Contact) => `${lastName} ${firstName}`;

/** Everybody on a team by their names, and apart from them who doesn't want to be published. */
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

/** A stored squad with its people. */
export function storedSquad(
  squad: readonly SquadEntry[],
  members: ReadonlyMap<number, Contact>,
): SquadPerson[] {
  return squadRows(squad, members).map((row) => {
    // A heading without words is stored as nothing.
    if (!row.contact) return { subtitle: row.subtitle ?? '' };
    return { ...row, clubRole: row.clubRole ?? '', shirtNo: placeOf(row.contact).shirtNo };
  });
}

/** What is stored of a squad: no records of members, and only what is on. */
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

/** Who only looks after the team has their position in another one. */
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
