import { mergeChanges } from '@common/merge-changes';
import type { Rights } from '@common/rights';
import type { Writers } from '@common/writers';
import { Refusal } from './handlers';

/**
 * Returns the changes without the fields that the person may not change. If there is a message `refusal`, a request
 * that changes such a field is refused with this message instead. Fields that only the server may write are always left
 * out.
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
 * Adds one person’s changes to the latest version of a record, and keeps what others have changed meanwhile. `before`
 * is the record as the person loaded it. Only what differs from it is their own change.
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
