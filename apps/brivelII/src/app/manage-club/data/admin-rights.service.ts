import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isLive, isSectionTreasurer, labelsById } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { combineLatest, distinctUntilChanged, filter, map, type Observable, of, switchMap } from 'rxjs';

/** What the signed-in person may administer in the current club. */
export interface AdminRights {
  clubAdmin: boolean;
  noPayments: boolean;
  noClubAdmin: boolean;
  noTeamAdmin: boolean;
  isTreasurer: boolean;
  kestroOnly: boolean;
  isSafeguarding: boolean;
  /** Looks after a section of the club. */
  sectionManager: boolean;
  /** No whole section, but a part of one. */
  subSectionManager: boolean;
  isSectionTreasurer: boolean;
}

@Injectable({ providedIn: 'root' })
export class AdminRightsService {
  private readonly account = inject(UserAccountService);
  private readonly labels = inject(ContactLabelService);

  /** Known once the club has told what the person is there; again after every change. */
  readonly rights: Observable<AdminRights> = combineLatest([
    this.account.currentUser,
    this.account.clubService.currentClub,
  ]).pipe(
    // Until its address book is there, the person's record is that of the club before.
    filter(([{ address }, club]) => !!address && address.addressBookId === club.addressBookId),
    map(([user]) => user),
    distinctUntilChanged(),
    switchMap((user) =>
      this.labels.currentContactLabels.pipe(
        filter((labels) => labels !== undefined),
        switchMap((labels) => {
          const { addressLabels = [] } = user;
          const isTreasurer = isSectionTreasurer({ addressLabels }, labelsById(labels));
          // A new club may have none yet.
          const managed = labels.length
            ? this.labels.getTeamsIManage(addressLabels, true, undefined, false, labels)
            : of([]);
          return managed.pipe(map((teams) => adminRights(user, teams, isTreasurer)));
        }),
      ),
    ),
  );
}

export function adminRights(
  { voucherAdministrator, address }: Pick<CurrentUser, 'voucherAdministrator' | 'address'>,
  managed: readonly ContactLabel[],
  isSectionTreasurer: boolean,
): AdminRights {
  const { access = {}, roleRef } = address?.clubAccesses ?? {};
  const live = managed.filter(isLive);
  const sectionManager = live.some(
    ({ displayAddressBook, parentContactLabelId }) => displayAddressBook || parentContactLabelId < 1,
  );
  return {
    clubAdmin: !!voucherAdministrator,
    noPayments: !!access.noPayments,
    noClubAdmin: !!access.noClubAdmin,
    noTeamAdmin: !!access.noTeamAdmin,
    isTreasurer: !!access.isTreasurer,
    kestroOnly: !!access.kestroOnly,
    isSafeguarding: roleRef === 'safeGuarding',
    sectionManager,
    subSectionManager: !sectionManager && live.some(({ displaySubSection }) => displaySubSection),
    isSectionTreasurer,
  };
}
