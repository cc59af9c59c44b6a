import type { ToolGroup } from '@app/home/data/club-tools';
import type { ModalLoader } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';

// The modals of this area that other areas can open.

/** Edits a short notice at the top of the app and on the club's website. */
export const alertBannerSettings: ModalLoader<object, void> = () =>
  import('./pages/alert-banner-settings.page').then((m) => m.AlertBannerSettingsComponent);

/** Introduces a new administrator to the tools. */
export const adminWelcome: ModalLoader<{ groups: readonly ToolGroup[] }, 'chat' | 'start'> = () =>
  import('./pages/admin-welcome.page').then((m) => m.Brivel2WelcomeComponent);

/** Explains sections, teams and groups. */
export const structureExplained: ModalLoader<object, void> = () =>
  import('./pages/structure-explained.page').then((m) => m.StructureExplainedComponent);

/** Creates a team or group, for a page that needs one. Only people who can set up the club may open it. */
export const createTeam: ModalLoader<{ contactLabelId: string; createTeamModal: boolean }, void> = () =>
  import('./pages/edit-team-detail.page').then((m) => m.EditTeamDetailPage);

/** Asks whether an administrator needs the club's other administrators or the support. */
export const manageClubOptions: ModalLoader<object, 'admins' | 'support'> = () =>
  import('./pages/manage-club-options.page').then((m) => m.ManageClubOptionsComponent);

/** Edits a member's role and rights in the club. */
export const editClubRoles: ModalLoader<{ contact: Contact }, Contact> = () =>
  import('./pages/edit-club-roles.page').then((m) => m.EditClubRolesPage);

/** Moves members from one team to another. Closes with the number of changes. */
export const teamMigration: ModalLoader<
  { members: readonly Contact[]; currentClub: ClubRecord; contactLabels: readonly ContactLabel[] },
  { changes: number }
> = () => import('./pages/team-migration.page').then((m) => m.TeamMigrationComponent);
