import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, distinctUntilChanged, map, type Observable } from 'rxjs';

/**
 * Emits the person's record as a member of the current club. After a change of the club, it emits undefined until the
 * new club's members have loaded.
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
