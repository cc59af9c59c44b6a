import type { Contact, ContactAddress } from '@common/wire/contacts';

/** The address of somebody who has no record in the club's address book. */
export const noAddress = (addressBookId: number): ContactAddress => ({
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
export const withAddress = (contact: Contact): Contact =>
  (contact as Partial<Contact>).address ? contact : { ...contact, address: noAddress(contact.addressBookId) };
