import { isDeletedMember, isWaiting, relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

type Find = (userAccountId: number) => Contact | undefined;

/** The person and their children, as far as they are waiting to be accepted by the club. */
export function waitingPeople(user: CurrentUser, find: Find): Contact[] {
  return [find(user.userAccountId) ?? [], ...childrenOf(user, find)].flat().filter(isWaiting);
}

/** The children whom the club has already accepted. */
export function childrenInClub(user: CurrentUser, find: Find): Contact[] {
  return childrenOf(user, find).filter((child) => !isWaiting(child) && !isDeletedMember(child));
}

function childrenOf(user: CurrentUser, find: Find): Contact[] {
  return relativeIds(user.dependants, user.addressBookId ?? 0).flatMap((id) => find(id) ?? []);
}

/** Whether nobody in the family is waiting any more. False until the members of the family are known. */
export function isFamilyIn(user: CurrentUser, waiting: readonly Contact[] | undefined): boolean {
  const { address, dependants, addressBookId = 0 } = user;
  if (!address || isWaiting({ address })) return false;
  if (!relativeIds(dependants, addressBookId).length) return true;
  const isLeft = (person: Contact) =>
    person.userAccountId !== user.userAccountId && !person.address.waitingData?.declinedById;
  return !!waiting && !waiting.some(isLeft);
}
