/*
 * Runs the loading and saving of club records against a fake server whose `answer` function each
 * test can replace. Requests are started first, then the fake clock moves so that the answers
 * arrive, and then the results are checked. Two clubs are known, so the tests can tell the club
 * that a request is about from the one that is open. Messages are checked as well, because they
 * depend on both.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import type { ClubRecord, RegistrationSettings } from '@common/wire/session';
import { expect, it, vi } from 'vitest';
import { enterClub } from '../testing';
import { ClubRecordsService } from './club-records.service';
import { ClubService } from './club.service';
import { type ReceivedRequest, startConnectedApp } from './fake-server';

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * Echoes the sent fields like a server that has saved them. `branding` is JSON text here, so the
 * tests also cover its parsing. A request that only loads a record gets just `club` and
 * `branding`, and the other fields have to come from the known record.
 */
const saved = ({ club, ...asked }: ReceivedRequest) => ({
  responseData: {
    dravoVoucher: { ...(asked['dravoVoucher'] as object), club, branding: '{"bgColor":"#123456"}' },
  },
});

async function setUp() {
  const { server, toasts } = await startConnectedApp();
  const tell = vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue();
  enterClub('tern', { title: 'Tern Point', unreadChatCount: 4 });
  // Entered last, so the tests begin in this club.
  enterClub('saltmarsh', { title: 'Saltmarsh', unreadChatCount: 3 });
  server.answer = saved;
  return {
    server,
    toasts,
    tell,
    records: TestBed.inject(ClubRecordsService),
    clubs: TestBed.inject(ClubService),
  };
}

it('saves some fields of a club, and keeps the others and the unread counts', async () => {
  const { records, clubs, toasts } = await setUp();
  const answer = records.updateClubWS({ currency: 'eur' }, 'saltmarsh');
  await wait(10);
  const club = { title: 'Saltmarsh', currency: 'eur', unreadChatCount: 3, branding: { bgColor: '#123456' } };
  expect(await answer).toMatchObject(club);
  expect(clubs.getCurrentClub()).toMatchObject({ ...club, silent: true });
  expect(toasts).toEqual(['manageClub.editClubDetails.updateSaved']);
  // The record that was just saved isn't requested again.
  expect(await records.getLatestDravoVoucher('saltmarsh')).toMatchObject(club);
  // `tern` isn't the open club, so this is refused before a request is sent, and the clock needn't
  // move.
  expect(await records.updateClubWS({ currency: 'eur' }, 'tern')).toBe('Wrong club');
});

it('discards the device’s copy of a logo that the club has changed', async () => {
  const { records, clubs } = await setUp();
  const old = { branding: { logo: 'old.png' }, localGroupIcon: 'resources/old' };
  enterClub('saltmarsh', old);
  // Only the title is sent, so the merged record still has `old.png` and the copy stays. The next
  // call changes the logo, which drops the copy.
  expect(records.updateClub({ club: 'saltmarsh', title: 'Salt' }, 'saltmarsh')).toMatchObject(old);
  records.updateClub({ club: 'saltmarsh', branding: { logo: 'new.png' } }, 'saltmarsh');
  expect(clubs.getCurrentClub().localGroupIcon).toBeUndefined();
});

it('loads another club only once for several callers, and stays in the current one', async () => {
  const { records, clubs, server } = await setUp();
  // The second call finds the first one's unfinished promise in the cache and shares it.
  const answers = Promise.all([records.getLatestDravoVoucher('tern'), records.getLatestDravoVoucher('tern')]);
  await wait(10);
  expect((await answers).map((club) => club && club.title)).toEqual(['Tern Point', 'Tern Point']);
  expect(clubs.getCurrentClub().club).toBe('saltmarsh');
  // The answer renewed the cache time. After another 2000 ms the record is no longer younger than
  // the limit, so the next call sends the second request.
  await wait(2000);
  void records.getLatestDravoVoucher('tern');
  expect(server.receivedMethods().filter((method) => method === 'getDravoVoucher')).toHaveLength(2);
});

