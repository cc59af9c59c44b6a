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
