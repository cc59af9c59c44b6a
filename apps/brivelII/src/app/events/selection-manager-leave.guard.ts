import { inject, Injectable, Injector } from '@angular/core';
import type { CanDeactivate } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';

/** The page that follows begins with the same section. */
const BEFORE_RESET = 500;

/** Keeps people on the selection manager while something waits to be saved. */
@Injectable({ providedIn: 'root' })
export class SelectionManagerLeaveGuard implements CanDeactivate<unknown> {
  private readonly alerts = inject(AlertsService);
  private readonly injector = inject(Injector);
  private readonly paneMessages = inject(PaneMessagesService);

  async canDeactivate(): Promise<boolean> {
    // The page has brought it; the first one should do without.
    const { PaymentCenterService } = await import('@app/payments/invoices/data/payment-center.service');
    const centre = this.injector.get(PaymentCenterService);
    if (this.paneMessages.selectionManagerHasNotPending) {
      // Moves that are noted in the pane are lost, too.
      if (this.paneMessages.hasNotedMoves() && !(await this.alerts.confirmDiscard())) return false;
      setTimeout(() => centre.setCurrentClubSection([]), BEFORE_RESET);
      return true;
    }
    void this.alerts.tell('selectionManager.unsaved.header', 'selectionManager.unsaved.message');
    return false;
  }
}
