/*
 * Tests how the view of one event and the selection of its players behave when the invited people
 * arrive late, are refused or change while the page is open. `open` signs in a device, picks a
 * match and creates the page's services; `answerOf` then moves time and effects forward until a
 * promise can settle. The clock is fake, so a test first starts a call and then passes its
 * unfinished promise to `answerOf`.
 */
import { createEnvironmentInjector, EnvironmentInjector } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { LoaderService } from '@app/platform/data/loader.service';
import { isSelected } from '@common/events';
import type { Method } from '@common/wire/wire';
import { beforeEach, expect, it, vi } from 'vitest';
import { rolesOf } from '../../../../../server/src/contacts/records';
import { requestSender } from '../../../../../server/src/testing/asking';
import { signIn } from '../../../../../server/src/testing/device';
import { EventFixtureService } from './event-fixture.service';
import { EventSelectionService } from './event-selection.service';
import { EventViewService } from './event-view.service';
import { isDraft, TeamsheetService } from './teamsheet.service';

beforeEach(() => vi.useFakeTimers());

/**
 * `slow` already applies while the club is being entered, whereas `trouble` only affects the
 * invited people and begins just before the event is opened.
 */
async function open(
  trouble: { delay?: number; refuse?: string },
  slow: Partial<Record<Method, number>> = {},
) {
  const device = await signIn('Maëlle Kowalczyk');
  const events = TestBed.inject(EventFixtureService);
  vi.spyOn(TestBed.inject(LoaderService), 'withLoader').mockImplementation((work) => work());
  for (const [method, delay] of Object.entries(slow)) {
    device.trouble(method as Method, { delay });
  }
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  // The invited people of an old match aren't loaded yet.
  const isLong = Object.keys(trouble).length > 0;
  // With any trouble, a past match qualifies too. Without it, the match must still lie ahead.
  const next = events.events.find(
    ({ eventType, startDate, cancelledDate }) =>
      eventType === 'Fixture' && (isLong || startDate > Date.now()) && cancelledDate === -1,
  );
  // `EventViewService` isn't provided automatically. One child injector gives both services the
  // same page, while app-wide services still come from `TestBed`.
  const own = [EventViewService, EventSelectionService];
  const page = createEnvironmentInjector(own, TestBed.inject(EnvironmentInjector));
  const view = page.get(EventViewService);
  // Has to come before the id is set, because the loaded event triggers the request for its
  // invited people.
  device.trouble('eventFixtureUsers', trouble);
  view.eventFixtureId.set(next!.eventFixtureId);
  // The id reaches the stream that loads the event through an effect, so nothing is requested
  // until effects run.
  TestBed.tick();
  return { device, view, selection: page.get(EventSelectionService) };
}

/** Runs several rounds of effects, because signals reach streams only in the next round. */
async function answerOf<T>(asked: Promise<T>): Promise<T> {
  // Always runs all 20 rounds of 500 ms, which is 10 seconds of fake time and outlasts the
  // 2-second delay used below.
  for (let round = 0; round < 20; round++) {
    await vi.advanceTimersByTimeAsync(500);
    TestBed.tick();
  }
  return asked;
}

it('waits for the invited people when somebody wants to write to them at once', async () => {
  const { view } = await open({ delay: 2000 });
  expect(view.summary()).toBeUndefined();
  expect((await answerOf(view.loadInvited()))?.length).toBeGreaterThan(5);
});

it('returns nobody if the server refuses to send the invited people', async () => {
  const { device, view } = await open({ refuse: 'Not today' });
  expect(await answerOf(view.loadInvited())).toBeUndefined();
  expect(device.toasts).toHaveBeenCalledWith('event.errorGettingInviteData');
});

it('lets a manager go on selecting without a network, and correct a mistake', async () => {
  const { device, view, selection } = await open({});
  await answerOf(view.loadInvited());
  // `viewListData` leaves out the selected team, so neither of these two is drafted yet.
  const [wrong, right] = view.viewListData();
  const drafts = () => selection.drafts().map(({ eventUser }) => eventUser.userAccountId);
  device.setOnline(false);
  selection.selectMode.set(true);
  selection.toggle(wrong!);
  selection.toggle(right!);
  expect(await answerOf(selection.confirmSelection())).toBe(true);
  expect([selection.selectMode(), selection.busyMemberIds().size, drafts().length]).toEqual([false, 0, 2]);

  void selection.selectPlayerDraft(wrong!, true);
  await answerOf(Promise.resolve());
  expect(drafts()).toEqual([right!.eventUser.userAccountId]);
  device.setOnline(true);
  await answerOf(Promise.resolve());
  expect(drafts()).toEqual([right!.eventUser.userAccountId]);
  // Two drafts and one withdrawal make three requests, so reconnecting adds no repeats.
  expect(device.asked('draftForEvent')).toHaveLength(3);
});

it('selects everybody in the draft, even if the device doesn’t know their names yet', async () => {
  // `open` takes 7 seconds and the two waits below add one, so at 8 of 12 seconds the names are
  // still missing. `answerOf` then passes the 12.
  const { view, selection } = await open({}, { syncAddressBook: 12_000, getContacts: 12_000 });
  await vi.advanceTimersByTimeAsync(500);
  TestBed.tick();
  const { eventFixtureId, eventUsersData } = view.event()!;
  const drafted = eventUsersData!.data.filter((place) => place.player && !isSelected(place)).slice(0, 5);
  for (const { userAccountId } of drafted) {
    void TestBed.inject(EventFixtureService).draftForEvent(eventFixtureId, userAccountId, false, false);
  }
  await vi.advanceTimersByTimeAsync(500);
  // Replaces the question to the manager, so that the test can read the list of people passed to
  // it.
  const asked = vi.spyOn(TestBed.inject(TeamsheetService), 'askToSetLive').mockResolvedValue(undefined);
  expect(view.areInvitedNamesLoaded()).toBe(false);
  await answerOf(selection.setLive());
  expect(asked.mock.calls[0]?.[1].filter(isDraft)).toHaveLength(drafted.length);
});

it('finds people who join the team while the event is open', async () => {
  const { device, view } = await open({});
  const before = (await answerOf(view.loadInvited()))?.length ?? 0;
  const { world } = device;
  const clubRoleId = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Player')!.clubRoleId;
  // The same person joins every team of the event, yet must be counted only once.
  for (const contactLabelId of view.event()?.contactLabelIds ?? []) {
    await requestSender(world)('Gwenllian Prys-Abercrombie', 'labelUser', {
      targetUserId: world.personNamed('Tomasz Quill').userAccountId,
      contactLabelId,
      clubRoleId,
      sendNotifications: false,
    });
  }
  await answerOf(Promise.resolve());
  expect(view.summary()?.invited).toHaveLength(before + 1);
});
