import type { Contact } from '@common/wire/contacts';

/** A contact with the fields that the database adds. */
type StoredContact = Contact & { rowId?: number; meta?: unknown };

/** Updates the stored contacts, and adds new members at the end. An unchanged portrait keeps its copy on the device. */
export function mergeContacts(
  stored: readonly StoredContact[],
  incoming: readonly StoredContact[],
): Contact[] {
  const incomingById = new Map<number, StoredContact>();
  for (const contact of incoming) {
    if (contact && !incomingById.has(contact.userAccountId)) {
      incomingById.set(contact.userAccountId, contact);
    }
  }

  const existingContacts = stored.filter(Boolean);
  const updatedContacts = existingContacts.map((contact) => {
    const newContact = incomingById.get(contact.userAccountId);
    return newContact ? withStoredFields(newContact, contact) : contact;
  });
  const storedIds = new Set(existingContacts.map(({ userAccountId }) => userAccountId));
  const newMembers = incoming.filter((contact) => contact && !storedIds.has(contact.userAccountId));
  return [...updatedContacts, ...newMembers];
}

/** Completes a new record with fields that only the device has, such as the copy of the portrait. */
function withStoredFields(newContact: StoredContact, storedContact: StoredContact): Contact {
  const { rowId, meta, portraitSource, localPortraitSource } = storedContact;
  const merged: StoredContact = { ...newContact };
  if (rowId !== undefined) {
    merged.rowId = rowId;
  }
  if (meta !== undefined) {
    merged.meta = meta;
  }
  if (localPortraitSource && portraitSource === newContact.portraitSource) {
    merged.localPortraitSource = localPortraitSource;
  }
  return merged;
}
