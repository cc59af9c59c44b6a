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
    (known) => isLive(known) && known.contactLabelId === label.contactLabelId,
  );
  const role = place?.clubRole.name;
  if (!role || role === 'Player') return '';
  if (!family) return words.role(role);
  return role === 'Guardian' ? family : `${words.role(role)}, ${family}`;
}

function familyText(
  { dependants, addressBookId }: Contact,
  members: ReadonlyMap<number, Contact>,
  words: RoleWords,
): string {
  const cared: string[] = [];
  const connected: string[] = [];
  let relation = '';
  for (const link of Object.values(dependants[addressBookId] ?? {})) {
    const relative = link && members.get(link.userAccountId);
    if (!relative || isDeletedMember(relative)) continue;
    const name = fullName(relative);
    if (link.dependant === false) {
      connected.push(name);
      continue;
    }
    const { relationshipType } = link;
    relation ||= relationshipType && relationshipType !== 'null' ? relationshipType : 'Guardian';
    cared.push(name);
  }
  return [
    ...(cared.length ? [words.family(relation, cared)] : []),
    ...(connected.length ? [words.connected(connected)] : []),
  ].join(', ');
}
