import { effect, inject, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { NavController } from '@ionic/angular/nav-controller';
import { hasCurrency } from '../../accounts/data/club-currency.service';

/**
 * Leads from a page with a club's payments to the home page if the user opens another club, or if the club has no
 * currency.
 */
export function leavePageWhenClubChanges(): void {
  const navigation = inject(NavController);
  const toasts = inject(ToastService);
  const currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  let openedClubCode = '';
  effect(() => {
    const { club: clubCode, currency } = currentClub();
    if (!clubCode) return;

    const isCurrencySet = hasCurrency({ currency });
    const hasClubChanged = !!openedClubCode && openedClubCode !== clubCode;
    if (isCurrencySet && !hasClubChanged) {
      openedClubCode = clubCode;
      return;
    }

    untracked(() => {
      if (!isCurrencySet) {
        void toasts.presentToast('manageClub.editProduct.currencyRequired');
      }
      void navigation.navigateRoot('/app/dashboard');
    });
  });
}
