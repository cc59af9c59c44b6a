import type { Modal } from '@app/shared/modal.service';
import type { FolderContents, SessionFolder } from '@common/wire/club-folders';
import type { FolderFile } from './data/folder.service';

/** Picks a document, a picture or a video of the club. Its look is `documentsPickerLook`. */
export const documentsPicker: Modal<{ inModal: boolean }, FolderFile> = () =>
  import('./pages/folders-nav.page').then((m) => m.FoldersNavComponent);

export const documentsPickerLook = { cssClass: 'club-documents-modal' };

/** The name of a new folder, and the teams that it is locked to. */
export const createFolder: Modal<object, { folderName: string; contactLabelIds: number[] }> = () =>
  import('./pages/create-folder.page').then((m) => m.CreateFolderComponent);

/** The teams that a folder is locked to; none opens it to all members. */
export const lockFolder: Modal<{ folder: SessionFolder }, number[]> = () =>
  import('./pages/lock-folder.page').then((m) => m.LockFolderPage);

/** Where something is moved to. */
export const moveToFolder: Modal<
  {
    /** The folder that it lies in, and what else is there. */
    currentFolder: SessionFolder;
    folderDisplay: FolderContents;
    thingToMove: SessionFolder | FolderFile;
  },
  { newFolderId: number }
> = () => import('./pages/move-to-folder.page').then((m) => m.MoveToFolderComponent);
