import type { Contact } from '@common/wire/contacts';
import type { Modal } from './modal.service';

/** One picture, as large as the window. */
export const imagePreview: Modal<{ imageSource: string; description: string }, void> = () =>
  import('./pages/image-preview.page').then((m) => m.ImagePreviewPage);

/** A page of another site. */
export const iframeModal: Modal<{ title: string; url: string }, void> = () =>
  import('./components/iframe-modal.component').then((m) => m.IframeModalComponent);

/** Finds one member among many. With the title "Author" it also offers "none". */
export const selectContact: Modal<{ members: Contact[]; title?: string }, Contact | 'none'> = () =>
  import('./components/select-contact-modal.component').then((m) => m.SelectContactModalComponent);
