/*
 * These tests drive the club's media library through the request dispatcher, each on a new World,
 * and check both the answers and the state left behind. An upload takes three steps that must keep
 * their order: initUpload creates the record and the upload address, the storage receives and
 * completes the file, and uploadSuccess confirms it. The tests hand the bytes straight to the
 * storage, so no web server is needed. Tests about processing replace the clock, because the
 * status and the pushes depend on elapsed time.
 */
import { HOUR_MS } from '@common/time';
import type { ClubMedia } from '@common/wire/media';
import type { Method, Push, Request } from '@common/wire/wire';
import { expect, it, vi } from 'vitest';
import { shopOf } from '../payments/products/shop';
import { RequestDispatcher } from '../request-dispatcher';
import { World } from '../world';
import { mediaOf } from './media';
import { storageOf } from './storage';

/**
 * Every request goes to the club “saltmarsh” and carries the named person's credential, so a test
 * changes the acting person just by changing the name. The given fields are spread last, so they
 * would win over the common ones.
 */
function setUp() {
  const world = new World();
  const dispatcher = new RequestDispatcher(world);
  const ask = async <M extends Method>(name: string, method: M, fields: Request<M>) => {
    const { userAccountId } = world.personNamed(name);
    const asked = {
      method,
      club: 'saltmarsh',
      userHash: world.sharedCredentialOf(userAccountId),
      ...(fields as object),
    };
    // A refusal has no data, so its message is returned instead. That is why tests compare
    // successes with objects and refusals with patterns. If the dispatcher gives no answer, the
    // result is undefined.
    const { responseData, responseMessage } = JSON.parse((await dispatcher.answer(asked)) ?? '{}');
    return responseData ?? responseMessage;
  };
  return { world, ask };
}

/**
 * The size must match the bytes that the tests send: “\x89PNG....” is 8 characters, and latin1
 * stores each as one byte. UTF-8 would need two bytes for the first character and make it 9.
 */
const photo = {
  fileExtension: 'png',
  contentType: 'image/png',
  fileSize: 8,
  width: 10,
  originalFileName: '../../<b>Łódź</b> 🏆',
};

it('lets members change and delete their own uploads, and administrators and managers all uploads', async () => {
  const { world, ask } = setUp();
  const all = { excludeCreatomate: true } as const;
  const { clubMedia, uploadUri } = await ask('Noor Haddad', 'initUpload', photo);
  // The last slash of the name is the one in “</b>”, which leaves “b> 🏆”. The expected name also
  // lacks the “>” and gains the extension from the request.
  expect(clubMedia.originalFileName).toBe('b 🏆.png');
  const { clubMediaId, originalFileLocation } = clubMedia as ClubMedia;
  // The confirmation is refused while the storage has no file, even though the record exists
  // already.
  expect(await ask('Noor Haddad', 'uploadSuccess', { clubMediaId, width: 10, fileSize: 8 })).toMatch(
    /hasn’t been uploaded/,
  );
  // The last segment of the upload address identifies the file in the storage. This part holds the
  // whole content, and the file counts as arrived after completeUpload.
  storageOf(world).receivePart(uploadUri.split('/').pop(), '0', Buffer.from('\x89PNG....', 'latin1'));
  storageOf(world).completeUpload(uploadUri.split('/').pop());
  const registered = await ask('Noor Haddad', 'uploadSuccess', { clubMediaId, width: 10, fileSize: 8 });
  // A filled mediaDirectory is what libraryOf takes as the sign of a confirmed upload.
  expect(registered.clubMedia).toMatchObject({ mediaDirectory: expect.any(String), totalStorageSize: 8 });

  const caption = { clubMediaId, caption: 'Ours' };
  // Bo neither acts for the owner nor manages the library, so the item is reported as not found,
  // rather than as belonging to somebody else.
  expect(await ask('Bo Li', 'editClubMedia', caption)).toMatch(/can’t find/);
  expect(await ask('Bo Li', 'getClubMedia', all)).toMatch(/Only people/);
  // Maëlle didn't upload the picture. She may change it because she manages the library.
  expect((await ask('Maëlle Kowalczyk', 'editClubMedia', caption)).clubMedia.caption).toBe('Ours');
  const { name, clubMedia: whole } = await ask('Maëlle Kowalczyk', 'getClubMedia', all);
  expect(whole.length).toBeGreaterThan(20);
  // The list is not sent again to a device that already has it.
  const again = () => ask('Maëlle Kowalczyk', 'getClubMedia', { ...all, known: name });
  // “known” carries the name of the list version that the device holds. While nothing has changed,
  // only that name comes back.
  expect(await again()).toEqual({ name });
  // A new caption leaves the number of items the same, but must still make the known version
  // outdated, so the full list is sent again.
  await ask('Maëlle Kowalczyk', 'editClubMedia', { clubMediaId, caption: 'Theirs' });
  expect((await again()).clubMedia).toHaveLength(whole.length);
  expect(await ask('Bo Li', 'deleteClubMedia', { clubMediaIds: [clubMediaId] })).toMatch(/can’t find/);
  expect(await ask('Noor Haddad', 'deleteClubMedia', { clubMediaIds: [clubMediaId] })).toEqual({
    removedAssets: true,
  });
  // Deleting must remove the stored original too, not just the record.
  expect(storageOf(world).find(originalFileLocation)).toBeUndefined();
});

