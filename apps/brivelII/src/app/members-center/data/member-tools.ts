import type { Injector } from '@angular/core';
import type { MembersCenterAction, RightBarMessage } from '@app/shared/data/pane-messages';
import { isWaiting, wasInactiveFromStart } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { hasTwoDigitBirthYear } from './birth-years.service';
import { isListedByDefault } from './members-in-scope';
import type { MembersTableService } from './members-table.service';

/** A tool for the table of all members. */
export interface MemberTool {
  action:
    | MembersCenterAction
    | Extract<RightBarMessage['action'], 'sendNotifications' | 'reviewFamily' | 'emailRegForm'>;
  /** The group in the menu of tools. Tools without one can only be started on a member's page. */
  group?: 'main' | 'season' | 'general';
  icon: string;
  /** The tool can be used before the members are loaded. */
  worksWithoutMembers?: true;
  /**
   * Starts the tool. It opens a modal, or uses `table.openToolPage()` to open a page beside the table for the selected
   * members. `contact` is set if it was started on a member's page. Tools without this function aren't offered.
   */
  run?: (table: MembersTableService, app: Injector, contact?: Contact) => unknown;
}

/**
 * All tools, in the order of the menu. A new one needs an entry here, a text `membersCenter.tools.<action>` in both
 * languages, its action in `pane-messages.ts` and its icon in `member-tool-icons.ts`.
 */
