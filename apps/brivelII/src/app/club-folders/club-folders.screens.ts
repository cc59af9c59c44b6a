import type { ModalLoader } from '@app/shared/modal.service';
import type { FolderContents, SessionFolder } from '@common/wire/club-folders';
import type { FolderFile } from './data/folder.service';

/** Lets people choose a document, photo or video of the club. Pass `documentsPickerLook` as the style of the modal. */
export const documentsPicker: ModalLoader<{ inModal: boolean }, FolderFile> = () =>
  import('./pages/folders-nav.page').then((m) => m.FoldersNavComponent);

export const documentsPickerLook = { cssClass: 'club-documents-modal' };

export interface NewFolder {
  folderName: string;
  /** The ids of the teams that may open the folder. */
  contactLabelIds: number[];
}

/**
 * Asks for the name and teams of a new folder. If creating it has failed before, `previousInput` contains what
 * the person entered then.
 */
export const createFolder: ModalLoader<{ parentId: number; previousInput?: NewFolder }, NewFolder> = () =>
  import('./pages/create-folder.page').then((m) => m.CreateFolderComponent);

/** Lets people choose the teams that may open a folder. An empty list means that all members may open it. */
export const lockFolder: ModalLoader<{ folder: SessionFolder }, number[]> = () =>
  import('./pages/lock-folder.page').then((m) => m.LockFolderPage);

/** Lets people choose the folder to which a file or another folder is moved. */
export const moveToFolder: ModalLoader<
  {
    /** The current folder and its content. */
    currentFolder: SessionFolder;
    folderDisplay: FolderContents;
    thingToMove: SessionFolder | FolderFile;
  },
  { newFolderId: number }
> = () => import('./pages/move-to-folder.page').then((m) => m.MoveToFolderComponent);
