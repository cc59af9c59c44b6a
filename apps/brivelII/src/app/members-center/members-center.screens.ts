import type { StackPage } from '@app/shared/modal.service';

// What other areas may open here.

/** Who waits to be let into the club. */
export const waitingRoom = undefined as StackPage<{ inModal: boolean }> | undefined;
