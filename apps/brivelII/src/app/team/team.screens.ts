import type { Modal, StackPage } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

// What other areas may open here.

/** The fitness league: a team's, or without one the member's own activity. */
export const strivo = undefined as
  Modal<{ contact: CurrentUser; currentUser: CurrentUser; contactLabel?: ContactLabel }, void> | undefined;

/** The members of a team, with what each is there. Closes with the wish to add some. */
export const teamMembers: Modal<
  { contactLabel: ContactLabel; isManager: boolean; allContacts: Contact[] },
  'addMembers'
> = () => import('./pages/team-member-list.page').then((m) => m.TeamMemberListComponent);

// Pages that also stand on the club's stack, beside the dashboard.

export const teamPage: StackPage<{ contactLabel: ContactLabel; currentClub: ClubRecord }> = () =>
  import('./pages/team.page').then((m) => m.TeamPage);
export const teamsList: StackPage<{ currentClub: ClubRecord }> = () =>
  import('./pages/teams-list.page').then((m) => m.TeamsListComponent);
export const allTeams = undefined as StackPage<object> | undefined;
