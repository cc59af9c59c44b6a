import type { Modal, StackPage } from '@app/shared/modal.service';

// What other areas may open here.

/** Who waits to be let into the club. */
export const waitingRoom: StackPage<{ inModal: boolean }> = () =>
  import('./pages/waiting-room.page').then((m) => m.WaitingRoomPage);

/** Ends a season of the club and begins the next. */
export const seasonArchive: Modal<object, 'reload'> = () =>
  import('./pages/season-archive.page').then((m) => m.SeasonArchiveDialog);