it('shows why the server refuses a request', async () => {
  const { records, server, toasts, tell } = await setUp();
  server.answer = () => ({ responseType: 'error', responseMessage: 'Only administrators may' });
  const answers = Promise.all([
    records.updateClubWS({ currency: 'eur' }, 'saltmarsh'),
    records.findConsent('eh', 7),
    records.getLatestDravoVoucher('tern'),
  ]);
  await wait(10);
  // A refused save returns the server's text, while the other two return false. The save and the
  // consent show that text as a toast, but a record that can't be loaded shows an alert instead.
  expect(await answers).toEqual(['Only administrators may', false, false]);
  expect(toasts).toEqual(['Only administrators may', 'Only administrators may']);
  expect(tell).toHaveBeenCalledTimes(1);
});

it('changes one setting without undoing those of others, and makes one change after another', async () => {
  const { records, server } = await setUp();
  let settings: object = { waitingRoom: true, postcodeRequired: true };
  // Keeps the settings between requests as a server would: a save replaces the whole object, and a
  // load returns it unchanged.
  server.answer = ({ club, ...asked }: ReceivedRequest) => {
    const sent = asked['dravoVoucher'] as Partial<ClubRecord> | undefined;
    settings = sent?.registrationSettings ?? settings;
    return { responseData: { dravoVoucher: { club, registrationSettings: settings } } };
  };
  const set = (setting: object) =>
    records.editClub('saltmarsh', ({ registrationSettings }) => ({
      registrationSettings: { ...registrationSettings, ...setting } as RegistrationSettings,
    }));
  // Both changes start at once, but the second loads the record after the first was saved. If both
  // began with the same record, the second save would set `waitingRoom` back to true.
  const changes = Promise.all([set({ waitingRoom: false }), set({ newMembersInactive: true })]);
  await wait(10);
  expect(await changes).not.toContain(false);
  expect(settings).toEqual({ waitingRoom: false, postcodeRequired: true, newMembersInactive: true });

  // Another administrator changes a setting on their own device.
  settings = { ...settings, postcodeRequired: false };
  // The record from the last save is still in the cache, but `editClub` loads it again, so
  // `postcodeRequired` stays false.
  const later = set({ waitingRoom: true });
  await wait(10);
  await later;
  expect(settings).toEqual({ waitingRoom: true, postcodeRequired: false, newMembersInactive: true });
});

it('says whether a change was saved, even if the person has changed to another club', async () => {
  const { records, clubs, server } = await setUp();
  const present = vi.spyOn(TestBed.inject(ToastService), 'presentToast');
  const leave = async (responseType: string) => {
    server.answer = (asked) => ({
      ...saved(asked),
      ...(responseType === 'error' && { responseType, responseMessage: 'Only administrators may' }),
    });
    // The second run begins in `tern`, where the previous one ended, and a save is refused unless
    // its club is open.
    clubs.nextAllClubs(clubs.getClubs(), 'saltmarsh');
    const answer = records.updateClubWS({ title: 'Marsh' }, 'saltmarsh');
    // The check for the open club has already passed, and the answer hasn't arrived yet.
    clubs.nextAllClubs(clubs.getClubs(), 'tern');
    await wait(10);
    return answer;
  };
  expect(await leave('success')).toMatchObject({ title: 'Marsh' });
  expect(await leave('error')).toBe('Only administrators may');
  // The request names its club itself, so the change of club doesn't redirect it.
  expect(server.received.map(({ club }) => club)).toEqual(['saltmarsh', 'saltmarsh']);
  expect(clubs.getCurrentClub().title).toBe('Tern Point');
  // The heading is chosen when the answer arrives. By then `tern` is open, so both messages say
  // that they concern the previous club.
  expect(present.mock.calls).toEqual([
    ['manageClub.editClubDetails.updateSaved', 'socketErrors.leftClub'],
    ['Only administrators may', 'socketErrors.leftClub'],
  ]);
});
