import { computed, DestroyRef, effect, inject, Injectable, signal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { governingBodies } from '@app/contacts/data/governing-bodies';
import {
  membersCenterColumns,
  type TableColumns,
  withStoredVisibility,
} from '@app/payments/invoices/data/centre-columns';
import { createTableMember, type TableMember } from '@app/payments/invoices/data/centre-member';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { toSearchText } from '@app/payments/invoices/data/row-search';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import type { PageLoader } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { fullName, isDeletedMember, isLive, labelsById, withDescendantLabels } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { hasStoppedEmails, type MemberSort, sortMembers } from './member-order';
import {
  DECLINED_TAG,
  hasTag,
  searchesForSignedForms,
  searchMembers,
  sortKeywordsFirst,
  WAITING_TAG,
} from './member-search';
import { availableToolsFor } from './member-tools';
import { hasIndependentRole, isListedByDefault, membersInScope, type MembersScope } from './members-in-scope';
import { SignedFormsService } from './signed-forms.service';

const TABLE_NAME = 'membersCenter';

/**
 * The data of the table of all members: which members it shows, the contents of their rows, and which members are
 * selected. The table's tools use this service, too.
 */
@Injectable()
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
    const own = this.rights().clubAdmin ? this.contactLabels() : (this.managedSections() ?? []);
    return own.filter(({ displayAddressBook }) => displayAddressBook).length > 1;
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
    const [labels, managed] = [this.contactLabelsById(), this.managedSections()];
    if (!this.allLabels() || !managed) return undefined;
    const below = (sections: readonly ContactLabel[]) =>
      withDescendantLabels(
        sections.map(({ contactLabelId }) => contactLabelId),
        labels,
      );
    return {
      labels,
      addressBookId: this.currentClub().addressBookId,
      sectionIds: below(this.currentSections()),
      excludedIds: below(this.centre.regExclusionGroups),
      managedIds: this.rights().clubAdmin ? undefined : below(managed),
    };
  });
  /** The members of the selected sections, and their guardians. */
  readonly membersInSections = computed<Contact[] | undefined>(() => {
    const [all, scope] = [this.allMembers(), this.scope()];
    if (!all || !scope) return undefined;

    const found = membersInScope(all, scope);
    const arrived = this.newMemberIds();
    if (!arrived.size) return found;

    const ids = new Set(found.map(({ userAccountId }) => userAccountId));
    return [
      ...found,
      ...all.filter(
        (one) => arrived.has(one.userAccountId) && !ids.has(one.userAccountId) && !isDeletedMember(one),
      ),
    ];
  });
  /** The members of all sections that the person can see. */
  readonly membersInAllSections = computed(() => {
    const [all, scope] = [this.allMembers(), this.scope()];
    return all && scope && membersInScope(all, { ...scope, sectionIds: new Set(), excludedIds: undefined });
  });
  /**
   * All members with a role in this season, and their guardians. Phones show these members, because no sections can be
   * selected there.
   */
  readonly membersWithRole = computed(() => {
    const all = this.allLabels() && this.allMembers();
    const { addressBookId } = this.currentClub();
    return (
      all && membersInScope(all, { labels: this.contactLabelsById(), addressBookId, sectionIds: new Set() })
    );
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

  private readonly searchableMembers = computed<Contact[] | undefined>(() => {
    const [members, scope, club, tags] = [
      this.membersInSections(),
      this.scope(),
      this.currentClub(),
      this.searchList(),
    ];
    if (!members || !scope) return undefined;
    if (!hasTag(tags, WAITING_TAG)) {
      const listed = members.filter((member) => isListedByDefault(member, club));
      return this.showsGuardians() ? listed : listed.filter((member) => hasIndependentRole(member, scope));
    }
    const isDeclined = ({ address }: Contact) => !!address.waitingData?.declinedById;
    return (this.allMembers() ?? []).filter(
      (member) =>
        !isDeletedMember(member) &&
        !isListedByDefault(member, club) &&
        (hasTag(tags, DECLINED_TAG) || !isDeclined(member)),
    );
  });
  readonly hasSearchableMembers = computed(() => !!this.searchableMembers()?.length);
  private readonly sortedMembers = computed(() => {
    const candidates = this.searchableMembers();
    return candidates && sortMembers(candidates, this.sortKey(), this.sortDirection());
  });
  /** The members in the table. Undefined while they are loaded. */
  readonly viewMembers = computed(() => {
    const [sorted, tags, typed] = [this.sortedMembers(), this.searchList(), this.searchText()];
    if (!sorted?.length || (!tags.length && !typed.trim())) return sorted;
    if (this.searchesForSignedForms() && !this.signedMemberIds())
      return this.signedFormsProblem() ? [] : undefined;
    return searchMembers(sorted, [...tags, typed], {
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
    const byId = this.membersById();
    const teams = this.contactUtils.createTeamsFormatter(this.contactLabels(), addressBookId);
    const known = new WeakMap<Contact, TableMember>();
    return (member: Contact) => {
      const fields =
        known.get(member) ?? createTableMember(member, addressBookId, (id) => byId.get(id), teams);
      known.set(member, fields);
      return fields;
    };
  });
  private readonly searchTextOf = computed(() => {
    const [labels, byId] = [this.contactLabelsById(), this.membersById()];
    const { addressBookId } = this.currentClub();
    const known = new WeakMap<Contact, string>();
    return (member: Contact) => {
      const text = known.get(member) ?? toSearchText(memberSearchText(member, labels, byId, addressBookId));
      known.set(member, text);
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
    const ids = this.selectedIds();
    return ids.size ? [...(this.allMembers() ?? [])].filter((one) => this.isSelected(one, ids)) : [];
  });
  private readonly selectableIds = computed(() => {
    const listed = [...(this.membersInSections() ?? []), ...(this.searchableMembers() ?? [])];
    return new Set(listed.map(({ userAccountId }) => userAccountId));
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
      const wantsForms = this.columns()['reFormComplete']?.visible || this.searchesForSignedForms();
      // The server tells only administrators who has signed the form.
      const maySee = this.rights().clubAdmin;
      // If the table is empty, the signed forms aren't needed.
      if (
        wantsForms &&
        maySee &&
        this.searchableMembers()?.length &&
        !this.signedMemberIds() &&
        !this.hasFormsError()
      ) {
        untracked(() => void this.loadSignedForms());
      }
    });
    const isLoaded = computed(() => !!this.allMembers());
    effect(() => {
      this.currentSections();
      if (isLoaded()) {
        untracked(() => this.userActions.record('viewedMembersCenterDesktop'));
      }
    });
  }

  /**
   * Prepares the table for the current club. Administrators see all members. Everybody else chooses among the sections
   * that they manage.
   */
  async prepareForClub(): Promise<void> {
    const club = this.currentClub();
    const { hockey, cricket } = this.governingBodies();
    const asked = hockey ? 'ehCovid' : cricket ? 'pcMatch' : 'ngbReg';
    const isJoinedShown = Environment.joinedColumnClubs.includes(club.club);
    const isAdministrator = await this.access.hasAnyRight('clubAdmin');
    const columns = Object.entries(this.columns()).map(([key, column]) => {
      // The server tells only administrators who has signed the form.
      if (key === 'reFormComplete' && !isAdministrator)
        return [key, { ...column, optional: false, visible: false }];
      if (key === asked) return [key, { ...column, optional: true, visible: key !== 'ngbReg' }];
      if (isJoinedShown && ['joined', 'created'].includes(key)) return [key, { ...column, visible: true }];
      return [key, column];
    });
    const stored = await this.centre.getStoredColumns(TABLE_NAME, club);
    this.columns.set(withStoredVisibility(Object.fromEntries(columns) as TableColumns, stored));
    // Administrators see all sections. `getLabelsIManage()` would wait for the first section, and a new club may have
    // none.
    if (isAdministrator) return this.managedSections.set([]);

    // This includes teams, because in a new club a coach's team may not belong to any section.
    this.managedSections.set(await this.centre.getLabelsIManage());
    if (this.currentSections().length) {
      void this.toasts.presentToast('membersCenter.limited');
    } else {
      await this.chooseSections();
    }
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
    const others = tags.filter((tag) => !hasTag([tag], WAITING_TAG) && !hasTag([tag], DECLINED_TAG));
    this.setSearchTags(hasTag(tags, WAITING_TAG) ? others : [WAITING_TAG, ...others]);
  }

  setSearchTags(tags: readonly string[]): void {
    this.hasFormsError.set(false);
    this.searchList.set(sortKeywordsFirst(tags));
  }

  /** Prepares the table for people who wait to be accepted. */
  startInWaitingRoom(): void {
    this.searchList.set([WAITING_TAG]);
    this.showsGuardians.set(false);
    const shown = ['joined', 'reFormComplete'];
    this.columns.update((columns) =>
      Object.fromEntries(
        Object.entries(columns).map(([key, column]) => [
          key,
          shown.includes(key) ? { ...column, visible: true } : column,
        ]),
      ),
    );
  }

  setColumns(columns: TableColumns): void {
    this.columns.set(columns);
    void this.centre.setStoredColumns(TABLE_NAME, columns, this.currentClub());
  }

  sortBy(sort: MemberSort): void {
    if (this.sortKey() === sort) {
      this.sortDirection.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.sortKey.set(sort);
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
    if (!(await this.pane.canLeave())) return;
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
    if (!(await this.pane.isFirstPageOnly())) return;
    this.pane.isOpen.set(false);
    this.openMemberId.set(0);
    if (this.isToolPageOpen()) {
      this.closeToolPage();
    }
  }

  /** Selects the members who don't want emails from the club, so that they can be contacted in another way. */
  selectMembersWithoutEmails(): void {
    this.selectOnly((this.viewMembers() ?? []).filter(hasStoppedEmails));
  }

  async reloadMembers(): Promise<void> {
    this.hasFormsError.set(false);
    this.signedMemberIds.set(undefined);
    await this.centre.loadMembers();
  }

  /** Keeps people who have just joined or were accepted in the table, even if they have no team. */
  keepInTable(ids: number[]): void {
    if (ids.length) {
      this.newMemberIds.update((arrived) => new Set([...arrived, ...ids]));
    }
  }

  /**
   * Loads who has signed the registration form. If there is nothing to sign or the request fails, it shows the reason
   * and returns false.
   */
  async loadSignedForms(): Promise<boolean> {
    this.signedFormsRequest ??= this.forms.loadSignedMemberIds();
    const signed = await this.signedFormsRequest;
    this.signedFormsRequest = undefined;
    this.hasFormsError.set(signed === undefined);
    // If the request has failed, the signed forms stay unknown. With an empty list, it would seem that nobody has
    // signed.
    if (signed !== undefined) {
      this.signedMemberIds.set(signed || new Set());
    }
    return !!signed;
  }

  /** Shows the column with signed forms. If they couldn't be loaded, it shows the reason and returns false. */
  async showSignedFormsColumn(): Promise<boolean> {
    const columns = this.columns();
    const column = columns['reFormComplete'];
    // The data is loaded first, so that the column isn't empty.
    if (!(await this.loadSignedForms())) return false;
    if (column) {
      this.setColumns({ ...columns, reFormComplete: { ...column, visible: true } });
    }
    return true;
  }

  private isSelected({ userAccountId }: Contact, ids: ReadonlySet<number>): boolean {
    return ids.has(userAccountId) && this.selectableIds().has(userAccountId);
  }
}

/** The text of a member that is searched for words that aren't keywords. */
function memberSearchText(
  member: Contact,
  labels: ReadonlyMap<number, ContactLabel>,
  byId: ReadonlyMap<number, Contact>,
  addressBookId: number,
): string {
  const { firstName, lastName, email, mobiles, address, addressLabels, occupation, userAccountId } = member;
  const family = [member.guardians, member.dependants].flatMap((links) =>
    Object.keys(links?.[addressBookId] ?? {}).flatMap((id) => {
      const relative = byId.get(Number(id));
      return relative ? fullName(relative) : [];
    }),
  );
  return [
    fullName({ firstName, lastName }),
    // The last name may also come first, and some languages write both names as one word.
    `${lastName} ${firstName}`,
    `${lastName}${firstName}`,
    email,
    occupation,
    String(userAccountId),
    address.notes,
    ...mobiles.map(({ number }) => String(number)),
    ...addressLabels.flatMap((place) => {
      const label = isLive(place) && labels.get(place.contactLabelId);
      if (!label) return [];
      const { isPlayer, name } = place.clubRole;
      // The same text as in the member's row, such as "Under 12 (Guardian)".
      return isPlayer || name === 'Member' ? label.name : `${label.name} (${name})`;
    }),
    address.address1,
    address.address2,
    address.city,
    address.postCode,
    address.country,
    ...family,
  ]
    .filter(Boolean)
    .join('\n');
}
