/*
 * Checks that a person can be split over two forms, read into one registration person and filled
 * into new forms without losing anything. It also covers which fields a role has, and how an
 * unfinished birthday survives the same round trip.
 */
import { FormGroup } from '@angular/forms';
import { parsePhone } from '@app/shared/data/phone-value';
import type { RegistrationPerson } from '@common/wire/registration';
import { expect, it } from 'vitest';
import {
  createDetailControls,
  createNameControls,
  fillForm,
  type PersonForm,
  readPerson,
} from './person-form';

const nobody = { address: { addressBookId: 7 } } as RegistrationPerson;
/**
 * Each call creates new, empty forms: the first for the name and contact details, the second for a
 * player who must choose a group.
 */
const forms = (): PersonForm[] => [
  new FormGroup(createNameControls({ needsEmail: true, needsPhone: false })) as PersonForm,
  new FormGroup(createDetailControls('player', false, true)) as PersonForm,
];

it('keeps everything that was typed when a form is converted to a person and back', () => {
  const typed = forms();
  typed[0]?.patchValue({ firstName: ' Ana ', lastName: 'Ruiz', email: 'ANA@people.example' });
  typed[0]?.patchValue({ phone: parsePhone('07700 900123', 'GB') });
  typed[1]?.patchValue({ dob: '1990-1-5', county: 'Kent', countryId: 1000, registrationLabelIds: [4, 9] });

  const person = readPerson(typed, nobody);
  expect(person).toMatchObject({
    fullName: 'Ana Ruiz',
    email: 'ana@people.example',
    mobileNumber: '+447700900123',
    dateOfBirth: '5/1/1990',
    address: { addressBookId: 7, state: 'Kent' },
    countryName: 'England',
    registrationLabelId: 4,
  });

  const again = forms();
  again.forEach((form) => fillForm(form, person));
  // Only the details are compared field by field. The name form differs by design, since " Ana "
  // comes back trimmed and the phone number comes back as a string, so it is compared through the
  // person below.
  expect(again[1]?.getRawValue()).toEqual(typed[1]?.getRawValue());
  expect(readPerson(again, nobody)).toEqual(person);
});

it('asks players for a group and a birthday, but not guardians', () => {
  const [, player] = forms();
  expect([player?.valid, 'dob' in createDetailControls('guardian', true, true)]).toEqual([false, false]);
});

it('keeps an incomplete birthday, but treats it as invalid', () => {
  const [, typed] = forms();
  // The year is missing. A group is set so that the birthday alone makes the form invalid.
  typed?.patchValue({ dob: '-6-12', registrationLabelIds: [4] });
  const [, again] = forms();
  fillForm(again!, readPerson([typed!], nobody));
  expect([again?.value.dob, again?.valid]).toEqual(['-6-12', false]);
  again?.patchValue({ dob: '1990-6-12' });
  expect(again?.valid).toBe(true);
});
