import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { MatchFilterEntry, SelectedInvitee, SelectionChangeSet } from './selection-changes';

/** A message from the page on the right to the table beside it. */
export type RightBarMessage =
  | { action: 'reviewFamily' | 'emailRegForm'; contact: Contact }
  | { action: 'clearSelection' | 'startEditSelection' }
  | { action: 'confirmInidividualChanges'; contact: Contact; selection: SelectionChangeSet }
  | { action: 'confirmMultipleChanges'; selections: { contact: Contact; selection: SelectionChangeSet }[] }
  | { action: 'unselect'; inviteUser: SelectedInvitee }
  | { action: 'applyFilter'; data: MatchFilterEntry[] }
  /** `millis` is the length of a period in milliseconds. */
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

/** Actions for the members in the table of all members. */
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

/** Filters for the table of memberships. By default, it shows players and helpers. */
export type MembershipFilter = 'showDeleted' | 'excludeManagers' | 'excludeGuardians';

/** A message from a table to the page beside it. */
export type MainWindowEvent =
  { action: 'subTotals'; value: boolean } | { action: 'narrow'; by: MembershipFilter; value: boolean };

/** A message from the table for selecting teams to the page beside it. */
export type SelectionManagerMessage =
  | { action: 'selectionEnd' }
  | { action: 'matchesLoaded'; data: MatchFilterEntry[] }
  | { action: 'listUpdated'; selectedInviteUsers: SelectedInvitee[] }
  | {
      action: 'selectForEvent' | 'addToEvent' | 'makeAvailable';
      event: EventFixture;
      inviteUser?: EventUser;
    };
