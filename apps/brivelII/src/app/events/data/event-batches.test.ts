import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ProgressService } from '@app/shared/data/progress.service';
import type { EventFixture } from '@common/wire/events';
import { beforeEach, expect, it, vi } from 'vitest';
import { eventsOf } from '../../../../../server/src/events/state';
import { signIn } from '../../../../../server/src/testing/device';
import { EventBatchesService } from './event-batches.service';

beforeEach(() => vi.useFakeTimers());

it('hands back the dates that are still without an event when a series breaks off', async () => {
  const device = await signIn('Maëlle Kowalczyk');
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  // It shows how far it is in a modal, which needs a page.
  vi.spyOn(TestBed.inject(ProgressService), 'each').mockImplementation(async (_, items, work) => {
    for (const item of items) await work(item);
    return true;
  });

  const team = device.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds');
  const dates = [20, 27, 34].map((days) => Date.now() + days * 86_400_000);
  const series = {
    ...{ eventFixtureId: -1, eventType: 'Training', title: 'Corner kicks', startDate: dates[0], dates },
    ...{ contactLabelIds: [team?.teamId], matchTime: -1, meetTime: -1, endDate: -1 },
  } as EventFixture;
  device.trouble('saveEvent', {});
  device.trouble('saveEvent', { refuse: 'Not now' });
  const left = vi.fn<(dates: number[]) => void>();
  const making = TestBed.inject(EventBatchesService).createMultiple(series, false, left);
  await vi.advanceTimersByTimeAsync(5000);
  expect(await making).toBeUndefined();
  expect(left).toHaveBeenCalledExactlyOnceWith(dates.slice(1));
  const made = [...eventsOf(device.world)('saltmarsh').values()].filter(
    ({ title }) => title === series.title,
  );
  expect(made).toHaveLength(1);
});
