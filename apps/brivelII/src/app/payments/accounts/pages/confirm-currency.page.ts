import { Component, computed, inject, input, linkedSignal, resource } from '@angular/core';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { countries } from '@common/countries';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { CurrencyUtilsService } from '../data/currency-utils.service';
import { hasCurrency } from '../data/club-currency.service';
import { StripeAccountService } from '../data/stripe-account.service';

/** In which country a club is, and in which money it is paid. */
@Component({
  selector: 'app-confirm-currency',
  imports: [ionic, TranslatePipe, VimblyHeaderComponent],
  template: `
    <app-vimbly-header [swipeClose]="false" [otherTitle]="'manageClub.confirmCurrency.heading' | translate" />
    <ion-content>
      <p>{{ 'manageClub.confirmCurrency.pleaseConfirm' | translate }}</p>
      <ion-select
        labelPlacement="stacked"
        interface="modal"
        [label]="'manageClub.confirmCurrency.country' | translate"
        [value]="countryCode()"
        (ionChange)="valueChanged($event.detail.value, 'countryCode')"
      >
        @for (country of countryList; track country.code) {
          <ion-select-option [value]="country.code">{{ country.name }}</ion-select-option>
        }
      </ion-select>
      <ion-select
        labelPlacement="stacked"
        interface="modal"
        [label]="'manageClub.confirmCurrency.currency' | translate"
        [value]="currency()"
        (ionChange)="valueChanged($event.detail.value, 'currency')"
      >
        @for (one of currencyList.value(); track one.code) {
          <ion-select-option [value]="one.code">{{ one.name }}</ion-select-option>
        }
      </ion-select>
      @if (available.value(); as can) {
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
  private readonly stripe = inject(StripeAccountService);
  private readonly toasts = inject(ToastService);

  readonly currentClub = input.required<ClubRecord>();

  protected readonly countryCode = linkedSignal(() => (this.currentClub().countryCode ?? '').toLowerCase());
  protected readonly currency = linkedSignal(() =>
    hasCurrency(this.currentClub()) ? this.currentClub().currency.toLowerCase() : '',
  );
  /** The countries of the United Kingdom share a code. */
  protected readonly countryList = [
    ...new Map(
      countries.map(({ code, name }) => [
        code,
        { code: code.toLowerCase(), name: this.nameOf(code) ?? name },
      ]),
    ).values(),
  ].sort((one, other) => one.name.localeCompare(other.name));
  private readonly specs = resource({ loader: () => this.currencyUtils.getOtherCountrySpecs() });
  protected readonly currencyList = {
    value: computed(() => {
      const codes = new Set((this.specs.value() ?? []).flatMap(({ currency }) => currency));
      const names = new Intl.DisplayNames([this.language.locale()], { type: 'currency' });
      return [...codes]
        .map((code) => ({ code: code.toLowerCase(), name: `${names.of(code) ?? code} (${code})` }))
        .sort((one, other) => one.name.localeCompare(other.name));
    }),
  };
  protected readonly available = resource({
    params: () => this.countryCode() || undefined,
    loader: ({ params }) => this.stripe.getStripeGoCardlessAvailable(params),
  });

  protected readonly saving = new Task(async () => {
    const changes = { countryCode: this.countryCode(), currency: this.currency() };
    const saved = await this.account.updateClubWS(changes, this.currentClub().club);
    if (typeof saved === 'string') void this.toasts.presentToast(saved);
    else await this.close(saved);
  });

  /** Parts of a country share its code. */
  private nameOf(code: string): string | undefined {
    const names = new Intl.DisplayNames([this.language.locale()], { type: 'region', fallback: 'none' });
    return /^[A-Z]{2}$/i.test(code) ? names.of(code.toUpperCase()) : undefined;
  }

  protected valueChanged(value: unknown, field: 'countryCode' | 'currency'): void {
    if (typeof value !== 'string') return;
    this[field].set(value);
    // A country's own money is the likely one.
    const spec = this.specs.value()?.find(({ cca2 }) => cca2.toLowerCase() === value);
    const [own] = (field === 'countryCode' && spec?.currency) || [];
    if (own) this.currency.set(own.toLowerCase());
  }
}
