/*
 * Tests how writing a match report moves from looking up its page to a question, a message or a
 * screen. All services around `EventReportService` are replaced by small fakes, so a test only
 * states what the lookup finds, what the person answers and whether they may edit the website. The
 * results are read from the calls that the fakes have recorded.
 */
import { TestBed } from '@angular/core/testing';
import { EventReportService } from '@app/events/data/event-report.service';
import { assignHelper } from '@app/events/events.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { ModalService } from '@app/shared/modal.service';
import type { EventFixture } from '@common/wire/events';
import { expect, it, vi } from 'vitest';
import { pageEditor } from '../website.screens';
import { RoPublishService } from './ro-publish.service';
import { SiteWriter } from './site-writer';
import { WebPagesService } from './web-pages.service';

const event = { eventFixtureId: 7, eventType: 'Fixture' } as EventFixture;
const page = { url: 'events/reports/7' };

/**
 * `found` is the result of the page lookup, where 'offline' also makes the connection check fail.
 * `way` is the answer to the question, and undefined means that the person turned back.
 */
function setUp(found: unknown, way?: string, mayEdit = false) {
  const open = vi.fn();
  const ask = vi.fn(async () => way);
  const tell = vi.fn(async () => {});
  let isHeld = false;
  // The flag is set before the work starts and reset even if the work fails, so it is true exactly
  // while the loader is shown.
  const withLoader = async (work: () => Promise<unknown>) => {
    isHeld = true;
    return work().finally(() => (isHeld = false));
  };
  // The loader has to be shown, because people on a slow line would tap again.
  const loadPage = async () => (expect(isHeld).toBe(true), found);
  const findOrCreate = vi.fn(async (url: string) => (expect(isHeld).toBe(true), { url }));
  TestBed.configureTestingModule({
    providers: [
      { provide: AlertsService, useValue: { ask, showMessage: tell } },
      { provide: ClubService, useValue: { getCurrentClub: () => ({}) } },
      { provide: LoaderService, useValue: { withLoader } },
      { provide: ModalService, useValue: { open } },
      {
        provide: OfflineCheckService,
        useValue: { checkNow: async () => ({ offline: found === 'offline' }) },
      },
      { provide: RoPublishService, useValue: { loadPage } },
      { provide: SiteWriter, useValue: { canEditSite: () => mayEdit } },
      { provide: WebPagesService, useValue: { findOrCreate } },
    ],
  });
  const opened = () => open.mock.calls.map(([screen]) => screen);
  return { reports: TestBed.inject(EventReportService), opened, ask, tell };
}

// The two numbers count the questions and the messages, in this order. For example, [0, 1] means
// that nothing was asked and one message was shown.
it.each([
  ['opens a report that there is', page, undefined, [0, 0], [pageEditor]],
  ['begins one', undefined, 'write', [1, 0], [pageEditor]],
  ['asks somebody else to', undefined, 'assign', [1, 0], [assignHelper]],
  ['does nothing for who turns back', undefined, undefined, [1, 0], []],
  ['begins none while the website doesn’t answer', 'error', undefined, [0, 1], []],
  ['begins none without a network', 'offline', undefined, [0, 1], []],
])('%s', async (_, found, way, alerts, screens) => {
  const { reports, opened, ask, tell } = setUp(found, way);
  await reports.writeReport(event, []);
  expect([ask, tell].map(({ mock }) => mock.calls.length)).toEqual(alerts);
  expect(opened()).toEqual(screens);
  expect(reports.editorVisits()).toBe(opened().includes(pageEditor) ? 1 : 0);
});

// The second address begins like that of a report, but its `..` steps lead to `events/menu`. It
// therefore opens nothing for somebody who isn't a webmaster.
it.each([
  ['events/reports/7', false, 1],
  ['events/reports/7/../../menu', false, 0],
  ['about', false, 0],
  ['about', true, 1],
])('follows a link to edit %s (by a webmaster: %s)', async (url, mayEdit, screens) => {
  const { reports, opened } = setUp(page, undefined, mayEdit);
  await reports.openLink(url);
  expect(opened()).toHaveLength(screens);
});
