/*
 * Starts the app on one device after another to check from which time it asks the server for
 * changed events. The sign-ins share one world and store, so each later one acts as a restart with
 * the events already stored.
 */
import { TestBed } from '@angular/core/testing';
import type { EventFixture } from '@common/wire/events';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { EventFixtureService } from './event-fixture.service';

const MINUTE = 60_000;

beforeEach(() => vi.useFakeTimers());

type Device = Awaited<ReturnType<typeof signIn>>;

async function open(device: Device, club = 'saltmarsh') {
  const service = TestBed.inject(EventFixtureService);
  device.enter(club);
  // Fake timers stand still until they are advanced. Seven seconds also cover the two-second wait
  // before the preloading.
  await vi.advanceTimersByTimeAsync(7000);
  return service;
}

const titles = (events: EventFixture[]) => events.map(({ title }) => title);

it('asks for half a year at first, and after a restart for what changed', async () => {
  const first = await signIn('Maëlle Kowalczyk');
  const service = await open(first);
  expect(service.events.length).toBeGreaterThan(5);
  const [whole] = first.asked('syncEvents');
  expect(Date.now() - Number(whole?.fields['syncTimestamp'])).toBeGreaterThan(15_770_000_000);

  const { world, store } = first;
  const soon = await signIn('Maëlle Kowalczyk', { world, store });
  expect(titles((await open(soon)).events)).toEqual(titles(service.events));
  expect(soon.asked('syncEvents')).toEqual([]);

  await vi.advanceTimersByTimeAsync(6 * MINUTE);
  const later = await signIn('Maëlle Kowalczyk', { world, store });
  await open(later);
  // `lastKnownChange` takes the earlier of the newest `editedDate` and the stored sync time, so
  // the request starts from the newest edit.
  const newest = Math.max(...service.events.map(({ editedDate }) => editedDate));
  expect(later.asked('syncEvents').map(({ fields }) => fields['syncTimestamp'])).toEqual([newest]);
});
