import {
  Component,
  computed,
  effect,
  forwardRef,
  inject,
  input,
  resource,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import {
  type ControlValueAccessor,
  FormControl,
  NG_VALIDATORS,
  NG_VALUE_ACCESSOR,
  type ValidationErrors,
  type Validator,
} from '@angular/forms';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { TranslatePipe } from '@ngx-translate/core';
import {
  type CountryCode,
  getCountries,
  getCountryCallingCode,
  getExampleNumber,
  isValidPhoneNumber,
  validatePhoneNumberLength,
} from 'libphonenumber-js';
import examples from 'libphonenumber-js/examples.mobile.json';
import { firstPhoneCountry, parsePhone, type PhoneValue } from '../data/phone-value';

let inputCount = 0;

/**
 * A form control for a phone number of any country. Its value is a `PhoneValue`, or undefined if the field is empty. An
 * invalid number makes the control invalid.
 */
@Component({
  selector: 'app-phone-input',
  imports: [TranslatePipe],
  templateUrl: './phone-input.component.html',
  styleUrl: './phone-input.component.css',
  providers: [
    { provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => PhoneInputComponent), multi: true },
    { provide: NG_VALIDATORS, useExisting: forwardRef(() => PhoneInputComponent), multi: true },
  ],
})
export class PhoneInputComponent implements ControlValueAccessor, Validator {
  private readonly language = inject(LanguageService);

  readonly label = input('');
  /** The two-letter codes of the countries at the top of the list. */
  readonly preferredCountries = input<string[]>(['gb']);
  /** The two-letter code of the person's country. By default, it is the club's country. */
  readonly homeCountryCode = input('');
  /** Shows an example of a phone number of the selected country. */
  readonly showExample = input(false);
  readonly inputId = input(`phone-${++inputCount}`);

  protected readonly typedNumber = signal('');
  protected readonly isDisabled = signal(false);
  protected readonly hasBeenLeft = signal(false);
  private readonly selectedCountryCode = signal('');
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly likelyCountryCode = computed(() => this.homeCountryCode() || this.club().countryCode);
  protected readonly countryCode = computed(() => {
    const languageRegion = new Intl.Locale(this.language.locale()).region;
    return firstPhoneCountry([
      this.selectedCountryCode(),
      this.likelyCountryCode(),
      languageRegion,
      this.preferredCountries()[0],
    ]);
  });
  protected readonly placeholder = computed(() => {
    if (!this.showExample()) return '';
    const exampleNumber = getExampleNumber(this.countryCode(), examples);
    return exampleNumber?.formatNational() ?? '';
  });
  protected readonly dialCode = computed(() => formatDialCode(this.countryCode()));

  protected readonly preferredCountryOptions = computed(() =>
    this.preferredCountries().map((code) => this.toCountryOption(code.toUpperCase())),
  );
  /**
   * True if the selected country is at the top of the list. The full list below contains it again, but only one of the
   * two entries may be selected.
   */
  protected readonly isPreferred = computed(() =>
    this.preferredCountryOptions().some(({ code }) => code === this.countryCode()),
  );
  private readonly countryNames = computed(
    () => new Intl.DisplayNames(this.language.locale(), { type: 'region' }),
  );
  protected readonly countryOptions = computed(() => {
    const options = getCountries().map((code) => this.toCountryOption(code));
    return options.sort((a, b) => a.name.localeCompare(b.name));
  });
  /** True for an invalid number. While the person is still typing, only a number that is too long counts as wrong. */
  protected readonly isWrong = computed(() => {
    const isTooLong = validatePhoneNumberLength(this.typedNumber(), this.countryCode()) === 'TOO_LONG';
    const isFinishedOrTooLong = this.hasBeenLeft() || isTooLong;
    return isFinishedOrTooLong && this.isNumberInvalid();
  });
  private readonly isNumberInvalid = computed(() => {
    const hasNumber = !!this.typedNumber().trim();
    return hasNumber && !parsePhone(this.typedNumber(), this.countryCode());
  });

