import type { CentreColumns } from '@app/payments/invoices/data/centre-columns';
import type { Modal, StackPage } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';

// What other areas may open here.

/** Who waits to be let into the club. */
export const waitingRoom: StackPage<{ inModal: boolean }> = () =>
  import('./pages/waiting-room.page').then((m) => m.WaitingRoomPage);

/** Ends a season of the club and begins the next. */
export const seasonArchive: Modal<object, 'reload'> = () =>
  import('./pages/season-archive.page').then((m) => m.SeasonArchiveDialog);

/** Puts a spreadsheet of members together. With their invoices each of those has a line. */
export const downloadWizard: Modal<
  {
    viewMembers: Contact[];
    viewMembershipInvoices?: { contact: Contact; invoices: Invoice[] }[];
    columns: CentreColumns;
    allMembers: Contact[];
    clubSeason?: ClubSeason;
  },
  void
> = () => import('./pages/download-wizard.page').then((m) => m.DownloadWizardComponent);
