import { isWaiting, relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

/** Who of a family waits for the club: the person and their children there. */
export function waitingPeople(
  user: CurrentUser,
  find: (userAccountId: number) => Contact | undefined,
): Contact[] {
  const children = relativeIds(user.dependants, user.addressBookId ?? 0);
  return [user.userAccountId, ...children].flatMap((id) => {
    const contact = find(id);
    return contact && isWaiting(contact) ? contact : [];
  });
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
