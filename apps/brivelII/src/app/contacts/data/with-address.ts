import type { Contact, ContactAddress } from '@common/wire/contacts';

/** Of who has no record in the club's address book. */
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

/** Servers send some members without that record, and devices have kept them so. Nobody else has to ask for it. */
export const withAddress = (contact: Contact): Contact =>
  (contact as Partial<Contact>).address ? contact : { ...contact, address: noAddress(contact.addressBookId) };
