import { inject, Injector, Service } from '@angular/core';
import type { CanDeactivate } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';

/** The next page still needs the chosen section when it opens, so reset the choice after this time. */
const RESET_DELAY_MS = 500;

/** Keeps people on the selection manager while there are unsaved changes. */
@Service()
export class SelectionManagerLeaveGuard implements CanDeactivate<unknown> {
  private readonly alerts = inject(AlertsService);
  private readonly injector = inject(Injector);
  private readonly paneMessages = inject(PaneMessagesService);

  async canDeactivate(): Promise<boolean> {
    // Imported here, so that it isn't part of the first download. The selection manager has already loaded it.
    const { PaymentCenterService } = await import('@app/payments/invoices/data/payment-center.service');
    const paymentCenter = this.injector.get(PaymentCenterService);
    const hasSavedChanges = this.paneMessages.selectionManagerHasNotPending;
    if (!hasSavedChanges) {
      void this.alerts.showMessage('selectionManager.unsaved.header', 'selectionManager.unsaved.message');
      return false;
    }
    // The side pane may still contain prepared moves of members, which would be lost.
    if (this.paneMessages.hasUnconfirmedChanges() && !(await this.alerts.confirmDiscard())) return false;

    setTimeout(() => paymentCenter.setCurrentClubSection([]), RESET_DELAY_MS);
    return true;
  }
}
