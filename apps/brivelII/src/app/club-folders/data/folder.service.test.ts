/*
 * Tests the folder service as a signed-in person, with a clock that the tests move themselves.
 * `open` prepares each case: it signs in, enters the club, finds the home folder and loads its
 * content. The tests then change something through the service and read the result with `known`,
 * which takes the first value that `contents` emits.
 */
import { TestBed } from '@angular/core/testing';
import type { FolderContents } from '@common/wire/club-folders';
import { firstValueFrom } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { FolderService } from './folder.service';

// `wait` can only advance the clock if the timers are fake.
beforeEach(() => vi.useFakeTimers());

async function open(name: string) {
  const device = await signIn(name);
  device.enter('saltmarsh');
  const service = TestBed.inject(FolderService);
  // Takes a request that has already started, lets 50 ms pass and then returns its answer.
  // Awaiting a request directly would hang if its answer depends on a timer.
  const wait = async <T>(answer: Promise<T>) => {
    await vi.advanceTimersByTimeAsync(50);
    return answer;
  };
  const { folder } = await wait(service.findFolder(0));
  const home = folder?.sessionFolderId ?? 0;
  const { docs } = await wait(service.getFoldersGetFresh(home));
  // Doesn't advance the clock, so the content has to be available without a timer.
  const known = async (id = home) => (await firstValueFrom(service.contents(id))) as FolderContents;
  return { device, service, wait, home, docs, known };
}

it('immediately shows changes in folders that were opened before', async () => {
  const { service, wait, home, docs, known } = await open('Gwenllian Prys-Abercrombie');
  const added = await wait(service.addNewFolder(home, 'Rain plans'));
  if (!added) throw new Error('It was not added');
  await wait(service.updateFolder(added.sessionFolderId, 'More rain plans'));
  expect((await known()).folders.at(-1)).toMatchObject({ folderName: 'More rain plans' });

  const [document] = docs.sessions;
  if (!document) throw new Error('There is no document');
  // Opens the new folder before the move, so that the check below covers a folder whose content
  // was loaded earlier.
  await wait(service.getFoldersGetFresh(added.sessionFolderId));
  await wait(service.moveFile(document, added.sessionFolderId));
  expect((await known(added.sessionFolderId)).sessions).toMatchObject([{ title: document.title }]);
  expect((await known()).sessions).toHaveLength(docs.sessions.length - 1);
  // The folder still contains the file, so the answer carries the id of that file, and the folder
  // has to stay in the list.
  expect(await wait(service.deleteFolder(added))).toMatchObject({
    sessionEntityId: document.sessionEntityId,
  });
  expect((await known()).folders).toContainEqual(expect.objectContaining({ folderName: 'More rain plans' }));

  // `document` comes from the first load, so the copy states the folder that contains the file
  // now.
  await wait(service.deleteFile({ ...document, sessionFolderId: added.sessionFolderId }));
  expect(await wait(service.deleteFolder(added))).toEqual({ success: true });
  expect((await known()).folders).toEqual(docs.folders);
});

it('replaces a file that arrives again, adds new ones, and ignores folders that were never opened', async () => {
  const { service, home, docs, known } = await open('Gwenllian Prys-Abercrombie');
  const [first, ...others] = docs.sessions;
  if (!first) throw new Error('There is no document');
  // The id is passed as a string on purpose: it must still match the existing file and replace it
  // in its place, not add a second one.
  service.updateSession({ ...first, sessionEntityId: String(first.sessionEntityId) as never, title: 'New' });
  expect((await known()).sessions.map(({ title }) => title)).toEqual([
    'New',
    ...others.map(({ title }) => title),
  ]);
  const picture = { title: 'a', mimeType: 'image/png', externalFilePath: 'a', imageSource: '', authorId: 1 };
  service.updateMedia({ ...picture, customPracticeId: 90_000, sessionFolderId: home });
  // This folder was never opened, so the update must not create an entry for it.
  service.updateMedia({ ...picture, customPracticeId: 90_001, sessionFolderId: 4711 });
  expect((await known()).media).toMatchObject([{ customPracticeId: 90_000 }]);
  expect(service.folderData.value?.has(4711)).toBe(false);
});

it('shows the reason if a change is refused', async () => {
  const { service, wait, home, device, known } = await open('Wren Ito');
  // A refusal results in false and a toast, not in an exception, and the list must not keep the
  // new folder.
  expect(await wait(service.addNewFolder(home, 'Mine'))).toBe(false);
  expect(device.toasts).toHaveBeenCalledWith('You can’t add anything to this folder');
  expect((await known()).folders.some(({ folderName }) => folderName === 'Mine')).toBe(false);
});

it('reads the date of a file from one of two fields', async () => {
  const { service } = await open('Wren Ito');
  // '05/03/2021' would also be valid with the month first, so it reveals whether day and month are
  // swapped.
  const dated = service.sortDates([
    { madeDate: '05/03/2021' },
    { madeDate: '15/09/2020' },
    { madeDate: '01/01/2000' },
    { created: '31/12/2019 17:02' },
    {},
  ]);
  const days = dated.map(({ madeDateDisplay }) => madeDateDisplay);
  // The entries keep their given order, with 2000 before 2019. The time in `created` isn't
  // displayed, and an entry without a date stays in the list.
  expect(days).toEqual(['5 Mar 21', '15 Sep 20', '1 Jan 00', '31 Dec 19', undefined]);
  // The time stamp is midnight in UTC, whatever the time zone of the device.
  expect(dated[0]?.madeTimeStamp).toBe(Date.parse('2021-03-05T00:00Z'));
});
