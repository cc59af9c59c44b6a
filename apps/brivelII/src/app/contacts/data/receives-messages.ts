import { guardianIdsOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';

type MessageRecipient = Pick<Contact, 'address' | 'guardians'>;

/**
 * Whether messages reach a member, directly or through a guardian. Only people who have opened the club get messages.
 */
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
