/*
 * Runs three of the service's plain functions on small literal lists. They need no injected
 * services, so each test only compares a result with the expected list or index.
 */
import type { RegistrationPerson } from '@common/wire/registration';
import { expect, it } from 'vitest';
import {
  addSelectableSections,
  containsDuplicates,
  withoutSharedContactDetails,
} from './prove-person.service';

it('adds the section of a team once, if it is offered', () => {
  const offered = [
    { contactLabelId: 1 },
    { contactLabelId: 2, displayTeam: true, parentContactLabelId: 1 },
    { contactLabelId: 3, displayTeam: true, parentContactLabelId: 9 },
  ];
  // Team 2 has `displayTeam` and its parent 1 is offered, so 1 is added after it.
  expect(addSelectableSections([2], offered)).toEqual([2, 1]);
  // The ids are collected in a set, so section 1 isn't repeated and keeps its place.
  expect(addSelectableSections([1, 2], offered)).toEqual([1, 2]);
  // Parent 9 isn't among the offered groups, so nothing is added.
  expect(addSelectableSections([3], offered)).toEqual([3]);
});

it('finds people who are entered twice, and distinguishes people with the same name by their birthday', () => {
  const person = (fullName: string, dateOfBirth: string) => ({ fullName, dateOfBirth });
  const [leo, twin, other] = [
    person('Leo Ruiz', '1/2/2015'),
    person('leo ruiz ', '1/2/2015'),
    person('Leo Ruiz', ''),
  ];
  // Trimming and lower case make the twin equal to the first entry, so the result is its index, 2.
  expect(containsDuplicates([leo!, other!, twin!])).toBe(2);
  expect(containsDuplicates([leo!, other!])).toBe(-1);
});

it('leaves a shared phone number to the first person who has it', () => {
  const person = (email: string, mobileNumber: string) =>
    ({ email, mobileNumber, mobileObj: { number: mobileNumber } }) as RegistrationPerson;
  const family = [person('ana@people.example', '+441'), person('', '+441'), person('leo@people.example', '')];
  const reached = family
    .map((member) => withoutSharedContactDetails(member, family))
    .map(({ email, mobileNumber }) => [email, mobileNumber]);
  expect(reached).toEqual([
    ['ana@people.example', '+441'],
    ['', ''],
    ['leo@people.example', ''],
  ]);
});
