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
  sortKey?: SortKey,
): FolderItem[] {
  if (!sortKey) return [...folders, ...files];
  if (sortKey === 'date') return [...folders, ...[...files].sort(compareDates)];

  const sortedFolders = [...folders].sort(compareNames);
  const sortedFiles = [...files].sort(compareNames);
  return [...sortedFolders, ...sortedFiles];
}

function compareDates(one: FileDate, other: FileDate): number {
  return (other.madeTimeStamp ?? 0) - (one.madeTimeStamp ?? 0);
}

function compareNames(one: FolderItem, other: FolderItem): number {
  const firstName = nameOf(one).toLowerCase();
  const secondName = nameOf(other).toLowerCase();
  if (firstName === secondName) return 0;
  return firstName < secondName ? -1 : 1;
}

const TILE_WIDTH_PX = 173;

/** Returns the number of tiles in a row. */
export const columnCount = (width: number): number => Math.max(1, Math.floor(width / TILE_WIDTH_PX));

export function splitIntoRows<Item>(items: Item[], columns: number): Item[][] {
  const rows: Item[][] = [];
  for (let start = 0; start < items.length; start += columns) {
    rows.push(items.slice(start, start + columns));
  }
  return rows;
}

/** Returns the teams that may open a folder. Teams are left out if their whole section is in the list. */
export function teamsWithAccess(folder: SessionFolder, labels: ContactLabel[]): ContactLabel[] {
  const allowedIds = new Set(folder.contactLabelIds);
  return labels
    .filter((label) => allowedIds.has(label.contactLabelId) && isLive(label))
    .filter((label) => !allowedIds.has(label.parentContactLabelId))
    .sort((one, other) => KIND_ORDER.indexOf(kindOf(one)) - KIND_ORDER.indexOf(kindOf(other)));
}

const KIND_ORDER = ['section', 'group', 'team'];

function kindOf({ displayAddressBook, displayTeam }: ContactLabel): string {
  if (displayAddressBook) return 'section';
  return displayTeam ? 'team' : 'group';
}

/**
 * Returns the locked folders that no longer protect something after it is moved. If the new folder is open only to
 * people who could open the old one, nothing is lost.
 */
export function findLostLocks(
  currentLocks: readonly SessionFolder[],
  newLocks: readonly SessionFolder[],
  labels: ContactLabel[],
): SessionFolder[] {
  const byId = labelsById(labels);
  return currentLocks.filter((currentLock) => {
    const allowedIds = withDescendantLabels(currentLock.contactLabelIds, byId);
    const isAsStrict = (newLock: SessionFolder) => newLock.contactLabelIds.every((id) => allowedIds.has(id));
    const isStillProtected = newLocks.some(isAsStrict);
    return !isStillProtected;
  });
}

export const isFolderEmpty = ({ folders, sessions, media }: FolderContents) =>
  !folders.length && !sessions.length && !media.length;
