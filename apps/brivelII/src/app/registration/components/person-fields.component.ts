import {
  booleanAttribute,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ReactiveFormsModule, Validators } from '@angular/forms';
import { CountryInputComponent } from '@app/shared/components/country-input.component';
import { DateInputComponent } from '@app/shared/components/date-input.component';
import { PhoneInputComponent } from '@app/shared/components/phone-input.component';
import { ionic } from '@app/shared/ionic';
import { countries } from '@common/countries';
import { genders } from '@common/members';
import type { OpenClub, RegistrationLabel } from '@common/wire/registration';
import { IonSelect } from '@ionic/angular/ion-select';
import { TranslatePipe } from '@ngx-translate/core';
import { debounceTime, map, of, startWith, switchMap } from 'rxjs';
import { AddressLookupService, type FoundAddress, lookedUp } from '../data/address-lookup.service';
import type { PersonControls, PersonForm } from '../data/person-form';
import { WhyButtonComponent } from './why-button.component';

const QUIET = 400;
/** On screens narrower than this, lists don't open by themselves, because they would be in the way on a phone. */
const pickerWidth = 568;

/** The fields for a person's details. It shows a field for each control of the form. */
@Component({
  selector: 'app-person-fields',
  imports: [
    ionic,
    CountryInputComponent,
    DateInputComponent,
    PhoneInputComponent,
    ReactiveFormsModule,
    TranslatePipe,
    WhyButtonComponent,
  ],
  templateUrl: './person-fields.component.html',
  styleUrl: './person-fields.component.css',
})
export class PersonFieldsComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);
  protected readonly lookup = inject(AddressLookupService);

  readonly form = input.required<PersonForm>();
  readonly club = input.required<OpenClub>();
  /** The groups that a new member can choose. */
  readonly labels = input<RegistrationLabel[]>([]);
  /** The form of another person, whose address can be copied. */
  readonly near = input<PersonForm>();
  /** The name of that other person. Undefined if it is the guardian. */
  readonly nearWhom = input<string>();
  /**
   * The first name of a person who is being edited. The labels then contain this name, and no addresses are looked up.
   */
  readonly whose = input<string>();
  /** Shows a button beside each field that explains why the club asks for it. */
  readonly explains = input(false, { transform: booleanAttribute });

  protected readonly wasAsked = signal(false);
  protected readonly settings = computed(() => this.club().registrationSettings);
  protected readonly genderOrSex = computed(() => this.settings()?.genderOrSex ?? 'gender');
  protected readonly genders = computed(() => (this.genderOrSex() === 'sex' ? genders.slice(0, 2) : genders));
  protected readonly single = computed(() => !!this.settings()?.['singleSectionChoice']);
  protected readonly lastYear = new Date().getFullYear() - 2;
  protected readonly phoneCountries = computed(() => {
    const own = (this.club().countryCode || 'gb').toLowerCase();
    return [own, ...['us', 'au', 'gb'].filter((code) => code !== own)];
  });

  /** Addresses can only be looked up by British postcodes. */
  protected readonly findsAddresses = computed(
    () => this.lookup.isOn && (this.club().countryCode || 'gb').toLowerCase() === 'gb',
  );
  /** True if the person types the address instead of looking it up. */
  protected readonly manual = linkedSignal(computed(() => !this.findsAddresses()));
  /** The postcode to look up. Setting the same one again repeats the search. */
  private readonly postcode = signal('', { equal: () => false });
  protected readonly addresses = toSignal(
    toObservable(this.postcode).pipe(
      debounceTime(QUIET),
      switchMap((typed) => {
        const postcode = this.manual() || this.whose() ? undefined : lookedUp(typed);
        return postcode ? this.lookup.find(postcode) : of([]);
      }),
      map((found) => {
        if (!found) {
          this.manual.set(true);
        }
        return found ?? [];
      }),
      startWith<FoundAddress[]>([]),
    ),
    { initialValue: [] },
  );

  /** Marks all missing fields, and scrolls to the first. */
  async showMissing(): Promise<void> {
    this.form().markAllAsTouched();
    this.wasAsked.set(true);
    const first = this.element.nativeElement.querySelector<HTMLElement>('form .ng-invalid');
    first?.scrollIntoView({ block: 'center' });
    if (first?.localName === 'ion-input') {
      await (first as HTMLIonInputElement).setFocus();
    }
  }

  /** A star for required fields. */
  protected mark(name: keyof PersonControls): string {
    const control = this.form().controls[name];
    return control?.hasValidator(Validators.required) ? ' *' : '';
  }

  protected findAddress(event: Event): void {
    this.postcode.set((event.target as HTMLIonInputElement).value as string);
  }

  protected toggleAddressType(): void {
    this.manual.update((manual) => !manual);
    this.postcode.set(this.form().controls.postCode?.value ?? '');
  }

  protected selectAddress(address: FoundAddress | undefined): void {
    if (!address) return;
    const country = countries.find(({ name }) => name === address.country);
    this.form().patchValue({
      address1: address.line_1,
      address2: address.line_2,
      city: address.town_or_city,
      county: address.county,
      ...(country && { countryId: country.id }),
    });
    this.manual.set(true);
  }

  protected lines({ formatted_address: lines }: FoundAddress): string {
    return lines.join(' ').replace(/\s+/g, ' ').trim();
  }

  /** Whether this person has the same address as the other one, who has to have entered it first. */
  protected readonly samePostCodeAsGuardian = signal(false);
  protected readonly hasAddress = computed(() => {
    const { postCode, address1 } = this.near()?.getRawValue() ?? {};
    return !this.whose() && !!(postCode || address1);
  });

  /** The address that was typed before the other one was copied. */
  private own: ReturnType<PersonForm['getRawValue']> = {};

  protected sameAsGuardianChanged(isSame: boolean): void {
    this.samePostCodeAsGuardian.set(isSame);
    const written = (isSame ? this.near()?.getRawValue() : this.own) ?? {};
    if (isSame) {
      this.own = this.form().getRawValue();
    }
    const { postCode = '', address1 = '', address2 = '', city = '', county = '', countryId } = written;
    this.form().patchValue({ postCode, address1, address2, city, county, ...(countryId && { countryId }) });
  }

  protected choose(value: number | number[]): void {
    const control = this.form().controls.registrationLabelIds;
    control?.setValue([value].flat());
    control?.markAsDirty();
  }

  private opened?: unknown;
  /** Opens the list of found addresses when its field gets the focus for the first time. */
  protected openOnce(event: Event, picker: IonSelect): void {
    if (window.innerWidth < pickerWidth || this.opened === this.addresses()) return;
    this.opened = this.addresses();
    void picker.open(event as UIEvent);
  }

  protected openIfNotValid(event: Event, picker: IonSelect, name: 'gender' | 'registrationLabelIds'): void {
    const control = this.form().controls[name];
    if (window.innerWidth < pickerWidth || !control?.untouched || !control.pristine) return;
    // When the list closes, its field gets the focus again. This keeps it from opening once more.
    control.markAsTouched();
    void picker.open(event as UIEvent);
  }
}
