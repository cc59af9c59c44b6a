/*
 * Covers the choice of an event for a companion, and how `CheckInService` reads answers and keeps
 * records. Both ways to the server are replaced: `request` stands for the websocket that members
 * use, and `far` catches the HTTP requests of visitors. Tests that need the service call `setUp`
 * first, which also clears what an earlier test left in `request`.
 */
import { provideHttpClient } from '@angular/common/http';
import { HttpTestingController, provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { ToastService } from '@app/platform/data/toast.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { HOUR_MS } from '@common/time';
import type { CheckInData, VenueEvent } from '@common/wire/check-in';
import { NavController } from '@ionic/angular/nav-controller';
import { expect, it, vi } from 'vitest';
import { type Attendee, findTeamEvent } from './check-in-people.service';
import type { CheckInRecord } from './check-in-record';
import { CheckInService } from './check-in.service';

/**
 * Hours count from hour 100, which the test also passes as `now`, so -5 is an event five hours
 * ago.
 */
const at = (eventFixtureId: number, hours: number, ...teams: number[]) =>
  ({
    eventFixtureId,
    matchTime: 100 * HOUR_MS + hours * HOUR_MS,
    contactLabels: teams.map((contactLabelId) => ({ contactLabelId })),
  }) as VenueEvent;

// The last two values are the id of the mother's event and the expected id. In the third case
// event 1 is nearer, at 0 hours against 3, but event 2 wins because the mother goes there and team
// 7 takes part.
it.each([
  ['his own event, not his mother’s', [at(1, 0, 5), at(2, 3, 7)], 1, 2],
  ['the nearest of his own', [at(1, -5, 7), at(2, 1, 7), at(3, 6, 7)], undefined, 2],
  ['that of both', [at(1, 0, 7), at(2, 3, 5, 7)], 2, 2],
  ['none, as his team isn’t there', [at(1, 0, 5)], 1, undefined],
])('expects a child at the venue for %s', (_, events, mothers, own) => {
  // The label has to count as live. Otherwise the child would have no team, and no event could be
  // found.
  const child = { addressLabels: [{ contactLabelId: 7, deletedTimestamp: -1 }] } as Attendee;
  const hers = events.find(({ eventFixtureId }) => eventFixtureId === mothers);
  expect(findTeamEvent(child, events, hers, 100 * HOUR_MS)?.eventFixtureId).toBe(own);
});

const request = vi.fn<(method: string, fields: object) => Promise<unknown>>();

function setUp() {
  request.mockReset();
  TestBed.configureTestingModule({
    providers: [
      provideHttpClient(),
      provideHttpClientTesting(),
      { provide: WebsocketService, useValue: { request } },
      { provide: ToastService, useValue: { presentToast: vi.fn() } },
      { provide: NavController, useValue: { navigateRoot: vi.fn() } },
    ],
  });
  return { checkIns: TestBed.inject(CheckInService), far: TestBed.inject(HttpTestingController) };
}

const venue = {
  address: { venueName: 'Home' },
  club: {},
  eventFixtures: [{ title: 'vs Ferry Terrors, error 5' }],
};

// Only an object with an `address` counts as a venue. The first reply contains the word "error" in
// a title and must still be read, while the second and fourth fail as JSON and the third has no
// address.
it.each([
  ['a venue where the Terrors play', JSON.stringify(venue), venue],
  ['the word of a refusal', 'error', false],
  ['a record without a venue', '{"club":{}}', false],
  ['a page of somebody else', '<html>Sign in to this network</html>', false],
])('reads %s', async (_, reply, expected) => {
  const { checkIns, far } = setUp();
  // An account id of 0 counts as signed out, so the request goes over HTTP. The promise is awaited
  // only after `flush`, since it can't settle before the reply. The space and the "&" in the code
  // check that it is encoded.
  const asked = checkIns.getCheckInData('gate 1&2', { userAccountId: 0 });
  far
    .expectOne(({ url }) => url.endsWith('/brivel/Kestro/Data.do?dec=none&kestroUrl=gate%201%262'))
    .flush(reply);
  expect(await asked).toEqual(expected);
  expect(request).not.toHaveBeenCalled();
});

// An empty code gives false before anything is sent. Of the two failures, only "refused" becomes
// false; "late" has to reach the caller as an error.
it('uses the websocket for members, and distinguishes a missing venue from a missing network', async () => {
  const { checkIns } = setUp();
  expect(await checkIns.getCheckInData('', { userAccountId: 5 })).toBe(false);
  expect(request).not.toHaveBeenCalled();
  request.mockRejectedValueOnce(new RequestError('There is none', 'refused'));
  expect(await checkIns.getCheckInData('gate', { userAccountId: 5 })).toBe(false);
  request.mockRejectedValueOnce(new RequestError('Too late', 'late'));
  await expect(checkIns.getCheckInData('gate', { userAccountId: 5 })).rejects.toThrow('Too late');
});

it('says whether a visitor’s check-in has arrived', async () => {
  const { checkIns, far } = setUp();
  const data: CheckInData = {
    userAccountId: 0,
    name: 'Tom & Ann',
    email: null,
    number: '',
    eventFixtureId: 0,
  };
  // Starts a check-in, checks what was sent, and only then answers. The "&" in the name would cut
  // the JSON short if it weren't encoded, and the null email must arrive as an empty text.
  const send = async (answer: (request: ReturnType<typeof far.expectOne>) => void) => {
    const sent = checkIns.doCheckIn(data, false);
    const path = far.expectOne(({ url }) => url.includes('/brivel/Kestro/CheckIn.do'));
    expect(JSON.parse(new URL(path.request.url).searchParams.get('checkInData') ?? '')).toEqual({
      ...data,
      email: '',
    });
    answer(path);
    return sent;
  };
  expect(await send((path) => path.flush('success'))).toBe(true);
  // After this refusal the service looks the venue up again to find the reason. As `data` has no
  // `kestroUrl`, that lookup ends at once without a second request that would need an answer.
  expect(await send((path) => path.flush('error'))).toBe(false);
  expect(await send((path) => path.error(new ProgressEvent('error')))).toBe(false);
});

// Ending a record with undefined copies it to the master record only if `who` is "myself". The
// second round, for someone else, must therefore leave the first one in place.
it('keeps the number of somebody who checked in themselves for the next person', () => {
  const { checkIns } = setUp();
  const mine: CheckInRecord = { who: 'myself', hereTo: 'play' };
  checkIns.saveCurrentRecord(mine);
  checkIns.saveCurrentRecord(undefined);
  expect(checkIns.getMasterRecord()).toEqual(mine);
  checkIns.saveCurrentRecord({ who: 'someoneElse' });
  checkIns.saveCurrentRecord(undefined);
  expect(checkIns.getMasterRecord()).toEqual(mine);
});
