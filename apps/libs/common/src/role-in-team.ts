import { fullName } from '@common/members';
import { isDeletedMember, isLive } from './members';
import type { Contact, ContactLabel } from './wire/contacts';

/**
 * What a member is on a team: "Coach, Mother of Ann Lee". Nothing for players, who need no word. Without a label,
 * only the family; `members` are where it is looked up.
 */
export function roleInTeam(
  member: Contact,
  label: Pick<ContactLabel, 'contactLabelId'> | undefined,
  members: ReadonlyMap<number, Contact>,
): string {
  const family = familyText(member, members);
  if (!label) return family;
  const place = member.addressLabels.find(
    (known) => isLive(known) && known.contactLabelId === label.contactLabelId,
  );
  const role = place?.clubRole.name;
  if (!role || role === 'Player') return '';
  if (!family) return role;
  return role === 'Guardian' ? family : `${role}, ${family}`;
}

function familyText({ dependants, addressBookId }: Contact, members: ReadonlyMap<number, Contact>): string {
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
    ...(cared.length ? [`${relation} of ${cared.join(' and ')}`] : []),
    ...(connected.length ? [`Connected to ${connected.join(' and ')}`] : []),
  ].join(', ');
}
