import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClubService } from '@app/session/data/club.service';
import { NavController } from '@ionic/angular/nav-controller';
import { StripeAccountService } from './stripe-account.service';
import { toolAddress } from './tool-address';

/** Leads to where a club connects the account that its members' money goes to. */
@Injectable({ providedIn: 'root' })
export class PaySetupService {
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly navigation = inject(NavController);
  private readonly addressOf = toolAddress();

  /** With cards where that is possible, else with direct debits. False where neither is. */
  async open(): Promise<boolean> {
    // That page asks for the country first.
    if (!this.clubs.getCurrentClub().countryCode) {
      await this.navigation.navigateForward(this.addressOf('accounts/manage'));
      return true;
    }
    const { stripeAvailable, goCardlessAvailable } = await this.cardAccounts.getStripeGoCardlessAvailable();
    if (stripeAvailable || goCardlessAvailable) {
      const page = stripeAvailable ? 'manage' : 'goCardlessSetup';
      await this.navigation.navigateForward(this.addressOf(`accounts/${page}`));
      return true;
    }
    await this.alerts.tell('clubTools.noBrivelPay', 'clubTools.noBrivelPayMessage', 'Ok', {
      backdropDismiss: false,
    });
    return false;
  }
}
