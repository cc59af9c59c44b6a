import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, distinctUntilChanged, map, type Observable } from 'rxjs';

/** Until the address book of a club is there, the person's record is that of the club before. */
export const memberInCurrentClub = (
  currentUser: Observable<CurrentUser>,
  currentClub: Observable<Pick<ClubRecord, 'addressBookId'>>,
): Observable<CurrentUser | undefined> =>
  combineLatest([currentUser, currentClub]).pipe(
    map(([user, { addressBookId }]) =>
      addressBookId > 0 && user.addressBookId === addressBookId ? user : undefined,
    ),
    distinctUntilChanged(),
  );
