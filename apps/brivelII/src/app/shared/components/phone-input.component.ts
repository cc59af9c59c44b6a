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
  validatePhoneNumberLength,
} from 'libphonenumber-js';
import examples from 'libphonenumber-js/examples.mobile.json';
import { parsePhone, phoneCountry, type PhoneValue } from '../data/phone-value';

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
    const ofLanguage = new Intl.Locale(this.language.locale()).region;
    return phoneCountry([
      this.selectedCountryCode(),
      this.likelyCountryCode(),
      ofLanguage,
      this.preferredCountries()[0],
    ]);
  });
  protected readonly placeholder = computed(() => {
    const sample = this.showExample() && getExampleNumber(this.countryCode(), examples);
    return sample ? sample.formatNational() : '';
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
  protected readonly countryOptions = computed(() =>
    getCountries()
      .map((code) => this.toCountryOption(code))
      .sort((one, other) => one.name.localeCompare(other.name)),
  );
  /** True for an invalid number. While the person is still typing, only a number that is too long counts as wrong. */
  protected readonly isWrong = computed(
    () =>
      !!this.typedNumber().trim() &&
      !parsePhone(this.typedNumber(), this.countryCode()) &&
      (this.hasBeenLeft() ||
        validatePhoneNumberLength(this.typedNumber(), this.countryCode()) === 'TOO_LONG'),
  );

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
    let before: string | undefined;
    effect(() => {
      this.likelyCountryCode();
      untracked(() => {
        const typed = this.typedNumber().trim();
        const last = before;
        before = this.countryCode();
        if (!typed || !last || last === before || this.selectedCountryCode()) return;

        // The person's country became known after they had typed a number. If this number is only valid in the previous
        // country, keep that country.
        if (!parsePhone(typed, before) && parsePhone(typed, last)) {
          this.selectedCountryCode.set(last);
        }
        this.reportChange();
      });
    });
  }

  writeValue(value: PhoneValue | string | undefined | null): void {
    const read = typeof value === 'string' ? parsePhone(value, this.countryCode()) : value;
    this.typedNumber.set(read?.nationalNumber ?? (typeof value === 'string' ? value : ''));
    if (read) {
      this.selectedCountryCode.set(read.countryCode);
    }
  }

  registerOnChange(tell: (value: PhoneValue | undefined) => void): void {
    this.onChange = tell;
  }

  registerOnTouched(touch: () => void): void {
    this.onTouched = touch;
  }

  setDisabledState(disabled: boolean): void {
    this.isDisabled.set(disabled);
  }

  registerOnValidatorChange(askAgain: () => void): void {
    this.onValidatorChange = askAgain;
  }

  validate(): ValidationErrors | null {
    return this.typedNumber().trim() && !parsePhone(this.typedNumber(), this.countryCode())
      ? { phone: true }
      : null;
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
    const read = parsePhone(this.typedNumber(), this.countryCode());
    if (read?.countryCode === this.countryCode()) {
      this.typedNumber.set(read.nationalNumber);
    }
  }

  private reportChange(): void {
    this.onChange(parsePhone(this.typedNumber(), this.countryCode()));
    this.onValidatorChange();
  }

  protected toCountryOption(code: string) {
    const names = new Intl.DisplayNames(this.language.locale(), { type: 'region' });
    return { code, name: names.of(code) ?? code, dialCode: formatDialCode(code) };
  }
}

function formatDialCode(country: string): string {
  return `+${getCountryCallingCode(country as CountryCode)}`;
}
