import type { Modal } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

// What other areas may open here.

/** The fitness league: a team's, or without one the member's own activity. */
export const strivo = undefined as
  Modal<{ contact: CurrentUser; currentUser: CurrentUser; contactLabel?: ContactLabel }, void> | undefined;
