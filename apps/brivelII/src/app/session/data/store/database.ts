import { removeUnwantedFields, type StoredRow } from './rows';
import type { Key } from './schema';

/** The rows of one database, by collection and key, in the order in which they came. */
export class Database {
  private readonly collections = new Map<string, Map<Key, StoredRow>>();

  constructor(readonly name: string) {}

  rows(collection: string): Map<Key, StoredRow> {
    let rows = this.collections.get(collection);
    if (!rows) this.collections.set(collection, (rows = new Map()));
    return rows;
  }

  /** Writes a row into the place of its twin, or as a new one at the end. */
  put(collection: string, key: Key, row: StoredRow, twin?: StoredRow): void {
    const rows = this.rows(collection);
    const now = Date.now();
    if (!twin) rows.delete(key);
    row.rowId = twin?.rowId ?? nextRowId(rows);
    row.meta = { created: twin?.meta?.created ?? now, updated: now };
    rows.set(key, removeUnwantedFields(row));
  }

  remove(collection: string, key: Key): boolean {
    return this.rows(collection).delete(key);
  }

  clear(collection: string): void {
    this.rows(collection).clear();
  }

  nuke(): void {
    for (const collection of this.collections.keys()) this.clear(collection);
  }
}

function nextRowId(rows: Map<Key, StoredRow>): number {
  let last = 0;
  for (const { rowId = 0 } of rows.values()) last = Math.max(last, rowId);
  return last + 1;
}
