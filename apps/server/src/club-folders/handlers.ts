import { cleanFolderName } from '@common/folders';
import { mergeChanges } from '@common/merge-changes';
import type { ClubFoldersMethods, SessionFolder } from '@common/wire/club-folders';
import { type Handlers, refuseUnless } from '../handlers';
import { matchesAnyId, matchesId } from '../record-access';
import type { StoredFolder } from './folders';
import { FolderAccess } from './record-access';

export default (): Handlers<ClubFoldersMethods> => ({
  getFolder: ({ sessionFolderId }, session) => {
    const desk = new FolderAccess(session);
    const folder = desk.openFolder(sessionFolderId);
    const { folders, ...files } = desk.storage.contentsOf(folder);
    return {
      sessionFolderId: folder.sessionFolderId,
      docs: { folders: folders.map(toSessionFolder), ...files },
    };
  },

  findFolder: ({ sessionFolderId }, session) => {
    const desk = new FolderAccess(session);
    const folder = desk.findFolder(sessionFolderId);
    if (folder) return { folder: toSessionFolder(folder) };
    const other = desk.otherClubOf(sessionFolderId);
    return other ? { expectedDravoVoucherId: other } : {};
  },

  addFolder: ({ parentSessionFolderId, folderName }, session) => {
    const desk = new FolderAccess(session);
    const parent = desk.openFolderToFill(parentSessionFolderId);
    refuseUnless(cleanFolderName(folderName), 'A folder needs a name');
    const folder = desk.storage.addFolder({
      dravoVoucherId: parent.dravoVoucherId,
      parentSessionFolderId: parent.sessionFolderId,
      folderName: cleanFolderName(folderName),
      authorId: session.userId,
    });
    return { folder: toSessionFolder(folder) };
  },

  updateFolder: (
    { sessionFolderId, folderName, parentSessionFolderId, contactLabelIds, before },
    session,
  ) => {
    const desk = new FolderAccess(session);
    const folder = desk.openFolderToChange(sessionFolderId);
    const changed = { ...folder };
    if (folderName !== undefined) {
      changed.folderName = cleanFolderName(folderName);
      refuseUnless(changed.folderName, 'A folder needs a name');
    }
    const isMoved = parentSessionFolderId && !matchesId(parentSessionFolderId, folder.parentSessionFolderId);
    if (isMoved) {
      const parent = desk.openFolderToFill(parentSessionFolderId);
      refuseUnless(!desk.storage.withParents(parent).includes(folder), 'A folder can’t be inside itself');
      changed.parentSessionFolderId = parent.sessionFolderId;
    }
    if (contactLabelIds) {
      const teamIds = session.world.teamsOf(session.club).map(({ teamId }) => teamId);
      // Deleted teams stay in the list. If it became empty, everybody could open the folder.
      const known = [...new Set([...teamIds, ...folder.contactLabelIds])];
      const chosen = known.filter(matchesAnyId(contactLabelIds));
      refuseUnless(chosen.length === new Set(contactLabelIds).size, 'We can’t find this team');
      const seen = before && known.filter(matchesAnyId(before.contactLabelIds));
      changed.contactLabelIds = mergeChanges(seen, chosen, folder.contactLabelIds);
      changed.isEncrypted = changed.contactLabelIds.length > 0;
      refuseUnless(
        desk.canOpen(changed),
        'Choose a team of yours, too: you could not open the folder yourself',
      );
    }
    return { folder: toSessionFolder(Object.assign(folder, changed)) };
  },

  deleteFolder: ({ sessionFolderId }, session) => {
    const desk = new FolderAccess(session);
    const folder = desk.openFolderToChange(sessionFolderId);
    const { folders, sessions, media } = desk.storage.contentsOf(folder);
    const file = sessions[0]?.sessionEntityId ?? media[0]?.customPracticeId;
    if (file) return { sessionEntityId: file };
    if (folders.length) return { subFolderIds: folders.map((inside) => inside.sessionFolderId) };

    desk.storage.folders.delete(folder.sessionFolderId);
    return { success: true };
  },

  moveFolderFile: ({ sessionFolderId, ...key }, session) => {
    const desk = new FolderAccess(session);
    const file = desk.openFileToChange(key);
    file.sessionFolderId = desk.openFolderToFill(sessionFolderId).sessionFolderId;
    return { moved: true };
  },

  deleteFolderFile: (key, session) => {
    const desk = new FolderAccess(session);
    const file = desk.openFileToChange(key);
    if ('sessionEntityId' in file) {
      desk.storage.sessions.delete(file.sessionEntityId);
    } else {
      desk.storage.media.delete(file.customPracticeId);
    }
    return { deleted: true };
  },
});

function toSessionFolder({ dravoVoucherId, freeFolderCode, ...folder }: StoredFolder): SessionFolder {
  void [dravoVoucherId, freeFolderCode];
  return folder;
}
