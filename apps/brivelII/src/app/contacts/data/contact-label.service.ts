import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { firstDefinedValue } from '@common/loadable';
import {
  isDeclined,
  isDeletedMember,
  isInCurrentSeason,
  isLabelManager,
  isListedAsActive,
  isLive,
  isWaiting,
  labelsById,
  managerLabelIds,
  managesAnyLabel,
  relativeIds,
} from '@common/members';
import { canSeeAllDetails } from '@common/rights';
import { withTimeout } from '@common/wait';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import {
  combineLatest,
  defer,
  distinctUntilChanged,
  filter,
  first,
  from,
  map,
  merge,
  type Observable,
  of,
  startWith,
  switchMap,
} from 'rxjs';
import { ContactLabels } from './contact-labels';

/** The depth of the deepest possible tree. If a path is longer, it leads in a circle. */
const MAX_TREE_DEPTH = 10;
/** How long the waiting list is cached. */
const WAITING_LIST_CACHE_MS = 10_000;
/** If the last sync is older than this, sync the members before looking for waiting people among them. */
const MAX_SYNC_AGE_MS = 5000;
const SYNC_TIMEOUT_MS = 3000;

type Member = Pick<
  Contact | CurrentUser,
  'userAccountId' | 'voucherAdministrator' | 'address' | 'addressBookId'
>;

interface WaitingListRequest {
  requestedAt: number;
  /** The waiting people, or false if the list couldn't be loaded. */
  answer: Promise<Contact[] | false>;
}

/** Knows who manages which team or section, and who is waiting to be accepted. */
@Service()
export class ContactLabelService extends ContactLabels {
  private readonly language = inject(LanguageService);
  private readonly waitingListCache = this.clubs.createClubState<WaitingListRequest>();

  /** The people who are waiting for the signed-in person to accept them into the club. */
  readonly waitingMembers: Observable<Contact[]> = this.clubs.currentClubChanges.pipe(
    switchMap(() => {
      const cacheCleared = this.waitingListCache.pipe(filter((request) => !request));
      return cacheCleared.pipe(
        startWith(undefined),
        switchMap(() => this.account.member.pipe(first((user) => !!user))),
        switchMap((user) => this.getWaitingRoomUsers(user)),
        map((waitingMembers) => waitingMembers.filter((member) => !isDeclined(member))),
        startWith([]),
      );
    }),
  );

  constructor() {
    super();
    // Another administrator may have accepted somebody.
    const waitingListChanges = merge(this.socket.pushes('registration'), this.socket.pushes('acceptedUser'));
    waitingListChanges.subscribe(() => this.reloadWaitingList());
  }

  /**
   * Returns a label and those above it, up to the highest one that the member manages. For a manager of the juniors,
   * this could be "Juniors" and "Under 12 Otters".
   */
  findManagerLabels(
    label: ContactLabel,
    addressLabels: AddressLabel[] | undefined,
    labels: ContactLabel[],
    allKinds = false,
  ): ContactLabel[] {
    return this.findManagedChain(label, managerLabelIds(addressLabels), labelsById(labels), allKinds);
  }

  /**
   * Emits the teams that a member manages. The manager of a section also manages its teams. `allKinds` adds sections
   * and groups.
   */
  getTeamsIManage(
    addressLabels: AddressLabel[] | undefined,
    allKinds = false,
    userAccountId?: number,
    wholeTree = false,
    labels?: ContactLabel[],
  ): Observable<ContactLabel[]> {
    const labelChanges: Observable<ContactLabel[] | undefined> = labels
      ? of(labels)
      : this.currentContactLabels;
    return labelChanges.pipe(
      filter((currentLabels) => currentLabels !== undefined),
      map((currentLabels) => {
        const tree = this.flattenLabelTree(false, false, currentLabels);
        if (wholeTree) return tree;

        const member = userAccountId ? this.addressBook.getContactSync(userAccountId) : undefined;
        const managedIds = managerLabelIds(addressLabels ?? member?.addressLabels);
        return this.selectManagedLabels(tree, currentLabels, managedIds, allKinds);
      }),
    );
  }

