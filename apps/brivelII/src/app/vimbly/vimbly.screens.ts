import type { Modal } from '@app/shared/modal.service';

/** Pictures and videos on their way to the club's media library. */
export const pendingUploads: Modal<object, void> = () =>
  import('./pages/pending-uploads.page').then((m) => m.PendingUploadsComponent);
