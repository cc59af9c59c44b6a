import type { ModalLoader } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { ToolGroup } from './data/club-tools';

// What other areas may open here.

/** A short notice on top of the app and on the club's website. */
export const alertBannerSettings: ModalLoader<object, void> = () =>
  import('./pages/alert-banner-settings.page').then((m) => m.AlertBannerSettingsComponent);

/** Shows a new administrator around. */
export const adminWelcome: ModalLoader<{ groups: readonly ToolGroup[] }, 'chat' | 'start'> = () =>
  import('./pages/admin-welcome.page').then((m) => m.Brivel2WelcomeComponent);

/** What sections, teams and groups are for. */
export const structureExplained: ModalLoader<object, void> = () =>
  import('./pages/structure-explained.page').then((m) => m.StructureExplainedComponent);

/** A new team or group, over the page that needs one. Only for who sets up the club. */
export const createTeam: ModalLoader<{ contactLabelId: string; createTeamModal: boolean }, void> = () =>
  import('./pages/edit-team-detail.page').then((m) => m.EditTeamDetailPage);

/** Who helps an administrator. */
export const manageClubOptions: ModalLoader<object, 'admins' | 'support'> = () =>
  import('./pages/manage-club-options.page').then((m) => m.ManageClubOptionsComponent);

/** What a member is in the club, and may do there. */
export const editClubRoles: ModalLoader<{ contact: Contact }, Contact> = () =>
  import('./pages/edit-club-roles.page').then((m) => m.EditClubRolesPage);

/** Moves members from one team to another. Closes with how many it has changed. */
export const teamMigration: ModalLoader<
  { members: readonly Contact[]; currentClub: ClubRecord; contactLabels: readonly ContactLabel[] },
  { changes: number }
> = () => import('./pages/team-migration.page').then((m) => m.TeamMigrationComponent);
