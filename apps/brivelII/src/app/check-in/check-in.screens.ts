import type { ModalLoader } from '@app/shared/modal.service';
import type { CheckInReportRow } from '@common/wire/check-in';
import type { Contact } from '@common/wire/contacts';
import type { EventVenue } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

export const thankYou: ModalLoader<object, void> = () =>
  import('./pages/checkin-thank-you.page').then((m) => m.CheckinThankYouPage);

/**
 * Asks the person to confirm the check-in that was prepared with `CheckInService.setInEventCheckIn`. Closes with true
 * once it is recorded.
 */
export const confirmCheckIn: ModalLoader<{ isAppEventCheckIn: boolean }, boolean> = () =>
  import('./pages/checkin-confirm.page').then((m) => m.CheckinConfirmPage);

/** Asks which report of the check-ins to download. */
export const chooseReport: ModalLoader<
  { currentClub: ClubRecord; currentUser: CurrentUser },
  'marketing' | 'trackTrace' | 'trackTraceEH'
> = () => import('./pages/kestro-download.page').then((m) => m.KestroDownloadComponent);

/** Shows how many people have checked in, and lets the person notify them or download a list. */
export const checkInSummary: ModalLoader<
  { totalUsers: number; usersWithBrivel: number; userWithoutBrivel: number },
  { type: 'notify' | 'downloadNonBrivel' | 'downloadAll' }
> = () => import('./pages/check-in-notify.page').then((m) => m.CheckInNotifyComponent);

/** Creates, changes or removes the check-in code of a venue. Closes with the saved venue. */
export const locationEditor: ModalLoader<{ location: EventVenue | undefined }, EventVenue> = () =>
  import('./pages/kestro-location-edit.page').then((m) => m.KestroLocationEditComponent);

/** The people who checked in to an event without being invited. Closes with true to download them as a list. */
export const incorrectCheckIns: ModalLoader<
  { rows: CheckInReportRow[]; showDownload: boolean },
  boolean
> = () => import('./pages/incorrect-check-ins.page').then((m) => m.IncorrectCheckInsComponent);

/** Explains the icons beside a check-in. */
export const checkInSigns: ModalLoader<{ showEhParticipation: boolean }, void> = () =>
  import('./pages/check-in-signs.page').then((m) => m.CheckInSignsPage);

/**
 * Marks members as registered with a governing body, using the governing body's list. Closes with true if the members
 * have to be loaded again.
 */
export const ngbUpload: ModalLoader<{ notEH: boolean }, boolean> = () =>
  import('./pages/ngb-upload.page').then((m) => m.NgbUploadComponent);

/** Asks which member of the family checks in. */
export const checkInOptions: ModalLoader<
  { checkInsRequired: (Contact | CurrentUser)[] },
  Contact | CurrentUser
> = () => import('./components/check-in-options.component').then((m) => m.CheckInOptionsComponent);
