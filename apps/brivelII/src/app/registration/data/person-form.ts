import { FormControl, FormGroup, type ValidatorFn, Validators } from '@angular/forms';
import { type PhoneValue, parsePhone } from '@app/shared/data/phone-value';
import { completeDateValidator, dateOfBirthValidator, emailValidator } from '@app/shared/data/validators';
import { countries } from '@common/countries';
import { birthdayToIsoDate, fullName, isoDateToBirthday, parseGender } from '@common/members';
import type { RegistrationPerson } from '@common/wire/registration';

/** The possible fields for a person. Each form has only those that it needs. */
export interface PersonControls {
  firstName?: FormControl<string>;
  lastName?: FormControl<string>;
  email?: FormControl<string>;
  phone?: FormControl<PhoneValue | string | null>;
  gender?: FormControl<string>;
  dob?: FormControl<string>;
  relationshipToPlayer?: FormControl<string>;
  occupation?: FormControl<string>;
  postCode?: FormControl<string>;
  address1?: FormControl<string>;
  address2?: FormControl<string>;
  city?: FormControl<string>;
  county?: FormControl<string>;
  countryId?: FormControl<number | null>;
  registrationLabelIds?: FormControl<number[]>;
}
export type PersonForm = FormGroup<PersonControls>;

const text = (...validators: ValidatorFn[]) => new FormControl('', { nonNullable: true, validators });
const written = [Validators.required, Validators.pattern(/\S/)];

/** The fields for the name and the contact details. Children may have neither a phone number nor an email address. */
export function nameControls(needsEmail: boolean, needsPhone = false) {
  return {
    firstName: text(...written),
    lastName: text(...written),
    email: text(emailValidator, ...(needsEmail ? [Validators.required] : [])),
    phone: new FormControl<PhoneValue | string | null>(null, needsPhone ? Validators.required : []),
  };
}

/** The person's relationship to the player, such as "Mother". */
export const relationControl = () => ({ relationshipToPlayer: text(...written) });

/** The fields for further details. Players have a birthday and a group, and guardians a relationship. */
export function detailControls(role: 'player' | 'guardian', postcodeRequired: boolean, chooses: boolean) {
  const home = {
    gender: text(),
    occupation: text(),
    postCode: text(...(postcodeRequired && role === 'player' ? written : [])),
    address1: text(),
    address2: text(),
    city: text(),
    county: text(),
    countryId: new FormControl<number | null>(null),
  };
  if (role === 'guardian') return { ...relationControl(), ...home };
  const labels = new FormControl<number[]>([], {
    nonNullable: true,
    validators: chooses ? Validators.required : [],
  });
  const dob = text(Validators.required, completeDateValidator, dateOfBirthValidator);
  return { dob, registrationLabelIds: labels, ...home };
}

/** Converts the contents of the forms to a person in the registration. */
export function toPerson(forms: PersonForm[], before: RegistrationPerson): RegistrationPerson {
  const value: ReturnType<PersonForm['getRawValue']> = Object.assign(
    {},
    ...forms.map((form) => form.getRawValue()),
  );
  const { firstName = '', lastName = '', email = '', phone, dob = '', gender = '' } = value;
  // A number that was filled in automatically is a string until the person changes it.
  const read = typeof phone === 'string' ? parsePhone(phone, 'GB') : phone;
  const labels = [value.registrationLabelIds ?? []].flat();
  const country = countries.find(({ id }) => id === value.countryId);
  const names = { firstName: firstName.trim(), lastName: lastName.trim() };
  return {
    ...before,
    ...names,
    fullName: fullName(names),
    email: email.trim().toLowerCase(),
    mobileObj: read
      ? { formattedNumber: read.formattedNumber, number: read.number, countryCode: read.countryCode }
      : {},
    mobileNumber: read?.number ?? '',
    gender,
    dateOfBirth: isoDateToBirthday(dob),
    address: {
      addressBookId: before.address.addressBookId,
      address1: value.address1 ?? '',
      address2: value.address2 ?? '',
      city: value.city ?? '',
      postCode: value.postCode ?? '',
      state: value.county ?? '',
      occupation: value.occupation ?? '',
    },
    countryId: country?.id ?? 0,
    countryName: country?.name ?? '',
    registrationLabelIds: labels,
    registrationLabelId: labels[0],
    relationshipToPlayer: value.relationshipToPlayer ?? '',
  };
}

/** Fills in a form with a person's data. Fields that the form doesn't have are ignored. */
export function fillForm(form: PersonForm, person: Partial<RegistrationPerson>): void {
  const { address, dateOfBirth, mobileNumber, countryId, gender, ...plain } = person;
  const known: Record<string, unknown> = {
    ...plain,
    ...address,
    gender: parseGender(gender),
    county: address?.state,
    dob: birthdayToIsoDate(dateOfBirth),
    phone: mobileNumber,
    countryId: countryId || null,
  };
  for (const [name, control] of Object.entries(form.controls)) {
    const value = known[name];
    if (value !== undefined && value !== '' && value !== null) {
      (control as FormControl<unknown>).setValue(value);
    }
  }
}
