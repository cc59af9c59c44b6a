import { createEnvironmentInjector, EnvironmentInjector } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { LoaderService } from '@app/platform/data/loader.service';
import { beforeEach, expect, it, vi } from 'vitest';
import { rolesOf } from '../../../../../server/src/contacts/roles';
import { asking } from '../../../../../server/src/testing/asking';
import { signIn } from '../../../../../server/src/testing/device';
import { EventFixtureService } from './event-fixture.service';
import { EventSelectionService } from './event-selection.service';
import { EventViewService } from './event-view.service';

beforeEach(() => vi.useFakeTimers());

async function open(trouble: { delay?: number; refuse?: string }) {
  const device = await signIn('Maëlle Kowalczyk');
  const events = TestBed.inject(EventFixtureService);
  vi.spyOn(TestBed.inject(LoaderService), 'withLoader').mockImplementation((work) => work());
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  // Of what was long ago nobody is known yet.
  const isLong = Object.keys(trouble).length > 0;
  const next = events.events.find(
    ({ eventType, startDate, cancelledDate }) =>
      eventType === 'Fixture' && (isLong || startDate > Date.now()) && cancelledDate === -1,
  );
  const own = [EventViewService, EventSelectionService];
  const page = createEnvironmentInjector(own, TestBed.inject(EnvironmentInjector));
  const view = page.get(EventViewService);
  device.trouble('eventFixtureUsers', trouble);
  view.eventFixtureId.set(next!.eventFixtureId);
  TestBed.tick();
  return { device, view, selection: page.get(EventSelectionService) };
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

it('lets a manager go on picking without a network, and put right what was wrong', async () => {
  const { device, view, selection } = await open({});
  await answerOf(view.invited());
  const [wrong, right] = view.viewListData();
  const drafts = () => selection.drafts().map(({ eventUser }) => eventUser.userAccountId);
  device.setOnline(false);
  selection.selectMode.set(true);
  selection.toggle(wrong!);
  selection.toggle(right!);
  expect(await answerOf(selection.confirmSelection())).toBe(true);
  expect([selection.selectMode(), selection.working().size, drafts().length]).toEqual([false, 0, 2]);

  void selection.selectPlayerDraft(wrong!, true);
  await answerOf(Promise.resolve());
  expect(drafts()).toEqual([right!.eventUser.userAccountId]);
  device.setOnline(true);
  await answerOf(Promise.resolve());
  expect(drafts()).toEqual([right!.eventUser.userAccountId]);
  expect(device.asked('draftForEvent')).toHaveLength(3);
});

it('finds who comes onto the team while the event is open', async () => {
  const { device, view } = await open({});
  const before = (await answerOf(view.invited()))?.length ?? 0;
  const { world } = device;
  const clubRoleId = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Player')!.clubRoleId;
  for (const contactLabelId of view.event()?.contactLabelIds ?? []) {
    await asking(world)('Gwenllian Prys-Abercrombie', 'labelUser', {
      targetUserId: world.personNamed('Tomasz Quill').userAccountId,
      contactLabelId,
      clubRoleId,
      sendNotifications: false,
    });
  }
  await answerOf(Promise.resolve());
  expect(view.summary()?.invited).toHaveLength(before + 1);
});
