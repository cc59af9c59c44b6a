import type { ModalLoader } from '@app/shared/modal.service';
import type { CheckInReportRow } from '@common/wire/check-in';
import type { EventVenue } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

export const thankYou: ModalLoader<object, void> = () =>
  import('./pages/checkin-thank-you.page').then((m) => m.CheckinThankYouPage);

/** Records what `CheckInService.setInEventCheckIn` was told, and closes with true then. */
export const confirmCheckIn: ModalLoader<{ isAppEventCheckIn: boolean }, boolean> = () =>
  import('./pages/checkin-confirm.page').then((m) => m.CheckinConfirmPage);

/** Which file the person wants of the check-ins. */
export const chooseReport: ModalLoader<
  { currentClub: ClubRecord; currentUser: CurrentUser },
  'marketing' | 'trackTrace' | 'trackTraceEH'
> = () => import('./pages/kestro-download.page').then((m) => m.KestroDownloadComponent);

/** How many came, and what to do about them. */
export const checkInSummary: ModalLoader<
  { totalUsers: number; usersWithBrivel: number; userWithoutBrivel: number },
  { type: 'notify' | 'downloadNonBrivel' | 'downloadAll' }
> = () => import('./pages/check-in-notify.page').then((m) => m.CheckInNotifyComponent);

/** Gives a venue its code, changes it, or takes it away. Closes with the saved venue. */
export const locationEditor: ModalLoader<{ location: EventVenue | undefined }, EventVenue> = () =>
  import('./pages/kestro-location-edit.page').then((m) => m.KestroLocationEditComponent);

/** Who checked in to an event without being invited. Closes with true to have them as a file. */
export const incorrectCheckIns: ModalLoader<
  { rows: CheckInReportRow[]; showDownload: boolean },
  boolean
> = () => import('./pages/incorrect-check-ins.page').then((m) => m.IncorrectCheckInsComponent);

/** What the signs beside a check-in mean. */
export const checkInSigns: ModalLoader<{ showEhParticipation: boolean }, void> = () =>
  import('./pages/check-in-signs.page').then((m) => m.CheckInSignsPage);

/** Marks the members whom a governing body has on its list; true when any were changed. Load them anew then. */
export const ngbUpload: ModalLoader<{ notEH: boolean }, boolean> = () =>
  import('./pages/ngb-upload.page').then((m) => m.NgbUploadComponent);
