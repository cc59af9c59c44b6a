import type { ModalLoader } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

// What other areas may open here.

/** Introduces a club that the person has just been added to. */
export const newClubPrompt: ModalLoader<{ club: ClubRecord }, void> = () =>
  import('./components/new-club-prompt.component').then((m) => m.NewClubPromptComponent);

/**
 * Asks for the consent to use Play-Cricket: a member for themselves with `isUser`, else an administrator for the club.
 * Closes with "yes" when the club agreed.
 */
export const playCricketOptIn: ModalLoader<
  { isUser: boolean; currentClub: ClubRecord; currentUser: CurrentUser },
  'yes'
> = () => import('./pages/play-cricket-opt-in.page').then((m) => m.PlayCricketOptInComponent);

/** Invites a member to shop for the club. */
export const rewardsPrompt: ModalLoader<{ isDroid: boolean }, { toRewards: true }> = () =>
  import('./pages/brivel-rewards.page').then((m) => m.BrivelRewardsModalComponent);

/** Switches on the reports that members write of matches. With `navId`, the id of a stack, the teams follow there. */
export const activateReports: ModalLoader<
  {
    currentClub: ClubRecord;
    currentUser: CurrentUser;
    myTeams: ContactLabel[];
    navId: string | undefined;
  },
  void
> = () => import('./pages/activate-reports.page').then((m) => m.ActivateReportsComponent);

/** The leagues and cups of the club. */
export const competitions: ModalLoader<{ currentUser: CurrentUser }, void> = () =>
  import('./pages/competitions.page').then((m) => m.CompetitionsManagerComponent);
