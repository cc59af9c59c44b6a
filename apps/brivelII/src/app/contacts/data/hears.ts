import { guardianIdsOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';

type Known = Pick<Contact, 'address' | 'guardians'>;

/** Whether messages reach a person. If they have never opened the club, only those to their guardians do. */
export function hears(person: Known | undefined, find: (id: number) => Known | undefined): boolean {
  if (!person?.address.contactAccount) return true;
  return guardianIdsOf(person, person.address.addressBookId).some(
    (id) => find(id)?.address.contactAccount === false,
  );
}
