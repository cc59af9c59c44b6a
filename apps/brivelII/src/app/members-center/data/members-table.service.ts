import { computed, DestroyRef, effect, inject, Service, signal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { governingBodies } from '@app/contacts/data/governing-bodies';
import {
  membersCenterColumns,
  type TableColumn,
  type TableColumns,
  withStoredVisibility,
} from '@app/payments/invoices/data/centre-columns';
import { createTableMember, type TableMember } from '@app/payments/invoices/data/centre-member';
import {
  DECLINED_TAG,
  hasTag,
  isListTag,
  searchesForSignedForms,
  searchMembers,
  sortKeywordsFirst,
  WAITING_TAG,
} from '@app/payments/invoices/data/member-search';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { toSearchText } from '@app/payments/invoices/data/row-search';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { ToastService } from '@app/platform/data/toast.service';
import { SignedFormsService } from '@app/registration/data/signed-forms.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import type { PageLoader } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import {
  fullName,
  hasStoppedEmails,
  isDeletedMember,
  isLive,
  labelsById,
  withDescendantLabels,
} from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { type MemberSort, sortMembers } from './member-order';
import { availableToolsFor } from './member-tools';
import { hasIndependentRole, isListedByDefault, membersInScope, type MembersScope } from './members-in-scope';

const TABLE_NAME = 'membersCenter';

/**
 * The data of the table of all members: which members it shows, the contents of their rows, and which members are
 * selected. The table's tools use this service, too.
 */
