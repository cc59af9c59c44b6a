/*
 * Checks how edits to a club are merged into its latest record, and how typed dates are read. The
 * merge works on plain objects, while the dates need Angular's injector for `DateTimeService`.
 */
import { TestBed } from '@angular/core/testing';
import { DateTimeService } from '@app/platform/data/date-time.service';
import type { ClubRecord } from '@common/wire/session';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it, test } from 'vitest';
import { changedProperties, parseDay } from './club-changes';

it('changes only what was edited, and keeps what others have saved', () => {
  const latest = {
    registrationSettings: { waitingRoom: true, juniorCutOffDate: 5 },
    clientSettings: { autoPaySections: [7] },
    sitesData: { status: 'AWSREADY', sitesContent: { publishedEvents: true } },
  } as unknown as ClubRecord;
  expect(changedProperties(latest, {})).toEqual({});
  // -1 and false count as edits, because just undefined means untouched. Neighbours such as
  // `waitingRoom` and `status` must survive, since whole nested objects are returned.
  expect(
    changedProperties(latest, { juniorCutOffDate: -1, teamNews: true, photoConsentAdminOnly: false }),
  ).toEqual({
    registrationSettings: { waitingRoom: true, juniorCutOffDate: -1 },
    clientSettings: { autoPaySections: [7], photoConsentAdminOnly: false },
    sitesData: { status: 'AWSREADY', sitesContent: { publishedEvents: true, teamNews: true } },
  });
});

// A slash selects the day-first format. Dots or dashes lead to the year-first format, which
// "31.08.2021" doesn't fit.
test.each([
  ['31/08/2021', '2021-08-31'],
  ['2021-08-31', '2021-08-31'],
  ['31.08.2021', undefined],
  ['31-08-2021', undefined],
  ['', undefined],
])('reads the day %s as %s', (text, day) => {
  TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' })] });
  const dates = TestBed.inject(DateTimeService);
  const time = parseDay(text, dates);
  // Undefined passes straight through, so unreadable dates compare with undefined.
  expect(time && dates.fromMillis(time).toISODate()).toBe(day);
});