  private readonly internationalNumber = computed(
    () => parsePhone(this.typedNumber(), this.countryCode())?.internationalNumber,
  );
  private readonly numberTypeError = resource({
    params: this.internationalNumber,
    loader: async ({ params: internationalNumber }) => {
      const { PhoneNumberValidator } = await import('../data/phone-number-validator');
      return PhoneNumberValidator(new FormControl({ internationalNumber }));
    },
  });
  /** Landline numbers only cause a hint and no error, because some people have no mobile phone. */
  protected readonly isLandline = computed(
    () => this.numberTypeError.hasValue() && this.numberTypeError.value()?.['wrongNumber'] === 'FIXED_LINE',
  );

  private onChange: (value: PhoneValue | undefined) => void = () => {};
  private onTouched: () => void = () => {};
  private onValidatorChange: () => void = () => {};

  constructor() {
    let lastCountryCode: string | undefined;
    effect(() => {
      this.likelyCountryCode();
      untracked(() => {
        const previousCountryCode = lastCountryCode;
        lastCountryCode = this.countryCode();
        if (previousCountryCode && previousCountryCode !== lastCountryCode) {
          this.handleCountryChange(previousCountryCode, lastCountryCode);
        }
      });
    });
  }

  private handleCountryChange(previousCountryCode: string, newCountryCode: string): void {
    const typedNumber = this.typedNumber().trim();
    if (!typedNumber || this.selectedCountryCode()) return;

    // The person's country became known after they had typed a number. If this number is only valid in the previous
    // country, keep that country.
    const isValidInNewCountry = !!parsePhone(typedNumber, newCountryCode);
    const isValidInPreviousCountry = !!parsePhone(typedNumber, previousCountryCode);
    if (isValidInPreviousCountry && !isValidInNewCountry) {
      this.selectedCountryCode.set(previousCountryCode);
    }
    this.reportChange();
  }

  writeValue(value: PhoneValue | string | undefined | null): void {
    const phone = typeof value === 'string' ? parsePhone(value, this.countryCode()) : value;
    const invalidNumber = typeof value === 'string' ? value : '';
    this.typedNumber.set(phone?.nationalNumber ?? invalidNumber);
    if (phone) {
      this.selectedCountryCode.set(phone.countryCode);
    }
  }

  registerOnChange(onChange: (value: PhoneValue | undefined) => void): void {
    this.onChange = onChange;
  }

  registerOnTouched(onTouched: () => void): void {
    this.onTouched = onTouched;
  }

  setDisabledState(isDisabled: boolean): void {
    this.isDisabled.set(isDisabled);
  }

  registerOnValidatorChange(onValidatorChange: () => void): void {
    this.onValidatorChange = onValidatorChange;
  }

  validate(): ValidationErrors | null {
    return this.isNumberInvalid() ? { phone: true } : null;
  }

  protected handleInput(event: Event): void {
    this.typedNumber.set((event.target as HTMLInputElement).value);
    this.reportChange();
  }

  protected selectCountry(event: Event): void {
    this.selectedCountryCode.set((event.target as HTMLSelectElement).value);
    this.reportChange();
  }

  protected handleBlur(): void {
    this.hasBeenLeft.set(true);
    this.onTouched();
    this.selectCountryOfForeignNumber();
    const phone = parsePhone(this.typedNumber(), this.countryCode());
    if (phone?.countryCode === this.countryCode()) {
      this.typedNumber.set(phone.nationalNumber);
    }
  }

  /**
   * Selects the country of the person's language if the number is only valid there. Somebody from Spain who joins an
   * English club often types a Spanish number and doesn't notice the country beside it.
   */
  private selectCountryOfForeignNumber(): void {
    const { region } = new Intl.Locale(this.language.locale()).maximize();
    const isValidIn = (country: string) =>
      isValidPhoneNumber(this.typedNumber(), country.toUpperCase() as CountryCode);
    const hasChosenCountry = !!this.selectedCountryCode();
    if (hasChosenCountry || !region || isValidIn(this.countryCode()) || !isValidIn(region)) return;

    this.selectedCountryCode.set(region);
    this.reportChange();
  }

  private reportChange(): void {
    const phone = parsePhone(this.typedNumber(), this.countryCode());
    this.onChange(phone);
    this.onValidatorChange();
  }

  protected toCountryOption(code: string) {
    const name = this.countryNames().of(code) ?? code;
    return { code, name, dialCode: formatDialCode(code) };
  }
}

function formatDialCode(country: string): string {
  return `+${getCountryCallingCode(country as CountryCode)}`;
}
