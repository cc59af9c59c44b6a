import type { ModalLoader } from '@app/shared/modal.service';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { Person } from './data/family.service';

// Modals of this area that other areas can open.

/**
 * Lets people switch to another of their clubs, and returns this club. With `newClub`, the code of a club, it switches
 * immediately.
 */
export const changeClub: ModalLoader<{ newClub?: string }, ClubRecord> = () =>
  import('./pages/change-club.page').then((m) => m.ChangeClubComponent);

/** Asks which members of a family take part in the new season. Closes with true when everybody has answered. */
export const seasonOptIn: ModalLoader<
  {
    currentUser: CurrentUser;
    currentClub: ClubRecord;
    peopleNeedingOptIn: Person[];
    requireOptInSeason: ClubSeason;
  },
  boolean
> = () => import('./pages/season-opt-in.page').then((m) => m.SeasonOptInModalComponent);

/** Shows what an administrator has already done with the app, and what else they can discover. */
export const achievements: ModalLoader<object, void> = () =>
  import('./pages/achievements.page').then((m) => m.AchievementsComponent);

/** A menu with the most important tools for administrators. */
export const adminMenu: ModalLoader<object, void> = () =>
  import('./pages/admin-menu.page').then((m) => m.AdminMenuModalComponent);

/** Lets members choose which emails they receive. Returns true if something has changed. Then load the member again. */
export const emailPreferences: ModalLoader<{ targetContact: Person; isAdmin: boolean }, boolean> = () =>
  import('./pages/email-preferences.page').then((m) => m.EmailPreferencesComponent);

/** What somebody wants to do with an achievement: open its page, or read the help about a topic. */
export type AchievementChoice = 'takeMe' | { learn: string };

/** The options for an achievement. Closes with the choice. */
export const achievementOptions: ModalLoader<{ type: string }, AchievementChoice> = () =>
  import('./components/achievement-options.component').then((m) => m.AchievementOptionsComponent);

export type SupportOption = 'support' | 'help';

/** A menu with a chat with Brivel's support team and the help centre. */
export const supportOptionsMenu: ModalLoader<{ options: SupportOption[] }, SupportOption> = () =>
  import('./components/support-options-menu.component').then((m) => m.SupportOptionsMenuComponent);

export interface TabEntry {
  name: string;
  label: string;
  /** The number in the tab's badge. */
  count: number | undefined;
}

/** A menu with the tabs that don't fit in a narrow window. Closes with the name of the chosen tab. */
export const moreTabsMenu: ModalLoader<{ entries: TabEntry[] }, string> = () =>
  import('./components/more-tabs-menu.component').then((m) => m.MoreTabsMenuComponent);
