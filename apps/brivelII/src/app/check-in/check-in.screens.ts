import type { Modal } from '@app/shared/modal.service';

export const thankYou: Modal<object, void> = () =>
  import('./pages/checkin-thank-you.page').then((m) => m.CheckinThankYouPage);

/** Records what `CheckInService.setInEventCheckIn` was told, and closes with true then. */
export const confirmCheckIn: Modal<{ isAppEventCheckIn: boolean }, boolean> = () =>
  import('./pages/checkin-confirm.page').then((m) => m.CheckinConfirmPage);
