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

  const names = new Set([...Object.keys(theirs), ...Object.keys(mine)]);
  const merged = [...names].map((name) => [name, mergeChanges(before[name], mine[name], theirs[name])]);
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as T;
}

/** Whether both have changed the same thing in different ways, so that saving `mine` would undo a change in `theirs`. */
export function hasConflict(before: unknown, mine: unknown, theirs: unknown): boolean {
  if (isDeepEqual(mine, before) || isDeepEqual(theirs, before) || isDeepEqual(mine, theirs)) return false;
  if (isList(before) && isList(mine) && isList(theirs)) {
    const haveBothMoved = !isInOrder(mine, before) && !isInOrder(theirs, before);
    if (haveBothMoved && !isInOrder(mine, theirs)) return true;
    const [inBefore, inTheirs] = [placesIn(before), placesIn(theirs)];
    return mine.some((entry) => {
      const [old, other] = [before[inBefore(entry)], theirs[inTheirs(entry)]];
      return old !== undefined && other !== undefined && hasConflict(old, entry, other);
    });
  }
  if (!isRecord(before) || !isRecord(mine) || !isRecord(theirs)) return true;
  // Every change has a different time, so times are no conflict.
  const compared = Object.keys(mine).filter((name) => !/timestamp$|^(edited|lastUpdated)$/i.test(name));
  return compared.some((name) => hasConflict(before[name], mine[name], theirs[name]));
}

/**
 * Uses the order of `mine`, or that of `theirs` if only they moved something. New entries of `theirs` stay in front of the
 * same entry as before.
 */
function mergeLists(before: Entry[], mine: Entry[], theirs: Entry[]): Entry[] {
  const [inBefore, inMine, inTheirs] = [placesIn(before), placesIn(mine), placesIn(theirs)];
  const kept = mine.flatMap((entry) => {
    const [old, other] = [before[inBefore(entry)], theirs[inTheirs(entry)]];
    if (other !== undefined) return [mergeChanges(old, entry, other)];
    return old !== undefined && isDeepEqual(entry, old) ? [] : [entry];
  });
  const isShared = (entry: Entry) => inTheirs(entry) >= 0;
  const inTheirOrder = kept.filter(isShared).sort((one, other) => inTheirs(one) - inTheirs(other));
  let next = 0;
  const merged = isInOrder(mine, before)
    ? kept.map((entry) => (isShared(entry) && inTheirOrder[next++]) || entry)
    : kept;

  const inMerged = placesIn(merged);
  const added = new Map<number, Entry[]>();
  let place = merged.length;
  for (const entry of [...theirs].reverse()) {
    const old = before[inBefore(entry)];
    const isNew = inMine(entry) < 0 && (old === undefined || !isDeepEqual(entry, old));
    if (isNew) {
      const together = added.get(place) ?? [];
      // This collects the entries in reverse order, because adding to the front of a long list is slow.
      together.push(entry);
      added.set(place, together);
    } else if (inMerged(entry) >= 0) {
      place = inMerged(entry);
    }
  }
  return [...merged, undefined].flatMap((entry, at) => [
    ...(added.get(at) ?? []).reverse(),
    ...(entry === undefined ? [] : [entry]),
  ]);
}

/** Whether the entries that both lists contain are in the same order. */
function isInOrder(list: Entry[], other: Entry[]): boolean {
  const places = list.map(placesIn(other)).filter((place) => place >= 0);
  return places.every((place, at) => place >= (places[at - 1] ?? 0));
}

/** The fields that identify an entry. An entry without any of them counts as a new one when it is changed. */
const names = ['uuid', 'userAccountId', 'sectionContactLabelId', 'stripeProductId', 'id'];

/** Returns a function that gives the index of an entry, or -1. The list may be long, so it is only searched once. */
function placesIn(list: Entry[]): (entry: Entry) => number {
  const places = new Map<unknown, number>();
  for (const [place, entry] of list.entries()) {
    const key = keyOf(entry);
    if (!places.has(key)) {
      places.set(key, place);
    }
  }
  return (entry) => places.get(keyOf(entry)) ?? -1;
}

function keyOf(entry: Entry): unknown {
  if (!isRecord(entry)) return entry;
  const name = names.find((field) => entry[field] !== undefined);
  return JSON.stringify(name ? [name, entry[name]] : entry, inOneOrder);
}

const inOneOrder = (_: string, value: unknown) =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1)))
    : value;

/** Compares two values. The order of fields doesn't matter, because the server may return them in a different one. */
export function isDeepEqual(one: unknown, other: unknown): boolean {
  if (one === other || Object.is(one, other)) return true;
  if (one instanceof Date && other instanceof Date) return +one === +other;
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((entry, place) => isDeepEqual(entry, other[place]));
  }
  if (!isRecord(one) || !isRecord(other)) return false;

  const names = new Set([...Object.keys(one), ...Object.keys(other)]);
  return [...names].every((name) => isDeepEqual(one[name], other[name]));
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Whether a value is a list that can be merged. Lists of texts can't, because their order may have a meaning. */
function isList(value: unknown): value is Entry[] {
  return Array.isArray(value) && value.every((entry) => typeof entry === 'number' || isRecord(entry));
}
