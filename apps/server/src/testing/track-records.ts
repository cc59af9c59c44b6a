import { statesOf } from '../area-state';
import { World } from '../world';

/**
 * Remembers all records of the server. The returned function says how many of these records still exist, separately for
 * each list of records.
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
function findMaps(
  value: unknown,
  remainingDepth = MAX_DEPTH,
  visited = new Set<unknown>(),
): Map<unknown, unknown>[] {
  const isObject = !!value && typeof value === 'object' && !(value instanceof World);
  if (!isObject || visited.has(value) || remainingDepth === 0) return [];

  visited.add(value);
  const innerValues = value instanceof Map ? [...value.values()] : Object.values(value);
  const innerMaps = innerValues.flatMap((innerValue) => findMaps(innerValue, remainingDepth - 1, visited));
  return value instanceof Map ? [value, ...innerMaps] : innerMaps;
}

/** Whether a record exists and isn’t marked as deleted. The mark can also be on a record within it. */
function exists(record: unknown): boolean {
  if (record === undefined) return false;

  const { post, record: innerRecord } = fieldsOf(record);
  return ![record, post, innerRecord].some(isMarkedAsDeleted);
}

function isMarkedAsDeleted(record: unknown): boolean {
  const { deleted, deletedDate, deletedTimestamp } = fieldsOf(record);
  return [deleted, deletedDate, deletedTimestamp].some((time) => Number(time) > 0);
}

/** The fields of a record. Numbers and texts have none. */
const fieldsOf = (record: unknown) => Object(record) as Record<string, unknown>;
