/*
 * Drives `saveUpdate` through a signed-in test device and checks the results in the calendar state
 * of the server code. One person passes through the stages in order: not invited, selected, also
 * drafted, unselected and finally removed. Each stage relies on the state that the previous one
 * left, and the test moves the faked clock itself.
 */
import { TestBed } from '@angular/core/testing';
import type { SelectionUpdate } from '@app/shared/data/selection-changes';
import { isDraftSelected, isSelected } from '@common/events';
import { beforeEach, expect, it, vi } from 'vitest';
import { calendarOf } from '../../../../../server/src/events/state';
import { signIn } from '../../../../../server/src/testing/device';
import { EventFixtureService } from './event-fixture.service';
import { SelectionSavingService } from './selection-saving.service';

beforeEach(() => vi.useFakeTimers());

it('invites selected people from other teams, and removes people from the draft, too', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const events = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const match = events.events.find(
    ({ eventType, startDate, cancelledDate }) =>
      eventType === 'Fixture' && startDate > Date.now() && cancelledDate === -1,
  );
  if (!match) throw new Error('There is no match');
  const id = match.eventFixtureId;
  await events.getInviteData(id);
  const calendar = calendarOf(device.world, 'saltmarsh');
  // A function, so that each check reads the server's current state.
  const places = () => calendar.inviteesOf(calendar.events.get(id)!);
  const invited = new Set(places().keys());
  // The person must not be invited yet, so that selecting them has to pass through the silent
  // invitation first.
  const newcomer = device.world
    .members('saltmarsh')
    .find((one) => !one.waiting && !invited.has(one.userAccountId));
  const who = newcomer?.userAccountId ?? 0;

  const saving = TestBed.inject(SelectionSavingService);
  const save = async (action: SelectionUpdate['action']) => {
    const update = { userAccountId: who, eventFixtureId: id, eventTitle: '', timeStamp: 1, action };
    const saved = saving.saveUpdate({ ...update, actionCategory: 'selection' });
    // The clock moves while the request is still open. Awaiting `saved` before this could wait
    // forever for a timer that nobody advances.
    await vi.advanceTimersByTimeAsync(3000);
    return saved;
  };
  expect(await save('selected')).toBe(true);
  expect(isSelected(places().get(who))).toBe(true);
  // Marks the selected person as drafted directly on the server. Without the forced reload, the
  // device might not know of the draft, and `removeFromDraft` would be skipped.
  places().set(who, { ...places().get(who)!, draftSelection: Date.now() });
  await events.getInviteData(id, { forceReload: true });
  expect(await save('unselected')).toBe(true);
  expect([isSelected(places().get(who)), isDraftSelected(places().get(who))]).toEqual([false, false]);

  // The refusal has to hit the first removal only, as the second is expected to succeed.
  device.trouble('removeEventFixtureUser', { refuse: 'Not now' });
  expect(await save('removeFrom')).toBe(false);
  expect(await save('removeFrom')).toBe(true);
  expect(places().has(who)).toBe(false);
});
