import type { Modal } from '@app/shared/modal.service';
import type { RestartWarning } from '@common/wire/contacts';

// What other areas may open here.

/** The server will be away for a while. */
export const restartWarning: Modal<{ restartWarning: RestartWarning }, void> = () =>
  import('./components/restart-warning.component').then((m) => m.RestartWarningComponent);
