import type { Modal } from '@app/shared/modal.service';
import type { CurrentUser } from '@common/wire/session';

// What other areas may open here.

/** Asks for what a new member's profile lacks. */
export const completeProfile = undefined as Modal<{ currentUser: CurrentUser }, void> | undefined;
