import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, map, type Observable, startWith, switchMap } from 'rxjs';

/** What the signed-in person is in the current club, as far as the frame around the pages depends on it. */
export interface MemberRights {
  /** Looks after at least one team or group, or runs the club. */
  isManager: boolean;
  /** Looks after at least one team or group. */
  isTeamManager: boolean;
  isTreasurer: boolean;
  /** An administrator of the check-in at the club's venues, and of nothing else. */
  kestroOnly: boolean;
  noPayments: boolean;
  canSeeManageClub: boolean;
  /** An administrator whose tools are withheld. */
  noClubAdmin: boolean;
  isWebmaster: boolean;
  /** The club has more to show than one team. */
  showClub: boolean;
}

@Injectable({ providedIn: 'root' })
export class MemberRightsService {
  private readonly account = inject(UserAccountService);
  private readonly labels = inject(ContactLabelService);

  readonly rights: Observable<MemberRights> = combineLatest([
    this.account.currentUser,
    this.account.clubService.currentClub,
    this.labels.currentContactLabels.pipe(startWith(undefined)),
  ]).pipe(
    switchMap(([user, club, labels]) =>
      this.labels.getTeamsIManage(user.addressLabels, true).pipe(
        startWith([]),
        map((managed) => rightsOf(user, club, labels, managed.length > 0)),
      ),
    ),
  );
}

function rightsOf(
  { voucherAdministrator, isSupportUser, address, addressBookId }: CurrentUser,
  { clientSettings, addressBookId: here }: ClubRecord,
  labels: ContactLabel[] | undefined,
  managesLabels: boolean,
): MemberRights {
  // Until this club has told what the person is here, their record may speak of another one.
  const isAdministrator = !!voucherAdministrator && addressBookId === here;
  const access = address?.clubAccesses?.access ?? {};
  const teams = labels?.filter((label) => label.displayTeam && isLive(label));
  return {
    isManager: managesLabels || isAdministrator || !!isSupportUser,
    isTeamManager: managesLabels,
    isTreasurer: !!access.isTreasurer,
    kestroOnly: !!access.kestroOnly,
    noPayments: !!access.noPayments,
    canSeeManageClub: isAdministrator,
    noClubAdmin: !!access.noClubAdmin,
    isWebmaster: !!address?.isWebmaster,
    // Until the teams are known, the tab stands for the club, so that it doesn't jump in most clubs.
    showClub:
      !teams?.length || teams.length > 1 || !!clientSettings?.customise?.clubDocuments || !!isSupportUser,
  };
}