export const memberTools: MemberTool[] = [
  {
    action: 'addMember',
    group: 'main',
    icon: 'person-add-outline',
    worksWithoutMembers: true,
    run: async (table, app) => {
      const { AddContactService } = await import('@app/contacts/data/add-contact.service');
      const noSelectedTeam = undefined;
      const addedIds: number[] = [];
      const showInTable = ({ userAccountId }: Contact) => {
        addedIds.push(userAccountId);
        table.keepInTable([userAccountId]);
      };
      await app.get(AddContactService).showOptions(noSelectedTeam, showInTable);
      if (addedIds.length) {
        await explainInactiveMembers(table, app);
      }
    },
  },
  {
    action: 'sendNotifications',
    group: 'main',
    icon: 'megaphone-outline',
    run: async (table) => {
      const { broadcastPane } = await import('@app/chats/chats.screens');
      const areMembersWithoutEmailsFirst = table.sortKey() === 'brivelmail';
      const isNobodySelected = !table.selectedIds().size;
      if (areMembersWithoutEmailsFirst && isNobodySelected) {
        table.selectMembersWithoutEmails();
      }
      await table.openToolPage(broadcastPane, {
        sendType: 'broadcast',
        showChoice: true,
        isModal: false,
        adminSource: 'membersCenter',
      });
    },
  },
  {
    action: 'downloadViewMC',
    group: 'main',
    icon: 'download-outline',
    run: async (table, app) => {
      const [{ ModalService, sidePanel }, { downloadWizard }] = await Promise.all([
        import('@app/shared/modal.service'),
        import('../members-center.screens'),
      ]);
      await app.get(ModalService).open(
        downloadWizard,
        {
          viewMembers: table.viewMembers() ?? [],
          columns: table.columns(),
          allMembers: table.allMembers() ?? [],
        },
        { ...sidePanel, backdropDismiss: false },
      );
    },
  },
  {
    action: 'pcMatch',
    group: 'main',
    icon: 'git-compare-outline',
    run: async (table, app) => {
      const { ImportMembersService } = await import('./import-members.service');
      const members = table.membersInAllSections() ?? [];
      const hasChanged = await app.get(ImportMembersService).importPlayCricketIds(members);
      if (hasChanged) {
        await table.reloadMembers();
      }
    },
  },
  {
    action: 'ehUpload',
    group: 'main',
    icon: 'cloud-upload-outline',
    run: (_table, app) => openRegistrationUpload(app, 'englandHockey'),
  },
  {
    action: 'ngbUpload',
    group: 'main',
    icon: 'cloud-upload-outline',
    run: (_table, app) => openRegistrationUpload(app, 'other'),
  },

  {
    action: 'squadAllocator',
    group: 'season',
    icon: 'people-outline',
    run: async (table) => {
      const { squadAllocator } = await import('../members-center.screens');
      await table.openToolPage(squadAllocator, {});
    },
  },
  {
    action: 'squadDeAllocator',
    group: 'season',
    icon: 'person-remove-outline',
    run: async (table) => {
      const { squadDeAllocator } = await import('../members-center.screens');
      await table.openToolPage(squadDeAllocator, {});
    },
  },
  {
    action: 'teamMigration',
    group: 'season',
    icon: 'shuffle-outline',
    run: async (table, app) => {
      const [{ ModalService }, { teamMigration }] = await Promise.all([
        import('@app/shared/modal.service'),
        import('@app/manage-club/manage-club.screens'),
      ]);
      const inputs = {
        members: table.membersInAllSections() ?? [],
        currentClub: table.currentClub(),
        contactLabels: table.contactLabels(),
      };
      const look = { cssClass: 'migrationModal', backdropDismiss: false };
      const result = await app.get(ModalService).open(teamMigration, inputs, look);
      if (result?.changes) {
        await table.reloadMembers();
      }
    },
  },
  {
    action: 'sendSeasonOptIn',
    group: 'season',
    icon: 'checkbox-outline',
    run: (table) => selectRecipientsAndOpenEmail(table, 'seasonOptIn'),
  },
  {
    action: 'editShirtNumbers',
    group: 'season',
    icon: 'shirt-outline',
    run: (table) => table.isShirtEditRequested.set(true),
  },

  {
    action: 'reviewGuardianTeams',
    group: 'general',
    icon: 'people-circle-outline',
    run: async (table, app) => {
      const [{ ModalService }, { guardianReview }] = await Promise.all([
        import('@app/shared/modal.service'),
        import('../members-center.screens'),
      ]);
      await app.get(ModalService).open(
        guardianReview,
        {
          members: table.allMembers() ?? [],
          currentClub: table.currentClub(),
          contactLabels: table.contactLabels(),
        },
        { cssClass: 'modal-fullscreen-center' },
      );
    },
  },
  {
    action: 'chaseRegForms',
    group: 'general',
    icon: 'clipboard-outline',
    run: async (table, app) => {
      const { ChaseFormsService } = await import('./chase-forms.service');
      await app.get(ChaseFormsService).chaseRegForms(table);
    },
  },
  {
    action: 'importContacts',
    group: 'general',
    icon: 'document-attach-outline',
    worksWithoutMembers: true,
    run: async (table, app) => {
      const { ImportMembersService } = await import('./import-members.service');
      const hasNewMembers = await app.get(ImportMembersService).importContacts();
      if (hasNewMembers) {
        await table.reloadMembers();
        await explainInactiveMembers(table, app);
      }
    },
  },
  {
    action: 'sendInvites',
    group: 'general',
    icon: 'mail-open-outline',
    run: (table) => selectRecipientsAndOpenEmail(table, 'invitation'),
  },
  {
    action: 'membershipNumbers',
    group: 'general',
    icon: 'keypad-outline',
    run: async (table, app) => {
      const { ImportMembersService } = await import('./import-members.service');
      const members = table.membersInAllSections() ?? [];
      const hasChanged = await app.get(ImportMembersService).importMembershipNumbers(members);
      if (hasChanged) {
        await table.reloadMembers();
      }
    },
  },
  {
    action: 'fixDobs',
    group: 'general',
    icon: 'calendar-outline',
    run: async (table, app) => {
      const { BirthYearsService } = await import('./birth-years.service');
      await app.get(BirthYearsService).fixDobs(table);
    },
  },

  {
    action: 'reviewFamily',
    icon: 'people-outline',
    run: async (table, app, contact) => {
      if (contact) {
        await openFamilyLinks(table, app, contact);
      }
    },
  },
  {
    action: 'emailRegForm',
    icon: 'mail-outline',
    run: async (_table, app, contact) => {
      const { RegistrationLinksService } = await import('./registration-links.service');
      if (contact) {
        await app.get(RegistrationLinksService).askAndShareLink(contact);
      }
    },
  },
];

/** In some clubs, new members are inactive, and the table doesn't list them. This says where to find them. */
async function explainInactiveMembers(table: MembersTableService, app: Injector): Promise<void> {
  const startAsInactive = !!table.currentClub().registrationSettings?.newMembersInactive;
  if (!startAsInactive) return;

  const { AlertsService } = await import('@app/platform/data/alerts.service');
  await app.get(AlertsService).showMessage('membersCenter.inactive', 'membersCenter.inactiveText');
}

