import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, distinctUntilChanged, map, type Observable } from 'rxjs';

/**
 * Emits the person's record as a member of the current club. It is undefined until the club's members have loaded,
 * because `currentUser` still has the record from the previous club then.
 */
export const memberInCurrentClub = (
  currentUser: Observable<CurrentUser>,
  currentClub: Observable<Pick<ClubRecord, 'addressBookId'>>,
): Observable<CurrentUser | undefined> =>
  combineLatest([currentUser, currentClub]).pipe(
    map(([user, club]) => {
      const isMember = club.addressBookId > 0 && user.addressBookId === club.addressBookId;
      return isMember ? user : undefined;
    }),
    distinctUntilChanged(),
  );
