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

const createTextControl = (...validators: ValidatorFn[]) =>
  new FormControl('', { nonNullable: true, validators });
const NOT_BLANK = [Validators.required, Validators.pattern(/\S/)];

/** The fields for the name and the contact details. Children may have neither a phone number nor an email address. */
export function createNameControls({ needsEmail, needsPhone }: { needsEmail: boolean; needsPhone: boolean }) {
  const emailValidators = needsEmail ? [emailValidator, Validators.required] : [emailValidator];
  const phoneValidators = needsPhone ? [Validators.required] : [];
  return {
    firstName: createTextControl(...NOT_BLANK),
    lastName: createTextControl(...NOT_BLANK),
    email: createTextControl(...emailValidators),
    phone: new FormControl<PhoneValue | string | null>(null, phoneValidators),
  };
}

/** The field for a guardian's relationship to the player, such as "Mother". */
export const createRelationshipControl = () => ({ relationshipToPlayer: createTextControl(...NOT_BLANK) });

/** The fields for further details. Players have a birthday and a group, and guardians a relationship. */
export function createDetailControls(
  role: 'player' | 'guardian',
  isPostcodeRequired: boolean,
  mustChooseGroup: boolean,
) {
  const postcodeValidators = isPostcodeRequired && role === 'player' ? NOT_BLANK : [];
  const commonControls = {
    gender: createTextControl(),
    occupation: createTextControl(),
    postCode: createTextControl(...postcodeValidators),
    address1: createTextControl(),
    address2: createTextControl(),
    city: createTextControl(),
    county: createTextControl(),
    countryId: new FormControl<number | null>(null),
  };
  if (role === 'guardian') return { ...createRelationshipControl(), ...commonControls };

  const groupValidators = mustChooseGroup ? [Validators.required] : [];
  return {
    dob: createTextControl(Validators.required, completeDateValidator, dateOfBirthValidator),
    registrationLabelIds: new FormControl<number[]>([], { nonNullable: true, validators: groupValidators }),
    ...commonControls,
  };
}

/** Converts the contents of the forms to a person in the registration. */
export function readPerson(forms: PersonForm[], emptyPerson: RegistrationPerson): RegistrationPerson {
  const formValues = forms.map((form) => form.getRawValue());
  const values: ReturnType<PersonForm['getRawValue']> = Object.assign({}, ...formValues);
  const firstName = values.firstName?.trim() ?? '';
  const lastName = values.lastName?.trim() ?? '';
  // A number that was filled in automatically is a string until the person changes it.
  const phone = typeof values.phone === 'string' ? parsePhone(values.phone, 'GB') : values.phone;
  const groupIds = [values.registrationLabelIds ?? []].flat();
  const country = countries.find(({ id }) => id === values.countryId);
  return {
    ...emptyPerson,
    firstName,
    lastName,
    fullName: fullName({ firstName, lastName }),
    email: values.email?.trim().toLowerCase() ?? '',
    mobileObj: phone
      ? { formattedNumber: phone.formattedNumber, number: phone.number, countryCode: phone.countryCode }
      : {},
    mobileNumber: phone?.number ?? '',
    gender: values.gender ?? '',
    dateOfBirth: isoDateToBirthday(values.dob ?? ''),
    address: {
      addressBookId: emptyPerson.address.addressBookId,
      address1: values.address1 ?? '',
      address2: values.address2 ?? '',
      city: values.city ?? '',
      postCode: values.postCode ?? '',
      state: values.county ?? '',
      occupation: values.occupation ?? '',
    },
    countryId: country?.id ?? 0,
    countryName: country?.name ?? '',
    registrationLabelIds: groupIds,
    registrationLabelId: groupIds[0],
    relationshipToPlayer: values.relationshipToPlayer ?? '',
  };
}

/** Fills in a form with a person's data. Fields that the form doesn't have are ignored. */
export function fillForm(form: PersonForm, person: Partial<RegistrationPerson>): void {
  const { address, dateOfBirth, mobileNumber, countryId, gender, ...otherDetails } = person;
  const valuesByField: Record<string, unknown> = {
    ...otherDetails,
    ...address,
    gender: parseGender(gender),
    county: address?.state,
    dob: birthdayToIsoDate(dateOfBirth),
    phone: mobileNumber,
    countryId: countryId || null,
  };
  for (const [field, control] of Object.entries(form.controls)) {
    const value = valuesByField[field];
    const isEmpty = value === undefined || value === '' || value === null;
    if (!isEmpty) {
      (control as FormControl<unknown>).setValue(value);
    }
  }
}
