import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';

/** Opens the external pages of payment providers and of the accounting system. */
@Service()
export class ProviderPagesService {
  private readonly alerts = inject(AlertsService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /** Opens the page in a new tab. Browsers only allow this shortly after a tap, so the user may have to tap again. */
  async openPage(address: string): Promise<void> {
    if (navigator.userActivation.isActive) {
      this.generalUtils.openTab(address);
    } else {
      await this.openPageAfterTap(address, 'payments.providerPage');
    }
  }

  /** Explains first what the page is for. Ends when the user has opened it. */
  async openPageAfterTap(address: string, message: string): Promise<void> {
    const alert = await this.alerts.create({
      message,
      backdropDismiss: false,
      buttons: [{ text: 'Ok', handler: () => this.generalUtils.openTab(address) }],
    });
    await alert.present();
    await alert.onDidDismiss();
  }
}
