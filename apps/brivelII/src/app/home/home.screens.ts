import type { ModalLoader } from '@app/shared/modal.service';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { Person } from './data/family.service';

// What other areas may open here.

/** The person's clubs. Answers with the one that they went to. With `newClub`, a club's code, it goes there at once. */
export const changeClub: ModalLoader<{ newClub?: string }, ClubRecord> = () =>
  import('./pages/change-club.page').then((m) => m.ChangeClubComponent);

/** Who of a family is a member in the season that the club asks about. Closes with true once they have said it. */
export const seasonOptIn: ModalLoader<
  {
    currentUser: CurrentUser;
    currentClub: ClubRecord;
    peopleNeedingOptIn: Person[];
    requireOptInSeason: ClubSeason;
  },
  boolean
> = () => import('./pages/season-opt-in.page').then((m) => m.SeasonOptInModalComponent);

/** What an administrator has done for the club with the app, and what is left to discover. */
export const achievements: ModalLoader<object, void> = () =>
  import('./pages/achievements.page').then((m) => m.AchievementsComponent);

/** The tools of a club's administrator in one place. */
export const adminMenu: ModalLoader<object, void> = () =>
  import('./pages/admin-menu.page').then((m) => m.AdminMenuModalComponent);

/** Which mails a member wants. Answers true when that was changed: read the member again then. */
export const emailPreferences: ModalLoader<{ targetContact: Person; isAdmin: boolean }, boolean> = () =>
  import('./pages/email-preferences.page').then((m) => m.EmailPreferencesComponent);
