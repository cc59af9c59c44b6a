import type { TableColumns } from '@app/payments/invoices/data/centre-columns';
import type { Sheet } from '@app/shared/data/files/spreadsheets.service';
import type { MembersCenterAction } from '@app/shared/data/pane-messages';
import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { Contact, ContactLabel, UserRelation } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { Request } from '@common/wire/wire';
import type { AppVersionsReport } from './data/club-usage';
import type { MatchRow, PlayCricketPlayer } from './data/member-matching';
import type { MemberTool } from './data/member-tools';

// The pages of this area that other areas can open.

/** Lists the people who wait until the club accepts them. */
export const waitingRoom: PageLoader<{ inModal: boolean }> = () =>
  import('./pages/waiting-room.page').then((m) => m.WaitingRoomPage);

/** Archives a season of the club and starts the next one. */
export const seasonArchive: ModalLoader<object, 'reload'> = () =>
  import('./pages/season-archive.page').then((m) => m.SeasonArchiveDialog);

/** Creates a spreadsheet with a line for each member or, if `viewMembershipInvoices` is given, for each invoice. */
export const downloadWizard: ModalLoader<
  {
    viewMembers: Contact[];
    viewMembershipInvoices?: { contact: Contact; invoices: Invoice[] }[];
    columns: TableColumns;
    allMembers: Contact[];
    clubSeason?: ClubSeason;
  },
  void
> = () => import('./pages/download-wizard.page').then((m) => m.DownloadWizardComponent);

/** The first page in the pane beside the table of all members. */
export const membersCenterSide: PageLoader<object> = () =>
  import('./pages/members-center-side.page').then((m) => m.MembersCenterSidePage);

export type ToolChoice = MembersCenterAction | 'sendNotifications' | 'versions' | 'support';

/** The menu of tools for the table of all members. */
export const memberToolsMenu: ModalLoader<
  { tools: readonly MemberTool[]; hasVersions: boolean },
  ToolChoice
> = () => import('./pages/member-tools.page').then((m) => m.MemberToolsPage);

export type SeasonOption = 'create' | 'edit' | 'editOptIn' | 'archive';

export const seasonOptions: ModalLoader<{ hasSeason: boolean }, SeasonOption> = () =>
  import('./pages/season-options.page').then((m) => m.SeasonOptionsPage);

/** Shows which versions of the app the members have. Closes with the ids of those who need a newer one. */
export const appVersionReport: ModalLoader<{ appVersionsReport: AppVersionsReport }, number[]> = () =>
  import('./pages/app-version-report.page').then((m) => m.AppVersionReportComponent);

/** Asks for a spreadsheet, either with new members or with the membership numbers of existing ones. */
export const importFile: ModalLoader<{ memNumbers: boolean }, Sheet[]> = () =>
  import('./pages/import-file.page').then((m) => m.ImportFileComponent);

/** Adds the people in a spreadsheet to the club. Closes with "otherFile" if it was the wrong one. */
export const contactsImport: ModalLoader<
  { data: string[][]; nameRef: string; currentClub: ClubRecord; currentUser: CurrentUser },
  'complete' | 'otherFile'
> = () => import('./pages/contacts-import.page').then((m) => m.ContactsImportComponent);

/**
 * Shows a member's guardians and dependants. Open it with `hasPageStack`, because it opens relatives on the same stack.
 */
export const familyLinks: ModalLoader<
  { userAccountId: number; currentClub: ClubRecord; members: Contact[]; contactLabels: ContactLabel[] },
  void
> = () => import('./pages/family-links.page').then((m) => m.FamilyLinksComponent);

export const familyLinkOptions: ModalLoader<object, 'editRelationshipType' | 'remove'> = () =>
  import('./pages/family-link-options.page').then((m) => m.FamilyLinkOptionsComponent);

/** Creates or edits a family link. Closes with the link, which still has to be saved. */
export const familyRelationEditor: ModalLoader<
  {
    dependant: Contact | undefined;
    guardian: Contact | undefined;
    relationship: Partial<UserRelation>;
    members: Contact[];
  },
  Request<'addUserRelation'>
> = () => import('./pages/family-relation-editor.page').then((m) => m.FamilyRelationEditorComponent);

/** Finds guardians who aren't on the teams of their children, and children without a guardian. */
export const guardianReview: ModalLoader<
  { members: Contact[]; currentClub: ClubRecord; contactLabels: ContactLabel[] },
  void
> = () => import('./pages/review-guardians.page').then((m) => m.ReviewGuardiansComponent);

/** Assigns membership numbers, or those of Play-Cricket, to members. Closes with true if something has changed. */
export const memberMatching: ModalLoader<
  {
    members: readonly Contact[];
    playerData: string[][] | PlayCricketPlayer[];
    forMemNum: boolean;
    currentClub: ClubRecord;
    contactLabels: ContactLabel[];
  },
  boolean
> = () => import('./pages/pc-user-import.page').then((m) => m.PcUserImportComponent);

export const matchMemberPicker: ModalLoader<
  { matched: MatchRow; listMembers: Contact[]; teams: (member: Contact) => string },
  Contact
> = () => import('./pages/match-member-picker.page').then((m) => m.MatchMemberPickerComponent);

type SelectedMembersInputs = { callBack: (() => unknown) | undefined };

/** Sends an email to the selected members. This page opens beside the table of all members. */
export const inviteEmail: PageLoader<
  SelectedMembersInputs & { isSeasonOptIn: boolean; currentClub: ClubRecord; currentUser: CurrentUser }
> = () => import('./pages/invite-email.page').then((m) => m.InviteEmailComponent);

export const squadAllocator: PageLoader<SelectedMembersInputs> = () =>
  import('./pages/squad-allocator.page').then((m) => m.SquadAllocatorComponent);

export const squadDeAllocator: PageLoader<SelectedMembersInputs> = () =>
  import('./pages/squad-de-allocator.page').then((m) => m.SquadDeAllocatorComponent);
