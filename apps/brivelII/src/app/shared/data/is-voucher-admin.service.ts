import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, distinctUntilChanged, filter, map, type Observable } from 'rxjs';

/** A member, as far as the question goes. The signed-in person's own record is one too. */
export type MaybeAdmin = Pick<CurrentUser, 'userAccountId' | 'voucherAdministrator' | 'addressBookId'>;

/** Is this member an administrator of the current club? What somebody may do says `RightsService`. */
@Injectable({ providedIn: 'root' })
export class IsVoucherAdminService {
  private readonly account = inject(UserAccountService);
  private club?: ClubRecord;
  private user?: CurrentUser;

  /** The same about the signed-in person. Known once there are a person and a club. */
  readonly currentUserIsAdmin: Observable<boolean> = combineLatest([
    this.account.currentUser,
    this.account.clubService.currentClub,
  ]).pipe(
    filter(([user, club]) => user.userAccountId > 0 && club.addressBookId > 0),
    map(([user]) => this.isVoucherAdmin(user)),
    distinctUntilChanged(),
  );

  constructor() {
    this.account.currentUser.subscribe((user) => (this.user = user));
    this.account.clubService.currentClub
      .pipe(filter(({ club }) => !!club))
      .subscribe((club) => (this.club = club));
  }

  isVoucherAdmin(contact: MaybeAdmin | null | undefined, log = false): boolean {
    if (log) {
      const club = this.club?.club ?? 'not here';
      console.log('isVoucherAdmin', contact?.voucherAdministrator, club, contact?.userAccountId);
    }
    if (!this.club) return !!contact?.voucherAdministrator;
    if (!contact?.userAccountId) return false;

    const { addressBookId } = this.club;
    const isMe = contact.userAccountId === this.user?.userAccountId;
    // A screen may still hold the person's own record from the club before.
    if (isMe && contact.addressBookId !== addressBookId && this.user?.addressBookId === addressBookId) {
      this.deepCopyAllProp(this.user, contact);
    }
    return contact.addressBookId === addressBookId && !!contact.voucherAdministrator;
  }

  /** Merges nested records that both have, and copies all other values. */
  deepCopyAllProp(source: object, target: object): void {
    const into = target as Record<string, unknown>;
    for (const [name, value] of Object.entries(source)) {
      if (typeof value !== 'object') {
        into[name] = value;
      } else if (value && Object.hasOwn(into, name) && into[name]) {
        this.deepCopyAllProp(value, into[name]);
      }
    }
  }
}
