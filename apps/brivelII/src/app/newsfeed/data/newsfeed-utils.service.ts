import { Service } from '@angular/core';
import { canPostNews } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

@Service()
export class NewsfeedUtilsService {
  /** Whether the club allows this person to post about these teams. */
  postPermission(labels: readonly ContactLabel[], user: CurrentUser, club: ClubRecord): boolean {
    return canPostNews(user, labels, club);
  }
}
