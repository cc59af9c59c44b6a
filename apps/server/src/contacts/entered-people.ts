import { type Described, mayBeSamePerson } from '@common/same-person';
import type { ContactAddress } from '@common/wire/contacts';
import { addressesAndNumbersOf, readsInvitationOf } from '../sign-up/accounts';
import type { Account, Member, World } from '../world';

/** Whether anybody has signed in to an account, or could do so. */
export function canSignIn(world: World, userAccountId: number): boolean {
  const account = world.accounts.get(userAccountId);
  return !account || account.registered !== -1 || addressesAndNumbersOf(account).length > 0;
}

/**
 * The people whom a club has entered with the address or number of this member, such as the member’s children. They
 * can’t sign in, because they have no address of their own.
 */
export function peopleEnteredWithAddressOf(world: World, member: Member): Member[] {
  return world
    .members(member.club)
    .filter((other) => !canSignIn(world, other.userAccountId) && readsInvitationOf(world, member, other));
}

/**
 * Whom the club has entered in this member’s place, so that the app can ask whether this is them. Undefined if the club
 * has also entered the member themselves.
 */
export function enteredPersonOf(world: World, member: Member): ContactAddress['enteredPerson'] {
  const account = world.accounts.get(member.userAccountId) as Account;
  const enteredPerson = member.detailsTypedByClub ?? account;
  const isMember = (person: Account | undefined) => !!person && mayBeSamePerson(account, person);
  const isEnteredTwice =
    !isMember(enteredPerson) &&
    peopleEnteredWithAddressOf(world, member).some((other) => isMember(other.detailsTypedByClub));
  if (isEnteredTwice) return undefined;

  const { firstName, lastName, dob } = enteredPerson;
  return { firstName, lastName, dob };
}

/** What a club has typed about somebody whom it reaches through another person. Nobody can sign in with it. */
export function withoutAddress(person: Described & Partial<Account>) {
  const { firstName = '', lastName = '', dob, gender, occupation, countryId, countryName } = person;
  const details = { firstName, lastName, dob: dob ?? '', gender, occupation, countryId, countryName };
  return { ...details, email: '', registered: -1, lastActive: -1 };
}
