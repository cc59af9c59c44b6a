import { inject, Injectable, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import type { Contact } from '@common/wire/contacts';
import type { Observable } from 'rxjs';
import { MembersService } from './members.service';
import { StoredContactsService } from './stored-contacts.service';

/** A request for all members that was never answered stands in nobody's way after this time. */
const PATIENCE = 10_000;

/**
 * Everybody in the club, those who left too, once an administrator asked for them. The address book is the part that
 * the device keeps. Whatever is heard of a member goes through `change`, so that all lists show it at once.
 */
@Injectable({ providedIn: 'root' })
export class ClubMembersService {
  private readonly clubs = inject(ClubService);
  private readonly requests = inject(MembersService);
  private readonly stored = inject(StoredContactsService);
  private readonly toasts = inject(ToastService);

  private readonly all = this.clubs.createClubState<Contact[]>();
  private readonly asked = this.clubs.createClubState<number>();

  /** Undefined until they are known. */
  readonly members: Observable<Contact[] | undefined> = this.all;
  /** The last time nobody came. */
  readonly membersFailed = signal(false);

  get list(): readonly Contact[] | undefined {
    return this.all.value;
  }

  /** They are loaded when nobody has done that, unless `noLoad` forbids it. */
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
    // At the top it would lie over the menu and the way back.
    void this.toasts.presentBelow('paymentCenter.membersLoaded');
  }

  /** Whoever asks next gets them fresh from the server. */
  clearMembers(): void {
    this.all.next(undefined);
  }

  /**
   * Takes what the server said of members. Resolves once the device has it, too. A copy that was read before a request
   * may be older than what is known by then: what the app changes itself goes through `edit`.
   */
  change(members: Contact | readonly Contact[]): Promise<void> {
    const changed = [members].flat() as Contact[];
    this.show(changed);
    return this.stored.merge(changed);
  }

  /** For who was let in, or is active again: the address book takes only people whom it holds. */
  async admit(member: Contact): Promise<void> {
    const { userAccountId, address } = member;
    const known = this.all.value?.find((other) => other.userAccountId === userAccountId);
    this.show([known ? { ...known, address } : member]);
    if (this.stored.get(userAccountId)) {
      await this.stored.merge([member]);
    }
  }

  /** Puts a member's record in the place of the known one. */
  replace(member: Contact): Promise<void> {
    this.show([member]);
    return this.stored.replace(member);
  }

  /** Changes a member as they are when their turn comes, so that quick changes in a row all count. */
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
    // People of other clubs may be heard of as well, such as who writes from there.
    const { addressBookId } = this.clubs.getCurrentClub();
    const added = [...changed.values()].filter((member) => member.addressBookId === addressBookId);
    this.all.next([...renewed, ...added]);
  }
}
