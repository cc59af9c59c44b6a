/*
 * Answers the requests that show and change club folders and files. Each handler first gets its
 * records from a FolderAccess for the session, which refuses ids that the person may not use, and
 * then reads or changes the stored records directly. Changes that lock people out of a folder also
 * give its files new addresses, because an address that somebody already knows would still work.
 * Folders are copied by toSessionFolder before they are sent, so that fields for the server stay
 * there.
 */
import { cleanFolderName } from '@common/folders';
import { mergeChanges } from '@common/merge-changes';
import type {
  ClubFoldersMethods,
  CustomPractice,
  SessionEntity,
  SessionFolder,
} from '@common/wire/club-folders';
import { type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { matchesAnyId, matchesId } from '../record-access';
import { deleteUnusedUpload, moveFilesOfLockedUpload } from '../shared/deleted-uploads';
import type { World } from '../world';
import type { Folders, StoredFolder } from './folders';
import { FolderAccess } from './record-access';

export default (): Handlers<ClubFoldersMethods> => ({
  getFolder: ({ sessionFolderId }, session) => {
    const access = new FolderAccess(session);
    const folder = access.openFolder(sessionFolderId);
    const { folders, ...files } = access.storage.contentsOf(folder);
    return {
      sessionFolderId: folder.sessionFolderId,
      docs: { folders: folders.map(toSessionFolder), ...files },
    };
  },

  findFolder: ({ sessionFolderId }, session) => {
    const access = new FolderAccess(session);
    // Doesn’t refuse a locked folder, as openFolder would. Members may see that it exists if they
    // can open the folder around it.
    const folder = access.findFolder(sessionFolderId);
    if (folder) return { folder: toSessionFolder(folder) };

    // A folder that is hidden, deleted or a pack without an accepted offer gives the same empty
    // answer. Just a folder of another club gives that club’s id.
    const otherClubId = access.otherClubOf(sessionFolderId);
    return otherClubId ? { expectedDravoVoucherId: otherClubId } : {};
  },

  addFolder: ({ parentSessionFolderId, folderName }, session) => {
    const access = new FolderAccess(session);
    const parent = access.openFolderToFill(parentSessionFolderId);
    const cleanName = cleanFolderName(folderName);
    refuseUnless(cleanName, 'A folder needs a name');
    // The new folder has no teams of its own. It is still as locked as its parents, because
    // findFolder checks these too.
    const folder = access.storage.addFolder({
      dravoVoucherId: parent.dravoVoucherId,
      parentSessionFolderId: parent.sessionFolderId,
      folderName: cleanName,
      authorId: session.userId,
    });
    return { folder: toSessionFolder(folder) };
  },

  updateFolder: (request, session) => {
    const { sessionFolderId, folderName, parentSessionFolderId, contactLabelIds } = request;
    const access = new FolderAccess(session);
    const folder = access.openFolderToChange(sessionFolderId);
    // Collects the changes in a copy, so that a refusal further down leaves the stored folder as
    // it was.
    const changedFolder = { ...folder };
    if (folderName !== undefined) {
      changedFolder.folderName = cleanFolderName(folderName);
      refuseUnless(changedFolder.folderName, 'A folder needs a name');
    }
    const isMoved = parentSessionFolderId && !matchesId(parentSessionFolderId, folder.parentSessionFolderId);
    if (isMoved) {
      const parent = access.openFolderToFill(parentSessionFolderId);
      // This compares objects, so it needs the stored folder and not the copy. The list starts
      // with the new parent, so a folder can’t be put into itself either.
      const isInsideItself = access.storage.withParents(parent).includes(folder);
      refuseUnless(!isInsideItself, 'A folder can’t be inside itself');
      changedFolder.parentSessionFolderId = parent.sessionFolderId;
    }
    if (contactLabelIds) {
      const previousIds = request.before?.contactLabelIds;
      changedFolder.contactLabelIds = changedTeamIds(session, folder, contactLabelIds, previousIds);
      // locksOf goes by this flag, so it has to match the list of teams.
      changedFolder.isEncrypted = changedFolder.contactLabelIds.length > 0;
      refuseUnless(
        access.canOpen(changedFolder),
        'Choose one of your own teams too. Otherwise you couldn’t open the folder yourself.',
      );
    }
    // Has to happen before the changes are applied, because locksOf reads the teams and parents of
    // the stored folders. A move can add a lock, just as a change of teams can.
    const previousLocks = locksOf(access.storage, folder);
    Object.assign(folder, changedFolder);
    if (hasNewLock(previousLocks, locksOf(access.storage, folder))) {
      moveFilesIn(session.world, access.storage, folder);
    }
    return { folder: toSessionFolder(folder) };
  },

  deleteFolder: ({ sessionFolderId }, session) => {
    const access = new FolderAccess(session);
    const folder = access.openFolderToChange(sessionFolderId);
    const { folders: subfolders, sessions, media } = access.storage.contentsOf(folder);
    // Only empty folders can be deleted. Otherwise, return what the folder contains, so that the app can show it.
    const remainingFileId = sessions[0]?.sessionEntityId ?? media[0]?.customPracticeId;
    if (remainingFileId) return { sessionEntityId: remainingFileId };
    if (subfolders.length) return { subFolderIds: subfolders.map((subfolder) => subfolder.sessionFolderId) };

    access.storage.folders.delete(folder.sessionFolderId);
    return { success: true };
  },

  moveFolderFile: ({ sessionFolderId, ...key }, session) => {
    const access = new FolderAccess(session);
    const file = access.openFileToChange(key);
    const newFolder = access.openFolderToFill(sessionFolderId);
    // The file still has its old folder here. After the next line, both lists of locks would be
    // those of the new folder.
    const previousFolder = access.openFolder(file.sessionFolderId);
    file.sessionFolderId = newFolder.sessionFolderId;
    if (hasNewLock(locksOf(access.storage, previousFolder), locksOf(access.storage, newFolder))) {
      moveFile(session.world, access.storage, file);
    }
    return { moved: true };
  },

  deleteFolderFile: (key, session) => {
    const access = new FolderAccess(session);
    const file = access.openFileToChange(key);
    if ('sessionEntityId' in file) {
      const { sessionEntityId: contentId } = file;
      access.storage.sessions.delete(contentId);
      deleteUnusedUpload(session.world, { contentType: 'SessionEntity', contentId }, file);
    } else {
      const { customPracticeId: contentId } = file;
      access.storage.media.delete(contentId);
      deleteUnusedUpload(session.world, { contentType: 'CustomPractice', contentId }, file);
    }
    return { deleted: true };
  },
});

/** The teams that can open a folder, and those that can open each locked folder around it. */
const locksOf = (storage: Folders, folder: StoredFolder): number[][] =>
  storage
    .withParents(folder)
    .filter(({ isEncrypted }) => isEncrypted)
    .map(({ contactLabelIds }) => contactLabelIds);

/** Whether some people can’t open a folder any more. If teams were only added, everybody still can. */
const hasNewLock = (previousLocks: number[][], locks: number[][]): boolean =>
  locks.some((lock) => !previousLocks.some((previousLock) => previousLock.every((id) => lock.includes(id))));

/**
 * Gives all files in a folder a new address. Otherwise, people who had opened the folder before it was locked could still
 * open them.
 */
function moveFilesIn(world: World, storage: Folders, folder: StoredFolder): void {
  // A lock also applies to everything in the folder, so subfolders are included at any depth.
  const { folders: subfolders, sessions, media } = storage.contentsOf(folder);
  for (const file of [...sessions, ...media]) {
    moveFile(world, storage, file);
  }
  for (const subfolder of subfolders) {
    moveFilesIn(world, storage, subfolder);
  }
}

function moveFile(world: World, storage: Folders, file: SessionEntity | CustomPractice): void {
  if ('sessionEntityId' in file) {
    const { sessionEntityId: contentId } = file;
    const key = { contentType: 'SessionEntity', contentId } as const;
    // The returned record replaces the stored one under the same id, so an object that was fetched
    // earlier may be outdated after this.
    storage.sessions.set(contentId, moveFilesOfLockedUpload(world, key, file));
  } else {
    const { customPracticeId: contentId } = file;
    const key = { contentType: 'CustomPractice', contentId } as const;
    storage.media.set(contentId, moveFilesOfLockedUpload(world, key, file));
  }
}

/**
 * Returns the ids of the teams that can open a folder after a change. `previousIds` are the teams that the form showed
 * before the change. If another person has changed the teams in the meantime, both changes are combined.
 */
function changedTeamIds(
  { world, club }: Session,
  folder: StoredFolder,
  requestedIds: readonly UntrustedId[],
  previousIds: readonly UntrustedId[] | undefined,
): number[] {
  const teamIds = world.teamsOf(club).map(({ teamId }) => teamId);
  // A folder without teams is open to everybody. So keep deleted teams in the list, because it must not become empty.
  const possibleIds = [...new Set([...teamIds, ...folder.contactLabelIds])];
  const selectedIds = possibleIds.filter(matchesAnyId(requestedIds));
  // Duplicates don’t count. If just team 5 is possible, [5, 5] is accepted (1 and 1), but [5, 9]
  // is refused (1 and 2).
  const areAllPossible = selectedIds.length === new Set(requestedIds).size;
  refuseUnless(areAllPossible, 'We can’t find this team');
  const previouslySelectedIds = previousIds && possibleIds.filter(matchesAnyId(previousIds));
  // If the form showed no teams, team 7 was chosen, and a colleague has added team 4 in the
  // meantime, the folder ends up with both.
  return mergeChanges(previouslySelectedIds, selectedIds, folder.contactLabelIds);
}

/** Returns a copy of a folder that can be sent. */
function toSessionFolder(folder: StoredFolder): SessionFolder {
  // The fields are deleted from a copy, as the stored folder still needs them to decide who can
  // open it.
  const copy: SessionFolder & Partial<StoredFolder> = { ...folder };
  delete copy.dravoVoucherId;
  delete copy.freeFolderCode;
  return copy;
}
