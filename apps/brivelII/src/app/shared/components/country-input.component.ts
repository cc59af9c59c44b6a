/*
 * Shows the chosen country on a button and lets people change it in a modal. The form writes an
 * id, from which the name is computed. A tap opens the list with the preferred countries on top,
 * and the choice goes back to the form as an id.
 */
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
  /** By default, these are England, Australia and the United States. */
  readonly preferredCountryIds = input([1000, 1015, 1002]);

  protected readonly isDisabled = signal(false);
  private readonly selectedCountryId = signal<number | undefined>(undefined);
  /**
   * An id that isn't in the list gives an empty name, just like no id, and the button then shows
   * the prompt to choose.
   */
  protected readonly countryName = computed(() => {
    const selectedCountry = countries.find(({ id }) => id === this.selectedCountryId());
    if (!selectedCountry) return '';

    const formatCountryName = countryNameFormatter(this.language);
    return formatCountryName(selectedCountry);
  });

  /** The ids of the countries at the top of the list. The first is the country in the device's language settings. */
  private readonly topCountryIds = computed(() => {
    // A locale such as "en-AU" has the region "AU", while plain "en" has none. A malformed tag
    // such as "en_AU" makes the constructor throw.
    const deviceRegion = new Intl.Locale(this.language.locale()).region ?? '';
    const deviceCountry = countryByCode(deviceRegion);
    const preferredIds = this.preferredCountryIds();
    if (!deviceCountry) return preferredIds;

    // Keeps the device's country from appearing twice. With the default ids and a device set to
    // Australia, the result is 1015, 1000, 1002.
    const otherIds = preferredIds.filter((id) => id !== deviceCountry.id);
    return [deviceCountry.id, ...otherIds];
  });

  private onChange: (id: number) => void = () => {};
  private onTouched: () => void = () => {};

  writeValue(id: number | null | undefined): void {
    this.selectedCountryId.set(id ?? undefined);
  }

  registerOnChange(onChange: (id: number) => void): void {
    this.onChange = onChange;
  }

  registerOnTouched(onTouched: () => void): void {
    this.onTouched = onTouched;
  }

  setDisabledState(isDisabled: boolean): void {
    this.isDisabled.set(isDisabled);
  }

  protected async selectCountry(): Promise<void> {
    const country = await this.modals.open(chooseCountry, { topCountryIds: this.topCountryIds() });
    // Leaving the modal without a choice also counts as touching the control, but keeps the
    // earlier country.
    this.onTouched();
    if (!country) return;
    // Angular doesn't call `writeValue` for a change that the control reports itself, so the
    // button's own state has to be set here too.
    this.selectedCountryId.set(country.id);
    this.onChange(country.id);
  }
}
