/*
 * Tests merging at two levels: `uniqueMerge` on plain arrays, then `uniqueStoreMerge` against a
 * store that already holds rows. Rows match by `clubRoleId`, and the `name` shows which version of
 * a row was kept.
 */
import { TestBed } from '@angular/core/testing';
import type { ClubRole } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { ArrayMergerService } from './array-merger.service';
import { StoreCollection } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

const role = (clubRoleId: number, name = '') => ({ clubRoleId, name }) as ClubRole;
const stored = [
  { ...role(1, 'old'), rowId: 11 },
  { ...role(4), rowId: 14 },
];

// In the second case, key 1 comes twice: `a` takes over `rowId` 11, `b` stays without one, and
// stored row 4 follows because no new row has its key.
it.each([
  ['once each without stored rows', [role(1), role(1, 'b')], undefined, false, [role(1)]],
  [
    'as they came before stored rows, the first with their marks',
    [role(2), role(1, 'a'), role(1, 'b')],
    stored,
    false,
    [role(2), { ...role(1, 'a'), rowId: 11 }, role(1, 'b'), stored[1]],
  ],
  ['without marks when they are dropped', [role(1, 'a')], stored, true, [role(1, 'a'), stored[1]]],
])('returns the rows %s', (_, rows, known, dropIds, expected) => {
  const merger = TestBed.inject(ArrayMergerService);
  // `toEqual` ignores the undefined `meta` that is copied from the stored row.
  expect(merger.uniqueMerge(rows, 'clubRoleId', known, dropIds)).toEqual(expected);
});

it('merges new rows into the stored ones, and replaces those with the same key', async () => {
  const store = TestBed.inject(StoreWorkerAdapterService);
  const collectionName = StoreCollection.CLUB_ROLES;
  void store.initMasterDB(false);
  void store.loadClubDataBase('saltmarsh');
  await store.updateStore({ collectionName, row: [role(1, 'old'), role(2)] });
  const merged = await TestBed.inject(ArrayMergerService).uniqueStoreMerge(
    [role(3), role(1)],
    collectionName,
  );
  expect(merged).toMatchObject([role(3), role(1), role(2)]);
  // `uniqueStoreMerge` doesn't wait for its write, so this also checks that a later read sees it.
  expect(await store.getCollectionData(collectionName)).toMatchObject([role(1), role(2), role(3)]);
});
