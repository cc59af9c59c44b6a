import type { Modal } from './modal.service';

/** One picture, as large as the window. */
export const imagePreview: Modal<{ imageSource: string; description: string }, void> = () =>
  import('./pages/image-preview.page').then((m) => m.ImagePreviewPage);
