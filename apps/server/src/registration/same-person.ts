import { fullName, normalisedBirthday } from '@common/members';
import type { RegistrationPerson } from '@common/wire/registration';
import type { Account } from '../world';

/**
 * Whether an account belongs to the person in a form. The names must be the same, and also the birthdays if both are
 * known.
 */
export function isSamePerson(
  account: Pick<Account, 'firstName' | 'lastName' | 'dob'>,
  person: Pick<RegistrationPerson, 'firstName' | 'lastName' | 'dateOfBirth'>,
): boolean {
  if (simplifiedName(account) !== simplifiedName(person)) return false;

  const accountBirthday = normalisedBirthday(account.dob);
  const enteredBirthday = normalisedBirthday(person.dateOfBirth);
  const areBothKnown = !!accountBirthday && !!enteredBirthday;
  return !areBothKnown || accountBirthday === enteredBirthday;
}

export const simplifiedName = (person: Pick<Account, 'firstName' | 'lastName'>): string =>
  simplifiedText(fullName(person));

/** Returns a name in lower case, without accents, spaces and punctuation, to compare it. */
export const simplifiedText = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[^\p{L}\p{N}]+/gu, '')
    .toLowerCase();
