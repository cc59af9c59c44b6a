/*
 * Runs the media library against a fake socket that logs requests and answers them from a list the
 * test owns. A test calls `setUp`, acts on the service, and then checks the logged requests or the
 * list that is shown. The list is answered by reference, so a test can replace an element to
 * change what the server says next. Slow answers, connection changes and pending uploads are
 * handed back as controls, which lets a test decide the order of events.
 */
import { TestBed } from '@angular/core/testing';
import { AREA_SLOTS } from '@app/area-slots';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { DAY_MS } from '@common/time';
import type { ClubMedia } from '@common/wire/media';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject, firstValueFrom, NEVER, Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import type { ClubMediaUpload } from './club-media-upload';
import { ClubMediaUploaderService } from './club-media-uploader.service';
import { ClubMediaService } from './club-media.service';

/**
 * By default an item has a directory, so it is never picked for repair, and it is one day old,
 * well below the seven days after which a record without a file is deleted.
 */
const item = (clubMediaId: number, more: Partial<ClubMedia> = {}) =>
  ({ clubMediaId, created: Date.now() - DAY_MS, mediaDirectory: 'x', tags: null, ...more }) as ClubMedia;

function setUp(list: ClubMedia[], { isSafari = false, voucherAdministrator = true, isSlow = false } = {}) {
  const asked: [string, object, { club?: string }?][] = [];
  const answers: ((list: ClubMedia[]) => void)[] = [];
  const request = async (method: string, fields: { clubMediaId: number }, options?: { club?: string }) => {
    // The options are logged only if they name a club, so that other requests can be compared as
    // plain pairs of method and fields.
    asked.push(options?.club ? [method, fields, options] : [method, fields]);
    if (method === 'uploadSuccess') return { clubMedia: item(fields.clubMediaId) };
    // With `isSlow`, a request hangs until the test calls its entry in `answers`, which are in the
    // order of the requests.
    const sent = isSlow ? await new Promise<ClubMedia[]>((answer) => answers.push(answer)) : list;
    // One answer serves several methods. `removedAssets` has to be true, or `rmClubMedias` would
    // return before it takes the items off the list.
    return { clubMedia: sent, userClubMedia: sent, removedAssets: true, resourceTagIds: [] };
  };
  const socketConnected = new Subject<string>();
  // `refreshMedia` waits until this `addressBookId` equals that of the current club, so a
  // different value here could leave it waiting.
  const user = { userAccountId: 7, voucherAdministrator, addressBookId: 0 };
  const pending = new BehaviorSubject<unknown[]>([]);
  const uploads = {
    getBackgroundUploadsPending: () => pending,
    resumableUploads: NEVER,
    storeBackgroundUpload: async () => undefined,
  };
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: AREA_SLOTS, useValue: [] },
      { provide: HttpService, useValue: {} },
      { provide: PlatformService, useValue: { isNative: false, isSafari } },
      { provide: LoaderService, useValue: { withLoader: (work: () => unknown) => work() } },
      { provide: UserAccountService, useValue: { currentUser: new BehaviorSubject(user) } },
      { provide: RightsService, useValue: { rights: () => ({ canManageMedia: voucherAdministrator }) } },
      { provide: WebsocketService, useValue: { request, socketConnected, pushes: () => NEVER } },
      { provide: ClubMediaUploaderService, useValue: uploads },
    ],
  });
  return { service: TestBed.inject(ClubMediaService), asked, answers, pending, socketConnected };
}

