import { mergeChanges } from '@common/merge-changes';
import type { Rights } from '@common/rights';
import type { Writers } from '@common/writers';
import { refuseUnless } from './handlers';

/**
 * What of a change somebody may write. What is the server's own is always left out. The rest is refused, or without a
 * `refusal` left out as well, for records that the app sends whole.
 */
export function allowedChanges<Fields extends object, Who extends string = never>(
  changes: { readonly [Name in keyof Fields]?: unknown },
  writers: Writers<Fields, Who>,
  may: (who: keyof Rights | Who) => boolean,
  refusal?: string,
): Partial<Fields> {
  const allowed = Object.entries(changes).filter(([name]) => {
    const who = Object.hasOwn(writers, name) ? writers[name as keyof Fields] : 'nobody';
    if (who === 'nobody') return false;
    const isTheirs = may(who as keyof Rights | Who);
    refuseUnless(isTheirs || !refusal, refusal ?? '');
    return isTheirs;
  });
  return Object.fromEntries(allowed) as Partial<Fields>;
}

/**
 * Records within a record are sent whole. With what the app had `before`, only what the person changed in them counts:
 * somebody else may have saved the rest a moment ago.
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
