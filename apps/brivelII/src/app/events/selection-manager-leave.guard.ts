import { inject, Injectable } from '@angular/core';
import type { CanDeactivate } from '@angular/router';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';

/** The page that follows begins with the same section. */
const BEFORE_RESET = 500;

/** Keeps people on the selection manager while something waits to be saved. */
@Injectable({ providedIn: 'root' })
export class SelectionManagerLeaveGuard implements CanDeactivate<unknown> {
  private readonly alerts = inject(AlertsService);
  private readonly centre = inject(PaymentCenterService);

  async canDeactivate(): Promise<boolean> {
    if (this.centre.selectionManagerHasNotPending) {
      setTimeout(() => this.centre.setCurrentClubSection([]), BEFORE_RESET);
      return true;
    }
    const alert = await this.alerts.create({
      header: 'selectionManager.unsaved.header',
      message: 'selectionManager.unsaved.message',
      buttons: ['Ok'],
    });
    await alert.present();
    return false;
  }
}