it('adds uploaded files that are missing in the library, and deletes records whose file will never arrive', async () => {
  // The clock stands at day 100. Items are created on day 99 by default, and those from day 90 are
  // ten days old and past the limit of seven.
  vi.useFakeTimers({ now: 100 * DAY_MS, toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  const lost = { mediaDirectory: '', thumbnailStatus: 'success' as const };
  const { service, asked } = setUp([
    item(1),
    item(2, { tags: 'PRODUCT' }),
    item(3, { ...lost, originalFileLocation: 'there' }),
    item(4, { ...lost, originalFileLocation: 'gone' }),
    item(5, { ...lost, originalFileLocation: 'gone', created: 90 * DAY_MS }),
    item(6, { ...lost, thumbnailStatus: 'processing' }),
    item(7, { ...lost, originalFileLocation: 'there', created: 90 * DAY_MS }),
    item(8, { ...lost, originalFileLocation: 'unreachable', created: 90 * DAY_MS }),
  ]);
  // A 404 means that the file is missing, while a failed request says nothing about it. Only the
  // first may lead to a deletion, so item 8 survives although it is as old as item 5.
  vi.stubGlobal('fetch', async (address: string) => {
    if (address.includes('unreachable')) throw new TypeError('No network');
    if (address.includes('gone')) return new Response('', { status: 404 });
    return new Response('', { headers: { 'content-length': '900', 'content-type': 'video/mp4' } });
  });
  await service.refreshMedia();
  // `refreshMedia` doesn't wait for the repair. Items 3, 4, 5, 7 and 8 are checked with a pause of
  // one second before each, so seven seconds cover all five.
  await vi.advanceTimersByTimeAsync(7000);
  // The first request loads the list and is skipped. Item 4 is missing too, but still too young to
  // be deleted, and item 6 is left alone while it is processing.
  expect(asked.slice(1).map(([method, fields]) => [method, Object.values(fields)[0]])).toEqual([
    ['uploadSuccess', 3],
    ['deleteClubMedia', [5]],
    ['uploadSuccess', 7],
  ]);
  const shown = await firstValueFrom(service.allMediaSub());
  // Item 2 is absent because it is the photo of a product, and item 5 because it was deleted.
  expect(shown?.map(({ clubMediaId }) => clubMediaId)).toEqual([1, 3, 4, 6, 7, 8]);
});

it('creates a new record in the club for which the file was selected', async () => {
  const { service, asked } = setUp([]);
  const expired = {
    expired: true,
    club: 'tern',
    originalFileName: 'match.mp4',
    originalFileLocation: 'gone',
  };
  const upload = { ...expired, getClubMedia: () => item(8), resetForNewRecord: () => undefined };
  // The rest of this function needs a real device.
  await service.reTryUpload(upload as unknown as ClubMediaUpload).catch(() => undefined);
  // The third element exists only if a club was passed, so a request without one gives undefined
  // here and fails.
  expect(asked.find(([method]) => method === 'initUpload')?.[2]).toEqual({ club: 'tern' });
});

it("loads only the member's own items if they have no rights, whatever list they select", async () => {
  const { service, asked } = setUp([], { voucherAdministrator: false });
  // "personal" leads to the person's own items in any case. For the other two, it is the missing
  // right that decides.
  for (const list of ['club', 'vimbly', 'personal']) {
    service.mediaSearch = list;
    await service.refreshMedia();
  }
  expect(new Set(asked.map(([method]) => method))).toEqual(new Set(['getUserClubMedia']));
});

it('shows the list that was selected last, even if its answer arrives first', async () => {
  const own = [item(2)];
  const { service, answers } = setUp([item(1)], { isSlow: true });
  const club = service.refreshMedia();
  // `refreshMedia` reads the selected list only after it has waited for the user. The first
  // request must therefore be on its way before another list is selected.
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  service.mediaSearch = 'personal';
  const personal = service.refreshMedia();
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[1]?.(own);
  await personal;
  // This answer belongs to request 1, but the latest is number 2, so it is returned to its caller
  // without being shown.
  answers[0]?.([item(1)]);
  await club;
  expect(await firstValueFrom(service.allMediaSub())).toMatchObject(own);
});

it("clears an empty caption, and doesn't send fields that aren't set", async () => {
  const { service, asked } = setUp([]);
  // An empty caption is a value that clears the field, whereas an empty file name is left out,
  // because an item keeps its name.
  await service.saveChangesClubMedia({ clubMediaId: 1, caption: '', originalFileName: '' });
  expect(asked).toEqual([['editClubMedia', { clubMediaId: 1, caption: '' }]]);
});

// The columns are `bgRemoved`, `isSafari` and the expected path. The item has no original file, so
// a preview that isn't found would give an empty path and fail.
it.each([
  [true, false, 'a.webm'],
  [true, true, 'a.mp4'],
  [false, false, 'a.mp4'],
])('plays a video without background (%s) in Safari (%s) from %s', (bgRemoved, isSafari, path) => {
  const { service } = setUp([], { isSafari });
  const previewFileLocations = [
    { ext: 'mp4' as const, path: 'a.mp4' },
    { ext: 'webm' as const, path: 'a.webm' },
  ];
  expect(service.isSafariSwapper(true, item(1, { bgRemoved, previewFileLocations }))).toBe(path);
});

it('finds out after a lost connection that the server has finished its work', async () => {
  // Item 2 is finished from the start, which shows that the wait ends for the requested item only.
  const list = [item(1, { thumbnailStatus: 'processing' }), item(2, { thumbnailStatus: 'success' })];
  const { service, socketConnected } = setUp(list);
  socketConnected.next('isOpenWs');
  const done = service.removedBackgroundSub(1);
  const isDone = vi.fn();
  void done.then(isDone);
  const reconnect = async () => {
    socketConnected.next('noWs');
    socketConnected.next('isOpenWs');
    // A timer runs after the promises that are already due, so the service can handle the new
    // connection before the test goes on.
    await new Promise((later) => setTimeout(later));
  };
  await reconnect();
  expect(isDone).not.toHaveBeenCalled();
  // No message from the server arrives in this test, so the change can only be noticed after the
  // next reconnect.
  list[0] = item(1, { thumbnailStatus: 'success' });
  await reconnect();
  expect((await done).clubMediaId).toBe(1);
});

it("checks regularly whether a video is stabilised, because the server's message may arrive too early", async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const list = [item(1, { thumbnailStatus: 'stabilizingVideo' })];
  const { service } = setUp(list);
  const done = service.stabilizeVideoSub(1);
  // The item changes after the wait has begun and nothing announces it, so only a repeated check
  // can find it within the 15 seconds.
  list[0] = item(1, { thumbnailStatus: 'success' });
  await vi.advanceTimersByTimeAsync(15_000);
  expect((await done).clubMediaId).toBe(1);
  // The repeated check has to stop with the result, or it would keep asking the server.
  expect(vi.getTimerCount()).toBe(0);
});

it.each(['arrives', 'refused', 'given up'])('waits for the end of an interrupted upload: %s', async (end) => {
  const { service, pending } = setUp([]);
  const upload = { interrupted: true } as ClubMediaUpload;
  pending.next([upload]);
  const isOver = vi.fn();
  const arrived = service.whenAddedOrCancelled(upload).finally(isOver);
  // An outcome without an item doesn't end the wait while the upload is interrupted, because it
  // may still continue.
  service.outcomes.next({ upload });
  await new Promise((later) => setTimeout(later));
  expect(isOver).not.toHaveBeenCalled();
  // From here on, an outcome is final. A refusal has no item, and an upload that is given up just
  // leaves the pending list; both resolve to undefined.
  upload.interrupted = false;
  if (end === 'given up') {
    pending.next([]);
  } else {
    service.outcomes.next({ upload, clubMedia: end === 'arrives' ? item(3) : undefined });
  }
  expect((await arrived)?.clubMediaId).toBe(end === 'arrives' ? 3 : undefined);
});

// An extension in the name is kept as written. The ".12" of a date isn't one, so the type supplies
// "jpg" and the dot becomes a hyphen. For "goal", the codec after the type is ignored.
it.each([
  ['IMG_2041.JPG', 'image/jpeg', 'JPG', 'IMG_2041'],
  ['Match 24.12', 'image/jpeg', 'jpg', 'Match 24-12'],
  ['goal', 'video/webm;codecs=vp9', 'webm', 'goal'],
])('uploads %s of the type %s', async (name, type, extension, base) => {
  const { service, asked } = setUp([]);
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:picture');
  // The rest of this function needs a real device.
  await service.uploadImageFile(new File(['x'], name, { type }), 100).catch(() => undefined);
  expect(asked[0]).toMatchObject(['initUpload', { fileExtension: extension, originalFileName: base }]);
});

it('removes a tag even if a colleague has already removed it', async () => {
  const resourceTags = [5, 6].map((resourceTagId) => ({ resourceTagId })) as ClubMedia['resourceTags'];
  const { service } = setUp([item(1, { resourceTags })]);
  await service.refreshMedia();
  // The fake server answers with an empty `resourceTagIds`, as if nothing had been removed. Tag 5
  // still disappears, because the list is filtered by the requested ids.
  await service.removeResourceTags([5]);
  const [photo] = (await firstValueFrom(service.allMediaSub())) ?? [];
  expect(photo?.resourceTags).toEqual([{ resourceTagId: 6 }]);
});
