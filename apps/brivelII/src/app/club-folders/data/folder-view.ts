import { isLive, labelsById, withDescendantLabels } from '@common/members';
import type { FolderContents, SessionFolder } from '@common/wire/club-folders';
import type { ContactLabel } from '@common/wire/contacts';
import { type FileDate, type FolderFile, isFolder } from './folder.service';

export type SortKey = 'name' | 'date';

/** A folder or file in the list. */
export type FolderItem = SessionFolder | (FolderFile & FileDate);

export const nameOf = (item: FolderItem): string => (isFolder(item) ? item.folderName : item.title);

/**
 * Sorts folders and files. Folders always come first. Sorting by date only affects the files, with the newest first.
 */
export function sortFolders(
  folders: SessionFolder[],
  files: (FolderFile & FileDate)[],
  by?: SortKey,
): FolderItem[] {
  if (by === 'name') return [...[...folders].sort(compareNames), ...[...files].sort(compareNames)];
  if (!by) return [...folders, ...files];
  const time = ({ madeTimeStamp }: FileDate) => madeTimeStamp ?? 0;
  return [...folders, ...[...files].sort((one, other) => time(other) - time(one))];
}

function compareNames(one: FolderItem, other: FolderItem): number {
  const [a, b] = [nameOf(one).toLowerCase(), nameOf(other).toLowerCase()];
  return a < b ? -1 : Number(a > b);
}

/** Returns the number of tiles in a row. */
export const columnCount = (width: number): number => Math.max(1, Math.floor(width / 173));

export function splitIntoRows<Item>(items: Item[], columns: number): Item[][] {
  const rows: Item[][] = [];
  for (let start = 0; start < items.length; start += columns) {
    rows.push(items.slice(start, start + columns));
  }
  return rows;
}

/** Returns the teams that may open a folder. Teams are left out if their whole section is in the list. */
export function teamsWithAccess({ contactLabelIds }: SessionFolder, labels: ContactLabel[]): ContactLabel[] {
  const ids = new Set(contactLabelIds);
  return labels
    .filter((label) => ids.has(label.contactLabelId) && !ids.has(label.parentContactLabelId) && isLive(label))
    .sort((one, other) => listPosition(one) - listPosition(other));
}

/**
 * Returns the locked folders that no longer protect something after it is moved. If the new folder is open only to
 * people who could open the old one, nothing is lost.
 */
export function findLostLocks(
  before: readonly SessionFolder[],
  after: readonly SessionFolder[],
  labels: ContactLabel[],
): SessionFolder[] {
  const byId = labelsById(labels);
  return before.filter((lock) => {
    const meant = withDescendantLabels(lock.contactLabelIds, byId);
    return !after.some(({ contactLabelIds }) => contactLabelIds.every((id) => meant.has(id)));
  });
}

/** The order in the list: first sections, then groups, and then teams. */
function listPosition({ displayAddressBook, displayTeam }: ContactLabel): number {
  if (displayAddressBook) return 0;
  return displayTeam ? 2 : 1;
}

export const isFolderEmpty = ({ folders, sessions, media }: FolderContents) =>
  !folders.length && !sessions.length && !media.length;
