import { HttpTestingController, provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { maxUploadMegabytes, UPLOAD_CHUNK_BYTES, uploadKind, uploadProblemKey } from '@common/uploads';
import { provideTranslateService } from '@ngx-translate/core';
import { beforeEach, expect, it, vi } from 'vitest';
import en from '../i18n/en.json';
import es from '../i18n/es.json';
import { BackgroundUploader } from './background-uploader.service';

let uploader: BackgroundUploader;
let http: HttpTestingController;

beforeEach(() => {
  vi.useFakeTimers();
  TestBed.configureTestingModule({ providers: [provideTranslateService(), provideHttpClientTesting()] });
  uploader = TestBed.inject(BackgroundUploader);
  http = TestBed.inject(HttpTestingController);
});

const film = (size: number) => new Blob([new Uint8Array(size)], { type: 'video/mp4' });
/** The next request to an address, if there is one. */
async function next(address: string) {
  await vi.advanceTimersByTimeAsync(0);
  const [asked] = http.match(({ url }) => url.includes(`/${address}`));
  if (!asked) return undefined;
  const { method, url, body } = asked.request;
  return { what: `${method} ${url.split('/').pop()}`, size: (body as Blob | null)?.size, asked };
}

it('uploads only the missing parts, and repeats a part that failed', async () => {
  const shares: number[] = [];
  const transfer = uploader.send(film(2 * UPLOAD_CHUNK_BYTES + 10), '/storage/uploads/one');
  transfer.progress.subscribe((share) => shares.push(share));
  (await next('one'))?.asked.flush({ parts: [0] });
  const second = await next('one');
  expect(second).toMatchObject({ what: 'PUT 1', size: UPLOAD_CHUNK_BYTES });
  second?.asked.error(new ProgressEvent('error'));
  expect(await next('one')).toBeUndefined();
  await vi.advanceTimersByTimeAsync(1000);
  const again = await next('one');
  expect(again?.what).toBe('PUT 1');
  again?.asked.flush('');
  const last = await next('one');
  expect(last).toMatchObject({ what: 'PUT 2', size: 10 });
  last?.asked.flush('');
  const end = await next('one');
  expect(end?.what).toBe('POST one');
  end?.asked.flush('');
  await transfer.done;
  expect(shares.at(-1)).toBe(1);
  expect(shares).toEqual([...shares].sort((one, other) => one - other));
});

it.each([
  [413, 'tooLarge', 1],
  [415, 'type', 1],
  [0, 'interrupted', 4],
])('with status %i, fails as "%s" after %i attempts', async (status, reason, tries) => {
  const failed = uploader.send(film(5), '/storage/uploads/one').done.catch((error) => error.reason);
  (await next('one'))?.asked.flush({ parts: [] });
  let count = 0;
  for (let asked = await next('one'); asked; asked = await next('one')) {
    count++;
    if (status) {
      asked.asked.flush('', { status, statusText: 'No' });
    } else {
      asked.asked.error(new ProgressEvent('error'));
    }
    await vi.advanceTimersByTimeAsync(10_000);
  }
  expect([await failed, count]).toEqual([reason, tries]);
});

it.each(['image/png', 'video/mp4', 'application/pdf'])(
  'names the largest size that is allowed for %s',
  (type) => {
    const name = uploadProblemKey('tooLarge', type).replace('upload.', '') as keyof typeof en.upload;
    const most = `${maxUploadMegabytes(uploadKind(type)!)} MB`;
    expect([en.upload[name], es.upload[name]]).toEqual([
      expect.stringContaining(most),
      expect.stringContaining(most),
    ]);
  },
);

it('uploads four files at once, and never one that was cancelled while it waited', async () => {
  const transfers = [1, 2, 3, 4, 5, 6].map((name) => uploader.send(film(5), `/storage/uploads/n${name}`));
  const ends = transfers.map(({ done }) => done.catch((error) => error.reason));
  const first = await next('n1');
  expect(await next('n5')).toBeUndefined();
  transfers[4]?.cancel();
  expect(await ends[4]).toBe('cancelled');
  first?.asked.flush('', { status: 410, statusText: 'Gone' });
  expect(await ends[0]).toBe('ended');
  expect((await next('n6'))?.what).toBe('GET n6');
  expect(await next('n5')).toBeUndefined();
});
