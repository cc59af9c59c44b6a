/*
 * Checks the timing of the icons for long tasks. Each test pushes states into subjects that stand
 * in for an area's progress slots, moves a fake clock, and reads the latest emitted values from
 * `seen`.
 */
import { TestBed } from '@angular/core/testing';
import { AREA_SLOTS } from '@app/area-slots';
import { BehaviorSubject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { JobSignsService } from './job-signs.service';

async function setUp() {
  // Must come before the subscriptions, so that their timers and Date.now() follow the fake clock.
  vi.useFakeTimers();
  const fitness = new BehaviorSubject(false);
  const media = new BehaviorSubject('');
  const progress = { fitnessLoading: async () => fitness, mediaUpload: async () => media };
  TestBed.configureTestingModule({ providers: [{ provide: AREA_SLOTS, useValue: [{ progress }] }] });
  const service = TestBed.inject(JobSignsService);
  const seen = { health: false, media: false };
  service.isReadingHealthData.subscribe((on) => (seen.health = on));
  service.isUploadingMedia.subscribe((on) => (seen.media = on));
  // Lets the promises of the async slots resolve, so that the service listens to the subjects.
  await vi.advanceTimersByTimeAsync(0);
  return { fitness, media, seen };
}

it('shows for at least a second that health data is being read, but not in the fitness league', async () => {
  const { fitness, seen } = await setUp();
  fitness.next(true);
  await vi.advanceTimersByTimeAsync(200);
  fitness.next(false);
  expect(seen.health).toBe(true);
  // The icon appeared at 0 ms and reading ended at 200 ms, so 800 ms of its minimum second remain.
  await vi.advanceTimersByTimeAsync(800);
  expect(seen.health).toBe(false);

  document.body.innerHTML = '<div class="strivoBase"></div>';
  fitness.next(true);
  expect(seen.health).toBe(false);
  document.body.innerHTML = '';
});

it('shows an upload only if it takes a moment', async () => {
  const { media, seen } = await setUp();
  media.next('show-banner');
  // 100 ms is below the 300 ms delay, so "completed" cancels the pending banner.
  await vi.advanceTimersByTimeAsync(100);
  media.next('completed');
  await vi.advanceTimersByTimeAsync(1000);
  expect(seen.media).toBe(false);
  media.next('show-banner');
  await vi.advanceTimersByTimeAsync(300);
  expect(seen.media).toBe(true);
});
