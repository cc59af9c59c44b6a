import type { Modal, StackPage } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

// What other areas may open here.

export const membershipCards = undefined as
  Modal<{ currentClub: ClubRecord; currentUser: CurrentUser }, void> | undefined;

/** A page of the quick links: the teams for which something is to be done. */
export const teamChooser = undefined as
  | StackPage<{
      userTeams: ContactLabel[];
      currentUser: CurrentUser;
      currentClub: ClubRecord;
      showBack: boolean;
      fromQuickLinks: boolean;
      navId: string;
      showSearch: boolean;
      purpose: 'matchReport';
    }>
  | undefined;
