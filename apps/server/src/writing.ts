import { mergeChanges } from '@common/merge-changes';
import type { Rights } from '@common/rights';
import type { Writers } from '@common/writers';
import { Refusal } from './handlers';

/**
 * Returns the changes that somebody may make. Fields that only the server may write are left out. If another field is
 * forbidden, the request is refused with the message `refusal`. Without this message, forbidden fields are left out, too.
 * Some records need this, because the app always sends all of their fields.
 */
export function allowedChanges<Fields extends object, Who extends string = never>(
  changes: { readonly [Name in keyof Fields]?: unknown },
  writers: Writers<Fields, Who>,
  isWriter: (who: keyof Rights | Who) => boolean,
  refusal?: string,
): Partial<Fields> {
  const allowed = Object.entries(changes).filter(([name]) => {
    const writer = Object.hasOwn(writers, name) ? writers[name as keyof Fields] : 'nobody';
    if (writer === 'nobody') return false;

    const isAllowed = isWriter(writer as keyof Rights | Who);
    if (!isAllowed && refusal) throw new Refusal(refusal);
    return isAllowed;
  });
  return Object.fromEntries(allowed) as Partial<Fields>;
}

/**
 * Keeps what others have changed since the person loaded the record. `before` is the record as the person saw it, so only
 * the differences from it are their own changes.
 */
export function mergeIntoLatest<Fields extends object>(
  latest: Partial<Fields>,
  changes: Partial<Fields>,
  before?: Partial<Fields>,
): Partial<Fields> {
  if (!before) return changes;
  const merged = Object.entries(changes).map(([name, value]) => {
    const field = name as keyof Fields;
    return [name, mergeChanges(before[field], value as Fields[keyof Fields], latest[field])];
  });
  return Object.fromEntries(merged) as Partial<Fields>;
}
