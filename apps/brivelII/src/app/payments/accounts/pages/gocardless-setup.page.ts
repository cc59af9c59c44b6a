/*
 * Takes a club from its current settings to the direct debit provider's authorisation page. The
 * signed-in club, held as a signal, decides what the template shows and which country the
 * availability check uses. The button works only once that check has answered yes, and it starts a
 * task that settles the currency, fetches the provider's address, opens it and then returns to the
 * accounts page. Each step of the task depends on the one before, and a step without a result ends
 * it with the user still here.
 */
import { Component, computed, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { currencySymbol } from '@app/shared/data/texts';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { CountryFirstComponent } from '../components/country-first.component';
import { ClubCurrencyService, hasCurrency } from '../data/club-currency.service';
import { GoCardlessService } from '../data/go-cardless.service';
import { StripeAccountService } from '../data/stripe-account.service';
import { createToolUrlGetter } from '../data/tool-address';

/** Connects the club's account for direct debits on the provider's own page. */
@Component({
  selector: 'app-gocardless-setup',
  imports: [ionic, CountryFirstComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header class="ion-no-border">
      <app-standard-header
        [title]="'manageClub.accounts.setupGoCardless.heading' | translate"
        [backButton]="true"
        defaultHref="/app/manage/accounts/manage"
      />
    </ion-header>
    <ion-content>
      <ion-icon class="picture" name="business-outline" aria-hidden="true" />
      <p>{{ 'manageClub.accounts.setupGoCardless.confirmDetails' | translate }}</p>
      @if (hasClubCurrency()) {
        <p>
          {{ 'manageClub.confirmCurrency.currency' | translate }}:
          <b>{{ currencySymbol() }} {{ currentClub().currency.toUpperCase() }}</b>
        </p>
      }
      @if (currentClub().addressBookId && !currentClub().countryCode) {
        <app-country-first />
      }
      @if (paymentAvailability.value()?.goCardlessAvailable === false) {
        <p>{{ 'manageClub.accounts.setupGoCardless.goCardlessNotAvailable' | translate }}</p>
      }
      <ion-button
        expand="block"
        [disabled]="!paymentAvailability.value()?.goCardlessAvailable || doGoCardless.running()"
        (click)="doGoCardless.run()"
        >{{ 'manageClub.accounts.setupGoCardless.connectToGoCardless' | translate }}</ion-button
      >
    </ion-content>
  `,
  styles: `
    .picture {
      justify-self: center;
      color: var(--first-text);
      font-size: 64px;
    }
  `,
})
export class GocardlessSetupPage {
  private readonly currencies = inject(ClubCurrencyService);
  private readonly debits = inject(GoCardlessService);
  private readonly navigation = inject(NavController);
  private readonly browser = inject(SafariViewControllerService);
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly getToolUrl = createToolUrlGetter();

  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly hasClubCurrency = computed(() => hasCurrency(this.currentClub()));
  /**
   * Yields an empty string when the helper just gives back the upper-case code, so the template
   * doesn't print the code twice. For a currency 'chf' with the symbol 'CHF' the line reads "CHF",
   * not "CHF CHF".
   */
  protected readonly currencySymbol = computed(() => {
    const { currency } = this.currentClub();
    const symbol = currencySymbol(currency);
    const hasSymbol = symbol !== currency.toUpperCase();
    return hasSymbol ? symbol : '';
  });
  /**
   * A missing country code becomes undefined, and a resource with undefined params doesn't run its
   * loader. The value then stays undefined, which keeps the button disabled without showing the
   * "not available" text, because the template compares with false.
   */
  protected readonly paymentAvailability = resource({
    params: shallowEqualComputed(() => this.currentClub().countryCode || undefined),
    loader: ({ params }) => this.cardAccounts.getStripeGoCardlessAvailable(params),
  });

  protected readonly doGoCardless = new Task(async () => {
    // The currency has to be settled before the provider is involved. If ensureCurrency gives a
    // falsy result, no address is requested.
    const isCurrencySet = await this.currencies.ensureCurrency();
    if (!isCurrencySet) return;

    const providerUrl = await this.debits.getOAuthUrl();
    // Without an address there is nothing to open, so the user stays here and can press the button
    // again.
    if (!providerUrl) return;

    await this.browser.sysAppOpenUrl(providerUrl);
    // When the user returns, this page shows the new account.
    await this.navigation.navigateBack(this.getToolUrl('accounts/manage'));
  });
}
