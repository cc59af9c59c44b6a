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

/** No club has labels so deep; who climbs further goes round in a ring. */
const DEEPEST = 10;
/** A waiting list is asked for again after this time. */
const WAITING_LIST_HOLDS = 10_000;

type Member = Pick<
  Contact | CurrentUser,
  'userAccountId' | 'voucherAdministrator' | 'address' | 'addressBookId'
>;

/** The club's labels, who manages them, and who waits for a place on them. */
@Injectable({ providedIn: 'root' })
export class ContactLabelService extends ContactLabels {
  private readonly language = inject(LanguageService);
  private readonly waitingList = this.clubs.createClubState<{
    at: number;
    answer: Promise<Contact[] | false>;
  }>();

  /** Who waits for the signed-in person to be let in, again whenever somebody came or was let in. */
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
    // Another administrator may let them in.
    merge(this.wss.pushes('registration'), this.wss.pushes('acceptedUser')).subscribe(() =>
      this.forgetWaiting(),
    );
  }

  /** The labels between the first one that a member manages and the asked one: teams, or of all kinds. */
  findManagerLabels(
    label: ContactLabel,
    addressLabels: AddressLabel[] | undefined,
    labels: ContactLabel[],
    allKinds = false,
  ): ContactLabel[] {
    return this.managedChain(label, managerLabelIds(addressLabels), labelsById(labels), allKinds);
  }

  /**
   * The labels that a member manages, directly or from above, in the order of the tree; again after every change.
   * Of who is known by id only, the address book knows the places.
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

  /** Whether a member manages one of these live labels. Who is on a management group manages socials, too. */
  isContactLabelManager(
    addressLabels: AddressLabel[] | undefined,
    contactLabelIds: number[],
    member: Member | undefined,
    eventType?: string,
  ): boolean {
    // Who has just changed the club may administer only the one before.
    const isHere = member?.addressBookId === this.clubs.getCurrentClub().addressBookId;
    const voucherAdministrator = isHere && member.voucherAdministrator;
    const labels = labelsById(this.known);
    return isLabelManager({ voucherAdministrator, addressLabels }, contactLabelIds, labels, eventType);
  }

  /** The same of one label after the other. */
  managedBy(member: Member & { addressLabels?: AddressLabel[] }): (contactLabelId: number) => boolean {
    return (id) => this.isContactLabelManager(member.addressLabels, [id], member);
  }

  /**
   * Whether a member manages the label, or one on which the other member is; again after every change of the labels.
   * Rights always ask with `strict`: without it the answer is yes.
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
   * Who waits to be let into the club, as far as the asking member may see: players first, then parents whose
   * children are not among them. Without a member, and when the server has no answer, the address book tells.
   */
  getWaitingRoomUsers(member?: Contact | CurrentUser): Observable<Contact[]> {
    if (!member) return this.waitingInBook(member);
    return this.sectionsOf(member).pipe(
      switchMap((sections) => {
        // An empty list would ask for everybody, as administrators do.
        if (sections && !sections.length) return of([]);
        const { addressBookId } = this.clubs.getCurrentClub();
        return from(this.getWaitingUsersSocket(sections ?? [], 'false', addressBookId));
      }),
      switchMap((waiting) => (waiting ? of(waitingFirst(waiting)) : this.waitingInBook(member))),
    );
  }

  /** The server's waiting members, or false when it had no answer. */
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
      // Who comes back stands in the address book as they left.
      if (left.length) {
        this.addressBook.pushContactsToMerge(left);
      }
      return reply.waitingUsers;
    });
    this.waitingList.next({ at: Date.now(), answer });
    return answer;
  }

  /** Whether the server could say it. Else a list without anybody means nothing. */
  async knowsWaiting(): Promise<boolean> {
    return (await this.waitingList.value?.answer) !== false;
  }

  /** Somebody was let in, or came: the next question is asked afresh. */
  forgetWaiting(): void {
    this.waitingList.next(undefined);
  }

  /** Who joined the club and is on no team yet. */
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

  /** The sections whose waiting members a member looks after; undefined for all of them. */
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

  /** In the first seconds only the person is known, who says nothing of the others. A new club has nobody else. */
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
  // Parents follow, unless a child of theirs stands for them.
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
