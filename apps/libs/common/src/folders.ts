import { isLive, managerLabelIds, withDescendantLabels } from './members';
import type { SessionFolder } from './wire/club-folders';
import type { AddressLabel, ClubRole, ContactLabel } from './wire/contacts';

type Place = Pick<AddressLabel, 'contactLabelId' | 'deletedTimestamp'> & {
  clubRole?: Pick<ClubRole, 'isManager'>;
};
type Node = Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId'>;

/**
 * The ids of a member's teams and groups, of the sections above them, and of everything below those that the member manages.
 */
export function memberLabelIds(
  places: readonly Place[] | undefined,
  labels: ReadonlyMap<number, Node>,
): Set<number> {
  const ids = new Set<number>();
  for (const place of places ?? []) {
    if (!isLive(place)) continue;
    let id = place.contactLabelId;
    while (id > 0 && !ids.has(id)) {
      ids.add(id);
      id = labels.get(id)?.parentContactLabelId ?? 0;
    }
  }
  return new Set([...ids, ...withDescendantLabels(managerLabelIds(places), labels)]);
}

/** Whether a folder is open to somebody on these teams and groups. Administrators can open every folder. */
export function isFolderOpenTo(
  { contactLabelIds }: Pick<SessionFolder, 'contactLabelIds'>,
  labelIds: ReadonlySet<number>,
): boolean {
  return !contactLabelIds.length || contactLabelIds.some((id) => labelIds.has(id));
}

const longestName = 120;

/** A folder's name as it is stored: a single line without control characters, which may be empty. */
export function cleanFolderName(name: string): string {
  const line = name.replace(/[\p{Cc}\p{Bidi_Control}]+/gu, ' ').trim();
  return [...line].slice(0, longestName).join('');
}
