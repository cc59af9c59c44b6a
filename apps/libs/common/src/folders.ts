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
  const ids = withDescendantLabels(managerLabelIds(places), labels);
  for (const place of places?.filter(isLive) ?? []) {
    for (const id of labelPath(place.contactLabelId, labels)) {
      ids.add(id);
    }
  }
  return ids;
}

/** The ids of a label and of all labels above it. */
function labelPath(labelId: number, labels: ReadonlyMap<number, Node>): Set<number> {
  const path = new Set<number>();
  let id = labelId;
  while (id > 0 && !path.has(id)) {
    path.add(id);
    id = labels.get(id)?.parentContactLabelId ?? 0;
  }
  return path;
}

/** Whether a folder is open to somebody on these teams and groups. Administrators can open every folder. */
export function isFolderOpenTo(
  folder: Pick<SessionFolder, 'contactLabelIds'>,
  labelIds: ReadonlySet<number>,
): boolean {
  const isOpenToAll = folder.contactLabelIds.length === 0;
  return isOpenToAll || folder.contactLabelIds.some((id) => labelIds.has(id));
}

const MAX_FOLDER_NAME_LENGTH = 120;

/** A folder's name as it is stored: a single line without control characters, which may be empty. */
export function cleanFolderName(name: string): string {
  const singleLine = name.replace(/[\p{Cc}\p{Bidi_Control}]+/gu, ' ').trim();
  const characters = [...singleLine];
  return characters.slice(0, MAX_FOLDER_NAME_LENGTH).join('');
}
