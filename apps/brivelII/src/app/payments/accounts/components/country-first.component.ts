/*
 * Tells that the club has no country yet, and lets those who may edit products choose one through
 * `ClubCurrencyService`. Others see only the text.
 */
import { Component, inject } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubCurrencyService } from '../data/club-currency.service';

/** Asks for the club's country, which decides which accounts the club can connect. */
@Component({
  selector: 'app-country-first',
  imports: [ionic, TranslatePipe],
  template: `
    <p>{{ 'manageClub.accounts.manage.noCountry' | translate }}</p>
    @if (rights().canEditProducts) {
      <ion-button fill="outline" (click)="currencies.chooseCurrency()">{{
        'manageClub.accounts.manage.setCountry' | translate
      }}</ion-button>
    }
  `,
  styles: `
    ion-button {
      margin-block-start: var(--space-3);
    }
  `,
  host: { class: 'card' },
})
export class CountryFirstComponent {
  protected readonly currencies = inject(ClubCurrencyService);
  /**
   * Called in the template rather than read once here, so the button follows the rights when they
   * change.
   */
  protected readonly rights = inject(RightsService).rights;
}
