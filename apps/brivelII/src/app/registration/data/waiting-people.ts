import { isDeletedMember, isWaiting, relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

type FindMember = (userAccountId: number) => Contact | undefined;

/** The person and their children, as far as they are waiting to be accepted by the club. */
export function waitingFamilyMembers(user: CurrentUser, findMember: FindMember): Contact[] {
  const ownContact = findMember(user.userAccountId);
  const children = findChildren(user, findMember);
  const family = ownContact ? [ownContact, ...children] : children;
  return family.filter(isWaiting);
}

/** The children whom the club has already accepted. */
export function acceptedChildren(user: CurrentUser, findMember: FindMember): Contact[] {
  const children = findChildren(user, findMember);
  return children.filter((child) => !isWaiting(child) && !isDeletedMember(child));
}

function findChildren({ dependants, addressBookId = 0 }: CurrentUser, findMember: FindMember): Contact[] {
  const childIds = relativeIds(dependants, addressBookId);
  return childIds.map(findMember).filter((child) => child !== undefined);
}

/** Whether nobody in the family is waiting any more. False until the members of the family are known. */
export function isFamilyAccepted(user: CurrentUser, waitingMembers: readonly Contact[] | undefined): boolean {
  const { address, dependants, addressBookId = 0 } = user;
  if (!address || isWaiting({ address })) return false;

  const hasChildren = relativeIds(dependants, addressBookId).length > 0;
  if (!hasChildren) return true;
  if (!waitingMembers) return false;

  const relatives = waitingMembers.filter(({ userAccountId }) => userAccountId !== user.userAccountId);
  return relatives.every((relative) => relative.address.waitingData?.declinedById);
}