  /**
   * Emits the teams, sections and groups that a member manages. With `wholeTree`, it emits those of the whole club, which
   * is for its officers. `labels` are the ones to search, such as those of an earlier season.
   */
  getLabelsIManage(
    addressLabels: AddressLabel[] | undefined,
    options: { onlyTeams?: boolean; wholeTree?: boolean; labels?: ContactLabel[] } = {},
  ): Observable<ContactLabel[]> {
    const { onlyTeams, wholeTree, labels } = options;
    return this.getTeamsIManage(addressLabels, !onlyTeams, undefined, wholeTree, labels);
  }

  /** Returns the managed labels and all labels below them. */
  private selectManagedLabels(
    tree: ContactLabel[],
    labels: ContactLabel[],
    managedIds: ReadonlySet<number>,
    allKinds: boolean,
  ): ContactLabel[] {
    if (!managedIds.size) return [];

    const labelMap = labelsById(labels);
    const candidates = labels.filter((label) => allKinds || label.displayTeam);
    const managedLabels = candidates.flatMap((label) =>
      this.findManagedChain(label, managedIds, labelMap, allKinds),
    );
    const selectedIds = new Set(managedLabels.map(({ contactLabelId }) => contactLabelId));
    const selectedLabels = tree.filter(({ contactLabelId }) => selectedIds.has(contactLabelId));
    if (!allKinds) return selectedLabels;

    const clubRole = { isManager: true } as const;
    return selectedLabels.map((label) => ({ ...label, clubRole }));
  }

  /** Whether a member manages one of these labels. For social events, it is enough to be in a management group. */
  isContactLabelManager(
    addressLabels: AddressLabel[] | undefined,
    contactLabelIds: number[],
    member: Member | undefined,
    eventType?: string,
  ): boolean {
    // After the person has opened another club, their record may still say that they administer the previous one.
    const isInCurrentClub = member?.addressBookId === this.clubs.getCurrentClub().addressBookId;
    const voucherAdministrator = isInCurrentClub && member.voucherAdministrator;
    const labels = labelsById(this.knownLabels);
    return isLabelManager({ voucherAdministrator, addressLabels }, contactLabelIds, labels, eventType);
  }

  /** Returns a function that tells whether the member manages a label. */
  createManagerCheck(
    member: Member & { addressLabels?: AddressLabel[] },
  ): (contactLabelId: number) => boolean {
    return (id) => this.isContactLabelManager(member.addressLabels, [id], member);
  }

  /** Emits whether a member manages any of the given teams. Administrators count as managers of all teams. */
  isManagerOfTeams(
    addressLabels: AddressLabel[] | undefined,
    administrator: Member | undefined,
    targetAddressLabels: AddressLabel[],
  ): Observable<boolean> {
    return this.amIManagerOfThis(addressLabels, administrator, targetAddressLabels, undefined, true);
  }

  /**
   * Emits whether a member manages any of the given teams. To check a right, set `strict`. Otherwise, the result is
   * always true.
   */
  amIManagerOfThis(
    addressLabels: AddressLabel[] | undefined,
    member: Member | undefined,
    targetAddressLabels?: AddressLabel[],
    contactLabelId?: number,
    strict = false,
  ): Observable<boolean> {
    if (!strict || canSeeAllDetails(member ?? {})) return of(true);

    const targetTeamIds = targetAddressLabels
      ?.filter(isLive)
      .map((addressLabel) => addressLabel.contactLabelId);
    const targetIds = targetTeamIds ?? [contactLabelId ?? 0];
    const managedIds = managerLabelIds(addressLabels);
    return this.currentContactLabels.pipe(
      filter((labels) => labels !== undefined),
      map((labels) => {
        const labelMap = labelsById(labels);
        const existingIds = targetIds.filter((id) => {
          const label = labelMap.get(id);
          return label && isLive(label);
        });
        return managesAnyLabel(managedIds, existingIds, labelMap);
      }),
      distinctUntilChanged(),
    );
  }

