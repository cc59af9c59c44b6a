import { isLive, managerLabelIds, withDescendantLabels } from './members';
import type { SessionFolder } from './wire/club-folders';
import type { AddressLabel, ClubRole, ContactLabel } from './wire/contacts';

type Place = Pick<AddressLabel, 'contactLabelId' | 'deletedTimestamp'> & {
  clubRole?: Pick<ClubRole, 'isManager'>;
};
type Node = Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId'>;

/** The teams and groups that a member is on, the sections above them, and all below those that they manage. */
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

/** Whether a folder's own locks let somebody in who is on these labels. Administrators may open every folder. */
export function opensTo(
  { contactLabelIds }: Pick<SessionFolder, 'contactLabelIds'>,
  labelIds: ReadonlySet<number>,
): boolean {
  return !contactLabelIds.length || contactLabelIds.some((id) => labelIds.has(id));
}

const longestName = 120;

/** A folder's name as it is kept: one line of text, empty when there is nothing to read. */
export function cleanFolderName(name: string): string {
  const line = name.replace(/[\p{Cc}\p{Bidi_Control}]+/gu, ' ').trim();
  return [...line].slice(0, longestName).join('');
}
