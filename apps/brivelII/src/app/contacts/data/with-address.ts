import type { Contact, ContactAddress } from '@common/wire/contacts';

/** Creates the address of somebody who has no record in the club's address book. */
export const createEmptyAddress = (addressBookId: number): ContactAddress => ({
  addressId: -1,
  addressBookId,
  deleted: -1,
  inactive: -1,
  invitationDateTimestamp: -1,
  createdTimestamp: -1,
  contactAccount: false,
  acceptedById: 0,
});

/** Adds an empty address if it is missing. Some servers leave it out, and devices may have stored such contacts. */
export function ensureAddress(contact: Contact): Contact {
  const hasAddress = !!(contact as Partial<Contact>).address;
  if (hasAddress) return contact;
  return { ...contact, address: createEmptyAddress(contact.addressBookId) };
}
