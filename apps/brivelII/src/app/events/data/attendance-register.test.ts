import { createEnvironmentInjector, EnvironmentInjector } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { GetInitialsPipe } from '@app/shared/pipes/get-initials.pipe';
import { isSelected } from '@common/events';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { eventsOf } from '../../../../../server/src/events/state';
import { signIn } from '../../../../../server/src/testing/device';
import { AttendanceRegisterService } from './attendance-register.service';
import { EventFixtureService } from './event-fixture.service';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it('checks the players of a match in and leaves them in the team', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const events = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const inTeam = async (id: number) => {
    void events.getInviteData(id, true);
    await vi.advanceTimersByTimeAsync(20_000);
    return events.find(id)?.eventUsersData?.data.filter(isSelected).length ?? 0;
  };
  let match = 0;
  for (const { eventFixtureId, eventType, cancelledDate } of eventsOf(device.world)('saltmarsh').values()) {
    if (eventType !== 'Fixture' || cancelledDate > -1 || !events.find(eventFixtureId)) continue;
    if ((await inTeam(eventFixtureId)) > 1) match = eventFixtureId;
    if (match) break;
  }
  const team = await inTeam(match);

  const register = createEnvironmentInjector(
    [AttendanceRegisterService, GetInitialsPipe],
    TestBed.inject(EnvironmentInjector),
  ).get(AttendanceRegisterService);
  register.ids.set([match]);
  TestBed.tick();
  expect(register.isReady()).toBe(false);
  await register.getCheckInData();
  expect(register.isReady()).toBe(true);
  const before = register.presentCount();
  expect(before).toBeLessThan(team);

  const id = register.rows().find(({ isPresent }) => !isPresent)!.key;
  const row = () => register.rows().find(({ key }) => key === id)!;
  await Promise.all([register.toggleAttendance(row()), register.toggleAttendance(row())]);
  expect(row().isPresent).toBe(true);
  await register.toggleAttendance(row());
  expect(register.presentCount()).toBe(before + 1);
  expect(await inTeam(match)).toBe(team);
});
