/*
 * Reads the access flags of the current user to decide whether they may edit or see products, and
 * wraps both answers as route guards. Each check first waits until user and club belong together,
 * then looks at the flags. A guard lets the navigation continue, or sends the person to the
 * dashboard.
 */
import { inject, Injectable } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { IsVoucherAdminService } from '@app/shared/data/is-voucher-admin.service';
import type { CurrentUser } from '@common/wire/session';
import { combineLatest, filter, firstValueFrom, map } from 'rxjs';

/** Who may change what the club sells. Some administrators have nothing to do with its money. */
@Injectable({ providedIn: 'root' })
export class PaymentsRightsService {
  private readonly account = inject(UserAccountService);
  private readonly administrators = inject(IsVoucherAdminService);

  async mayEditProducts(): Promise<boolean> {
    const user = await this.known();
    return !user.address?.clubAccesses?.access?.noPayments && this.administrators.isVoucherAdmin(user);
  }

  /** The same, and treasurers. */
  async maySeeProducts(): Promise<boolean> {
    const { isTreasurer, noPayments } = (await this.known()).address?.clubAccesses?.access ?? {};
    // The noPayments flag wins over everything else: a treasurer who has it gets false.
    return !noPayments && (!!isTreasurer || (await this.mayEditProducts()));
  }

  /** As the person is in this club, not in the one before. */
  private known(): Promise<CurrentUser> {
    // While the club changes, the two streams can briefly disagree. Such pairs are skipped, so the
    // promise stays pending until the ids match.
    return firstValueFrom(
      combineLatest([this.account.currentUser, this.account.clubService.currentClub]).pipe(
        filter(([user, club]) => club.addressBookId > 0 && user.addressBookId === club.addressBookId),
        map(([user]) => user),
      ),
    );
  }
}

const orHome =
  (isAllowed: (rights: PaymentsRightsService) => Promise<boolean>): CanActivateFn =>
  async () => {
    // Both inject calls must run before the first await, because the injection context is gone
    // afterwards.
    const router = inject(Router);
    return (await isAllowed(inject(PaymentsRightsService))) || router.parseUrl('/app/dashboard');
  };

export const editsProducts = orHome((rights) => rights.mayEditProducts());
export const seesProducts = orHome((rights) => rights.maySeeProducts());
