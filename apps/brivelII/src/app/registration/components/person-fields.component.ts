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
import { AddressLookupService, type FoundAddress, toLookupPostcode } from '../data/address-lookup.service';
import type { PersonControls, PersonForm } from '../data/person-form';
import { WhyButtonComponent } from './why-button.component';

const TYPING_PAUSE_MS = 400;
/** On narrower screens, lists don't open by themselves, because they would be in the way on a phone. */
const MIN_PICKER_SCREEN_WIDTH = 568;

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
  protected readonly addressLookup = inject(AddressLookupService);

  readonly form = input.required<PersonForm>();
  readonly club = input.required<OpenClub>();
  /** The groups that a new member can choose. */
  readonly labels = input<RegistrationLabel[]>([]);
  /** The form of another person, whose address can be copied. */
  readonly otherPersonForm = input<PersonForm>();
  /** The name of the person whose address can be copied. Undefined if it is the guardian. */
  readonly otherPersonName = input<string>();
  /**
   * The first name of a person who is being edited. The labels then contain this name, and no addresses are looked up.
   */
  readonly editedPersonName = input<string>();
  /** Shows a button beside each field that explains why the club asks for it. */
  readonly showExplanations = input(false, { transform: booleanAttribute });

  protected readonly showErrors = signal(false);
  protected readonly settings = computed(() => this.club().registrationSettings);
  protected readonly genderOrSex = computed(() => this.settings()?.genderOrSex ?? 'gender');
  protected readonly genders = computed(() => (this.genderOrSex() === 'sex' ? genders.slice(0, 2) : genders));
  protected readonly allowsOneGroup = computed(() => !!this.settings()?.['singleSectionChoice']);
  protected readonly latestBirthYear = new Date().getFullYear() - 2;
  /** The countries that come first in the list for phone numbers, beginning with the club's own. */
  protected readonly phoneCountries = computed(() => {
    const clubCountry = (this.club().countryCode || 'gb').toLowerCase();
    const otherCountries = ['us', 'au', 'gb'].filter((code) => code !== clubCountry);
    return [clubCountry, ...otherCountries];
  });

  /** Addresses can only be looked up by British postcodes. */
  protected readonly canLookUpAddresses = computed(
    () => this.addressLookup.isAvailable && (this.club().countryCode || 'gb').toLowerCase() === 'gb',
  );
  /** True if the person types the address instead of looking it up. */
  protected readonly isAddressTyped = linkedSignal(computed(() => !this.canLookUpAddresses()));
  /** The postcode to look up. Setting the same one again repeats the search. */
  private readonly postcodeToLookUp = signal('', { equal: () => false });
  protected readonly addresses = toSignal(
    toObservable(this.postcodeToLookUp).pipe(
      debounceTime(TYPING_PAUSE_MS),
      switchMap((typed) => {
        const postcode =
          this.isAddressTyped() || this.editedPersonName() ? undefined : toLookupPostcode(typed);
        return postcode ? this.addressLookup.findAddresses(postcode) : of([]);
      }),
      map((found) => {
        if (!found) {
          this.isAddressTyped.set(true);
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
    this.showErrors.set(true);
    const firstInvalidField = this.element.nativeElement.querySelector<HTMLElement>('form .ng-invalid');
    firstInvalidField?.scrollIntoView({ block: 'center' });
    if (firstInvalidField?.localName === 'ion-input') {
      await (firstInvalidField as HTMLIonInputElement).setFocus();
    }
  }

  /** Returns a star if the field is required. */
  protected requiredMark(field: keyof PersonControls): string {
    const isRequired = this.form().controls[field]?.hasValidator(Validators.required);
    return isRequired ? ' *' : '';
  }

  protected findAddress(event: Event): void {
    const postcodeInput = event.target as HTMLIonInputElement;
    this.postcodeToLookUp.set(postcodeInput.value as string);
  }

  /** Changes between typing the address and looking it up by the postcode. */
  protected toggleAddressType(): void {
    this.isAddressTyped.update((isAddressTyped) => !isAddressTyped);
    this.postcodeToLookUp.set(this.form().controls.postCode?.value ?? '');
  }

  protected selectAddress(address: FoundAddress | undefined): void {
    if (!address) return;

    this.form().patchValue({
      address1: address.line_1,
      address2: address.line_2,
      city: address.town_or_city,
      county: address.county,
    });
    const country = countries.find(({ name }) => name === address.country);
    if (country) {
      this.form().patchValue({ countryId: country.id });
    }
    this.isAddressTyped.set(true);
  }

  /** A found address in one line. */
  protected addressText({ formatted_address: lines }: FoundAddress): string {
    return lines.join(' ').replace(/\s+/g, ' ').trim();
  }

  /** Whether the address was copied from the form of the other person. */
  protected readonly samePostCodeAsGuardian = signal(false);
  protected readonly canCopyAddress = computed(() => {
    const { postCode, address1 } = this.otherPersonForm()?.getRawValue() ?? {};
    const hasAddress = !!(postCode || address1);
    return hasAddress && !this.editedPersonName();
  });

  /** The contents of the form before the other person's address was copied. */
  private valuesBeforeCopy: ReturnType<PersonForm['getRawValue']> = {};

  /** Copies the address of the other person, or restores the one that was typed before. */
  protected sameAsGuardianChanged(isSame: boolean): void {
    this.samePostCodeAsGuardian.set(isSame);
    const values = (isSame ? this.otherPersonForm()?.getRawValue() : this.valuesBeforeCopy) ?? {};
    if (isSame) {
      this.valuesBeforeCopy = this.form().getRawValue();
    }
    const { postCode = '', address1 = '', address2 = '', city = '', county = '', countryId } = values;
    this.form().patchValue({ postCode, address1, address2, city, county });
    if (countryId) {
      this.form().patchValue({ countryId });
    }
  }

  /** Stores the chosen groups. The value is a single id if the club allows only one group. */
  protected selectGroups(groupIds: number | number[]): void {
    const control = this.form().controls.registrationLabelIds;
    control?.setValue([groupIds].flat());
    control?.markAsDirty();
  }

  private lastOpenedAddresses?: unknown;
  /** Opens the list of found addresses when its field gets the focus for the first time. */
  protected openAddressListOnce(event: Event, addressList: IonSelect): void {
    const isNarrowScreen = window.innerWidth < MIN_PICKER_SCREEN_WIDTH;
    const wasOpened = this.lastOpenedAddresses === this.addresses();
    if (isNarrowScreen || wasOpened) return;

    this.lastOpenedAddresses = this.addresses();
    void addressList.open(event as UIEvent);
  }

  /** Opens a list when its field gets the focus, unless the person has already seen it. */
  protected openIfNotValid(
    event: Event,
    optionList: IonSelect,
    field: 'gender' | 'registrationLabelIds',
  ): void {
    const control = this.form().controls[field];
    const isNarrowScreen = window.innerWidth < MIN_PICKER_SCREEN_WIDTH;
    const isNew = control?.untouched && control.pristine;
    if (isNarrowScreen || !isNew) return;

    // When the list closes, its field gets the focus again, and the list must not open a second time.
    control.markAsTouched();
    void optionList.open(event as UIEvent);
  }
}
