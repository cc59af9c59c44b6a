import { cleanFolderName } from '@common/folders';
import { mergeChanges } from '@common/merge-changes';
import type { ClubFoldersMethods, SessionFolder } from '@common/wire/club-folders';
import { type Handlers, refuseUnless } from '../handlers';
import { matchesAnyId, matchesId } from '../record-access';
import type { KeptFolder } from './folders';
import { FolderDesk } from './record-access';

export default (): Handlers<ClubFoldersMethods> => ({
  getFolder: ({ sessionFolderId }, session) => {
    const desk = new FolderDesk(session);
    const folder = desk.open(sessionFolderId);
    const { folders, ...files } = desk.all.contents(folder);
    return { sessionFolderId: folder.sessionFolderId, docs: { folders: folders.map(shown), ...files } };
  },

  findFolder: ({ sessionFolderId }, session) => {
    const desk = new FolderDesk(session);
    const folder = desk.find(sessionFolderId);
    if (folder) return { folder: shown(folder) };
    const other = desk.elsewhere(sessionFolderId);
    return other ? { expectedDravoVoucherId: other } : {};
  },

  addFolder: ({ parentSessionFolderId, folderName }, session) => {
    const desk = new FolderDesk(session);
    const parent = desk.target(parentSessionFolderId);
    refuseUnless(cleanFolderName(folderName), 'A folder needs a name');
    const folder = desk.all.add({
      dravoVoucherId: parent.dravoVoucherId,
      parentSessionFolderId: parent.sessionFolderId,
      folderName: cleanFolderName(folderName),
      authorId: session.userId,
    });
    return { folder: shown(folder) };
  },

  updateFolder: (
    { sessionFolderId, folderName, parentSessionFolderId, contactLabelIds, before },
    session,
  ) => {
    const desk = new FolderDesk(session);
    const folder = desk.edit(sessionFolderId);
    const changed = { ...folder };
    if (folderName !== undefined) {
      changed.folderName = cleanFolderName(folderName);
      refuseUnless(changed.folderName, 'A folder needs a name');
    }
    const isMoved = parentSessionFolderId && !matchesId(parentSessionFolderId, folder.parentSessionFolderId);
    if (isMoved) {
      const parent = desk.target(parentSessionFolderId);
      refuseUnless(!desk.all.around(parent).includes(folder), 'A folder can’t be inside itself');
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
        desk.opens(changed),
        'Choose a team of yours, too: you could not open the folder yourself',
      );
    }
    return { folder: shown(Object.assign(folder, changed)) };
  },

  deleteFolder: ({ sessionFolderId }, session) => {
    const desk = new FolderDesk(session);
    const folder = desk.edit(sessionFolderId);
    const { folders, sessions, media } = desk.all.contents(folder);
    const file = sessions[0]?.sessionEntityId ?? media[0]?.customPracticeId;
    if (file) return { sessionEntityId: file };
    if (folders.length) return { subFolderIds: folders.map((inside) => inside.sessionFolderId) };

    desk.all.folders.delete(folder.sessionFolderId);
    return { success: true };
  },

  moveFolderFile: ({ sessionFolderId, ...key }, session) => {
    const desk = new FolderDesk(session);
    const file = desk.file(key);
    file.sessionFolderId = desk.target(sessionFolderId).sessionFolderId;
    return { moved: true };
  },

  deleteFolderFile: (key, session) => {
    const desk = new FolderDesk(session);
    const file = desk.file(key);
    if ('sessionEntityId' in file) {
      desk.all.sessions.delete(file.sessionEntityId);
    } else {
      desk.all.media.delete(file.customPracticeId);
    }
    return { deleted: true };
  },
});

function shown({ dravoVoucherId, freeFolderCode, ...folder }: KeptFolder): SessionFolder {
  void [dravoVoucherId, freeFolderCode];
  return folder;
}
