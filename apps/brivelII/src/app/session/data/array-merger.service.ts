import { inject, Injectable } from '@angular/core';
import { type Collection, collections, type Stored, type StoreRows } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

/** Puts rows from the server together with those that the device keeps. */
@Injectable({ providedIn: 'root' })
export class ArrayMergerService {
  private readonly store = inject(StoreWorkerAdapterService);

  /** Merges rows into a collection. Answers them all, the new ones first, and writes them without waiting for it. */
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
   * The rows, followed by the stored ones that aren't among them. The first row with a stored one's key takes over
   * its marks, unless `dropIds` is set. Without stored rows, each key comes once.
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
