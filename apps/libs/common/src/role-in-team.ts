import { fullName } from '@common/members';
import { isDeletedMember, isLive } from './members';
import type { Contact, ContactLabel } from './wire/contacts';

export interface RoleWords {
  role(name: string): string;
  family(relation: string, names: string[]): string;
  connected(names: string[]): string;
}

const english: RoleWords = {
  role: (name) => name,
  family: (relation, names) => `${relation} of ${names.join(' and ')}`,
  connected: (names) => `Connected to ${names.join(' and ')}`,
};

/**
 * What a member is on a team, such as "Coach, Mother of Ann Lee". This is empty for players. Without a label, only the
 * family is mentioned. `members` has to include the member's relatives.
 */
export function roleInTeam(
  member: Contact,
  label: Pick<ContactLabel, 'contactLabelId'> | undefined,
  members: ReadonlyMap<number, Contact>,
  words = english,
): string {
  const family = familyText(member, members, words);
  if (!label) return family;

  const place = member.addressLabels.find(
    (addressLabel) => isLive(addressLabel) && addressLabel.contactLabelId === label.contactLabelId,
  );
  const role = place?.clubRole.name;
  if (!role || role === 'Player') return '';
  if (!family) return words.role(role);
  return role === 'Guardian' ? family : `${words.role(role)}, ${family}`;
}

function familyText(member: Contact, members: ReadonlyMap<number, Contact>, words: RoleWords): string {
  const dependantNames: string[] = [];
  const connectedNames: string[] = [];
  let relationship = '';

  for (const relation of Object.values(member.dependants[member.addressBookId] ?? {})) {
    const relative = relation && members.get(relation.userAccountId);
    if (!relative || isDeletedMember(relative)) continue;

    const isDependant = relation.dependant !== false;
    if (isDependant) {
      dependantNames.push(fullName(relative));
      relationship ||= relationshipName(relation.relationshipType);
    } else {
      connectedNames.push(fullName(relative));
    }
  }

  const texts: string[] = [];
  if (dependantNames.length) {
    texts.push(words.family(relationship, dependantNames));
  }
  if (connectedNames.length) {
    texts.push(words.connected(connectedNames));
  }
  return texts.join(', ');
}

/** Some records contain the text "null" in place of a relationship. */
const relationshipName = (type: string | undefined): string => (type && type !== 'null' ? type : 'Guardian');
