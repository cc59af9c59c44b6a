import { inject, Service, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import type { Contact } from '@common/wire/contacts';
import type { Observable } from 'rxjs';
import { MembersService } from './members.service';
import { StoredContactsService } from './stored-contacts.service';

/** If the server doesn't answer within this time, the members can be requested again. */
const MEMBERS_TIMEOUT_MS = 10_000;

/**
 * Keeps the list of everybody in the club, including former members. Changes to members go through this service, so
 * that all lists show them at once.
 */
@Service()
export class ClubMembersService {
  private readonly clubs = inject(ClubService);
  private readonly memberRequests = inject(MembersService);
  private readonly storedContacts = inject(StoredContactsService);
  private readonly toasts = inject(ToastService);

  private readonly allMembers = this.clubs.createClubState<Contact[]>();
  /** When all members were requested, or undefined if no request is running. */
  private readonly requestedAt = this.clubs.createClubState<number>();

  /** Undefined until the members have been loaded. */
  readonly members: Observable<Contact[] | undefined> = this.allMembers;
  /** The member who joined the club most recently since the app started. */
  readonly newestMember = this.clubs.createClubState<Contact>();
  /** True if the last attempt to load the members has failed. */
  readonly membersFailed = signal(false);

  get list(): readonly Contact[] | undefined {
    return this.allMembers.value;
  }

  /** Emits everybody in the club. Loads the list first if necessary. `noLoad` prevents the request. */
  getMembers(noLoad = false): Observable<Contact[] | undefined> {
    if (!this.allMembers.value && !noLoad) {
      void this.loadMembers();
    }
    return this.members;
  }

  async loadMembers(): Promise<void> {
    this.allMembers.next(undefined);
    const now = Date.now();
    const lastRequestedAt = this.requestedAt.value ?? 0;
    const isRequestRunning = lastRequestedAt > now - MEMBERS_TIMEOUT_MS;
    if (isRequestRunning) return;

    this.requestedAt.next(now);
    this.membersFailed.set(false);
    const { club } = this.clubs.getCurrentClub();
    const members = await this.memberRequests.getMembers();
    if (this.clubs.getCurrentClub().club !== club) return;

    this.requestedAt.next(undefined);
    this.membersFailed.set(!members);
    if (!members) return;

    this.allMembers.next(members);
    // At the top, the message would cover the menu and the back button.
    void this.toasts.presentAtBottom('paymentCenter.membersLoaded');
  }

  /** Deletes the list, so that the next call of `getMembers()` loads it again. */
  clearMembers(): void {
    this.allMembers.next(undefined);
  }

  /**
   * Merges records from the server. To change a member in the app, use `editMember()`, which starts from the latest
   * record.
   */
  mergeMembers(members: Contact | readonly Contact[]): Promise<void> {
    const changedMembers = [members].flat() as Contact[];
    this.showMembers(changedMembers);
    return this.storedContacts.mergeContacts(changedMembers);
  }

  /** Updates a member whom the club has accepted or activated. Doesn't add new people to the address book. */
  async updateAcceptedMember(member: Contact): Promise<void> {
    const { userAccountId, address } = member;
    const knownMember = this.allMembers.value?.find((other) => other.userAccountId === userAccountId);
    this.showMembers([knownMember ? { ...knownMember, address } : member]);
    if (this.storedContacts.get(userAccountId)) {
      await this.storedContacts.mergeContacts([member]);
    }
  }

  replaceMember(member: Contact): Promise<void> {
    this.showMembers([member]);
    return this.storedContacts.replaceContact(member);
  }

  /** Changes the latest record of a member, so that several quick changes don't overwrite each other. */
  editMember(userAccountId: number, change: (member: Contact) => Contact): Promise<void> {
    const member = this.allMembers.value?.find((candidate) => candidate.userAccountId === userAccountId);
    if (member) {
      this.showMembers([change(member)]);
    }
    return this.storedContacts.changeContact(userAccountId, change);
  }

  /** Updates the list of all members. Does nothing until the list has loaded. */
  private showMembers(changedMembers: readonly Contact[]): void {
    const members = this.allMembers.value;
    if (!members || !changedMembers.length) return;

    const changedById = new Map(changedMembers.map((member) => [member.userAccountId, member]));
    const updatedMembers = members.map((member) => changedById.get(member.userAccountId) ?? member);
    const knownIds = new Set(members.map(({ userAccountId }) => userAccountId));
    // Answers may also contain people of other clubs, such as the authors of messages.
    const { addressBookId } = this.clubs.getCurrentClub();
    const newMembers = [...changedById.values()].filter(
      (member) => !knownIds.has(member.userAccountId) && member.addressBookId === addressBookId,
    );
    this.allMembers.next([...updatedMembers, ...newMembers]);
  }
}
