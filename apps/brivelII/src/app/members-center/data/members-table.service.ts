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
import { hasStoppedMail, type MemberSort, sortedMembers } from './member-order';
import { asksForForms, DECLINED, has, searchMembers, sortedTags, WAITING } from './member-search';
import { toolsFor } from './member-tools';
import { hasOwnRole, inScope, isShown, type MembersScope } from './members-in-scope';
import { SignedFormsService } from './signed-forms.service';

const TABLE = 'membersCenter';

/**
 * The data of the table of all members: who is in it, what is known about them, and who is selected. Its tools use this
 * service, too.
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
  readonly labels = computed(() => labelsById(this.contactLabels()));

  private readonly chosenSections = toSignal(this.centre.getCurrentClubSection());
  /** The selected sections. If it is empty, the whole club is shown. */
  readonly currentSections = computed(() => this.chosenSections() ?? []);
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
  readonly byId = computed(
    () => new Map((this.allMembers() ?? []).map((member) => [member.userAccountId, member])),
  );
  /** The ids of people who have joined since the page was opened. They are shown in every section. */
  private readonly arrived = signal<ReadonlySet<number>>(new Set());

  private readonly scope = computed<MembersScope | undefined>(() => {
    const [labels, managed] = [this.labels(), this.managedSections()];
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
  readonly members = computed<Contact[] | undefined>(() => {
    const [all, scope] = [this.allMembers(), this.scope()];
    if (!all || !scope) return undefined;

    const found = inScope(all, scope);
    const arrived = this.arrived();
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
  readonly everybody = computed(() => {
    const [all, scope] = [this.allMembers(), this.scope()];
    return all && scope && inScope(all, { ...scope, sectionIds: new Set(), excludedIds: undefined });
  });
  /** The members on a phone, where no sections can be selected. */
  readonly placed = computed(() => {
    const all = this.allLabels() && this.allMembers();
    const { addressBookId } = this.currentClub();
    return all && inScope(all, { labels: this.labels(), addressBookId, sectionIds: new Set() });
  });
  /** If this is false, people who are only there as a guardian are hidden. */
  readonly showsGuardians = signal(true);

  readonly sort = signal<MemberSort>('lastNameFirstName');
  readonly direction = signal<1 | -1>(1);
  readonly searchList = signal<string[]>([]);
  readonly typed = signal('');
  /** The ids of members who have signed the registration form. Undefined until this is needed. */
  readonly signed = signal<ReadonlySet<number> | undefined>(undefined);

  private checking?: ReturnType<SignedFormsService['whoSigned']>;
  /**
   * True if this couldn't be loaded. It isn't requested again until the person reloads the members or changes the
   * search.
   */
  private readonly isUntold = signal(false);
  private readonly asksForForms = computed(() => asksForForms([...this.searchList(), this.typed()]));
  /**
   * Set if the search asks who has signed the form, but this couldn't be loaded ("untold") or the person may not see it
   * ("unseen"). The search then finds nobody. Otherwise, a reminder for everybody without a form would go to all
   * members.
   */
  readonly formsUnknown = computed<'untold' | 'unseen' | undefined>(() => {
    if (!this.asksForForms() || this.signed()) return undefined;
    if (!this.rights().clubAdmin) return 'unseen';
    return this.isUntold() ? 'untold' : undefined;
  });

  private readonly candidates = computed<Contact[] | undefined>(() => {
    const [members, scope, club, tags] = [
      this.members(),
      this.scope(),
      this.currentClub(),
      this.searchList(),
    ];
    if (!members || !scope) return undefined;
    if (!has(tags, WAITING)) {
      const listed = members.filter((member) => isShown(member, club));
      return this.showsGuardians() ? listed : listed.filter((member) => hasOwnRole(member, scope));
    }
    const isDeclined = ({ address }: Contact) => !!address.waitingData?.declinedById;
    return (this.allMembers() ?? []).filter(
      (member) =>
        !isDeletedMember(member) && !isShown(member, club) && (has(tags, DECLINED) || !isDeclined(member)),
    );
  });
  /** Whether there are any members to search. */
  readonly hasCandidates = computed(() => !!this.candidates()?.length);
  private readonly sorted = computed(() => {
    const candidates = this.candidates();
    return candidates && sortedMembers(candidates, this.sort(), this.direction());
  });
  /** The members in the table. Undefined while they are loaded. */
  readonly viewMembers = computed(() => {
    const [sorted, tags, typed] = [this.sorted(), this.searchList(), this.typed()];
    if (!sorted?.length || (!tags.length && !typed.trim())) return sorted;
    if (this.asksForForms() && !this.signed()) return this.formsUnknown() ? [] : undefined;
    return searchMembers(sorted, [...tags, typed], {
      labels: this.labels(),
      addressBookId: this.currentClub().addressBookId,
      seasonId: this.seasonId(),
      signed: this.signed(),
      textOf: this.textOf(),
    });
  });

  /** The id of the season for which members have to confirm that they stay, or 0 if there is none. */
  readonly seasonId = computed(() => Math.max(0, this.currentClub().requireOptInSeasonId ?? 0));
  /** Calculates the contents of a member's row. This is only done for rows that are visible. */
  readonly fieldsOf = computed(() => {
    const { addressBookId } = this.currentClub();
    const byId = this.byId();
    const teams = this.contactUtils.createTeamsFormatter(this.contactLabels(), addressBookId);
    const known = new WeakMap<Contact, TableMember>();
    return (member: Contact) => {
      const fields =
        known.get(member) ?? createTableMember(member, addressBookId, (id) => byId.get(id), teams);
      known.set(member, fields);
      return fields;
    };
  });
  private readonly textOf = computed(() => {
    const [labels, byId] = [this.labels(), this.byId()];
    const { addressBookId } = this.currentClub();
    const known = new WeakMap<Contact, string>();
    return (member: Contact) => {
      const text = known.get(member) ?? toSearchText(written(member, labels, byId, addressBookId));
      known.set(member, text);
      return text;
    };
  });

  /** The governing bodies that need data about the club's members. */
  readonly bodies = computed(() => governingBodies(this.currentClub(), this.currentUser()));
  /** The tools that this person can use in this club. */
  readonly tools = computed(() => toolsFor(this));

  readonly columns = signal<TableColumns>(membersCenterColumns());
  readonly ticked = signal<ReadonlySet<number>>(new Set());
  readonly selectedUsers = computed(() => {
    const ids = this.ticked();
    return ids.size ? [...(this.allMembers() ?? [])].filter((one) => this.isListed(one, ids)) : [];
  });
  private readonly listedIds = computed(() => {
    const listed = [...(this.members() ?? []), ...(this.candidates() ?? [])];
    return new Set(listed.map(({ userAccountId }) => userAccountId));
  });
  /** The id of the member whose page is open beside the table. */
  readonly selected = signal(0);
  /** Set to ask whether to edit shirt numbers or positions in the table. */
  readonly isEditing = signal(false);
  /** True while the pane shows a page for the selected members. A tap on a row then doesn't open the member. */
  readonly isOccupied = signal(false);

  constructor() {
    effect(() => this.products.setSelectedUsers(this.selectedUsers()));
    inject(DestroyRef).onDestroy(() => this.products.setSelectedUsers([]));
    effect(() => {
      const wantsForms = this.columns()['reFormComplete']?.visible || this.asksForForms();
      // The server tells only administrators who has signed the form.
      const maySee = this.rights().clubAdmin;
      // If the table is empty, this isn't needed.
      if (wantsForms && maySee && this.candidates()?.length && !this.signed() && !this.isUntold()) {
        untracked(() => void this.checkRegDetails());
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
   * Prepares the table for this club. Administrators see all members, and people who manage only some sections choose
   * among these.
   */
  async enter(): Promise<void> {
    const club = this.currentClub();
    const { hockey, cricket } = this.bodies();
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
    const stored = await this.centre.getStoredColumns(TABLE, club);
    this.columns.set(withStoredVisibility(Object.fromEntries(columns) as TableColumns, stored));
    // A new club may have no sections, and this would wait for them.
    if (isAdministrator) return this.managedSections.set([]);

    // In a new club, a coach's team may not belong to any section.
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
  changeShowWaitingRoomOptions(): void {
    const tags = this.searchList();
    const others = tags.filter((tag) => !has([tag], WAITING) && !has([tag], DECLINED));
    this.setTags(has(tags, WAITING) ? others : [WAITING, ...others]);
  }

  setTags(tags: readonly string[]): void {
    this.isUntold.set(false);
    this.searchList.set(sortedTags(tags));
  }

  /** Prepares the table for people who wait to be accepted. */
  beginWithWaiting(): void {
    this.searchList.set([WAITING]);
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
    void this.centre.setStoredColumns(TABLE, columns, this.currentClub());
  }

  sortBy(sort: MemberSort): void {
    if (this.sort() === sort) {
      this.direction.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.sort.set(sort);
  }

  /** Selects only these members. */
  tick(members: readonly Pick<Contact, 'userAccountId'>[]): void {
    this.ticked.set(new Set(members.map(({ userAccountId }) => userAccountId)));
  }

  /**
   * Opens a page in the pane that uses the selected members. Until it calls its `callBack` or is closed, a tap on a row
   * doesn't open the member.
   */
  async occupy<Inputs extends object>(
    page: PageLoader<Inputs>,
    inputs: NoInfer<Omit<Inputs, 'callBack'>>,
  ): Promise<void> {
    if (!(await this.pane.canLeave())) return;
    this.selected.set(0);
    this.isOccupied.set(true);
    const callBack = () => this.free();
    await this.pane.openPage(page, { ...inputs, callBack } as unknown as Inputs);
  }

  /** Called when the page in the pane is closed. It clears the selection. */
  free(): void {
    this.isOccupied.set(false);
    this.tick([]);
  }

  /** Updates the table when a page in the pane was closed with its own button. */
  async paneChanged(): Promise<void> {
    if (!(await this.pane.isFirstPageOnly())) return;
    this.pane.isOpen.set(false);
    this.selected.set(0);
    if (this.isOccupied()) {
      this.free();
    }
  }

  /** Selects the members who don't want emails from the club, so that they can be contacted in another way. */
  tickStoppedMail(): void {
    this.tick((this.viewMembers() ?? []).filter(hasStoppedMail));
  }

  /** Loads all members again. */
  async reload(): Promise<void> {
    this.isUntold.set(false);
    this.signed.set(undefined);
    await this.centre.loadMembers();
  }

  /** Keeps people who have just joined or were accepted in the table, even if they have no team. */
  arrive(ids: number[]): void {
    if (ids.length) {
      this.arrived.update((arrived) => new Set([...arrived, ...ids]));
    }
  }

  /**
   * Loads who has signed the registration form. If there is nothing to sign or the request fails, it shows the reason
   * and returns false.
   */
  async checkRegDetails(): Promise<boolean> {
    this.checking ??= this.forms.whoSigned();
    const signed = await this.checking;
    this.checking = undefined;
    this.isUntold.set(signed === undefined);
    // Without an answer, all members would seem to have no form.
    if (signed !== undefined) {
      this.signed.set(signed || new Set());
    }
    return !!signed;
  }

  /** Shows the column with signed forms. If they couldn't be loaded, it shows the reason and returns false. */
  async makeVisible(): Promise<boolean> {
    const columns = this.columns();
    const column = columns['reFormComplete'];
    // The data is loaded first, so that the column isn't empty.
    if (!(await this.checkRegDetails())) return false;
    if (column) {
      this.setColumns({ ...columns, reFormComplete: { ...column, visible: true } });
    }
    return true;
  }

  private isListed({ userAccountId }: Contact, ids: ReadonlySet<number>): boolean {
    return ids.has(userAccountId) && this.listedIds().has(userAccountId);
  }
}

/** The text in which a search without keywords looks. */
function written(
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
      // The same text as in the row, such as "Under 12 (Guardian)".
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
