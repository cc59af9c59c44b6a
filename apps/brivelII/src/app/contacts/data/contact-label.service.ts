import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import {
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
const DEEPEST = 10;
/** For this many milliseconds, the waiting list isn't requested again. */
const WAITING_LIST_HOLDS = 10_000;

type Member = Pick<
  Contact | CurrentUser,
  'userAccountId' | 'voucherAdministrator' | 'address' | 'addressBookId'
>;

/** Knows who manages which team or section, and who is waiting to be accepted. */
@Injectable({ providedIn: 'root' })
export class ContactLabelService extends ContactLabels {
  private readonly language = inject(LanguageService);
  private readonly waitingList = this.clubs.createClubState<{
    at: number;
    answer: Promise<Contact[] | false>;
  }>();

  /**
   * The people whom the signed-in person can accept into the club. It emits again when somebody has arrived or was
   * accepted.
   */
  readonly whoWaits: Observable<Contact[]> = this.clubs.currentClubChanges.pipe(
    switchMap(() =>
      this.waitingList.pipe(
        filter((held) => !held),
        startWith(undefined),
        switchMap(() => this.account.member.pipe(first((user) => !!user))),
        switchMap((user) => this.getWaitingRoomUsers(user)),
        startWith([]),
      ),
    ),
  );

  constructor() {
    super();
    // Another administrator may have accepted somebody.
    merge(this.wss.pushes('registration'), this.wss.pushes('acceptedUser')).subscribe(() =>
      this.forgetWaiting(),
    );
  }

  /**
   * The labels from the highest one that the member manages down to the given one. Without `allKinds`, only teams are
   * returned.
   */
  findManagerLabels(
    label: ContactLabel,
    addressLabels: AddressLabel[] | undefined,
    labels: ContactLabel[],
    allKinds = false,
  ): ContactLabel[] {
    return this.managedChain(label, managerLabelIds(addressLabels), labelsById(labels), allKinds);
  }

  /**
   * Emits the teams that a member manages, directly or through a section above them, in the order of the tree. With
   * `allKinds`, it includes sections and groups. If only `userAccountId` is known, the address book provides the
   * member's roles.
   */
  getTeamsIManage(
    addressLabels: AddressLabel[] | undefined,
    allKinds = false,
    userAccountId?: number,
    wholeTree = false,
    labels?: ContactLabel[],
  ): Observable<ContactLabel[]> {
    const given: Observable<ContactLabel[] | undefined> = labels ? of(labels) : this.currentContactLabels;
    return given.pipe(
      filter((known) => known !== undefined),
      map((known) => {
        const tree = this.flattenLabelTree(false, false, known);
        if (wholeTree) return tree;

        const member = userAccountId ? this.addressBook.getContactSync(userAccountId) : undefined;
        const managed = managerLabelIds(addressLabels ?? member?.addressLabels);
        if (!managed.size) return [];

        const byId = labelsById(known);
        const found = new Set(
          known
            .filter(({ displayTeam }) => allKinds || displayTeam)
            .flatMap((label) => this.managedChain(label, managed, byId, allKinds))
            .map(({ contactLabelId }) => contactLabelId),
        );
        const mine = tree.filter(({ contactLabelId }) => found.has(contactLabelId));
        return allKinds ? mine.map((label) => ({ ...label, clubRole: { isManager: true } as const })) : mine;
      }),
    );
  }

  /** Whether a member manages one of these labels. For social events, it is enough to be in a management group. */
  isContactLabelManager(
    addressLabels: AddressLabel[] | undefined,
    contactLabelIds: number[],
    member: Member | undefined,
    eventType?: string,
  ): boolean {
    // After a change of the club, the member's record may still say that they administer the previous one.
    const isHere = member?.addressBookId === this.clubs.getCurrentClub().addressBookId;
    const voucherAdministrator = isHere && member.voucherAdministrator;
    const labels = labelsById(this.known);
    return isLabelManager({ voucherAdministrator, addressLabels }, contactLabelIds, labels, eventType);
  }

  /** Returns a function that checks `isContactLabelManager()` for one label at a time. */
  managedBy(member: Member & { addressLabels?: AddressLabel[] }): (contactLabelId: number) => boolean {
    return (id) => this.isContactLabelManager(member.addressLabels, [id], member);
  }

  /**
   * Emits whether a member manages the given label, or one to which the other member belongs. To check a right, always
   * pass `strict`, because the answer is true without it.
   */
  amIManagerOfThis(
    addressLabels: AddressLabel[] | undefined,
    member: Member | undefined,
    targetAddressLabels?: AddressLabel[],
    contactLabelId?: number,
    strict = false,
  ): Observable<boolean> {
    if (!strict || canSeeAllDetails(member ?? {})) return of(true);
    const asked = targetAddressLabels?.filter(isLive).map((place) => place.contactLabelId) ?? [
      contactLabelId ?? 0,
    ];
    const managed = managerLabelIds(addressLabels);
    return this.currentContactLabels.pipe(
      filter((labels) => labels !== undefined),
      map((labels) => {
        const byId = labelsById(labels);
        const live = asked.filter((id) => {
          const label = byId.get(id);
          return label && isLive(label);
        });
        return managesAnyLabel(managed, live, byId);
      }),
      distinctUntilChanged(),
    );
  }

  /**
   * Emits the people who are waiting to be accepted, as far as the member may see them: players first, and then parents
   * whose children aren't in the list. Without a member, or if the server doesn't answer, they come from the address
   * book.
   */
  getWaitingRoomUsers(member?: Contact | CurrentUser): Observable<Contact[]> {
    if (!member) return this.waitingInBook(member);
    return this.sectionsOf(member).pipe(
      switchMap((sections) => {
        // With an empty list of sections, the server would return everybody, as it does for administrators.
        if (sections && !sections.length) return of([]);
        const { addressBookId } = this.clubs.getCurrentClub();
        return from(this.getWaitingUsersSocket(sections ?? [], 'false', addressBookId));
      }),
      switchMap((waiting) => (waiting ? of(waitingFirst(waiting)) : this.waitingInBook(member))),
    );
  }

  /** Loads the waiting people from the server. Returns false if this fails. */
  getWaitingUsersSocket(
    contactLabels: number[],
    accepted: 'false',
    addressBookId: number,
  ): Promise<Contact[] | false> {
    void addressBookId;
    const held = this.waitingList.value;
    if (held && Date.now() - held.at < WAITING_LIST_HOLDS) return held.answer;

    const request = this.wss.request('waitingUsers', { accepted, contactLabels });
    const answer = toastOnError(this.toasts, request).then((reply) => {
      if (!reply) return false;
      const left = reply.waitingUsers.filter(({ userAccountId }) => {
        const known = this.addressBook.getContactSync(userAccountId, true);
        return known && isDeletedMember(known);
      });
      // The address book may still show somebody as deleted who now wants to return.
      if (left.length) {
        this.addressBook.pushContactsToMerge(left);
      }
      return reply.waitingUsers;
    });
    this.waitingList.next({ at: Date.now(), answer });
    return answer;
  }

  /** Whether the waiting list could be loaded. If not, an empty list doesn't mean that nobody is waiting. */
  async knowsWaiting(): Promise<boolean> {
    return (await this.waitingList.value?.answer) !== false;
  }

  /** Call this when somebody has arrived or was accepted, so that the waiting list is loaded again. */
  forgetWaiting(): void {
    this.waitingList.next(undefined);
  }

  /** Emits the members who have joined the club but aren't in a team yet. */
  getUnAllocated({ registrationSettings }: ClubRecord): Observable<Contact[]> {
    return combineLatest([this.othersKnown(), this.currentContactLabels]).pipe(
      filter(([, labels]) => !!labels),
      map(([contacts, labels = []]) => {
        const byId = labelsById(labels);
        return contacts.filter((contact) => {
          const places = contact.addressLabels.filter(
            (place) => isLive(place) && byId.has(place.contactLabelId),
          );
          const [only] = places;
          const label = only && byId.get(only.contactLabelId);
          return (
            places.length === 1 &&
            only?.clubRole.name === 'Player' &&
            label?.displayRegistration &&
            !label.displayTeam &&
            contact.address.deleted === -1 &&
            !isWaiting(contact) &&
            isListedAsActive(contact, registrationSettings?.newMembersInactive)
          );
        });
      }),
    );
  }

  private managedChain(
    label: ContactLabel,
    managed: ReadonlySet<number>,
    byId: ReadonlyMap<number, ContactLabel>,
    allKinds: boolean,
  ): ContactLabel[] {
    if (!managed.size) return [];

    const chain: ContactLabel[] = [];
    for (let at: ContactLabel | undefined = label; at; at = byId.get(at.parentContactLabelId)) {
      chain.unshift(at);
      if (chain.length < DEEPEST) continue;
      void this.toasts.presentToast(
        this.language.text('contacts.tooDeep.text', { name: at.name }),
        'contacts.tooDeep.header',
      );
      break;
    }
    const first = chain.findIndex(({ contactLabelId }) => managed.has(contactLabelId));
    if (first < 0) return [];
    return chain.slice(first).filter((found) => isLive(found) && (allKinds || found.displayTeam));
  }

  /** The sections whose waiting people the member can accept, or undefined for all sections. */
  private sectionsOf(member: Contact | CurrentUser): Observable<number[] | undefined> {
    if (member.voucherAdministrator) return of(undefined);
    return this.getTeamsIManage(member.addressLabels, true).pipe(
      map((labels) =>
        labels
          .filter((label) => isInCurrentSeason(label) && label.displayAddressBook)
          .map(({ contactLabelId }) => contactLabelId),
      ),
      distinctUntilChanged((one, other) => one.join() === other.join()),
    );
  }

  private waitingInBook(member?: Contact | CurrentUser): Observable<Contact[]> {
    const all: Observable<Contact[] | undefined> = member?.voucherAdministrator
      ? this.addressBook.linkToAllMembers
      : of(undefined);
    return defer(async () => {
      if (Date.now() - this.addressBook.lastSyncTime > 5000) {
        await withTimeout(this.addressBook.wsSyncAddressBook(true), 3000);
      }
    }).pipe(
      switchMap(() => combineLatest([this.othersKnown(), all])),
      map(([contacts, members]) => waitingFirst(members?.length ? members : contacts)),
    );
  }

  /** Emits the members, but not while only the signed-in person is known. In a new club, there may be nobody else. */
  private othersKnown(): Observable<Contact[]> {
    return combineLatest([this.addressBook.viewAddressBook, this.addressBook.full2022AddressBookReady]).pipe(
      filter(([contacts = [], isWhole]) => isWhole || contacts.length > 1),
      map(([contacts = []]) => contacts),
    );
  }
}

function waitingFirst(contacts: Contact[]): Contact[] {
  const waiting = contacts.filter((contact) => contact.address.deleted === -1 && isWaiting(contact));
  const takesPart = ({ clubRole }: AddressLabel) => clubRole.isPlayer || clubRole.isManager;
  // Parents come after the players, unless one of their children is already in the list.
  const players = waiting.filter(
    ({ addressLabels, dependants, addressBookId }) =>
      addressLabels.some(takesPart) || !relativeIds(dependants, addressBookId).length,
  );
  const listed = new Set(players.map(({ userAccountId }) => userAccountId));
  const parents = waiting.filter(
    ({ userAccountId, addressLabels, dependants, addressBookId }) =>
      !listed.has(userAccountId) &&
      (!addressLabels.length || addressLabels.some((place) => !takesPart(place))) &&
      relativeIds(dependants, addressBookId).some((id) => !listed.has(id)),
  );
  return [...players, ...parents];
}
