import type { ModalLoader } from '@app/shared/modal.service';
import type { FolderContents, SessionFolder } from '@common/wire/club-folders';
import type { FolderFile } from './data/folder.service';

/** Picks a document, a picture or a video of the club. Its look is `documentsPickerLook`. */
export const documentsPicker: ModalLoader<{ inModal: boolean }, FolderFile> = () =>
  import('./pages/folders-nav.page').then((m) => m.FoldersNavComponent);

export const documentsPickerLook = { cssClass: 'club-documents-modal' };

export interface NewFolder {
  folderName: string;
  /** The teams that it is locked to. */
  contactLabelIds: number[];
}

/** Begins with what the person wrote when the folder couldn't be made. */
export const createFolder: ModalLoader<{ parentId: number; written?: NewFolder }, NewFolder> = () =>
  import('./pages/create-folder.page').then((m) => m.CreateFolderComponent);

/** The teams that a folder is locked to; none opens it to all members. */
export const lockFolder: ModalLoader<{ folder: SessionFolder }, number[]> = () =>
  import('./pages/lock-folder.page').then((m) => m.LockFolderPage);

/** Where something is moved to. */
export const moveToFolder: ModalLoader<
  {
    /** The folder that it lies in, and what else is there. */
    currentFolder: SessionFolder;
    folderDisplay: FolderContents;
    thingToMove: SessionFolder | FolderFile;
  },
  { newFolderId: number }
> = () => import('./pages/move-to-folder.page').then((m) => m.MoveToFolderComponent);
