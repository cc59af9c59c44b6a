/*
 * Checks the question that is shown before a report goes live, on both sides of midnight. The
 * dialog is replaced by a mock that agrees at once, and its recorded calls supply the messages.
 */
import { TestBed } from '@angular/core/testing';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it, vi } from 'vitest';
import { ReportStatusService } from './report-status.service';

// No translations are loaded, so each text is its own key and the messages can be compared with
// keys.
it('only warns about the date of an article if its day is still to come', async () => {
  const ask = vi.fn<(header: string, message: string) => Promise<string>>().mockResolvedValue('yes');
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService({ lang: 'en' }),
      { provide: AlertsService, useValue: { ask } },
      { provide: EventFixtureService, useValue: {} },
    ],
  });
  const reports = TestBed.inject(ReportStatusService);
  const endOfToday = TestBed.inject(DateTimeService).getLocal().endOf('day').toMillis();
  await reports.confirmPublishing('Article', endOfToday);
  // One millisecond after the end of today is the start of tomorrow. Whole days are compared, so
  // only this call gets the additional warning.
  await reports.confirmPublishing('Article', endOfToday + 1);
  const messages = ask.mock.calls.map(([, message]) => message);
  expect(messages).toEqual(['website.editor.live', expect.stringContaining('website.editor.liveEarly')]);
});
