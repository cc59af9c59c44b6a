import type { CentreColumns } from '@app/payments/invoices/data/centre-columns';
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

// What other areas may open here.

/** Who waits to be let into the club. */
export const waitingRoom: PageLoader<{ inModal: boolean }> = () =>
  import('./pages/waiting-room.page').then((m) => m.WaitingRoomPage);

/** Ends a season of the club and begins the next. */
export const seasonArchive: ModalLoader<object, 'reload'> = () =>
  import('./pages/season-archive.page').then((m) => m.SeasonArchiveDialog);

/** Puts a spreadsheet of members together. With their invoices each of those has a line. */
export const downloadWizard: ModalLoader<
  {
    viewMembers: Contact[];
    viewMembershipInvoices?: { contact: Contact; invoices: Invoice[] }[];
    columns: CentreColumns;
    allMembers: Contact[];
    clubSeason?: ClubSeason;
  },
  void
> = () => import('./pages/download-wizard.page').then((m) => m.DownloadWizardComponent);

/** What stands beside the table of all members at first. */
export const membersCenterSide: PageLoader<object> = () =>
  import('./pages/members-center-side.page').then((m) => m.MembersCenterSidePage);

export type ToolChoice = MembersCenterAction | 'sendNotifications' | 'versions' | 'support';

/** What can be done from that table. */
export const memberToolsMenu: ModalLoader<
  { tools: readonly MemberTool[]; hasVersions: boolean },
  ToolChoice
> = () => import('./pages/member-tools.page').then((m) => m.MemberToolsPage);

export type SeasonOption = 'create' | 'edit' | 'editOptIn' | 'archive';

export const seasonOptions: ModalLoader<{ hasSeason: boolean }, SeasonOption> = () =>
  import('./pages/season-options.page').then((m) => m.SeasonOptionsPage);

/** Which versions of the app the members have. Closes with the ids of those who need a newer one. */
export const appVersionReport: ModalLoader<{ appVersionsReport: AppVersionsReport }, number[]> = () =>
  import('./pages/app-version-report.page').then((m) => m.AppVersionReportComponent);

/** Asks for a spreadsheet of new members, or of the numbers of those who are there. */
export const importFile: ModalLoader<{ memNumbers: boolean }, Sheet[]> = () =>
  import('./pages/import-file.page').then((m) => m.ImportFileComponent);

/** Adds all people of a sheet to the club, unless it was the wrong one. */
export const contactsImport: ModalLoader<
  { data: string[][]; nameRef: string; currentClub: ClubRecord; currentUser: CurrentUser },
  'complete' | 'otherFile'
> = () => import('./pages/contacts-import.page').then((m) => m.ContactsImportComponent);

/** Who answers for a member, and for whom they do. Open it with the look `stack`. */
export const familyLinks: ModalLoader<
  { userAccountId: number; currentClub: ClubRecord; members: Contact[]; contactLabels: ContactLabel[] },
  void
> = () => import('./pages/family-links.page').then((m) => m.FamilyLinksComponent);

export const familyLinkOptions: ModalLoader<object, 'editRelationshipType' | 'remove'> = () =>
  import('./pages/family-link-options.page').then((m) => m.FamilyLinkOptionsComponent);

/** Closes with the link to be saved. */
export const familyRelationEditor: ModalLoader<
  {
    dependant: Contact | undefined;
    guardian: Contact | undefined;
    relationship: Partial<UserRelation>;
    members: Contact[];
  },
  Request<'addUserRelation'>
> = () => import('./pages/family-relation-editor.page').then((m) => m.FamilyRelationEditorComponent);

/** Guardians who are not on the teams of their children, and children without one. */
export const guardianReview: ModalLoader<
  { members: Contact[]; currentClub: ClubRecord; contactLabels: ContactLabel[] },
  void
> = () => import('./pages/review-guardians.page').then((m) => m.ReviewGuardiansComponent);

/** Gives members the numbers that they have elsewhere. True when something has changed. */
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

type ForTicked = { callBack: (() => unknown) | undefined };

/** Beside the table of all members, for those who are ticked there. */
export const inviteEmail: PageLoader<
  ForTicked & { isSeasonOptIn: boolean; currentClub: ClubRecord; currentUser: CurrentUser }
> = () => import('./pages/invite-email.page').then((m) => m.InviteEmailComponent);

export const squadAllocator: PageLoader<ForTicked> = () =>
  import('./pages/squad-allocator.page').then((m) => m.SquadAllocatorComponent);

export const squadDeAllocator: PageLoader<ForTicked> = () =>
  import('./pages/squad-de-allocator.page').then((m) => m.SquadDeAllocatorComponent);
