import type { Modal } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';

// What other areas may open here.

/** The person's clubs. Answers with the one that they went to. With `newClub`, a club's code, it goes there at once. */
export const changeClub: Modal<{ newClub?: string }, ClubRecord> = () =>
  import('./pages/change-club.page').then((m) => m.ChangeClubComponent);
