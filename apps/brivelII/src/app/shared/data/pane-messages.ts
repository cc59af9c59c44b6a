import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { MatchFilterEntry, SelectedInvitee, SelectionChangeSet } from './selection-changes';

/** From a page in the pane on the right to the table beside it. */
export type RightBarMessage =
  | { action: 'reviewFamily' | 'emailRegForm'; contact: Contact }
  | { action: 'clearSelection' | 'startEditSelection' }
  | { action: 'confirmInidividualChanges'; contact: Contact; selection: SelectionChangeSet }
  | { action: 'confirmMultipleChanges'; selections: { contact: Contact; selection: SelectionChangeSet }[] }
  | { action: 'unselect'; inviteUser: SelectedInvitee }
  | { action: 'applyFilter'; data: MatchFilterEntry[] }
  /** `millis` is the length of a period. */
  | { action: 'subTotals'; value: boolean; millis: number }
  | { action: 'manageColumns' | 'downloadView' | 'chaseUnpaid' }
  | { action: 'filterByProduct' | 'sendNotifications' | 'usefulSearches' }
  | { action: 'downloadWizard' | 'checkAutoPay' }
  | { action: MembersCenterAction }
  | { action: 'narrow'; by: MembershipFilter; value: boolean }
  | { action: 'assignMembership'; userAccountId: number }
  | { action: 'closeRight'; statement?: AutoPayStatement }
  | { action: 'openChatWith'; autoPayerId: number }
  | { action: 'resolved'; statement: AutoPayStatement };

/** What is begun beside the table of all members, for the members who are in it. */
export type MembersCenterAction =
  | 'addMember'
  | 'downloadViewMC'
  | 'squadAllocator'
  | 'squadDeAllocator'
  | 'teamMigration'
  | 'sendSeasonOptIn'
  | 'editShirtNumbers'
  | 'reviewGuardianTeams'
  | 'chaseRegForms'
  | 'importContacts'
  | 'sendInvites'
  | 'membershipNumbers'
  | 'ehUpload'
  | 'ngbUpload'
  | 'pcMatch'
  | 'fixDobs';

/** Whom the table of memberships shows besides those who play or help. */
export type MembershipFilter = 'showDeleted' | 'excludeManagers' | 'excludeGuardians';

/** From a table to the page in the pane beside it. */
export type MainWindowEvent =
  { action: 'subTotals'; value: boolean } | { action: 'narrow'; by: MembershipFilter; value: boolean };

/** From the table in which teams are picked to the page beside it. */
export type SelectionManagerMessage =
  | { action: 'selectionEnd' }
  | { action: 'matchesLoaded'; data: MatchFilterEntry[] }
  | { action: 'listUpdated'; selectedInviteUsers: SelectedInvitee[] }
  | {
      action: 'selectForEvent' | 'addToEvent' | 'makeAvailable';
      event: EventFixture;
      inviteUser?: EventUser;
    };
