import type { Modal } from '@app/shared/modal.service';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

// What other areas may open here.

export const membershipCards = undefined as
  Modal<{ currentClub: ClubRecord; currentUser: CurrentUser }, void> | undefined;
