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

let inputs = 0;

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
  /** The code of the person's country, if it is known. The default is the country of the club. */
  readonly near = input('');
  /** Shows an example of a phone number of the selected country. */
  readonly example = input(false);
  readonly inputId = input(`phone-${++inputs}`);

  protected readonly text = signal('');
  protected readonly disabled = signal(false);
  protected readonly left = signal(false);
  private readonly chosen = signal('');
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly nearest = computed(() => this.near() || this.club().countryCode);
  protected readonly country = computed(() => {
    const ofLanguage = new Intl.Locale(this.language.locale()).region;
    return phoneCountry([this.chosen(), this.nearest(), ofLanguage, this.preferredCountries()[0]]);
  });
  protected readonly placeholder = computed(() => {
    const sample = this.example() && getExampleNumber(this.country(), examples);
    return sample ? sample.formatNational() : '';
  });
  protected readonly dialCode = computed(() => dialCode(this.country()));

  protected readonly preferred = computed(() =>
    this.preferredCountries().map((code) => this.named(code.toUpperCase())),
  );
  /**
   * True if the selected country is one of those at the top. It is also in the full list below, but must be selected
   * only once.
   */
  protected readonly isPreferred = computed(() =>
    this.preferred().some(({ code }) => code === this.country()),
  );
  protected readonly countries = computed(() =>
    getCountries()
      .map((code) => this.named(code))
      .sort((one, other) => one.name.localeCompare(other.name)),
  );
  /** True for an invalid number. While the person is still typing, only a number that is too long counts as wrong. */
  protected readonly wrong = computed(
    () =>
      !!this.text().trim() &&
      !parsePhone(this.text(), this.country()) &&
      (this.left() || validatePhoneNumberLength(this.text(), this.country()) === 'TOO_LONG'),
  );

  private readonly complete = computed(() => parsePhone(this.text(), this.country())?.internationalNumber);
  private readonly kind = resource({
    params: this.complete,
    loader: async ({ params: internationalNumber }) => {
      const { PhoneNumberValidator } = await import('../data/phone-number-validator');
      return PhoneNumberValidator(new FormControl({ internationalNumber }));
    },
  });
  /** Whether it is a landline number. Some people have no other, so it is accepted. */
  protected readonly isLandline = computed(
    () => this.kind.hasValue() && this.kind.value()?.['wrongNumber'] === 'FIXED_LINE',
  );

  private tell: (value: PhoneValue | undefined) => void = () => {};
  private touch: () => void = () => {};
  private askAgain: () => void = () => {};

  constructor() {
    let before: string | undefined;
    effect(() => {
      this.nearest();
      untracked(() => {
        const typed = this.text().trim();
        const last = before;
        before = this.country();
        if (!typed || !last || last === before || this.chosen()) return;

        // The person's country is known only now. If the typed number is valid there but not in the previous country,
        // switch to it.
        if (!parsePhone(typed, before) && parsePhone(typed, last)) {
          this.chosen.set(last);
        }
        this.changed();
      });
    });
  }

  writeValue(value: PhoneValue | string | undefined | null): void {
    const read = typeof value === 'string' ? parsePhone(value, this.country()) : value;
    this.text.set(read?.nationalNumber ?? (typeof value === 'string' ? value : ''));
    if (read) {
      this.chosen.set(read.countryCode);
    }
  }

  registerOnChange(tell: (value: PhoneValue | undefined) => void): void {
    this.tell = tell;
  }

  registerOnTouched(touch: () => void): void {
    this.touch = touch;
  }

  setDisabledState(disabled: boolean): void {
    this.disabled.set(disabled);
  }

  registerOnValidatorChange(askAgain: () => void): void {
    this.askAgain = askAgain;
  }

  validate(): ValidationErrors | null {
    return this.text().trim() && !parsePhone(this.text(), this.country()) ? { phone: true } : null;
  }

  protected typed(event: Event): void {
    this.text.set((event.target as HTMLInputElement).value);
    this.changed();
  }

  protected choose(event: Event): void {
    this.chosen.set((event.target as HTMLSelectElement).value);
    this.changed();
  }

  protected leave(): void {
    this.left.set(true);
    this.touch();
    const read = parsePhone(this.text(), this.country());
    if (read?.countryCode === this.country()) {
      this.text.set(read.nationalNumber);
    }
  }

  private changed(): void {
    this.tell(parsePhone(this.text(), this.country()));
    this.askAgain();
  }

  protected named(code: string) {
    const names = new Intl.DisplayNames(this.language.locale(), { type: 'region' });
    return { code, name: names.of(code) ?? code, dialCode: dialCode(code) };
  }
}

function dialCode(country: string): string {
  return `+${getCountryCallingCode(country as CountryCode)}`;
}
