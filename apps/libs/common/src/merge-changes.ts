type Entry = number | Record<string, unknown>;

/**
 * Combines one person's changes with what others have saved meanwhile. Records are merged field by field, and lists entry by
 * entry. If both have changed the same thing, `mine` wins.
 */
export function mergeChanges<T>(before: T | undefined, mine: T, theirs: T): T {
  if (isDeepEqual(mine, before)) return theirs;
  if (before === undefined || isDeepEqual(theirs, before)) return mine;
  if (isList(before) && isList(mine) && isList(theirs)) return mergeLists(before, mine, theirs) as T;
  if (!isRecord(before) || !isRecord(mine) || !isRecord(theirs)) return mine;

  const fields = new Set([...Object.keys(theirs), ...Object.keys(mine)]);
  const merged = [...fields].map((field) => [field, mergeChanges(before[field], mine[field], theirs[field])]);
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as T;
}

/** Whether both have changed the same thing in different ways, so that saving `mine` would undo a change in `theirs`. */
export function hasConflict(before: unknown, mine: unknown, theirs: unknown): boolean {
  const haveBothChanged = !isDeepEqual(mine, before) && !isDeepEqual(theirs, before);
  if (!haveBothChanged || isDeepEqual(mine, theirs)) return false;
  if (isList(before) && isList(mine) && isList(theirs)) return hasListConflict(before, mine, theirs);
  if (!isRecord(before) || !isRecord(mine) || !isRecord(theirs)) return true;

  // Every change has a different time, so times are no conflict.
  const fields = Object.keys(mine).filter((field) => !/timestamp$|^(edited|lastUpdated)$/i.test(field));
  return fields.some((field) => hasConflict(before[field], mine[field], theirs[field]));
}

function hasListConflict(before: Entry[], mine: Entry[], theirs: Entry[]): boolean {
  const haveBothMoved = !isInOrder(mine, before) && !isInOrder(theirs, before);
  if (haveBothMoved && !isInOrder(mine, theirs)) return true;

  const indexInBefore = indexFinder(before);
  const indexInTheirs = indexFinder(theirs);
  return mine.some((entry) => {
    const oldEntry = before[indexInBefore(entry)];
    const theirEntry = theirs[indexInTheirs(entry)];
    const isInAllLists = oldEntry !== undefined && theirEntry !== undefined;
    return isInAllLists && hasConflict(oldEntry, entry, theirEntry);
  });
}

/**
 * Uses the order of `mine`, or that of `theirs` if only they moved something. New entries of `theirs` stay in front of the
 * same entry as before.
 */
function mergeLists(before: Entry[], mine: Entry[], theirs: Entry[]): Entry[] {
  const entries = mergeMyEntries(before, mine, theirs);
  const haveIMoved = !isInOrder(mine, before);
  const ordered = haveIMoved ? entries : sortLike(theirs, entries);
  return addTheirNewEntries(ordered, before, mine, theirs);
}

/** The entries of `mine` with the changes in `theirs`, and without those that were deleted there. */
function mergeMyEntries(before: Entry[], mine: Entry[], theirs: Entry[]): Entry[] {
  const indexInBefore = indexFinder(before);
  const indexInTheirs = indexFinder(theirs);
  return mine.flatMap((entry) => {
    const oldEntry = before[indexInBefore(entry)];
    const theirEntry = theirs[indexInTheirs(entry)];
    if (theirEntry !== undefined) return [mergeChanges(oldEntry, entry, theirEntry)];

    const isDeletedByThem = oldEntry !== undefined && isDeepEqual(entry, oldEntry);
    return isDeletedByThem ? [] : [entry];
  });
}

/** Puts the entries that are also in `model` in the same order as there. All others stay where they are. */
function sortLike(model: Entry[], entries: Entry[]): Entry[] {
  const indexInModel = indexFinder(model);
  const isInModel = (entry: Entry) => indexInModel(entry) >= 0;
  const sorted = entries.filter(isInModel).sort((a, b) => indexInModel(a) - indexInModel(b));
  let next = 0;
  return entries.map((entry) => (isInModel(entry) ? sorted[next++]! : entry));
}

