import { guardianIdsOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';

type MessageRecipient = Pick<Contact, 'address' | 'guardians'>;

/** Whether messages reach a person. If they have never opened the club, only those to their guardians do. */
export function receivesMessages(
  person: MessageRecipient | undefined,
  findMember: (id: number) => MessageRecipient | undefined,
): boolean {
  const hasNeverOpenedClub = !!person?.address.contactAccount;
  if (!hasNeverOpenedClub) return true;

  const guardianIds = guardianIdsOf(person, person.address.addressBookId);
  return guardianIds.some((id) => {
    const guardian = findMember(id);
    return guardian?.address.contactAccount === false;
  });
}
