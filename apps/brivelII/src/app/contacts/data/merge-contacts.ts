import type { Contact } from '@common/wire/contacts';

/** A contact with the fields that the database adds. */
type Kept = Contact & { rowId?: number; meta?: unknown };

/**
 * Replaces stored contacts with the new ones, and adds new members at the end. If a portrait hasn't changed, its copy
 * on the device is kept.
 */
export function mergeContacts(stored: readonly Kept[], incoming: readonly Kept[]): Contact[] {
  const arrived = new Map<number, Kept>();
  for (const contact of incoming) {
    if (contact && !arrived.has(contact.userAccountId)) {
      arrived.set(contact.userAccountId, contact);
    }
  }
  const known = new Set<number>();
  const merged: Contact[] = [];
  for (const contact of stored) {
    if (!contact) continue;
    known.add(contact.userAccountId);
    const fresh = arrived.get(contact.userAccountId);
    merged.push(fresh ? inPlaceOf(contact, fresh) : contact);
  }
  return merged.concat(incoming.filter((contact) => contact && !known.has(contact.userAccountId)));
}

function inPlaceOf({ rowId, meta, portraitSource, localPortraitSource }: Kept, fresh: Kept): Contact {
  const merged: Kept = { ...fresh };
  if (rowId !== undefined) {
    merged.rowId = rowId;
  }
  if (meta !== undefined) {
    merged.meta = meta;
  }
  if (localPortraitSource && portraitSource === fresh.portraitSource) {
    merged.localPortraitSource = localPortraitSource;
  }
  return merged;
}