  /**
   * Emits the people whom the member can accept into the club. If the server doesn't answer, looks for them in the
   * address book.
   */
  getWaitingRoomUsers(member?: Contact | CurrentUser): Observable<Contact[]> {
    if (!member) return this.watchWaitingInAddressBook(member);

    return this.watchManagedSectionIds(member).pipe(
      switchMap((sectionIds) => {
        // With an empty list of sections, the server would return everybody, as it does for administrators.
        if (sectionIds && !sectionIds.length) return of([]);
        const { addressBookId } = this.clubs.getCurrentClub();
        return from(this.getWaitingUsersSocket(sectionIds ?? [], 'false', addressBookId));
      }),
      switchMap((waitingUsers) =>
        waitingUsers ? of(listWaitingMembers(waitingUsers)) : this.watchWaitingInAddressBook(member),
      ),
    );
  }

  private watchWaitingInAddressBook(member?: Contact | CurrentUser): Observable<Contact[]> {
    const allMembers: Observable<Contact[] | undefined> = member?.voucherAdministrator
      ? this.addressBook.linkToAllMembers
      : of(undefined);
    return defer(() => this.syncIfOutdated()).pipe(
      switchMap(() => combineLatest([this.watchLoadedMembers(), allMembers])),
      map(([contacts, members]) => listWaitingMembers(members?.length ? members : contacts)),
    );
  }

  private async syncIfOutdated(): Promise<void> {
    const isOutdated = Date.now() - this.addressBook.lastSyncTime > MAX_SYNC_AGE_MS;
    if (isOutdated) {
      await withTimeout(this.addressBook.wsSyncAddressBook(true), SYNC_TIMEOUT_MS);
    }
  }

  /** Emits the ids of the sections for which the member can accept people. Undefined stands for all sections. */
  private watchManagedSectionIds(member: Contact | CurrentUser): Observable<number[] | undefined> {
    if (member.voucherAdministrator) return of(undefined);

    return this.getLabelsIManage(member.addressLabels).pipe(
      map((labels) => {
        const sections = labels.filter((label) => isInCurrentSeason(label) && label.displayAddressBook);
        return sections.map(({ contactLabelId }) => contactLabelId);
      }),
      distinctUntilChanged((previousIds, ids) => previousIds.join() === ids.join()),
    );
  }

  /** Loads the waiting people from the server. Returns false if this fails. */
  getWaitingUsersSocket(
    contactLabels: number[],
    accepted: 'false',
    addressBookId: number,
  ): Promise<Contact[] | false> {
    // This parameter isn't needed, because the server knows which club is open.
    void addressBookId;
    const lastRequest = this.waitingListCache.value;
    if (lastRequest && Date.now() - lastRequest.requestedAt < WAITING_LIST_CACHE_MS) {
      return lastRequest.answer;
    }
    const answer = this.requestWaitingUsers(contactLabels, accepted);
    this.waitingListCache.next({ requestedAt: Date.now(), answer });
    return answer;
  }

  private async requestWaitingUsers(contactLabels: number[], accepted: 'false'): Promise<Contact[] | false> {
    const request = this.socket.request('waitingUsers', { accepted, contactLabels });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    // Former members may want to return. The address book may still show them as deleted.
    const returningMembers = answer.waitingUsers.filter(({ userAccountId }) => {
      const member = this.addressBook.getLoadedContact(userAccountId);
      return member && isDeletedMember(member);
    });
    if (returningMembers.length) {
      this.addressBook.pushContactsToMerge(returningMembers);
    }
    return answer.waitingUsers;
  }

  /**
   * Returns false if the last request for the waiting list has failed. Then pages must not say that nobody is waiting.
   */
  async hasLoadedWaitingList(): Promise<boolean> {
    const waitingUsers = await this.waitingListCache.value?.answer;
    return waitingUsers !== false;
  }

  /** Call this when somebody has asked to join or was accepted, so that the waiting list is loaded again. */
  reloadWaitingList(): void {
    this.waitingListCache.next(undefined);
  }

  /** Emits the members who have joined the club but aren't in a team yet. */
  getUnAllocated({ registrationSettings }: ClubRecord): Observable<Contact[]> {
    return combineLatest([this.watchLoadedMembers(), this.currentContactLabels]).pipe(
      filter(([, labels]) => !!labels),
      map(([contacts, labels = []]) => {
        const labelMap = labelsById(labels);
        return contacts.filter(
          (contact) =>
            isOnlyInRegistrationGroup(contact, labelMap) &&
            contact.address.deleted === -1 &&
            !isWaiting(contact) &&
            isListedAsActive(contact, registrationSettings?.newMembersInactive),
        );
      }),
    );
  }

