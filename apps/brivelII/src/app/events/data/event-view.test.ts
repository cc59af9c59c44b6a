import { createEnvironmentInjector, EnvironmentInjector } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { LoaderService } from '@app/platform/data/loader.service';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { EventFixtureService } from './event-fixture.service';
import { EventViewService } from './event-view.service';

beforeEach(() => vi.useFakeTimers());

async function open(trouble: { delay?: number; refuse?: string }) {
  const device = await signIn('Maëlle Kowalczyk');
  const events = TestBed.inject(EventFixtureService);
  vi.spyOn(TestBed.inject(LoaderService), 'withLoader').mockImplementation((work) => work());
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const next = events.events.find(
    ({ eventType, startDate, cancelledDate }) =>
      eventType === 'Fixture' && startDate > Date.now() && cancelledDate === -1,
  );
  const view = createEnvironmentInjector([EventViewService], TestBed.inject(EnvironmentInjector)).get(
    EventViewService,
  );
  device.trouble('eventFixtureUsers', trouble);
  view.eventFixtureId.set(next!.eventFixtureId);
  TestBed.tick();
  return { device, view };
}

/** Signals reach streams with the next round of effects. */
async function answerOf<T>(asked: Promise<T>): Promise<T> {
  for (let round = 0; round < 20; round++) {
    await vi.advanceTimersByTimeAsync(500);
    TestBed.tick();
  }
  return asked;
}

it('waits for who is invited when somebody wants to write to them at once', async () => {
  const { view } = await open({ delay: 2000 });
  expect(view.summary()).toBeUndefined();
  expect((await answerOf(view.invited()))?.length).toBeGreaterThan(5);
});

it('names nobody when the server can’t say who is invited', async () => {
  const { device, view } = await open({ refuse: 'Not today' });
  expect(await answerOf(view.invited())).toBeUndefined();
  expect(device.toasts).toHaveBeenCalledWith('event.errorGettingInviteData');
});
