import { fullName, normalisedBirthday } from '@common/members';
import type { RegistrationPerson } from '@common/wire/registration';
import type { Account } from '../world';

/**
 * Whether an account belongs to the person in a form. Their names have to be the same, and also their birthdays if both
 * are known.
 */
export function isSamePerson(
  account: Pick<Account, 'firstName' | 'lastName' | 'dob'>,
  person: Pick<RegistrationPerson, 'firstName' | 'lastName' | 'dateOfBirth'>,
): boolean {
  const name = (one: Pick<Account, 'firstName' | 'lastName'>) =>
    fullName(one)
      .normalize('NFD')
      .replace(/[^\p{L}\p{N}]+/gu, '')
      .toLowerCase();
  const [one, other] = [normalisedBirthday(account.dob), normalisedBirthday(person.dateOfBirth)];
  return name(account) === name(person) && (!one || !other || one === other);
}
