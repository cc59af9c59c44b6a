import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { NavController } from '@ionic/angular/nav-controller';
import { StripeAccountService } from './stripe-account.service';

/** Leads to where a club connects the account that its members' money goes to. */
@Injectable({ providedIn: 'root' })
export class PaySetupService {
  private readonly accounts = inject(StripeAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);

  /** With cards where that is possible, else with direct debits. False where neither is. */
  async open(): Promise<boolean> {
    const { stripeAvailable, goCardlessAvailable } = await this.accounts.getStripeGoCardlessAvailable();
    if (stripeAvailable || goCardlessAvailable) {
      const page = stripeAvailable ? 'manage' : 'goCardlessSetup';
      const beside = this.resolution.isMobileResolution ? '' : 'md/';
      await this.navigation.navigateForward(`/app/manage/${beside}accounts/${page}`);
      return true;
    }
    await this.alerts.tell('clubTools.noBrivelPay', 'clubTools.noBrivelPayMessage', 'Ok', {
      backdropDismiss: false,
    });
    return false;
  }
}
