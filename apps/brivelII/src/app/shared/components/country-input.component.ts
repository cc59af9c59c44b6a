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
    <button type="button" [disabled]="disabled()" (click)="choose()">
      <span>{{ label() }}</span>
      {{ name() || ('chooseCountry.choose' | translate) }}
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
  /** The ids of the countries at the top of the list. */
  readonly first = input([1000, 1015, 1002]);

  protected readonly disabled = signal(false);
  private readonly chosen = signal<number | undefined>(undefined);
  protected readonly name = computed(() => {
    const country = countries.find(({ id }) => id === this.chosen());
    return country && countryNameFormatter(this.language)(country);
  });

  /** The countries at the top of the list, starting with the one from the device's language settings. */
  private readonly leading = computed(() => {
    const here = countryByCode(new Intl.Locale(this.language.locale()).region ?? '');
    return [...new Set([...(here ? [here.id] : []), ...this.first()])];
  });

  private changed: (id: number) => void = () => {};
  private touched: () => void = () => {};

  writeValue(id: number | null | undefined): void {
    this.chosen.set(id ?? undefined);
  }

  registerOnChange(changed: (id: number) => void): void {
    this.changed = changed;
  }

  registerOnTouched(touched: () => void): void {
    this.touched = touched;
  }

  setDisabledState(disabled: boolean): void {
    this.disabled.set(disabled);
  }

  protected async choose(): Promise<void> {
    const country = await this.modals.open(chooseCountry, { first: this.leading() });
    this.touched();
    if (!country) return;
    this.chosen.set(country.id);
    this.changed(country.id);
  }
}
