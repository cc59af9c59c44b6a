import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';

/** Leads to the page of a provider of which the server told the address. */
@Injectable({ providedIn: 'root' })
export class ProviderPagesService {
  private readonly alerts = inject(AlertsService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /** Browsers open a window only soon after a tap: who had to wait for the address taps once more. */
  async open(address: string): Promise<void> {
    if (navigator.userActivation.isActive) {
      this.generalUtils.openTab(address);
    } else {
      await this.openWithTap(address, 'payments.providerPage');
    }
  }

  /** Says first what awaits the person there. Answers when they have gone. */
  async openWithTap(address: string, message: string): Promise<void> {
    const alert = await this.alerts.create({
      message,
      backdropDismiss: false,
      buttons: [{ text: 'Ok', handler: () => this.generalUtils.openTab(address) }],
    });
    await alert.present();
    await alert.onDidDismiss();
  }
}
