/*
 * Lets a club confirm its country and currency, and shows which payment services are available in
 * that country. The selected country code drives the page: the name, the suggested currency, the
 * order of the currency list and the availability check all follow from it. Choices from the two
 * pickers go through `valueChanged`, where a new country also selects its first currency. Saving
 * sends both codes and closes the modal with the updated club.
 */
import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { countryNameFormatter } from '@app/shared/data/country-names';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { chooseCountry, searchList } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { hasCurrency } from '../data/club-currency.service';
import { CurrencyUtilsService } from '../data/currency-utils.service';
import { StripeAccountService } from '../data/stripe-account.service';

/** The ids of the countries that are listed first, because most clubs are there. */
const TOP_COUNTRY_IDS = [1000, 1015, 1002];

/** Lets a club choose its country and its currency. */
@Component({
  selector: 'app-confirm-currency',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'manageClub.confirmCurrency.heading' | translate" />
    <ion-content>
      <p>{{ 'manageClub.confirmCurrency.pleaseConfirm' | translate }}</p>
      <ion-list>
        <ion-item button detail (click)="chooseCountry()">
          <ion-label>
            <p>{{ 'createClub.countryName' | translate }}*</p>
            {{ countryName() || ('chooseCountry.choose' | translate) }}
          </ion-label>
        </ion-item>
        @if (countrySpecs.isLoading()) {
          <ion-item><ion-spinner [attr.aria-label]="'Loading...' | translate" /></ion-item>
        } @else {
          <ion-item button detail [disabled]="!currencyList().length" (click)="chooseCurrency()">
            <ion-label>
              <p>{{ 'manageClub.confirmCurrency.currency' | translate }}</p>
              {{ currencyName() || ('manageClub.confirmCurrency.choose' | translate) }}
            </ion-label>
          </ion-item>
        }
      </ion-list>
      @if (paymentAvailability.isLoading()) {
        <ion-spinner [attr.aria-label]="'Loading...' | translate" />
      } @else if (paymentAvailability.hasValue() && paymentAvailability.value(); as can) {
        @if (!can.stripeAvailable && !can.goCardlessAvailable) {
          <p>{{ 'manageClub.confirmCurrency.brivelPayNotAvailable' | translate }}</p>
        }
        @if (can.stripeAvailable) {
          <p>{{ 'manageClub.confirmCurrency.acceptCardPaymentWithStripe' | translate }}</p>
        }
        @if (can.goCardlessAvailable) {
          <p>{{ 'manageClub.confirmCurrency.acceptDirectDebitsWithGoCardless' | translate }}</p>
        }
      }
      <p class="soft">{{ 'manageClub.confirmCurrency.onceSet' | translate }}</p>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button
          expand="block"
          [disabled]="!countryCode() || !currency() || saving.running()"
          (click)="saving.run()"
          >{{ 'manageClub.confirmCurrency.save' | translate }}</ion-button
        >
      </ion-toolbar>
    </ion-footer>
  `,
})
export class ConfirmCurrencyComponent extends ModalScreen<ClubRecord> {
  private readonly account = inject(UserAccountService);
  private readonly currencyUtils = inject(CurrencyUtilsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly cardAccounts = inject(StripeAccountService);

  readonly currentClub = input.required<ClubRecord>();

  /**
   * Country codes are kept in lower case on this page, because `getCurrencies` compares them that
   * way. An empty code keeps the save button disabled.
   */
  protected readonly countryCode = linkedSignal(() => (this.currentClub().countryCode ?? '').toLowerCase());
  private readonly selectedCurrency = signal('');
  /** The selected currency. If the user hasn't selected any, it is the club's own currency or that of its country. */
  protected readonly currency = computed(() => {
    // The order matters: the user's choice comes before the club's currency, and that comes before
    // the first currency of the country. The result is empty if none is known, for example while
    // the countries are loading, and the club can't be saved then.
    const selectedCurrency = this.selectedCurrency();
    if (selectedCurrency) return selectedCurrency;

    const club = this.currentClub();
    if (hasCurrency(club)) return club.currency.toLowerCase();
    return this.countryCurrencies()[0] ?? '';
  });
  /** The selected name, because for example Wales and Scotland share a country code. */
  private readonly selectedCountryName = signal('');
  protected readonly countryName = computed(() => {
    const selectedName = this.selectedCountryName();
    if (selectedName) return selectedName;

    const code = this.countryCode().toUpperCase();
    // `Intl.DisplayNames` throws a RangeError for a malformed code such as an empty string, so
    // only two letters get through.
    const isCountryCode = /^[A-Z]{2}$/.test(code);
    if (!isCountryCode) return '';

    // With the fallback `none`, an unknown code gives undefined instead of the code itself. The
    // name is then empty, and the template asks the user to choose a country.
    const countryNames = new Intl.DisplayNames([this.language.locale()], {
      type: 'region',
      fallback: 'none',
    });
    return countryNames.of(code) ?? '';
  });
  protected readonly countrySpecs = resource({ loader: () => this.currencyUtils.getOtherCountrySpecs() });
  /**
   * `hasValue` is checked first, so the list is empty while the countries are loading or if that
   * has failed. The values that are computed from it then need no checks of their own.
   */
  private readonly loadedCountries = computed(() =>
    this.countrySpecs.hasValue() ? this.countrySpecs.value() : [],
  );
  private readonly countryCurrencies = computed(() => this.getCurrencies(this.countryCode()));
  /** The currencies of the selected country come first. */
  protected readonly currencyList = computed(() => {
    // Several countries can share a currency, as many do with the euro. The set keeps each code
    // once.
    const codes = new Set(this.loadedCountries().flatMap(({ currency }) => currency));
    const currencyNames = new Intl.DisplayNames([this.language.locale()], { type: 'currency' });
    // The value is in lower case to match `currency`, while the name keeps the code as it was
    // loaded. In English, EUR becomes the value 'eur' with the name 'Euro (EUR)'.
    const entries = [...codes].map((code) => ({
      value: code.toLowerCase(),
      name: `${currencyNames.of(code) ?? code} (${code})`,
    }));
    const sortedEntries = entries.sort((first, second) => first.name.localeCompare(second.name));

    const countryCurrencies = this.countryCurrencies();
    // Filtering keeps the order by name within both groups. For a country with the euro, 'eur'
    // comes first and all other currencies follow alphabetically.
    return [
      ...sortedEntries.filter(({ value }) => countryCurrencies.includes(value)),
      ...sortedEntries.filter(({ value }) => !countryCurrencies.includes(value)),
    ];
  });
  /**
   * Undefined if the list doesn't contain the currency, for example before the countries have
   * loaded. The template then shows the prompt to choose one.
   */
  protected readonly currencyName = computed(
    () => this.currencyList().find(({ value }) => value === this.currency())?.name,
  );
  /**
   * Runs again for each new country. An empty code becomes undefined, and a resource doesn't call
   * its loader for undefined params, so nothing is requested before a country is known.
   */
  protected readonly paymentAvailability = resource({
    params: shallowEqualComputed(() => this.countryCode() || undefined),
    loader: ({ params }) => this.cardAccounts.getStripeGoCardlessAvailable(params),
  });

  protected readonly saving = new Task(async () => {
    const changes = { countryCode: this.countryCode(), currency: this.currency() };
    const updatedClub = await this.account.updateClubWS(changes, this.currentClub().club);
    // A string as the result means that the update has failed. The modal then stays open with the
    // choices, and otherwise the caller gets the updated club.
    const hasFailed = typeof updatedClub === 'string';
    if (!hasFailed) {
      await this.close(updatedClub);
    }
  });

  protected async chooseCountry(): Promise<void> {
    const country = await this.modals.open(chooseCountry, { topCountryIds: TOP_COUNTRY_IDS });
    // If the picker gives no country, the name, the code and the currency all stay as they are.
    if (!country) return;

    const getCountryName = countryNameFormatter(this.language);
    this.selectedCountryName.set(getCountryName(country));
    this.valueChanged(country.code.toLowerCase(), 'countryCode');
  }

  protected async chooseCurrency(): Promise<void> {
    const title = 'manageClub.confirmCurrency.currency';
    const inputs = { title, entries: this.currencyList(), selectedValue: this.currency() };
    const selectedCurrency = await this.modals.open(searchList, inputs);
    // The result is passed on unchecked, because `valueChanged` ignores anything that isn't a
    // string, such as undefined.
    this.valueChanged(selectedCurrency, 'currency');
  }

  protected valueChanged(value: unknown, field: 'countryCode' | 'currency'): void {
    if (typeof value !== 'string') return;

    if (field === 'currency') {
      this.selectedCurrency.set(value);
      // A new currency leaves the country alone, so a club can use a currency that isn't its
      // country's own.
      return;
    }
    this.countryCode.set(value);
    // A new country replaces even a currency that the user or the club had set before: a club with
    // 'gbp' that selects 'fr' gets 'eur'. If no currency is known for the country, the earlier
    // selection stays.
    const [countryCurrency] = this.getCurrencies(value);
    if (countryCurrency) {
      this.selectedCurrency.set(countryCurrency);
    }
  }

  private getCurrencies(countryCode: string): string[] {
    // Only the loaded code is converted, so the argument must already be in lower case: 'fr' finds
    // a country with the code 'FR', but 'FR' finds nothing. An unknown country gives an empty
    // list.
    const country = this.loadedCountries().find(({ cca2 }) => cca2.toLowerCase() === countryCode);
    const currencyCodes = country?.currency ?? [];
    return currencyCodes.map((code) => code.toLowerCase());
  }
}
