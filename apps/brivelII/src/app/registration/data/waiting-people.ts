import { isDeletedMember, isWaiting, relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

type Find = (userAccountId: number) => Contact | undefined;

/** Who of a family waits for the club: the person and their children there. */
export function waitingPeople(user: CurrentUser, find: Find): Contact[] {
  return [find(user.userAccountId) ?? [], ...childrenOf(user, find)].flat().filter(isWaiting);
}

/** The children whom the club has let in, while others of the family still wait. */
export function childrenInClub(user: CurrentUser, find: Find): Contact[] {
  return childrenOf(user, find).filter((child) => !isWaiting(child) && !isDeletedMember(child));
}

function childrenOf(user: CurrentUser, find: Find): Contact[] {
  return relativeIds(user.dependants, user.addressBookId ?? 0).flatMap((id) => find(id) ?? []);
}

/** Whether a family has nobody left who waits for the club's answer. Not before its people are known. */
export function isFamilyIn(user: CurrentUser, waiting: readonly Contact[] | undefined): boolean {
  const { address, dependants, addressBookId = 0 } = user;
  if (!address || isWaiting({ address })) return false;
  if (!relativeIds(dependants, addressBookId).length) return true;
  const isLeft = (person: Contact) =>
    person.userAccountId !== user.userAccountId && !person.address.waitingData?.declinedById;
  return !!waiting && !waiting.some(isLeft);
}
