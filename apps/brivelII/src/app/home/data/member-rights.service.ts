import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { combineLatest, map, type Observable } from 'rxjs';

/** What the signed-in person is in the current club, as far as the frame around the pages depends on it. */
export interface MemberRights {
  /** Looks after at least one team or group, or runs the club. */
  isManager: boolean;
  canSeeManageClub: boolean;
  /** An administrator whose tools are withheld. */
  noClubAdmin: boolean;
  isWebmaster: boolean;
  /** There is more than one team, so the club has a page of its own. */
  showClub: boolean;
}

@Injectable({ providedIn: 'root' })
export class MemberRightsService {
  private readonly account = inject(UserAccountService);

  readonly rights: Observable<MemberRights> = combineLatest([
    this.account.currentUser,
    this.account.clubService.currentClub,
  ]).pipe(
    map(([user]) => ({
      isManager:
        !!user.isSupportUser ||
        !!user.voucherAdministrator ||
        !!user.addressLabels?.some(({ clubRole }) => clubRole.isManager),
      canSeeManageClub: !!user.voucherAdministrator,
      noClubAdmin: !!user.address?.clubAccesses?.access?.noClubAdmin,
      isWebmaster: !!user.address?.isWebmaster,
      showClub: true,
    })),
  );
}
