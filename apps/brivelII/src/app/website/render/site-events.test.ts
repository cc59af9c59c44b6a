/*
 * Checks what visitors get to see of a club's events. The first test passes a fixed time to
 * `splitMatches`, so its outcome doesn't depend on the clock. The last one runs
 * `SiteEventsService` on stubs in place of the services it injects.
 */
import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { Environment } from '@common/environment';
import { isPublicEvent } from '@common/events';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { expect, it } from 'vitest';
import { SiteEventsService, splitMatches } from './site-events.service';

const now = Date.UTC(2026, 5, 13, 14);
const minutes = (count: number) => now + count * MINUTE_MS;
/**
 * A match without a time gets -1 as its `matchTime`, while its `startDate` is midnight.
 */
const match = (name: string, startDate: number, matchTime = startDate) =>
  ({ opponent: name, startDate, matchTime }) as EventFixture;

it('lists a match that is being played as upcoming and as a result', () => {
  // It is 14:00, so -840 minutes is midnight today, and -840 - 1440 is midnight yesterday.
  const events = [
    match('Last week', minutes(-10_000)),
    match('Just over', minutes(-61)),
    match('Playing', minutes(-30)),
    match('Yesterday, time unknown', minutes(-840 - 1440), -1),
    match('Today, time unknown', minutes(-840), -1),
    { ...match('Today, scored', minutes(-840), -1), homeScore: '2', awayScore: '1' },
    match('This evening', minutes(-840), minutes(300)),
    match('Tomorrow', minutes(1440)),
  ];
  const { fixtures, results } = splitMatches(events, now);
  expect(fixtures.map(({ opponent }) => opponent)).toEqual([
    'Playing',
    'Today, time unknown',
    'This evening',
    'Tomorrow',
  ]);
  // `splitMatches` reverses the order it is given and doesn't sort, so yesterday's match comes
  // before the one being played, as it follows it in the input.
  expect(results.map(({ opponent }) => opponent)).toEqual([
    'Today, scored',
    'Yesterday, time unknown',
    'Playing',
    'Just over',
    'Last week',
  ]);
});

it('hides drafts and deleted events from the public', () => {
  // Uses the real clock, so the event lies ahead whenever the test runs.
  const tomorrow = Date.now() + DAY_MS;
  const event = (fields: Partial<EventFixture>) =>
    isPublicEvent({ deletedDate: -1, startDate: tomorrow, ...fields } as EventFixture);
  // This is the baseline: it shows that the refusals below come from the one field that each of
  // them changes.
  expect(event({})).toBe(true);
  expect(event({ publishOptions: { draftEvent: true } })).toBe(false);
  expect(event({ deletedDate: 5 })).toBe(false);
});

it('hides the sample match of a new club from visitors', async () => {
  const { europeanVenue } = Environment.demoFixture;
  const real = { eventFixtureId: 1, deletedDate: -1, locationAddress: null };
  // Apart from the id, only the venue differs, so nothing else can explain why the second event is
  // dropped.
  const getClubEvents = async () => [real, { ...real, eventFixtureId: 2, locationAddress: europeanVenue }];
  // `loadPublicEvents` never uses the labels, so an empty object is enough to satisfy the
  // injection.
  TestBed.configureTestingModule({
    providers: [
      { provide: EventFixtureService, useValue: { getClubEvents } },
      { provide: EventFixtureUtilsService, useValue: { eventSort: (events: unknown) => events } },
      { provide: ContactLabelService, useValue: {} },
    ],
  });
  expect(await TestBed.inject(SiteEventsService).loadPublicEvents(0, 1, ['Fixture'], [])).toEqual([real]);
});
