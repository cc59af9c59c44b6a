import { TestBed } from '@angular/core/testing';
import type { Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { RequestError } from '../websocket.service';
import { StoreCollection, SyncTimeKey } from './schema';
import { StoreWorkerAdapterService } from './store-worker-adapter.service';

const { CONTACTS } = StoreCollection;
const contact = (userAccountId: number, fields: Partial<Contact> = {}) =>
  ({ userAccountId, ...fields }) as Contact;

it("keeps each club's rows in its own database", async () => {
  const store = TestBed.inject(StoreWorkerAdapterService);
  await store.initMasterDB(false);
  await store.loadClubDataBase('first');
  const written = store.updateStore({ collectionName: CONTACTS, row: [contact(1), contact(2)] });
  const opened = store.loadClubDataBase('second');

  await expect(written).rejects.toThrow(RequestError);
  await opened;
  expect(await store.getCollectionData(CONTACTS)).toEqual([]);
  await store.loadClubDataBase('first');
  expect(await store.getCollectionData(CONTACTS)).toMatchObject([{ userAccountId: 1 }, { userAccountId: 2 }]);
  expect(await store.getClubSyncTime(SyncTimeKey.addressBookSyncTime)).toBeUndefined();
});