  /** Whether the member is a player of the club, but not on a team yet. */
  async isPlayerWithoutTeam({ addressLabels }: Contact): Promise<boolean> {
    const [firstPlace] = addressLabels;
    if (!firstPlace || !isLive(firstPlace) || firstPlace.clubRole.name !== 'Player') return false;

    const labels = labelsById(await firstDefinedValue(this.currentContactLabels));
    // Some clubs have no teams.
    const clubHasTeams = [...labels.values()].some((label) => label.displayTeam && isLive(label));
    const isOnTeam = addressLabels
      .filter(isLive)
      .some(({ contactLabelId }) => labels.get(contactLabelId)?.displayTeam);
    return clubHasTeams && labels.has(firstPlace.contactLabelId) && !isOnTeam;
  }

  /** Returns a label and those above it, up to the highest one in `managedIds`. */
  private findManagedChain(
    label: ContactLabel,
    managedIds: ReadonlySet<number>,
    labels: ReadonlyMap<number, ContactLabel>,
    allKinds: boolean,
  ): ContactLabel[] {
    if (!managedIds.size) return [];

    const chain = this.findLabelsAbove(label, labels);
    const highestManagedIndex = chain.findIndex(({ contactLabelId }) => managedIds.has(contactLabelId));
    if (highestManagedIndex < 0) return [];

    const managedChain = chain.slice(highestManagedIndex);
    return managedChain.filter((managed) => isLive(managed) && (allKinds || managed.displayTeam));
  }

  /** Returns all labels above a label, from the top of the tree down, and then the label itself. */
  private findLabelsAbove(label: ContactLabel, labels: ReadonlyMap<number, ContactLabel>): ContactLabel[] {
    const path: ContactLabel[] = [];
    let current: ContactLabel | undefined = label;
    while (current) {
      path.unshift(current);
      if (path.length === MAX_TREE_DEPTH) {
        const text = this.language.text('contacts.tooDeep.text', { name: current.name });
        void this.toasts.presentToast(text, 'contacts.tooDeep.header');
        break;
      }
      current = labels.get(current.parentContactLabelId);
    }
    return path;
  }

  /** Emits the club's members. Waits while only the signed-in person has loaded. */
  private watchLoadedMembers(): Observable<Contact[]> {
    return combineLatest([this.addressBook.viewAddressBook, this.addressBook.full2022AddressBookReady]).pipe(
      filter(([contacts = [], areAllLoaded]) => areAllLoaded || contacts.length > 1),
      map(([contacts = []]) => contacts),
    );
  }
}

/** Whether a member has only registered, and isn't in a team yet. */
function isOnlyInRegistrationGroup(contact: Contact, labels: ReadonlyMap<number, ContactLabel>): boolean {
  const currentRoles = contact.addressLabels.filter(
    (addressLabel) => isLive(addressLabel) && labels.has(addressLabel.contactLabelId),
  );
  const [onlyRole] = currentRoles;
  if (!onlyRole || currentRoles.length > 1) return false;

  const label = labels.get(onlyRole.contactLabelId);
  const isRegistrationGroup = !!label?.displayRegistration && !label.displayTeam;
  return isRegistrationGroup && onlyRole.clubRole.name === 'Player';
}

/** Selects the people who are waiting to be accepted. Players come first, and then parents. */
function listWaitingMembers(contacts: Contact[]): Contact[] {
  const waitingMembers = contacts.filter((contact) => contact.address.deleted === -1 && isWaiting(contact));
  const isPlayerOrManager = ({ clubRole }: AddressLabel) => clubRole.isPlayer || clubRole.isManager;
  const childIdsOf = (contact: Contact) => relativeIds(contact.dependants, contact.addressBookId);

  const players = waitingMembers.filter(
    (contact) => contact.addressLabels.some(isPlayerOrManager) || !childIdsOf(contact).length,
  );
  const playerIds = new Set(players.map(({ userAccountId }) => userAccountId));
  const parents = waitingMembers.filter((contact) => {
    if (playerIds.has(contact.userAccountId)) return false;
    // Leave out parents if all their children are in the list.
    return childIdsOf(contact).some((id) => !playerIds.has(id));
  });
  return [...players, ...parents];
}
