import type { Modal, StackPage } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

// What other areas may open here.

/** The fitness league: a team's, or without one the member's own activity. */
export const strivo = undefined as
  Modal<{ contact: CurrentUser; currentUser: CurrentUser; contactLabel?: ContactLabel }, void> | undefined;

// Pages that also stand on the club's stack, beside the dashboard.

export const teamPage = undefined as
  StackPage<{ contactLabel: ContactLabel; currentClub: ClubRecord }> | undefined;
export const teamsList = undefined as StackPage<{ currentClub: ClubRecord }> | undefined;
export const allTeams = undefined as StackPage<object> | undefined;