/**
 * Selects the members who should get the email, and opens the page for writing it. The person can still change the
 * selection.
 */
async function selectRecipientsAndOpenEmail(table: MembersTableService, email: 'seasonOptIn' | 'invitation') {
  const { inviteEmail } = await import('../members-center.screens');
  const isSeasonOptIn = email === 'seasonOptIn';
  const seasonId = table.currentClub().requireOptInSeasonId;
  const hasNotAnswered = ({ address }: Contact) =>
    address.requireOptInSeasonId !== seasonId && address.optedOutSeasonId !== seasonId;
  const hasNeverOpenedClub = ({ address }: Contact) => address.contactAccount;
  const members = table.viewMembers() ?? [];
  table.selectOnly(
    isSeasonOptIn
      ? members.filter(hasNotAnswered)
      : [...members, ...findUnlistedNewMembers(table)].filter(hasNeverOpenedClub),
  );
  await table.openToolPage(inviteEmail, {
    isSeasonOptIn,
    currentClub: table.currentClub(),
    currentUser: table.currentUser(),
  });
}

/**
 * In some clubs, the members who were imported are inactive until they log in, so the table doesn't list them. They
 * need an invitation, too, unless the person has searched for certain members.
 */
function findUnlistedNewMembers(table: MembersTableService): Contact[] {
  const isSearching = table.searchList().length > 0 || table.searchText().trim() !== '';
  if (isSearching) return [];

  return (table.membersInSections() ?? []).filter(
    (member) =>
      !isWaiting(member) &&
      !isListedByDefault(member, table.currentClub()) &&
      wasInactiveFromStart(member.address),
  );
}

async function openFamilyLinks(table: MembersTableService, app: Injector, { userAccountId }: Contact) {
  const [{ ModalService }, { familyLinks }] = await Promise.all([
    import('@app/shared/modal.service'),
    import('../members-center.screens'),
  ]);
  await app.get(ModalService).open(
    familyLinks,
    {
      userAccountId,
      currentClub: table.currentClub(),
      // This includes members without a team, because they may be parents.
      members: table.allMembers() ?? [],
      contactLabels: table.contactLabels(),
    },
    { cssClass: 'modal-fullscreen-center', hasPageStack: true },
  );
}

/** Opens the upload of the members' registrations with the governing body, and then loads the members again. */
async function openRegistrationUpload(app: Injector, governingBody: 'englandHockey' | 'other') {
  const [{ ModalService, sidePanel }, { ngbUpload }, { PaymentCenterService }] = await Promise.all([
    import('@app/shared/modal.service'),
    import('@app/check-in/check-in.screens'),
    import('@app/payments/invoices/data/payment-center.service'),
  ]);
  const inputs = { notEH: governingBody !== 'englandHockey' };
  const hasChanged = await app.get(ModalService).open(ngbUpload, inputs, sidePanel);
  if (hasChanged) {
    await app.get(PaymentCenterService).loadMembers();
  }
}

/** The server allows these tools only to administrators of the whole club. */
const isAdministrator = ({ rights }: MembersTableService) => rights().clubAdmin;

/** Conditions for tools that only some clubs need, or that people who only manage a section can't use. */
const toolConditions: Partial<Record<MemberTool['action'], (table: MembersTableService) => boolean>> = {
  pcMatch: (table) => isAdministrator(table) && table.governingBodies().cricket,
  membershipNumbers: isAdministrator,
  ehUpload: ({ governingBodies }) => governingBodies().hockey,
  ngbUpload: ({ governingBodies }) => !governingBodies().hockey && !governingBodies().cricket,
  sendSeasonOptIn: (table) => isAdministrator(table) && table.optInSeasonId() > 0,
  chaseRegForms: isAdministrator,
  reviewGuardianTeams: isAdministrator,
  sendInvites: (table) =>
    isAdministrator(table) && !!table.allMembers()?.some(({ address }) => address.contactAccount),
  fixDobs: ({ viewMembers }) => !!viewMembers()?.some(hasTwoDigitBirthYear),
};

export function availableToolsFor(table: MembersTableService): MemberTool[] {
  return memberTools.filter(({ action, group, run }) => {
    const isInMenu = !!group && !!run;
    const isUsefulFor = toolConditions[action];
    return isInMenu && (!isUsefulFor || isUsefulFor(table));
  });
}
