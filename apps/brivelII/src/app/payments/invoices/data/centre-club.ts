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
  const club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  let opened = '';
  effect(() => {
    const { club: code, currency } = club();
    if (!code) return;
    const isKept = hasCurrency({ currency });
    if (isKept && (!opened || opened === code)) return void (opened = code);
    untracked(() => {
      if (!isKept) {
        void toasts.presentToast('manageClub.editProduct.currencyRequired');
      }
      void navigation.navigateRoot('/app/dashboard');
    });
  });
}
