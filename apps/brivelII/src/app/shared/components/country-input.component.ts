import { Component, computed, forwardRef, inject, input, signal } from '@angular/core';
import { type ControlValueAccessor, NG_VALUE_ACCESSOR } from '@angular/forms';
import { LanguageService } from '@app/platform/data/language.service';
import { countries, countryByCode } from '@common/countries';
import { TranslatePipe } from '@ngx-translate/core';
import { countryNameFormatter } from '../data/country-names';
import { ModalService } from '../modal.service';
import { chooseCountry } from '../shared.screens';

/** A form control for a country, which people choose from a list in a modal. Its value is the country's id. */
@Component({
  selector: 'app-country-input',
  imports: [TranslatePipe],
  template: `
    <button type="button" [disabled]="isDisabled()" (click)="selectCountry()">
      <span>{{ label() }}</span>
      {{ countryName() || ('chooseCountry.choose' | translate) }}
    </button>
  `,
  styleUrl: './country-input.component.css',
  providers: [
    { provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => CountryInputComponent), multi: true },
  ],
})
export class CountryInputComponent implements ControlValueAccessor {
  private readonly modals = inject(ModalService);
  private readonly language = inject(LanguageService);

  readonly label = input.required<string>();
  readonly preferredCountryIds = input([1000, 1015, 1002]);

  protected readonly isDisabled = signal(false);
  private readonly selectedCountryId = signal<number | undefined>(undefined);
  protected readonly countryName = computed(() => {
    const country = countries.find(({ id }) => id === this.selectedCountryId());
    return country && countryNameFormatter(this.language)(country);
  });

  /** The ids of the countries at the top of the list. The first is the country in the device's language settings. */
  private readonly topCountryIds = computed(() => {
    const here = countryByCode(new Intl.Locale(this.language.locale()).region ?? '');
    return [...new Set([...(here ? [here.id] : []), ...this.preferredCountryIds()])];
  });

  private onChange: (id: number) => void = () => {};
  private onTouched: () => void = () => {};

  writeValue(id: number | null | undefined): void {
    this.selectedCountryId.set(id ?? undefined);
  }

  registerOnChange(changed: (id: number) => void): void {
    this.onChange = changed;
  }

  registerOnTouched(touched: () => void): void {
    this.onTouched = touched;
  }

  setDisabledState(disabled: boolean): void {
    this.isDisabled.set(disabled);
  }

  protected async selectCountry(): Promise<void> {
    const country = await this.modals.open(chooseCountry, { topCountryIds: this.topCountryIds() });
    this.onTouched();
    if (!country) return;
    this.selectedCountryId.set(country.id);
    this.onChange(country.id);
  }
}
