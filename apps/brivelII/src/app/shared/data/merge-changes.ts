type Row = { uuid: string };

/**
 * Puts what one person changed into what others have saved meanwhile. Records are merged field by field, lists of
 * records by their uuid; where both changed the same thing, the one who saves now has the last word.
 */
export function mergeChanges<T>(before: T | undefined, mine: T, theirs: T): T {
  if (isSame(mine, before)) return theirs;
  if (before === undefined || isSame(theirs, before)) return mine;
  if (isRows(before) && isRows(mine) && isRows(theirs)) return mergeRows(before, mine, theirs) as T;
  if (!isRecord(before) || !isRecord(mine) || !isRecord(theirs)) return mine;
  const names = new Set([...Object.keys(theirs), ...Object.keys(mine)]);
  const merged = [...names].map((name) => [name, mergeChanges(before[name], mine[name], theirs[name])]);
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as T;
}

/** In the order of who saves now; what others added follows. */
function mergeRows(before: Row[], mine: Row[], theirs: Row[]): Row[] {
  const find = (rows: Row[], { uuid }: Row) => rows.find((row) => row.uuid === uuid);
  const kept = mine.flatMap((row) => {
    const [old, other] = [find(before, row), find(theirs, row)];
    if (other) return [mergeChanges(old, row, other)];
    return old && isSame(row, old) ? [] : [row];
  });
  const added = theirs.filter((row) => {
    const old = find(before, row);
    return !find(mine, row) && (!old || !isSame(row, old));
  });
  return [...kept, ...added];
}

/** Whatever the order of their fields: records come back from the server in another one. */
export function isSame(one: unknown, other: unknown): boolean {
  if (one === other || Object.is(one, other)) return true;
  if (one instanceof Date && other instanceof Date) return +one === +other;
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((entry, place) => isSame(entry, other[place]));
  }
  if (!isRecord(one) || !isRecord(other)) return false;
  const names = new Set([...Object.keys(one), ...Object.keys(other)]);
  return [...names].every((name) => isSame(one[name], other[name]));
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function isRows(value: unknown): value is Row[] {
  return Array.isArray(value) && value.every((row) => isRecord(row) && typeof row['uuid'] === 'string');
}
