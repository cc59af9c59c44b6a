import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { ChosenStats } from './data/season-stats';

// These modals and pages can also be opened by other areas.

/** The fitness league of a team. Without a team, it shows the member's own activity. */
export const strivo: ModalLoader<
  { contact: CurrentUser; currentUser: CurrentUser; contactLabel?: ContactLabel; startOfWeek?: number },
  void
> = () => import('./pages/strivo-base.page').then((m) => m.StrivoBaseModalComponent);

/**
 * Explains the fitness league. Closes with "connect" if the person wants to take part, and with "start" if they want to
 * start a league for the team.
 */
export const strivoIntro: ModalLoader<
  { display: 'Player' | 'Manager'; contactLabel: ContactLabel | undefined },
  'connect' | 'start'
> = () => import('./pages/strivo-intro.page').then((m) => m.StrivoIntroComponent);

/** The members of a team with their roles. Closes with "addMembers" if the person wants to add some. */
export const teamMembers: ModalLoader<
  { contactLabel: ContactLabel; isManager: boolean; allContacts: Contact[] },
  'addMembers'
> = () => import('./pages/team-member-list.page').then((m) => m.TeamMemberListComponent);

/** A menu that shows the current season, lets the person change it, and downloads its figures. */
export const teamStatsOptions: ModalLoader<
  { seasonTitle: string; startDate: number; endDate: number; seasonCount: number; canDownload: boolean },
  'changeSeason' | 'download'
> = () => import('./pages/team-stats-options.page').then((m) => m.TeamStatsOptionsComponent);

/** The results of a team in a season, with the figures of its members. */
export const teamStats: ModalLoader<
  { contactLabel: ContactLabel; currentClub: ClubRecord; chosen?: ChosenStats },
  void
> = () => import('./pages/team-stats.page').then((m) => m.TeamStatsPage);

// On a wide screen, these pages can also open beside the club's dashboard.

export const teamPage: PageLoader<{ contactLabel?: ContactLabel; currentClub?: ClubRecord }> = () =>
  import('./pages/team.page').then((m) => m.TeamPage);
export const teamsList: PageLoader<{ currentClub?: ClubRecord }> = () =>
  import('./pages/teams-list.page').then((m) => m.TeamsListComponent);
export const attendanceReport: PageLoader<{ contactLabel?: ContactLabel }> = () =>
  import('./pages/attendance-report.page').then((m) => m.AttendanceReportComponent);
export const allTeams: PageLoader<object> = () =>
  import('./pages/all-teams.page').then((m) => m.AllTeamsPage);
