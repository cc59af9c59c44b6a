import { inject, Injectable, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import type { Contact } from '@common/wire/contacts';
import type { Observable } from 'rxjs';
import { MembersService } from './members.service';
import { StoredContactsService } from './stored-contacts.service';

/** After this many milliseconds, an unanswered request for all members doesn't prevent another one. */
const PATIENCE = 10_000;

/**
 * All people in the club, including those who have left, once an administrator has loaded them. The address book is the
 * part that the device stores. Every change to a member goes through this service, so that all lists show it at once.
 */
@Injectable({ providedIn: 'root' })
export class ClubMembersService {
  private readonly clubs = inject(ClubService);
  private readonly requests = inject(MembersService);
  private readonly stored = inject(StoredContactsService);
  private readonly toasts = inject(ToastService);

  private readonly all = this.clubs.createClubState<Contact[]>();
  private readonly asked = this.clubs.createClubState<number>();

  /** Undefined until the members have been loaded. */
  readonly members: Observable<Contact[] | undefined> = this.all;
  /** True if the last attempt to load the members has failed. */
  readonly membersFailed = signal(false);

  get list(): readonly Contact[] | undefined {
    return this.all.value;
  }

  /** Emits the members. If they aren't known yet, it loads them, unless `noLoad` is set. */
  getMembers(noLoad = false): Observable<Contact[] | undefined> {
    if (!this.all.value && !noLoad) {
      void this.loadMembers();
    }
    return this.members;
  }

  async loadMembers(): Promise<void> {
    this.all.next(undefined);
    const now = Date.now();
    if ((this.asked.value ?? 0) > now - PATIENCE) return;

    this.asked.next(now);
    this.membersFailed.set(false);
    const { club } = this.clubs.getCurrentClub();
    const members = await this.requests.getMembers();
    if (this.clubs.getCurrentClub().club !== club) return;

    this.asked.next(undefined);
    this.membersFailed.set(!members);
    if (!members) return;

    this.all.next(members);
    // At the top, the message would cover the menu and the back button.
    void this.toasts.presentAtBottom('paymentCenter.membersLoaded');
  }

  /** Deletes the list, so that the next call of `getMembers()` loads it again. */
  clearMembers(): void {
    this.all.next(undefined);
  }

  /**
   * Takes over members' records from an answer of the server. Resolves when the device has stored them. For changes
   * that the app makes itself, use `edit()`, because a record that was read before a request may be out of date.
   */
  change(members: Contact | readonly Contact[]): Promise<void> {
    const changed = [members].flat() as Contact[];
    this.show(changed);
    return this.stored.merge(changed);
  }

  /**
   * Updates a member who was accepted or activated. If the address book doesn't contain them, they aren't added to it.
   */
  async admit(member: Contact): Promise<void> {
    const { userAccountId, address } = member;
    const known = this.all.value?.find((other) => other.userAccountId === userAccountId);
    this.show([known ? { ...known, address } : member]);
    if (this.stored.get(userAccountId)) {
      await this.stored.merge([member]);
    }
  }

  /** Replaces the record of a member. */
  replace(member: Contact): Promise<void> {
    this.show([member]);
    return this.stored.replace(member);
  }

  /** Changes the latest record of a member, so that several quick changes don't overwrite each other. */
  edit(userAccountId: number, change: (member: Contact) => Contact): Promise<void> {
    const edited = this.all.value?.filter((member) => member.userAccountId === userAccountId).map(change);
    if (edited?.length) {
      this.show(edited);
    }
    return this.stored.change(userAccountId, change);
  }

  private show(members: readonly Contact[]): void {
    const known = this.all.value;
    if (!known || !members.length) return;

    const changed = new Map(members.map((member) => [member.userAccountId, member]));
    const renewed = known.map((member) => {
      const fresh = changed.get(member.userAccountId);
      changed.delete(member.userAccountId);
      return fresh ?? member;
    });
    // Answers may also contain people of other clubs, such as the authors of messages.
    const { addressBookId } = this.clubs.getCurrentClub();
    const added = [...changed.values()].filter((member) => member.addressBookId === addressBookId);
    this.all.next([...renewed, ...added]);
  }
}
