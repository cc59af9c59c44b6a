import { mayBeSamePerson } from '@common/same-person';
import type { ContactAddress } from '@common/wire/contacts';
import { addressesAndNumbersOf, readsInvitationOf } from '../sign-up/accounts';
import type { Member, World } from '../world';

/**
 * The people whom a club has entered with the address or number of this member, such as the member’s children. They
 * can’t sign in, because they have no address of their own.
 */
export function peopleEnteredWithAddressOf(world: World, member: Member): Member[] {
  return world.members(member.club).filter((other) => {
    const account = world.accounts.get(other.userAccountId);
    const canSignIn = !account || account.registered !== -1 || addressesAndNumbersOf(account).length > 0;
    return other !== member && !canSignIn && readsInvitationOf(world, member, other);
  });
}

/**
 * Whom the club has entered in this member’s place, so that the app can ask whether this is them. Undefined if the club
 * has also entered the member themselves.
 */
export function enteredPersonOf(world: World, member: Member): ContactAddress['enteredPerson'] {
  const { detailsTypedByClub, userAccountId } = member;
  const account = world.accounts.get(userAccountId);
  if (!account || !detailsTypedByClub) return undefined;

  const isEntered = (person: Parameters<typeof mayBeSamePerson>[0] = {}) => mayBeSamePerson(account, person);
  const isOtherEntry =
    !isEntered(detailsTypedByClub) &&
    peopleEnteredWithAddressOf(world, member).some((other) => isEntered(other.detailsTypedByClub));
  if (isOtherEntry) return undefined;

  const { firstName, lastName, dob } = detailsTypedByClub;
  return { firstName, lastName, dob };
}
