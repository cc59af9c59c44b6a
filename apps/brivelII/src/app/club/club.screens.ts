import type { Signal } from '@angular/core';
import type { ModalLoader } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

// Modals of this area that other areas can open.

/** Introduces a club to which somebody has just added the person. */
export const newClubPrompt: ModalLoader<{ club: ClubRecord }, void> = () =>
  import('./components/new-club-prompt.component').then((m) => m.NewClubPromptComponent);

/**
 * Asks for the consent to exchange data with Play-Cricket. With `isUser`, a member decides for themselves. Otherwise,
 * an administrator decides for the club, and the modal closes with "yes" if they agree.
 */
export const playCricketOptIn: ModalLoader<
  { isUser: boolean; currentClub: ClubRecord; currentUser: CurrentUser },
  'yes'
> = () => import('./pages/play-cricket-opt-in.page').then((m) => m.PlayCricketOptInComponent);

/** Invites a member to support the club by shopping with Brivel Rewards. */
export const rewardsPrompt: ModalLoader<{ isDroid: boolean }, { toRewards: true }> = () =>
  import('./pages/brivel-rewards.page').then((m) => m.BrivelRewardsModalComponent);

/**
 * Explains match reports to an administrator, who can activate them for the club. `navId` is the id of the stack on
 * which the list of teams opens afterwards.
 */
export const activateReports: ModalLoader<
  {
    currentClub: ClubRecord;
    currentUser: CurrentUser;
    myTeams: ContactLabel[];
    navId: string | undefined;
  },
  void
> = () => import('./pages/activate-reports.page').then((m) => m.ActivateReportsComponent);

/** Shows the club's leagues and cups. */
export const competitions: ModalLoader<{ currentUser: CurrentUser }, void> = () =>
  import('./pages/competitions.page').then((m) => m.CompetitionsManagerComponent);

export type ClubOption =
  | 'fixtures'
  | 'members'
  | 'explainClubDocs'
  | 'clubDocs'
  | 'newArticle'
  | 'pages'
  | 'matchReports'
  | 'teams'
  | 'competitions';

/** The data that decides which options the menu shows. */
export interface ClubMenu {
  showAdmin: boolean;
  showExplainClubDocs: boolean;
  showClubDocs: boolean;
  currentClub: ClubRecord;
  /** The tools that are available to administrators. */
  adminOptions: ClubOption[];
}

/** The menu of the club's page. Closes with the chosen option. */
export const clubOptionsMenu: ModalLoader<{ menu: Signal<ClubMenu> }, ClubOption> = () =>
  import('./components/club-options-menu.component').then((m) => m.ClubOptionsMenuComponent);