@Service({ autoProvided: false })
export class MembersTableService {
  private readonly access = inject(RightsService);
  readonly rights = this.access.rights;
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly centre = inject(PaymentCenterService);
  private readonly forms = inject(SignedFormsService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly products = inject(ClubProductsService);
  private readonly toasts = inject(ToastService);
  readonly pane = inject(RightPaneService);

  readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  private readonly allLabels = toSignal(inject(ContactLabelService).currentContactLabels);
  /** The teams, groups and sections of this season. */
  readonly contactLabels = computed(() => (this.allLabels() ?? []).filter(isLive));
  readonly contactLabelsById = computed(() => labelsById(this.contactLabels()));

  private readonly loadedSections = toSignal(this.centre.getCurrentClubSection());
  /** The selected sections. If it is empty, the whole club is shown. */
  readonly currentSections = computed(() => this.loadedSections() ?? []);
  /** The sections that the person manages. Undefined until they are loaded. */
  readonly managedSections = signal<ContactLabel[] | undefined>(undefined);

  readonly canChooseSections = computed(() => {
    const visibleLabels = this.rights().clubAdmin ? this.contactLabels() : (this.managedSections() ?? []);
    const sections = visibleLabels.filter(({ displayAddressBook }) => displayAddressBook);
    return sections.length > 1;
  });

  /** All members of the club, including those who have left. Undefined until they are loaded. */
  readonly allMembers = toSignal(this.centre.getMembers());
  /** True if the members couldn't be loaded. */
  readonly hasFailed = computed(() => !this.allMembers() && this.centre.membersFailed());
  readonly membersById = computed(
    () => new Map((this.allMembers() ?? []).map((member) => [member.userAccountId, member])),
  );
  /** The ids of people who have joined since the page was opened. They are shown in every section. */
  private readonly newMemberIds = signal<ReadonlySet<number>>(new Set());

  private readonly scope = computed<MembersScope | undefined>(() => {
    const labels = this.contactLabelsById();
    const managedSections = this.managedSections();
    if (!this.allLabels() || !managedSections) return undefined;

    const idsWithDescendants = (sections: readonly ContactLabel[]) => {
      const sectionIds = sections.map(({ contactLabelId }) => contactLabelId);
      return withDescendantLabels(sectionIds, labels);
    };
    return {
      labels,
      addressBookId: this.currentClub().addressBookId,
      sectionIds: idsWithDescendants(this.currentSections()),
      excludedIds: idsWithDescendants(this.centre.regExclusionGroups),
      managedIds: this.rights().clubAdmin ? undefined : idsWithDescendants(managedSections),
    };
  });
  /** The members of the selected sections, and their guardians. */
  readonly membersInSections = computed<Contact[] | undefined>(() => {
    const allMembers = this.allMembers();
    const scope = this.scope();
    if (!allMembers || !scope) return undefined;

    const members = membersInScope(allMembers, scope);
    const newMemberIds = this.newMemberIds();
    if (!newMemberIds.size) return members;

    const listedIds = new Set(members.map(({ userAccountId }) => userAccountId));
    const missingNewMembers = allMembers.filter((member) => {
      const isNew = newMemberIds.has(member.userAccountId);
      return isNew && !listedIds.has(member.userAccountId) && !isDeletedMember(member);
    });
    return [...members, ...missingNewMembers];
  });
  /** The members of all sections that the person can see. */
  readonly membersInAllSections = computed(() => {
    const allMembers = this.allMembers();
    const scope = this.scope();
    if (!allMembers || !scope) return undefined;
    return membersInScope(allMembers, { ...scope, sectionIds: new Set(), excludedIds: undefined });
  });
  /**
   * All members with a role in this season, and their guardians. Phones show these members, because no sections can be
   * selected there.
   */
  readonly membersWithRole = computed(() => {
    const { addressBookId } = this.currentClub();
    const allMembers = this.allMembers();
    if (!this.allLabels() || !allMembers) return undefined;
    return membersInScope(allMembers, {
      labels: this.contactLabelsById(),
      addressBookId,
      sectionIds: new Set(),
    });
  });
  /** Whether the table includes people who are in the club only as guardians. */
  readonly showsGuardians = signal(true);

  readonly sortKey = signal<MemberSort>('lastNameFirstName');
  readonly sortDirection = signal<1 | -1>(1);
  readonly searchList = signal<string[]>([]);
  readonly searchText = signal('');
  /** The ids of members who have signed the registration form. Undefined until they are loaded. */
  readonly signedMemberIds = signal<ReadonlySet<number> | undefined>(undefined);

  private signedFormsRequest?: ReturnType<SignedFormsService['loadSignedMemberIds']>;
  /**
   * True if the signed forms couldn't be loaded. They aren't requested again until the person reloads the members or
   * changes the search.
   */
  private readonly hasFormsError = signal(false);
  private readonly searchesForSignedForms = computed(() =>
    searchesForSignedForms([...this.searchList(), this.searchText()]),
  );
  /**
   * Why a search for signed forms isn't possible: they couldn't be loaded ("untold"), or the person may not see them
   * ("unseen"). The table is then empty. Otherwise, somebody could send a reminder to all members instead of only those
   * who haven't signed.
   */
  readonly signedFormsProblem = computed<'untold' | 'unseen' | undefined>(() => {
    if (!this.searchesForSignedForms() || this.signedMemberIds()) return undefined;
    if (!this.rights().clubAdmin) return 'unseen';
    return this.hasFormsError() ? 'untold' : undefined;
  });

  /** The members whom the search filters. With the tag "Waiting", these are the people who wait to be accepted. */
  private readonly searchableMembers = computed<Contact[] | undefined>(() => {
    const members = this.membersInSections();
    const scope = this.scope();
    const club = this.currentClub();
    const tags = this.searchList();
    if (!members || !scope) return undefined;

    if (hasTag(tags, WAITING_TAG)) {
      const showsDeclined = hasTag(tags, DECLINED_TAG);
      const isDeclined = ({ address }: Contact) => !!address.waitingData?.declinedById;
      return (this.allMembers() ?? []).filter((member) => {
        const isWaitingOrInactive = !isDeletedMember(member) && !isListedByDefault(member, club);
        return isWaitingOrInactive && (showsDeclined || !isDeclined(member));
      });
    }

    const listedMembers = members.filter((member) => isListedByDefault(member, club));
    if (this.showsGuardians()) return listedMembers;
    return listedMembers.filter((member) => hasIndependentRole(member, scope));
  });
  readonly hasSearchableMembers = computed(() => !!this.searchableMembers()?.length);
  private readonly sortedMembers = computed(() => {
    const members = this.searchableMembers();
    return members && sortMembers(members, this.sortKey(), this.sortDirection());
  });
  /** The members in the table. Undefined while they are loaded. */
  readonly viewMembers = computed(() => {
    const members = this.sortedMembers();
    const tags = this.searchList();
    const searchText = this.searchText();
    const isSearching = tags.length > 0 || searchText.trim() !== '';
    if (!members?.length || !isSearching) return members;

    const needsSignedForms = this.searchesForSignedForms() && !this.signedMemberIds();
    if (needsSignedForms) return this.signedFormsProblem() ? [] : undefined;

    return searchMembers(members, [...tags, searchText], {
      labels: this.contactLabelsById(),
      addressBookId: this.currentClub().addressBookId,
      seasonId: this.optInSeasonId(),
      signedIds: this.signedMemberIds(),
      searchTextOf: this.searchTextOf(),
    });
  });

  /** The id of the season for which members have to confirm that they stay, or 0 if there is none. */
  readonly optInSeasonId = computed(() => Math.max(0, this.currentClub().requireOptInSeasonId ?? 0));
  /** A function that calculates the contents of a member's row. It is only called for visible rows. */
  readonly tableMemberOf = computed(() => {
    const { addressBookId } = this.currentClub();
    const membersById = this.membersById();
    const findMember = (id: number) => membersById.get(id);
    const formatTeams = this.contactUtils.createTeamsFormatter(this.contactLabels(), addressBookId);
    const cachedRows = new WeakMap<Contact, TableMember>();
    return (member: Contact) => {
      const cachedRow = cachedRows.get(member);
      if (cachedRow) return cachedRow;

      const row = createTableMember(member, addressBookId, findMember, formatTeams);
      cachedRows.set(member, row);
      return row;
    };
  });
  /** A function that returns the text of a member's row, in the form in which it is searched. */
  private readonly searchTextOf = computed(() => {
    const labels = this.contactLabelsById();
    const membersById = this.membersById();
    const { addressBookId } = this.currentClub();
    const cachedTexts = new WeakMap<Contact, string>();
    return (member: Contact) => {
      const cachedText = cachedTexts.get(member);
      if (cachedText !== undefined) return cachedText;

      const text = toSearchText(memberSearchText(member, labels, membersById, addressBookId));
      cachedTexts.set(member, text);
      return text;
    };
  });

  /** The governing bodies that need data about the club's members. */
  readonly governingBodies = computed(() => governingBodies(this.currentClub(), this.currentUser()));
  /** The tools that this person can use in this club. */
  readonly availableTools = computed(() => availableToolsFor(this));

  readonly columns = signal<TableColumns>(membersCenterColumns());
  readonly selectedIds = signal<ReadonlySet<number>>(new Set());
  readonly selectedUsers = computed(() => {
    const selectedIds = this.selectedIds();
    if (!selectedIds.size) return [];
    return (this.allMembers() ?? []).filter(
      ({ userAccountId }) => selectedIds.has(userAccountId) && this.selectableIds().has(userAccountId),
    );
  });
  private readonly selectableIds = computed(() => {
    const members = [...(this.membersInSections() ?? []), ...(this.searchableMembers() ?? [])];
    return new Set(members.map(({ userAccountId }) => userAccountId));
  });
  /** How many selected members the search hides. */
  readonly hiddenSelectionCount = computed(() => {
    const visibleIds = new Set(this.viewMembers()?.map(({ userAccountId }) => userAccountId));
    return this.selectedUsers().filter(({ userAccountId }) => !visibleIds.has(userAccountId)).length;
  });
  /** The id of the member whose page is open beside the table, or 0. */
  readonly openMemberId = signal(0);
  /** A tool sets this to true to start editing shirt numbers or positions in the table. */
  readonly isShirtEditRequested = signal(false);
  /** True while the pane shows a page for the selected members. A tap on a row then doesn't open the member. */
  readonly isToolPageOpen = signal(false);

  constructor() {
    effect(() => this.products.setSelectedUsers(this.selectedUsers()));
    inject(DestroyRef).onDestroy(() => this.products.setSelectedUsers([]));
    effect(() => {
      if (this.needsSignedForms()) {
        untracked(() => void this.loadSignedForms());
      }
    });
    const isLoaded = computed(() => !!this.allMembers());
    effect(() => {
      // Each change of the sections is recorded, too.
      this.currentSections();
      if (isLoaded()) {
        untracked(() => this.userActions.record('viewedMembersCenterDesktop'));
      }
    });
  }

  /** Whether the table or the search shows who has signed the form, and this isn't loaded yet. */
  private needsSignedForms(): boolean {
    const isColumnVisible = !!this.columns()['reFormComplete']?.visible;
    const isShown = isColumnVisible || this.searchesForSignedForms();
    // Only administrators can see who has signed the form.
    const isAllowed = this.rights().clubAdmin;
    const isTableEmpty = !this.searchableMembers()?.length;
    const isLoaded = !!this.signedMemberIds() || this.hasFormsError();
    return isShown && isAllowed && !isTableEmpty && !isLoaded;
  }

  /**
   * Prepares the table for the current club. Administrators see all members. Everybody else chooses among the sections
   * that they manage.
   */
  async prepareForClub(): Promise<void> {
    const club = this.currentClub();
    const registrationColumn = this.registrationColumn();
    const isAdministrator = await this.access.hasAnyRight('clubAdmin');
    const columns = this.columnsForClub(club, registrationColumn, isAdministrator);
    const storedColumns = await this.centre.getStoredColumns(TABLE_NAME, club);
    this.columns.set(withStoredVisibility(columns, storedColumns));
    // Administrators see all sections. `getLabelsIManage()` would wait for the first section, and a new club may have
    // none.
    if (isAdministrator) {
      this.managedSections.set([]);
      return;
    }

    // This includes teams, because in a new club a coach's team may not belong to any section.
    const managedLabels = await this.centre.getLabelsIManage();
    this.managedSections.set(managedLabels);
    if (this.currentSections().length) {
      void this.toasts.presentToast('membersCenter.limited');
    } else {
      await this.chooseSections();
    }
  }

  /** The column that shows whether members are registered with the governing body of the club's sport. */
  private registrationColumn(): string {
    const { hockey, cricket } = this.governingBodies();
    if (hockey) return 'ehCovid';
    return cricket ? 'pcMatch' : 'ngbReg';
  }

  private columnsForClub(
    club: ClubRecord,
    registrationColumn: string,
    isAdministrator: boolean,
  ): TableColumns {
    const columns = { ...this.columns() };
    const changeColumn = (key: string, changes: Partial<TableColumn>) => {
      const column = columns[key];
      if (column) {
        columns[key] = { ...column, ...changes };
      }
    };
    // Only administrators can see who has signed the form.
    if (!isAdministrator) {
      changeColumn('reFormComplete', { optional: false, visible: false });
    }
    const isVisibleAtFirst = registrationColumn !== 'ngbReg';
    changeColumn(registrationColumn, { optional: true, visible: isVisibleAtFirst });
    if (Environment.joinedColumnClubs.includes(club.club)) {
      changeColumn('joined', { visible: true });
      changeColumn('created', { visible: true });
    }
    return columns;
  }

  /** Asks which sections to show. People who manage only some sections can choose only these. */
  async chooseSections(): Promise<void> {
    await this.centre.clubSectionMenu();
    if (!this.rights().clubAdmin) {
      void this.toasts.presentToast('membersCenter.limited');
    }
  }

  /** Switches between the members and the people who wait to be accepted. */
  toggleWaitingRoom(): void {
    const tags = this.searchList();
    const isWaitingRoom = hasTag(tags, WAITING_TAG);
    const otherTags = tags.filter((tag) => !isListTag(tag));
    this.setSearchTags(isWaitingRoom ? otherTags : [WAITING_TAG, ...otherTags]);
  }

  setSearchTags(tags: readonly string[]): void {
    this.hasFormsError.set(false);
    this.searchList.set(sortKeywordsFirst(tags));
  }

  /** Prepares the table for people who wait to be accepted. */
  startInWaitingRoom(): void {
    this.searchList.set([WAITING_TAG]);
    this.showsGuardians.set(false);
    const columns = { ...this.columns() };
    for (const key of ['joined', 'reFormComplete']) {
      const column = columns[key];
      if (column) {
        columns[key] = { ...column, visible: true };
      }
    }
    this.columns.set(columns);
  }

  setColumns(columns: TableColumns): void {
    this.columns.set(columns);
    void this.centre.setStoredColumns(TABLE_NAME, columns, this.currentClub());
  }

  /** Sorts the table by a column. If it is already sorted by this column, the direction changes. */
  sortBy(sortKey: MemberSort): void {
    if (this.sortKey() === sortKey) {
      this.sortDirection.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.sortKey.set(sortKey);
  }

  selectOnly(members: readonly Pick<Contact, 'userAccountId'>[]): void {
    this.selectedIds.set(new Set(members.map(({ userAccountId }) => userAccountId)));
  }

  /**
   * Opens a page in the pane that uses the selected members. Until it calls its `callBack` or is closed, a tap on a row
   * doesn't open the member.
   */
  async openToolPage<Inputs extends object>(
    page: PageLoader<Inputs>,
    inputs: NoInfer<Omit<Inputs, 'callBack'>>,
  ): Promise<void> {
    const canOpen = await this.pane.canLeave();
    if (!canOpen) return;

    this.openMemberId.set(0);
    this.isToolPageOpen.set(true);
    const callBack = () => this.closeToolPage();
    await this.pane.openPage(page, { ...inputs, callBack } as unknown as Inputs);
  }

  /** Clears the selection when the page of a tool is closed. */
  closeToolPage(): void {
    this.isToolPageOpen.set(false);
    this.selectOnly([]);
  }

  /** Updates the table when a page in the pane was closed with its own button. */
  async handlePaneChange(): Promise<void> {
    const isPageClosed = await this.pane.isFirstPageOnly();
    if (!isPageClosed) return;

    this.pane.isOpen.set(false);
    this.openMemberId.set(0);
    if (this.isToolPageOpen()) {
      this.closeToolPage();
    }
  }

  /** Selects the members who don't want emails from the club, so that they can be contacted in another way. */
  selectMembersWithoutEmails(): void {
    const members = this.viewMembers() ?? [];
    this.selectOnly(members.filter(hasStoppedEmails));
  }

  async reloadMembers(): Promise<void> {
    this.hasFormsError.set(false);
    this.signedMemberIds.set(undefined);
    await this.centre.loadMembers();
  }

  /** Keeps people who have just joined or were accepted in the table, even if they have no team. */
  keepInTable(memberIds: number[]): void {
    if (memberIds.length) {
      this.newMemberIds.update((newMemberIds) => new Set([...newMemberIds, ...memberIds]));
    }
  }

  /**
   * Loads who has signed the registration form. If there is nothing to sign or the request fails, it shows the reason
   * and returns false.
   */
  async loadSignedForms(): Promise<boolean> {
    this.signedFormsRequest ??= this.forms.loadSignedMemberIds();
    const signedIds = await this.signedFormsRequest;
    this.signedFormsRequest = undefined;
    const hasFailed = signedIds === undefined;
    this.hasFormsError.set(hasFailed);
    // The signed forms stay unknown. With an empty list, it would seem that nobody has signed.
    if (hasFailed) return false;

    const hasFormsToSign = signedIds !== false;
    this.signedMemberIds.set(hasFormsToSign ? signedIds : new Set());
    return hasFormsToSign;
  }

  /** Shows the column with signed forms. If they couldn't be loaded, it shows the reason and returns false. */
  async showSignedFormsColumn(): Promise<boolean> {
    const columns = this.columns();
    const column = columns['reFormComplete'];
    // The data is loaded first, so that the column isn't empty.
    const isLoaded = await this.loadSignedForms();
    if (!isLoaded) return false;

    if (column) {
      this.setColumns({ ...columns, reFormComplete: { ...column, visible: true } });
    }
    return true;
  }
}

/** The text of a member that is searched for words that aren't keywords. */
function memberSearchText(
  member: Contact,
  labels: ReadonlyMap<number, ContactLabel>,
  membersById: ReadonlyMap<number, Contact>,
  addressBookId: number,
): string {
  const { firstName, lastName, email, mobiles, address, occupation, userAccountId } = member;
  const relativeIds = [member.guardians, member.dependants].flatMap((relations) =>
    Object.keys(relations?.[addressBookId] ?? {}),
  );
  const relatives = relativeIds.flatMap((id) => membersById.get(Number(id)) ?? []);
  const texts = [
    fullName({ firstName, lastName }),
    // The last name may also come first, and some languages write both names as one word.
    `${lastName} ${firstName}`,
    `${lastName}${firstName}`,
    email,
    occupation,
    String(userAccountId),
    address.notes,
    ...mobiles.map(({ number }) => String(number)),
    ...teamTexts(member, labels),
    address.address1,
    address.address2,
    address.city,
    address.postCode,
    address.country,
    ...relatives.map(fullName),
  ];
  return texts.filter(Boolean).join('\n');
}

/** The names of a member's teams as in the table, such as "Under 12 (Guardian)". */
function teamTexts({ addressLabels }: Contact, labels: ReadonlyMap<number, ContactLabel>): string[] {
  return addressLabels.filter(isLive).flatMap((role) => {
    const label = labels.get(role.contactLabelId);
    if (!label) return [];

    const { isPlayer, name: roleName } = role.clubRole;
    const isOrdinaryMember = isPlayer || roleName === 'Member';
    return isOrdinaryMember ? label.name : `${label.name} (${roleName})`;
  });
}
