/*
 * Checks the address that `publishMatchPage` returns, using a fake service whose two queued
 * answers are used up in order: an object with an address, then false.
 */
import { TestBed } from '@angular/core/testing';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import type { EventFixture } from '@common/wire/events';
import { expect, it, vi } from 'vitest';
import { PostMatchService } from './post-match.service';

it('finds the public page of a post’s match, or none if it could not be published', async () => {
  // It contains "events/event", so it comes back unchanged; otherwise the address would be built
  // from the club and the id.
  const htmlUrl = 'https://sites.example/falcons/events/event/7';
  const publishFixture = vi.fn().mockResolvedValueOnce({ htmlUrl }).mockResolvedValueOnce(false);
  TestBed.configureTestingModule({
    providers: [{ provide: EventFixtureService, useValue: { publishFixture } }],
  });
  const match = { eventFixtureId: 7, startDate: 0 } as EventFixture;
  const service = TestBed.inject(PostMatchService);
  expect(await service.publishMatchPage(match, 'falcons')).toBe(htmlUrl);
  expect(await service.publishMatchPage(match, 'falcons')).toBeUndefined();
});
