import { TestBed } from '@angular/core/testing';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { provideTranslateService } from '@ngx-translate/core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { FileStoreService } from './file-store.service';
import type { ImageReply, ImageRequest } from './image-messages';

const portrait = 'http://media/portraits/7.png';
const noor = { userAccountId: 7, firstName: 'Noor', portraitSource: portrait };

/** Returns the picture that the test provides. */
class FakeImageWorker {
  static fetched: string[] = [];
  static reply: (request: ImageRequest) => Promise<Blob | undefined>;
  onmessage?: (event: { data: ImageReply }) => void;

  constructor(_: URL, { name }: { name: string }) {
    if (name !== 'image-worker') throw new Error('Here the store runs without a worker');
  }

  async postMessage(request: ImageRequest) {
    const { url, targetPath, rowRef } = request;
    FakeImageWorker.fetched.push(url);
    const blob = await FakeImageWorker.reply(request);
    this.onmessage?.({ data: { url, imageURL: url, blob, targetPath, rowRefRet: rowRef } });
  }
}

let store: StoreWorkerAdapterService;
let fileStore: FileStoreService;
let files: DeviceFilesService;

beforeEach(async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  vi.stubGlobal('Worker', FakeImageWorker);
  URL.createObjectURL = () => 'blob:picture';
  URL.revokeObjectURL = () => undefined;
  FakeImageWorker.fetched = [];
  FakeImageWorker.reply = async () => new Blob(['picture']);
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  files = TestBed.inject(DeviceFilesService);
  // The files are in memory, but the device should seem to store them.
  vi.spyOn(files, 'isPermanent', 'get').mockReturnValue(true);
  store = TestBed.inject(StoreWorkerAdapterService);
  fileStore = TestBed.inject(FileStoreService);
  await store.initMasterDB(false);
  await store.loadClubDataBase('saltmarsh');
});
afterEach(() => {
  Reflect.deleteProperty(URL, 'createObjectURL');
  Reflect.deleteProperty(URL, 'revokeObjectURL');
});

it('downloads a picture once, and changes only its address in the record', async () => {
  const { CONTACTS } = StoreCollection;
  await store.updateStore({ collectionName: CONTACTS, row: noor as never });
  FakeImageWorker.reply = async () => {
    // The member's name changes during the download.
    await store.updateStore({ collectionName: CONTACTS, row: { ...noor, firstName: 'Nour' } as never });
    return new Blob(['picture']);
  };
  const rowRef = { collectionName: CONTACTS, row: noor, updateField: 'localPortraitSource' } as const;
  for (const address of [portrait, portrait, 'data:image/png;base64,eA==', '/media/crests/tern.svg']) {
    fileStore.storeImageQueue(address, rowRef);
  }
  const row = await vi.waitUntil(
    async () => {
      const found = await store.getCollectionRowPk(CONTACTS, 7);
      return found?.localPortraitSource && found;
    },
    { timeout: 5000 },
  );
  expect(row.firstName).toBe('Nour');
  expect(await (await files.read('data', row.localPortraitSource as string))?.size).toBe(7);
  expect(await fileStore.fileURLExists(portrait)).toBe('blob:picture');
  fileStore.storeImageQueue(portrait);
  expect(FakeImageWorker.fetched).toEqual([portrait]);
});

it("continues after a picture that can't be loaded, and tries that one again later", async () => {
  vi.useFakeTimers();
  FakeImageWorker.reply = async ({ url }) => (url.includes('gone') ? undefined : new Blob(['picture']));
  fileStore.storeImageQueue('http://media/gone.png');
  fileStore.storeImageQueue(portrait);
  await vi.advanceTimersByTimeAsync(1100);
  expect(await fileStore.fileURLExists(portrait)).toBe('blob:picture');
  fileStore.storeImageQueue('http://media/gone.png');
  fileStore.storeImageQueue(portrait);
  await vi.advanceTimersByTimeAsync(1100);
  expect(FakeImageWorker.fetched.map((url) => url.slice(13))).toEqual([
    'gone.png',
    'portraits/7.png',
    'gone.png',
  ]);
});

it('deletes only the copies of pictures that have changed', async () => {
  const rows = (second: string) => [
    { eventFixtureId: 1, imageUrl: 'http://media/1/a.png' },
    { eventFixtureId: 2, imageUrl: second },
  ];
  const [before, after] = [rows('http://media/2/a.png'), rows('http://media/3/a.png')];
  for (const { imageUrl } of before) {
    fileStore.storeImageQueue(imageUrl.replace('a.png', 'b.png'));
  }
  await vi.waitUntil(async () => (await fileStore.list()).length === 2, { timeout: 5000 });
  expect(await fileStore.rmOldFiles(after, before, ['imageUrl'], 'eventFixtureId')).toEqual([
    'http://media/3/a.png',
  ]);
  expect(await fileStore.fileURLExists('http://media/1/b.png')).toBeDefined();
  expect(await fileStore.fileURLExists('http://media/2/b.png')).toBeUndefined();
});
