/*
 * Starts the uploader with four stored records and a device on which each file reads as the same
 * four bytes. The store reports itself loaded at once, so restoring begins in the constructor, and
 * the fakes record which records and files are removed.
 */
import { TestBed } from '@angular/core/testing';
import { BackgroundUploader } from '@app/platform/data/background-uploader.service';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { NetworkService } from '@app/platform/data/network.service';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { NEVER, of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { ClubMediaUploaderService } from './club-media-uploader.service';

it('continues each upload with a complete file once after a restart', async () => {
  // Without a size, the uploader compares the stored file with itself, so record 3 counts as
  // complete.
  const row = (clubMediaId: number, size?: number) => ({
    clubMediaId,
    club: 'tern',
    uploadUri: '',
    filePath: `uploads/${clubMediaId}`,
    size,
    clubMedia: { clubMediaId, mimeType: 'video/mp4' },
  });
  const removeRows = vi.fn(async () => undefined);
  const remove = vi.fn(async () => undefined);
  // The app was closed while the first upload got its id from the server, so it is stored twice.
  const before = { ...row(-7, 4), filePath: 'uploads/1' };
  // Record -7 gives way to 1, which has the same path and a higher id. Record 2 expects 9 bytes
  // but finds 4, so it is dropped.
  const getCollectionData = async () => [before, row(1, 4), row(2, 9), row(3)];
  TestBed.configureTestingModule({
    providers: [
      { provide: BackgroundUploader, useValue: {} },
      { provide: DeviceFilesService, useValue: { read: async () => new Blob(['film']), remove } },
      { provide: NetworkService, useValue: { connected: NEVER } },
      { provide: UserAccountService, useValue: { currentUser: NEVER } },
      { provide: StoreWorkerAdapterService, useValue: { isLoaded: of(true), getCollectionData, removeRows } },
    ],
  });
  const uploads = TestBed.inject(ClubMediaUploaderService);
  // Records are restored one after the other, so once 3 is listed, the removals for -7 and 2 are
  // done.
  await vi.waitFor(() => expect(uploads.pending.map(({ clubMediaId }) => clubMediaId)).toEqual([1, 3]));
  expect(removeRows.mock.calls).toEqual([
    ['clubMediaUploads', [-7]],
    ['clubMediaUploads', [2]],
  ]);
  // The file of record -7 has to stay, because record 1 continues with it.
  expect(remove.mock.calls).toEqual([['data', 'uploads/2']]);
});
