import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { ClubService } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { runInBackground } from '@app/session/data/run-in-background';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { relativeIds } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import { asyncScheduler, Subject, throttleTime } from 'rxjs';
import { ClubMembersService } from './club-members.service';
import { StoredContactsService } from './stored-contacts.service';
import { ensureAddress } from './with-address';

/** How long to wait before the same missing member is requested again. There may be no such member. */
const UNKNOWN_MEMBER_RETRY_MS = MINUTE_MS;
const MEMBERS_PER_REQUEST = 50;
export const isInIframe = () => window.self !== window.top;

/** Without `mergeImmediately`, the members are merged together with others a moment later. */
interface MergeOptions {
  mergeImmediately: boolean;
}

/** Finds single members, and requests those whom the app hasn't loaded yet. */
@Service()
export class MissingMembersService {
  private readonly socket = inject(WebsocketService);
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);
  private readonly storedContacts = inject(StoredContactsService);
  private readonly clubMembers = inject(ClubMembersService);
  private readonly basics = inject(ClubBasicsService);

  /** True while the address book contains members. */
  readonly areMembersVisible = this.clubs.createClubState<boolean>();

  /** People who were requested but aren't in the address book, such as former members in a chat. */
  private readonly contactsOutsideAddressBook = this.clubs.createClubState<Map<number, Contact>>();
  /** When each member was last requested, by their id. */
  private readonly requestedAt = new Map<number, number>();
  private readonly missingMemberIds = new Set<number>();
  private isFetchingMissing = false;

  /** New records that wait to be merged into the address book, by the member's id. */
  private readonly pendingContacts = new Map<number, Contact>();
  private readonly pendingContactsAdded = new Subject<void>();

  constructor() {
    this.pendingContactsAdded
      .pipe(throttleTime(500, asyncScheduler, { leading: true, trailing: true }))
      .subscribe(() => runInBackground(this.mergePendingContacts(), 'The address book'));
  }

  /** Called when another club opens. */
  forgetRequests(): void {
    this.requestedAt.clear();
    this.missingMemberIds.clear();
    this.pendingContacts.clear();
  }

  /** Requests a missing member. Several missing members share one request. */
  queueMissingMember(userAccountId: number): void {
    const lastRequestedAt = this.requestedAt.get(userAccountId) ?? 0;
    const wasJustRequested = Date.now() - lastRequestedAt < UNKNOWN_MEMBER_RETRY_MS;
    if (wasJustRequested) return;

    this.requestedAt.set(userAccountId, Date.now());
    this.missingMemberIds.add(userAccountId);
    if (this.isFetchingMissing) return;

    this.isFetchingMissing = true;
    // While a list is rendered, it asks for many unknown members in a row. Wait for all of them, and send a single
    // request.
    queueMicrotask(() => void this.fetchMissingMembers());
  }

  private async fetchMissingMembers(): Promise<void> {
    while (this.missingMemberIds.size) {
      const ids = [...this.missingMemberIds];
      this.missingMemberIds.clear();
      await this.getMissingContactList(ids);
    }
    this.isFetchingMissing = false;
  }

  /** Loads members from the server, a limited number with each request. */
  async getMissingContactList(userAccountIds: number[], start = 0): Promise<void> {
    const ids = [...new Set(userAccountIds.slice(start))];
    for (let index = 0; index < ids.length; index += MEMBERS_PER_REQUEST) {
      await this.loadContacts(ids.slice(index, index + MEMBERS_PER_REQUEST), { mergeImmediately: false });
    }
  }

  /** Merges members' records that came with other data, at most twice a second. */
  pushContactsToMerge(contacts: Contact[]): void {
    for (const contact of contacts) {
      // A newer record replaces an older one of the same member, and moves to the end.
      this.pendingContacts.delete(contact.userAccountId);
      this.pendingContacts.set(contact.userAccountId, contact);
    }
    this.pendingContactsAdded.next();
  }

  /** Merges the server's latest records. Drops older records of the same members that are waiting to be merged. */
  async mergeServerContacts(contacts: readonly Contact[]): Promise<void> {
    for (const { userAccountId } of contacts) {
      this.pendingContacts.delete(userAccountId);
    }
    await this.clubMembers.mergeMembers(contacts);

    const contactsNotStored = contacts.filter(({ userAccountId }) => !this.storedContacts.get(userAccountId));
    if (contactsNotStored.length) {
      this.addContactsOutsideAddressBook(contactsNotStored);
      this.emitContactsAgain();
    }
  }

  addContactsOutsideAddressBook(contacts: readonly Contact[]): void {
    const contactsById = new Map(this.contactsOutsideAddressBook.value);
    for (const contact of contacts) {
      contactsById.set(contact.userAccountId, contact);
    }
    this.contactsOutsideAddressBook.next(contactsById);
  }

  /** Emits the contacts again, so that pages look for missing people once more. */
  private emitContactsAgain(): void {
    this.storedContacts.showWithoutStoring((contact) => contact);
  }

  /** Finds a member in the data that the app has loaded. `members` are additional people to search. */
  findKnownContact(userAccountId: number, members?: Contact[]): Contact | undefined {
    const hasSameId = (contact: Contact) => contact.userAccountId === userAccountId;
    return (
      this.storedContacts.get(userAccountId) ??
      members?.find(hasSameId) ??
      this.clubMembers.list?.find(hasSameId) ??
      this.contactsOutsideAddressBook.value?.get(userAccountId)
    );
  }

  /** Requests members and merges them. People whom the server doesn't know are missing from the result. */
  async requestContacts(userAccountIds: number[], { mergeImmediately }: MergeOptions): Promise<Contact[]> {
    const now = Date.now();
    for (const id of userAccountIds) {
      this.requestedAt.set(id, now);
    }
    const { addressBookId } = this.clubs.getCurrentClub();
    const answer = await this.socket.request('getContacts', { addressBookId, userAccountIds });
    const contacts = answer.contacts.map(ensureAddress);
    if (mergeImmediately) {
      runInBackground(this.mergeRequestedContacts(contacts), 'The address book');
    } else {
      this.pushContactsToMerge(contacts);
    }
    return contacts;
  }

  /** Requests members from the server. Returns an empty list if this fails. */
  async loadContacts(userAccountIds: number[], options: MergeOptions): Promise<Contact[]> {
    try {
      return await this.requestContacts(userAccountIds, options);
    } catch (error) {
      const unknownFamilyIds = this.familyIds().filter((id) => !this.storedContacts.get(id));
      const isFamilyMissing = unknownFamilyIds.some((id) => userAccountIds.includes(id));
      if (isFamilyMissing && isWorthReporting(error)) {
        this.basics.familyLoaded.next(false);
      }
      logUnexpectedError(error);
      return [];
    }
  }

  private async mergeRequestedContacts(contacts: readonly Contact[]): Promise<void> {
    await this.mergeServerContacts(contacts);
    this.areMembersVisible.next(true);
    const { userAccountId } = this.account.getCurrentUser();
    const includesSignedInPerson = contacts.some((contact) => contact.userAccountId === userAccountId);
    if (includesSignedInPerson) {
      this.basics.familyLoaded.next(true);
    }
  }

  private async mergePendingContacts(): Promise<void> {
    const contacts = [...this.pendingContacts.values()];
    this.pendingContacts.clear();
    if (!contacts.length) return;

    await this.mergeServerContacts(contacts);
    this.areMembersVisible.next(true);
    if (this.account.isSupportUser() && !isInIframe()) {
      await this.announceNewContacts(contacts);
    }
  }

  private async announceNewContacts(contacts: readonly Contact[]): Promise<void> {
    const [firstContact] = contacts;
    const countOrName =
      contacts.length > 1 ? contacts.length : `${firstContact?.firstName} ${firstContact?.lastName}`;
    await this.toasts.presentToast(`Added ${countOrName} contacts to address Book`);
  }

  /** The ids of the signed-in person and their dependants. */
  familyIds(): number[] {
    const { userAccountId, dependants } = this.account.getCurrentUser();
    return [userAccountId, ...relativeIds(dependants, this.clubs.getCurrentClub().addressBookId)];
  }
}

/** Logs unexpected errors. Failed requests aren't logged, because they are normal without a connection. */
export function logUnexpectedError(error: unknown): void {
  if (!(error instanceof RequestError)) {
    console.error('The address book failed', error);
  }
}
