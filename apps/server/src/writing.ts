import { mergeChanges } from '@common/merge-changes';
import type { Rights } from '@common/rights';
import type { Writers } from '@common/writers';
import { refuseUnless } from './handlers';

/**
 * Returns the changes that somebody may make. Fields that only the server may write are always left out. Other
 * forbidden fields are refused with `refusal`, or left out if there is none, for records that the app always sends
 * whole.
 */
export function allowedChanges<Fields extends object, Who extends string = never>(
  changes: { readonly [Name in keyof Fields]?: unknown },
  writers: Writers<Fields, Who>,
  isWriter: (who: keyof Rights | Who) => boolean,
  refusal?: string,
): Partial<Fields> {
  const allowed = Object.entries(changes).filter(([name]) => {
    const who = Object.hasOwn(writers, name) ? writers[name as keyof Fields] : 'nobody';
    if (who === 'nobody') return false;
    const isTheirs = isWriter(who as keyof Rights | Who);
    refuseUnless(isTheirs || !refusal, refusal ?? '');
    return isTheirs;
  });
  return Object.fromEntries(allowed) as Partial<Fields>;
}

/**
 * Applies only the fields that the person has changed since `before`. The app sends records within a record whole, and
 * somebody else may have changed other fields meanwhile.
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
