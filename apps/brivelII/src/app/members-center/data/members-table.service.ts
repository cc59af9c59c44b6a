import { computed, DestroyRef, effect, inject, Injectable, signal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { governingBodies } from '@app/contacts/data/governing-bodies';
import {
  type CentreColumns,
  membersCenterColumns,
  withStored,
} from '@app/payments/invoices/data/centre-columns';
import { centreMember, type CentreMember } from '@app/payments/invoices/data/centre-member';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { plain } from '@app/payments/invoices/data/row-search';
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

/** The table of all members: who is in it, what is known of them, who is ticked. Its tools work with this. */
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
  /** Of this season. */
  readonly contactLabels = computed(() => (this.allLabels() ?? []).filter(isLive));
  readonly labels = computed(() => labelsById(this.contactLabels()));

  private readonly chosenSections = toSignal(this.centre.getCurrentClubSection());
  /** None stands for the whole club. */
  readonly currentSections = computed(() => this.chosenSections() ?? []);
  /** Undefined until it is known. */
  readonly managedSections = signal<ContactLabel[] | undefined>(undefined);

  readonly canChooseSections = computed(() => {
    const own = this.rights().clubAdmin ? this.contactLabels() : (this.managedSections() ?? []);
    return own.filter(({ displayAddressBook }) => displayAddressBook).length > 1;
  });

  /** Everybody in the club, also those who left; undefined while they load. */
  readonly allMembers = toSignal(this.centre.getMembers());
  /** The server refused, or didn't answer. */
  readonly hasFailed = computed(() => !this.allMembers() && this.centre.membersFailed());
  readonly byId = computed(
    () => new Map((this.allMembers() ?? []).map((member) => [member.userAccountId, member])),
  );
  /** Who joined while the page is open is shown, whatever their section. */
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
  /** The members of the chosen sections, with who answers for them. */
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
  /** The same in all sections, for what leads from one to another. */
  readonly everybody = computed(() => {
    const [all, scope] = [this.allMembers(), this.scope()];
    return all && scope && inScope(all, { ...scope, sectionIds: new Set(), excludedIds: undefined });
  });
  /** The same on a phone, where nobody chooses sections. */
  readonly placed = computed(() => {
    const all = this.allLabels() && this.allMembers();
    const { addressBookId } = this.currentClub();
    return all && inScope(all, { labels: this.labels(), addressBookId, sectionIds: new Set() });
  });
  /** False leaves out who is there only as somebody's guardian. */
  readonly showsGuardians = signal(true);

  readonly sort = signal<MemberSort>('lastNameFirstName');
  readonly direction = signal<1 | -1>(1);
  readonly searchList = signal<string[]>([]);
  readonly typed = signal('');
  /** Who has signed the club's registration form; undefined until somebody wanted to know. */
  readonly signed = signal<ReadonlySet<number> | undefined>(undefined);

  private checking?: ReturnType<SignedFormsService['whoSigned']>;
  /** The server couldn't say it, and isn't asked again before the person does something about it. */
  private readonly isUntold = signal(false);
  private readonly asksForForms = computed(() => asksForForms([...this.searchList(), this.typed()]));
  /**
   * The search asks who has signed the form, and nobody can say it, or not to this person. It finds nobody then: else
   * a letter to all who haven't signed would go to everybody.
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
  /** A search has somebody to look through. */
  readonly hasCandidates = computed(() => !!this.candidates()?.length);
  private readonly sorted = computed(() => {
    const candidates = this.candidates();
    return candidates && sortedMembers(candidates, this.sort(), this.direction());
  });
  /** What the table shows; undefined while it loads. */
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

  /** The season for which members have to say that they stay; 0 for none. */
  readonly seasonId = computed(() => Math.max(0, this.currentClub().requireOptInSeasonId ?? 0));
  /** All that a row shows of a member; worked out for those that are drawn. */
  readonly fieldsOf = computed(() => {
    const { addressBookId } = this.currentClub();
    const byId = this.byId();
    const teams = this.contactUtils.teamsTeller(this.contactLabels(), addressBookId);
    const known = new WeakMap<Contact, CentreMember>();
    return (member: Contact) => {
      const fields = known.get(member) ?? centreMember(member, addressBookId, (id) => byId.get(id), teams);
      known.set(member, fields);
      return fields;
    };
  });
  private readonly textOf = computed(() => {
    const [labels, byId] = [this.labels(), this.byId()];
    const { addressBookId } = this.currentClub();
    const known = new WeakMap<Contact, string>();
    return (member: Contact) => {
      const text = known.get(member) ?? plain(written(member, labels, byId, addressBookId));
      known.set(member, text);
      return text;
    };
  });

  /** Which governing bodies want to know of the club's members. */
  readonly bodies = computed(() => governingBodies(this.currentClub(), this.currentUser()));
  /** What can be done here, in this club and by this person. */
  readonly tools = computed(() => toolsFor(this));

  readonly columns = signal<CentreColumns>(membersCenterColumns());
  readonly ticked = signal<ReadonlySet<number>>(new Set());
  readonly selectedUsers = computed(() => {
    const ids = this.ticked();
    return ids.size ? [...(this.allMembers() ?? [])].filter((one) => this.isListed(one, ids)) : [];
  });
  private readonly listedIds = computed(() => {
    const listed = [...(this.members() ?? []), ...(this.candidates() ?? [])];
    return new Set(listed.map(({ userAccountId }) => userAccountId));
  });
  /** Whose profile is open beside the table. */
  readonly selected = signal(0);
  /** Asks for shirt numbers or positions, to be typed down a column. */
  readonly isEditing = signal(false);
  /** The pane holds a page for those who are ticked: a tap on a row opens nobody. */
  readonly isOccupied = signal(false);

  constructor() {
    effect(() => this.products.setSelectedUsers(this.selectedUsers()));
    inject(DestroyRef).onDestroy(() => this.products.setSelectedUsers([]));
    effect(() => {
      const wantsForms = this.columns()['reFormComplete']?.visible || this.asksForForms();
      // The server tells nobody else.
      const maySee = this.rights().clubAdmin;
      // Where nobody is listed, there is nothing to say about forms.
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

  /** Who runs the club sees everybody; who runs sections of it chooses among those. */
  async enter(): Promise<void> {
    const club = this.currentClub();
    const { hockey, cricket } = this.bodies();
    const asked = hockey ? 'ehCovid' : cricket ? 'pcMatch' : 'ngbReg';
    const isJoinedShown = Environment.joinedColumnClubs.includes(club.club);
    const isAdministrator = await this.access.hasAnyRight('clubAdmin');
    const columns = Object.entries(this.columns()).map(([key, column]) => {
      // The server tells nobody else who has signed.
      if (key === 'reFormComplete' && !isAdministrator)
        return [key, { ...column, optional: false, visible: false }];
      if (key === asked) return [key, { ...column, optional: true, visible: key !== 'ngbReg' }];
      if (isJoinedShown && ['joined', 'created'].includes(key)) return [key, { ...column, visible: true }];
      return [key, column];
    });
    const stored = await this.centre.getStoredColumns(TABLE, club);
    this.columns.set(withStored(Object.fromEntries(columns) as CentreColumns, stored));
    // Nobody waits for the sections of a club that has none yet.
    if (isAdministrator) return this.managedSections.set([]);

    // In a new club a coach's team may stand beside the sections.
    this.managedSections.set(await this.centre.getLabelsIManage());
    if (this.currentSections().length) {
      void this.toasts.presentToast('membersCenter.limited');
    } else {
      await this.chooseSections();
    }
  }

  /** Who runs sections but not the club finds only those. */
  async chooseSections(): Promise<void> {
    await this.centre.clubSectionMenu();
    if (!this.rights().clubAdmin) {
      void this.toasts.presentToast('membersCenter.limited');
    }
  }

  /** Who waits to be let in, and back to the members. */
  changeShowWaitingRoomOptions(): void {
    const tags = this.searchList();
    const others = tags.filter((tag) => !has([tag], WAITING) && !has([tag], DECLINED));
    this.setTags(has(tags, WAITING) ? others : [WAITING, ...others]);
  }

  setTags(tags: readonly string[]): void {
    this.isUntold.set(false);
    this.searchList.set(sortedTags(tags));
  }

  /** The page was opened for who asked to join. */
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

  setColumns(columns: CentreColumns): void {
    this.columns.set(columns);
    void this.centre.setStoredColumns(TABLE, columns, this.currentClub());
  }

  sortBy(sort: MemberSort): void {
    if (this.sort() === sort) {
      this.direction.update((direction) => (direction === 1 ? -1 : 1));
    }
    this.sort.set(sort);
  }

  /** Ticks these members and nobody else. */
  tick(members: readonly Pick<Contact, 'userAccountId'>[]): void {
    this.ticked.set(new Set(members.map(({ userAccountId }) => userAccountId)));
  }

  /**
   * Opens a page in the pane that works with the ticked members. Until it calls its `callBack`, or is left, a tap on a
   * row opens nobody.
   */
  async occupy<Inputs extends object>(
    page: PageLoader<Inputs>,
    inputs: NoInfer<Omit<Inputs, 'callBack'>>,
  ): Promise<void> {
    if (!(await this.pane.canLeave())) return;
    this.selected.set(0);
    this.isOccupied.set(true);
    const callBack = () => this.free();
    await this.pane.show(page, { ...inputs, callBack } as unknown as Inputs);
  }

  /** The pane is left: nobody is ticked any more. */
  free(): void {
    this.isOccupied.set(false);
    this.tick([]);
  }

  /** A page of the pane may have been closed by its own button. */
  async paneChanged(): Promise<void> {
    if (!(await this.pane.isAtRoot())) return;
    this.pane.isOpen.set(false);
    this.selected.set(0);
    if (this.isOccupied()) {
      this.free();
    }
  }

  /** Who stopped the club's mails has to be reached otherwise. */
  tickStoppedMail(): void {
    this.tick((this.viewMembers() ?? []).filter(hasStoppedMail));
  }

  /** Asks the server for all members again. */
  async reload(): Promise<void> {
    this.isUntold.set(false);
    this.signed.set(undefined);
    await this.centre.loadMembers();
  }

  /** Who came or was let in just now stays in sight, also without a team. */
  arrive(ids: number[]): void {
    if (ids.length) {
      this.arrived.update((arrived) => new Set([...arrived, ...ids]));
    }
  }

  /** Finds out who has signed the registration form. False when there is nothing to sign, or nobody can say it; the person was told. */
  async checkRegDetails(): Promise<boolean> {
    this.checking ??= this.forms.whoSigned();
    const signed = await this.checking;
    this.checking = undefined;
    this.isUntold.set(signed === undefined);
    // Else everybody would seem to lack it.
    if (signed !== undefined) {
      this.signed.set(signed || new Set());
    }
    return !!signed;
  }

  /** Shows who has signed the form. False when that isn't to be had, which the person was told. */
  async makeVisible(): Promise<boolean> {
    const columns = this.columns();
    const column = columns['reFormComplete'];
    // First, so that the column finds the answer there.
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

/** What a search without keywords looks through. */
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
    // Lists from elsewhere have the surname first, and some languages write both in one.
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
      // As the row says it: "Under 12 (Guardian)".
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
