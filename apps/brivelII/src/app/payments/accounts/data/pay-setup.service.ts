import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClubService } from '@app/session/data/club.service';
import { NavController } from '@ionic/angular/nav-controller';
import { StripeAccountService } from './stripe-account.service';
import { createToolUrlGetter } from './tool-address';

/** Opens the page on which a club connects an account to receive payments. */
@Service()
export class PaySetupService {
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly navigation = inject(NavController);
  private readonly getToolUrl = createToolUrlGetter();

  /** Prefers card payments, or else direct debits. Returns false if neither is available in the club's country. */
  async openSetupPage(): Promise<boolean> {
    // The page of accounts first asks for the country.
    const hasCountry = !!this.clubs.getCurrentClub().countryCode;
    if (!hasCountry) {
      await this.navigation.navigateForward(this.getToolUrl('accounts/manage'));
      return true;
    }

    const { stripeAvailable, goCardlessAvailable } = await this.cardAccounts.getStripeGoCardlessAvailable();
    if (stripeAvailable || goCardlessAvailable) {
      const path = stripeAvailable ? 'accounts/manage' : 'accounts/goCardlessSetup';
      await this.navigation.navigateForward(this.getToolUrl(path));
      return true;
    }

    await this.alerts.showMessage('clubTools.noBrivelPay', 'clubTools.noBrivelPayMessage', 'Ok', {
      backdropDismiss: false,
    });
    return false;
  }
}
