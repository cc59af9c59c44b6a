import { inject, Service } from '@angular/core';
import { type Collection, collections, type Stored, type StoreRows } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

/** Merges rows from the server with those on the device. */
@Service()
export class ArrayMergerService {
  private readonly store = inject(StoreWorkerAdapterService);

  /** Merges rows into a collection, and returns all rows, the new ones first. The rows are stored in the background. */
  async uniqueStoreMerge<C extends Collection>(
    rows: StoreRows[C][],
    collectionName: C,
    storedRows?: Stored<StoreRows[C]>[],
  ): Promise<Stored<StoreRows[C]>[]> {
    await this.store.whenReady(collectionName);
    const currentRows = storedRows ?? (await this.store.getCollectionData(collectionName));
    const key = collections[collectionName].key as never;
    const mergedRows = this.uniqueMerge(rows, key, currentRows);
    void this.store.updateStore({ collectionName, row: mergedRows });
    return mergedRows;
  }

  /**
   * Returns the new rows, followed by the stored rows with other keys. Unless `ignoresStoredIds` is set, a new row takes
   * over the `rowId` and `meta` of the stored row with the same key.
   */
  uniqueMerge<Row extends object>(
    rows: Stored<Row>[],
    key: keyof Row,
    storedRows?: Stored<Row>[],
    ignoresStoredIds = false,
  ): Stored<Row>[] {
    const newRowsByKey = firstRowsByKey(rows, key);
    if (!storedRows) return [...newRowsByKey.values()];

    const storedRowsByKey = firstRowsByKey(storedRows, key);
    const newRows = rows.map((row) => {
      const storedRow = storedRowsByKey.get(row[key]);
      const isFirstOfKey = newRowsByKey.get(row[key]) === row;
      const takesStoredIds = !!storedRow && isFirstOfKey && !ignoresStoredIds;
      return takesStoredIds ? { ...row, rowId: storedRow.rowId, meta: storedRow.meta } : row;
    });
    const otherRows = [...storedRowsByKey.values()].filter((row) => !newRowsByKey.has(row[key]));
    return [...newRows, ...otherRows];
  }
}

function firstRowsByKey<Row extends object>(rows: Row[], key: keyof Row): Map<unknown, Row> {
  const rowsByKey = new Map<unknown, Row>();
  for (const row of rows) {
    if (!rowsByKey.has(row[key])) {
      rowsByKey.set(row[key], row);
    }
  }
  return rowsByKey;
}
