import { guardianIdsOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';

type Known = Pick<Contact, 'address' | 'guardians'>;

/** Who never opened the app is written to by nobody; for a child its parents are. */
export function hears(person: Known | undefined, find: (id: number) => Known | undefined): boolean {
  if (!person?.address.contactAccount) return true;
  return guardianIdsOf(person, person.address.addressBookId).some(
    (id) => find(id)?.address.contactAccount === false,
  );
}
