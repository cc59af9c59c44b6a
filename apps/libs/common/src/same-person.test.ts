/*
 * Compares two descriptions of people, strictly and loosely, from tables of short texts that
 * describe splits into the fields of a person.
 */
import { expect, it } from 'vitest';
import { haveCommonLastName, isSamePerson, mayBeSamePerson } from './same-person';

it.each([
  ['Carmen Ruiz', 'carmen ruiz', true, true],
  ['Siân O’Brien', "Sian O'Brien", true, true],
  ['Carmen Ruiz', 'Carmen Ruiz López', false, true],
  ['Carmen Ruiz', 'Carla Ruiz', false, false],
  ['Tom Lee 03/04/1980', 'Tom Lee 3/4/1980', true, true],
  ['Tom Lee 03/04/1980', 'Tom Lee', true, true],
  ['Tom Lee 03/04/1980', 'Tom Lee 05/04/1980', false, true],
  ['Tom Lee 03/04/1980', 'Tom Lee 03/04/2014', false, false],
])('“%s” and “%s” are the same person: %s, or may be: %s', (text, otherText, isSame, mayBeSame) => {
  const [person, { dob, ...otherPerson }] = [describe(text), describe(otherText)];
  // The second person has the birthday as dateOfBirth and no dob, so both fields are covered.
  const personInForm = { ...otherPerson, dateOfBirth: dob };
  expect(isSamePerson(person, personInForm)).toBe(isSame);
  expect(mayBeSamePerson(person, personInForm)).toBe(mayBeSame);
});

// In “de la Cruz” only “Cruz” counts, because “de” and “la” are short and in small letters, while
// “haddad” is long enough.
it.each([
  ['Haddad', 'haddad', true],
  ['haddad', 'Haddad', true],
  ['García López', 'Ruiz García', true],
  ['de la Cruz', 'de la Torre', false],
  ['Li', 'Lim', false],
])('“%s” and “%s” have a common last name: %s', (lastName, otherLastName, isCommon) => {
  expect(haveCommonLastName({ lastName }, { lastName: otherLastName })).toBe(isCommon);
});

function describe(text: string) {
  const [firstName = '', ...words] = text.split(' ');
  // The date has to come off before the remaining words are joined, or it would become a part of
  // the last name.
  const dob = words.at(-1)?.includes('/') ? words.pop() : undefined;
  return { firstName, lastName: words.join(' '), dob };
}
