import { statesOf, World } from '../world';

/**
 * Remembers all records of the server. Call the returned function later to get the number of these records that still
 * exist, for each list of records.
 */
export function trackRecords(world: World): () => number[] {
  const { accounts, clubs, teams } = world;
  const memberships = world['memberships'];
  const lists = findMaps([accounts, clubs, teams, memberships, ...statesOf(world)]);
  const rememberedLists = lists.map((list) => ({ list, keys: [...list.keys()] }));
  return () => rememberedLists.map(({ list, keys }) => keys.filter((key) => exists(list.get(key))).length);
}

const MAX_DEPTH = 4;

/** Finds all maps in a value, also those within other objects. */
function findMaps(value: unknown, depth = MAX_DEPTH, visited = new Set<unknown>()): Map<unknown, unknown>[] {
  const isObject = !!value && typeof value === 'object' && !(value instanceof World);
  if (!isObject || visited.has(value) || !depth) return [];

  visited.add(value);
  const innerValues = value instanceof Map ? [...value.values()] : Object.values(value);
  const innerMaps = innerValues.flatMap((innerValue) => findMaps(innerValue, depth - 1, visited));
  return value instanceof Map ? [value, ...innerMaps] : innerMaps;
}

/** Whether a record exists and isn’t marked as deleted. The mark can also be on a record within it. */
function exists(record: unknown): boolean {
  if (record === undefined) return false;

  const isDeleted = (value: unknown) =>
    ['deleted', 'deletedDate', 'deletedTimestamp'].some((name) => Object(value)[name] > 0);
  const { post, record: innerRecord } = Object(record) as { post?: unknown; record?: unknown };
  return ![record, post, innerRecord].some(isDeleted);
}
