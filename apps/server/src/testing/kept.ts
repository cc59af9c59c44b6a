import { statesOf, World } from '../world';

/** Remembers all records of the server. The returned function says how many of them still exist in each list. */
export function trackRecords(world: World): () => number[] {
  const { accounts, clubs, teams } = world;
  const places = world['memberships'];
  const lists = mapsIn([accounts, clubs, teams, places, ...statesOf(world)]).map((map) => ({
    map,
    keys: [...map.keys()],
  }));
  return () => lists.map(({ map, keys }) => keys.filter((key) => isThere(map.get(key))).length);
}

function mapsIn(value: unknown, depth = 4, seen = new Set<unknown>()): Map<unknown, unknown>[] {
  if (!value || typeof value !== 'object' || value instanceof World || seen.has(value) || !depth) return [];
  seen.add(value);
  const inner = value instanceof Map ? [...value.values()] : Object.values(value);
  const found = inner.flatMap((one) => mapsIn(one, depth - 1, seen));
  return value instanceof Map ? [value, ...found] : found;
}

/** Whether a record exists and isn’t deleted. Some records are stored within another one. */
function isThere(record: unknown): boolean {
  if (record === undefined) return false;
  const isDeleted = (one: unknown) =>
    ['deleted', 'deletedDate', 'deletedTimestamp'].some((name) => Object(one)[name] > 0);
  const { post, record: inner } = Object(record) as { post?: unknown; record?: unknown };
  return ![record, post, inner].some(isDeleted);
}
