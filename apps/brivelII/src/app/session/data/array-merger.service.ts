import { inject, Injectable } from '@angular/core';
import { type Collection, collections, type Stored, type StoreRows } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

/** Merges rows from the server with those on the device. */
@Injectable({ providedIn: 'root' })
export class ArrayMergerService {
  private readonly store = inject(StoreWorkerAdapterService);

  /** Merges rows into a collection. Returns all rows, the new ones first. They are stored in the background. */
  async uniqueStoreMerge<C extends Collection>(
    rows: StoreRows[C][],
    collectionName: C,
    storedRows?: Stored<StoreRows[C]>[],
  ): Promise<Stored<StoreRows[C]>[]> {
    await this.store.whenReady(collectionName);
    const stored = storedRows ?? (await this.store.getCollectionData(collectionName));
    const merged = this.uniqueMerge(rows, collections[collectionName].key as never, stored);
    void this.store.updateStore({ collectionName, row: merged });
    return merged;
  }

  /**
   * Returns the new rows, followed by the stored ones with other keys. A new row takes over `rowId` and `meta` of the
   * stored row with the same key, unless `dropIds` is set. Without stored rows, only the first row of each key is
   * returned.
   */
  uniqueMerge<Row extends object>(
    rows: Stored<Row>[],
    key: keyof Row,
    storedRows?: Stored<Row>[],
    dropIds = false,
  ): Stored<Row>[] {
    const incoming = firstByKey(rows, key);
    if (!storedRows) return [...incoming.values()];
    const stored = firstByKey(storedRows, key);
    const marked = rows.map((row) => {
      const twin = stored.get(row[key]);
      if (dropIds || !twin || incoming.get(row[key]) !== row) return row;
      return { ...row, rowId: twin.rowId, meta: twin.meta };
    });
    return [...marked, ...[...stored.values()].filter((row) => !incoming.has(row[key]))];
  }
}

function firstByKey<Row extends object>(rows: Row[], key: keyof Row): Map<unknown, Row> {
  const first = new Map<unknown, Row>();
  for (const row of rows) {
    if (!first.has(row[key])) {
      first.set(row[key], row);
    }
  }
  return first;
}