it('stops showing an unconfirmed upload as “processing” once its file has arrived', async () => {
  // Only Date is replaced. Real timers keep running, so requests that wait for them still finish.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { world, ask } = setUp();
  const { clubMedia, uploadUri } = await ask('Noor Haddad', 'initUpload', photo);
  const status = async () => {
    const { userAccountId } = world.personNamed('Noor Haddad');
    const asked = { userAccountId, excludeCreatomate: true } as const;
    const { userClubMedia } = await ask('Noor Haddad', 'getUserClubMedia', asked);
    // A missing item would give undefined, which toBeNull rejects. The last check therefore also
    // proves that the item is still listed.
    return (userClubMedia as ClubMedia[]).find(({ clubMediaId }) => clubMediaId === clubMedia.clubMediaId)
      ?.thumbnailStatus;
  };
  // One hour lies between the two limits in libraryOf: a week while the file is missing, and
  // 300,000 ms once it has arrived. So the same age gives “processing” before the upload and null
  // after it, although uploadSuccess is never sent.
  vi.setSystemTime(Date.now() + HOUR_MS);
  expect(await status()).toBe('processing');
  storageOf(world).receivePart(uploadUri.split('/').pop(), '0', Buffer.from('\x89PNG....', 'latin1'));
  storageOf(world).completeUpload(uploadUri.split('/').pop());
  expect(await status()).toBeNull();
  vi.useRealTimers();
});

it('tells only the people who can see a video when the video is ready', async () => {
  // The timers must be replaced before the conversion starts. Otherwise its delay would run in
  // real time, and advancing the clock would not trigger it.
  vi.useFakeTimers();
  const { world, ask } = setUp();
  const told: unknown[] = [];
  world.sendPush = ({ method, data, userIds }) => told.push([method, data, userIds]);
  const { clubMedia } = await ask('Gwenllian Prys-Abercrombie', 'getClubMedia', { excludeCreatomate: true });
  const film = (clubMedia as ClubMedia[]).find(({ mimeType }) => mimeType === 'video/mp4') as ClubMedia;
  await ask('Gwenllian Prys-Abercrombie', 'transcodeClubMedia', film);
  // The simulated processing takes 1500 ms, so 2000 ms is enough for it to finish and send its
  // pushes.
  await vi.advanceTimersByTimeAsync(2000);
  // Two pushes go out in a fixed order, “hvecDone” and then “webmHvecDone”, so index 1 holds the
  // second. Both go to the owner and to accepted members who manage the library.
  const [method, data, viewers] = told[1] as [Method, Push<'webmHvecDone'>, number[]];
  expect([method, data.destClubMedia.thumbnailStatus]).toEqual(['webmHvecDone', 'success']);
  expect(viewers).toContain(world.personNamed('Maëlle Kowalczyk').userAccountId);
  expect(viewers).not.toContain(world.personNamed('Bo Li').userAccountId);
});

it('does not bring back a video that was deleted during its conversion', async () => {
  vi.useFakeTimers();
  const { world, ask } = setUp();
  const told: unknown[] = [];
  const admin = 'Gwenllian Prys-Abercrombie';
  const { clubMedia } = await ask(admin, 'getClubMedia', { excludeCreatomate: true });
  const film = (clubMedia as ClubMedia[]).find(({ mimeType }) => mimeType === 'video/mp4') as ClubMedia;
  await ask(admin, 'transcodeClubMedia', film);
  // The deletion comes before the 1500 ms are over, so the delayed step is still pending when the
  // record disappears.
  const { removedAssets } = await ask(admin, 'deleteClubMedia', { clubMediaIds: [film.clubMediaId] });
  expect(removedAssets).toBe(true);
  // Recording starts only now, so pushes from the requests above can't end up in the list.
  world.sendPush = ({ method }) => told.push(method);
  // The delayed step does run, but it finds that the id is gone from mediaOf and returns before it
  // changes or sends anything.
  await vi.advanceTimersByTimeAsync(2000);
  expect(told).toEqual([]);
});

it('deletes the chosen files even if a colleague has already deleted one of them', async () => {
  const { world, ask } = setUp();
  const { clubMedia } = await ask('Maëlle Kowalczyk', 'getClubMedia', { excludeCreatomate: true });
  const clubMediaIds = (clubMedia as ClubMedia[]).slice(0, 3).map(({ clubMediaId }) => clubMediaId);
  const first = clubMediaIds.slice(0, 1);
  await ask('Gwenllian Prys-Abercrombie', 'deleteClubMedia', { clubMediaIds: first });
  // The first call names one deleted and two existing files, and the second names three deleted
  // ones. Both must report success, because the wanted result is reached either way.
  const remove = () => ask('Maëlle Kowalczyk', 'deleteClubMedia', { clubMediaIds });
  expect(await remove()).toEqual({ removedAssets: true });
  expect(clubMediaIds.filter((id) => mediaOf(world).has(id))).toEqual([]);
  expect(await remove()).toEqual({ removedAssets: true });
});

