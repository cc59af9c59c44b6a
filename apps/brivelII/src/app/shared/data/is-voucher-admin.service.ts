import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, distinctUntilChanged, filter, map, type Observable } from 'rxjs';

/** The fields that are needed to check whether a member is an administrator. */
export type MaybeAdmin = Pick<CurrentUser, 'userAccountId' | 'voucherAdministrator' | 'addressBookId'>;

/**
 * Checks whether a member is an administrator of the current club. Use `RightsService` to find out what the signed-in
 * person may do.
 */
@Service()
export class IsVoucherAdminService {
  private readonly account = inject(UserAccountService);
  private club?: ClubRecord;
  private user?: CurrentUser;

  /** Whether the signed-in person is an administrator. It emits once the person and the club are known. */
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
      const clubCode = this.club?.club ?? 'not here';
      console.log('isVoucherAdmin', contact?.voucherAdministrator, clubCode, contact?.userAccountId);
    }
    if (!this.club) return !!contact?.voucherAdministrator;
    if (!contact?.userAccountId) return false;

    const { user } = this;
    const { addressBookId } = this.club;
    const isSignedInPerson = contact.userAccountId === user?.userAccountId;
    const isOutdated = contact.addressBookId !== addressBookId && user?.addressBookId === addressBookId;
    // A page may still have the person's own record from the previous club, so update it first.
    if (isSignedInPerson && isOutdated) {
      this.deepCopyAllProp(user, contact);
    }
    return contact.addressBookId === addressBookId && !!contact.voucherAdministrator;
  }

  /** Copies all simple values. Nested objects are merged if both records have them, and ignored otherwise. */
  deepCopyAllProp(source: object, target: object): void {
    const targetFields = target as Record<string, unknown>;
    for (const [name, value] of Object.entries(source)) {
      const targetValue = Object.hasOwn(targetFields, name) && targetFields[name];
      if (typeof value !== 'object') {
        targetFields[name] = value;
      } else if (value && targetValue) {
        this.deepCopyAllProp(value, targetValue);
      }
    }
  }
}
