import type { Modal } from '@app/shared/modal.service';
import type { FolderFile } from './data/folder.service';

/** Picks a document, a picture or a video of the club. Its look is `documentsPickerLook`. */
export const documentsPicker: Modal<{ inModal: boolean }, FolderFile> = () =>
  import('./pages/folders-nav.page').then((m) => m.FoldersNavComponent);

export const documentsPickerLook = { cssClass: 'club-documents-modal' };