it('leaves no copy in the library if the background of an unreadable picture can’t be removed', async () => {
  const { world, ask } = setUp();
  const { clubMedia, uploadUri } = await ask('Noor Haddad', 'initUpload', photo);
  const { clubMediaId } = clubMedia as ClubMedia;
  const file = uploadUri.split('/').pop();
  // The content begins like a PNG but holds no image data. Uploading and confirming it works, and
  // the failure appears only when the picture has to be decoded.
  storageOf(world).receivePart(file, '0', Buffer.from('\x89PNG....', 'latin1'));
  storageOf(world).completeUpload(file);
  await ask('Noor Haddad', 'uploadSuccess', { clubMediaId, width: 10, fileSize: 8 });
  const own = async () => {
    const { userAccountId } = world.personNamed('Noor Haddad');
    return (await ask('Noor Haddad', 'getUserClubMedia', { userAccountId, excludeCreatomate: true }))
      .userClubMedia as ClubMedia[];
  };
  const before = await own();
  // withoutBackground turns the decoding error into a refusal that names the picture. Comparing
  // the whole list before and after shows that no copy stays behind and that the original is
  // unchanged.
  expect(await ask('Noor Haddad', 'removeMediaBackground', { clubMediaId })).toMatch(/can’t be read/);
  expect(await own()).toEqual(before);
});

it('keeps a picture while any product shows it, including the product’s copy in another season', async () => {
  const { world, ask } = setUp();
  const shop = shopOf(world)('saltmarsh');
  const product = [...shop.products.values()].find(({ clubMedias }) => clubMedias?.length)!;
  const [picture] = product.clubMedias!;
  const remove = () =>
    ask('Gwenllian Prys-Abercrombie', 'deleteClubMedia', { clubMediaIds: [picture!.clubMediaId] });
  // A picture in use is not deleted. Its id comes back in “sold”, and its file stays in the
  // storage.
  expect(await remove()).toEqual({ removedAssets: false, sold: [picture!.clubMediaId] });
  expect(storageOf(world).find(picture!.originalFileLocation)).toBeDefined();
  // Replacing the value of an existing key while looping over a Map is fine: the key keeps its
  // place and isn't visited twice. The groups are emptied too before the second attempt is
  // expected to succeed.
  for (const [id, one] of shop.products) {
    shop.products.set(id, { ...one, clubMedias: [] });
  }
  shop.groups.clear();
  expect(await remove()).toEqual({ removedAssets: true });
  expect(storageOf(world).find(picture!.originalFileLocation)).toBeUndefined();
});

it('allows tagging a former member only on a copy of a picture that already has their tag', async () => {
  const { world, ask } = setUp();
  const admin = 'Gwenllian Prys-Abercrombie';
  const { clubMedia } = await ask(admin, 'getClubMedia', { excludeCreatomate: true });
  // These are simply the first two items of the library. “copy” stands for a copied picture, but
  // copyMedia isn't involved.
  const [picture, copy] = clubMedia as ClubMedia[];
  const { userAccountId: targetId } = world.personNamed('Sami Haddad');
  const tag = (name: string, resourceId: number) => {
    const tags = [{ resourceType: 'CLUB_MEDIA', resourceId, targetType: 'USER_ACCOUNT', targetId }];
    return ask(name, 'addResourceTags', { tags });
  };
  // The second person gets the same single tag back, so tagging twice doesn't create a duplicate.
  const [first] = (await tag(admin, picture!.clubMediaId)).tags;
  // A second person adds the same tag.
  expect((await tag('Maëlle Kowalczyk', picture!.clubMediaId)).tags).toEqual([first]);
  world.leaveClub('saltmarsh', targetId);
  // Sami has left, but the first picture still carries his tag. That permits the tag on another
  // item, and his first name is still filled in.
  const { tags } = await tag(admin, copy!.clubMediaId);
  expect(tags).toMatchObject([{ resourceId: copy!.clubMediaId, targetId, firstName: 'Sami' }]);
  // This removes both items that carry the tag, so nothing is left to justify tagging him again.
  await ask(admin, 'deleteClubMedia', { clubMediaIds: [picture!.clubMediaId, copy!.clubMediaId] });
  const other = (clubMedia as ClubMedia[])[2]!.clubMediaId;
  expect(await tag(admin, other)).toMatch(/can’t find this member/);
  // One request tags a former member and a current member.
  const ids = [targetId, world.personNamed('Noor Haddad').userAccountId];
  const both = ids.map((id) => ({
    resourceType: 'CLUB_MEDIA',
    resourceId: other,
    targetType: 'USER_ACCOUNT',
    targetId: id,
  }));
  // With a current member in the same request, the former member is left out and the rest is
  // stored, whereas a request for him alone is refused.
  const named = (await ask(admin, 'addResourceTags', { tags: both })).tags as ClubMedia['resourceTags'];
  expect(named.map(({ firstName }) => firstName)).toEqual(['Noor']);
});
