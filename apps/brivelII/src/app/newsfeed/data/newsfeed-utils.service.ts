import { Injectable } from '@angular/core';
import { canPostNews } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

/** Who may write in the newsfeed. */
@Injectable({ providedIn: 'root' })
export class NewsfeedUtilsService {
  /** What the club decided, for somebody who writes about these teams. */
  postPermission(labels: readonly ContactLabel[], user: CurrentUser, club: ClubRecord): boolean {
    return canPostNews(user, labels, club);
  }
}