/** Adds the new entries of `theirs`, each in front of the same entry as there. */
function addTheirNewEntries(merged: Entry[], before: Entry[], mine: Entry[], theirs: Entry[]): Entry[] {
  const indexInBefore = indexFinder(before);
  const indexInMine = indexFinder(mine);
  const indexInMerged = indexFinder(merged);
  const newEntries = new Map<number, Entry[]>();
  let index = merged.length;

  // This collects the entries in reverse order, because adding to the front of a long list is slow.
  for (const entry of [...theirs].reverse()) {
    const oldEntry = before[indexInBefore(entry)];
    const isAddedOrChanged = oldEntry === undefined || !isDeepEqual(entry, oldEntry);
    if (indexInMine(entry) < 0 && isAddedOrChanged) {
      const entriesAtIndex = newEntries.get(index) ?? [];
      entriesAtIndex.push(entry);
      newEntries.set(index, entriesAtIndex);
    } else if (indexInMerged(entry) >= 0) {
      index = indexInMerged(entry);
    }
  }

  const newEntriesBefore = (position: number) => (newEntries.get(position) ?? []).reverse();
  return [
    ...merged.flatMap((entry, position) => [...newEntriesBefore(position), entry]),
    ...newEntriesBefore(merged.length),
  ];
}

/** Whether the entries that both lists contain are in the same order. */
function isInOrder(list: Entry[], other: Entry[]): boolean {
  const indexes = list.map(indexFinder(other)).filter((index) => index >= 0);
  return indexes.every((index, position) => index >= (indexes[position - 1] ?? 0));
}

/** The fields that identify an entry. An entry without any of them counts as a new one when it is changed. */
const idFields = ['uuid', 'userAccountId', 'sectionContactLabelId', 'stripeProductId', 'id'];

/** Returns a function that gives the index of an entry, or -1. The list may be long, so it is only searched once. */
function indexFinder(list: Entry[]): (entry: Entry) => number {
  const indexes = new Map<unknown, number>();
  for (const [index, entry] of list.entries()) {
    const key = keyOf(entry);
    if (!indexes.has(key)) {
      indexes.set(key, index);
    }
  }
  return (entry) => indexes.get(keyOf(entry)) ?? -1;
}

function keyOf(entry: Entry): unknown {
  if (!isRecord(entry)) return entry;
  const idField = idFields.find((field) => entry[field] !== undefined);
  const identity = idField ? [idField, entry[idField]] : entry;
  return JSON.stringify(identity, sortFields);
}

/** For `JSON.stringify()`, so that records with the same fields give the same text. */
function sortFields(_: string, value: unknown): unknown {
  if (!isRecord(value)) return value;
  const fields = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
  return Object.fromEntries(fields);
}

/** Compares two values. The order of fields doesn't matter, because the server may return them in a different one. */
export function isDeepEqual(value: unknown, other: unknown): boolean {
  if (value === other || Object.is(value, other)) return true;
  if (value instanceof Date && other instanceof Date) return value.getTime() === other.getTime();
  if (Array.isArray(value) && Array.isArray(other)) {
    const hasSameLength = value.length === other.length;
    return hasSameLength && value.every((entry, index) => isDeepEqual(entry, other[index]));
  }
  if (!isRecord(value) || !isRecord(other)) return false;

  const fields = new Set([...Object.keys(value), ...Object.keys(other)]);
  return [...fields].every((field) => isDeepEqual(value[field], other[field]));
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Whether a value is a list that can be merged. Lists of texts can't, because their order may have a meaning. */
function isList(value: unknown): value is Entry[] {
  return Array.isArray(value) && value.every((entry) => typeof entry === 'number' || isRecord(entry));
}
