/*
 * Saves an article through the real pages service and counts how often the news service asks for
 * the lists to be loaded again. The push messages and reconnections of the socket never emit here,
 * so a reload can only come from the save on this device.
 */
import { TestBed } from '@angular/core/testing';
import { ToastService } from '@app/platform/data/toast.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { SitePage } from '@common/wire/website';
import { NEVER } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { RoPublishService } from './ro-publish.service';
import { SiteNewsService } from './site-news.service';
import { SitesPagesService } from './sites-pages.service';

/**
 * Without `isDraft` in its data, the article counts as live.
 */
const article = { template: 'News article', title: 'The ball', data: {} } as SitePage;
const draft = { ...article, data: { isDraft: true } };

it.each([
  { change: 'an article goes live', before: draft, after: article, reloads: true },
  {
    change: 'a live article gets another title',
    before: article,
    after: { ...article, title: 'A ball' },
    reloads: true,
  },
  { change: 'a live article is deleted', before: article, after: { ...article, deleted: 1 }, reloads: true },
  {
    change: 'somebody is writing a draft',
    before: draft,
    after: { ...draft, title: 'A ball' },
    reloads: false,
  },
  { change: 'the text of a live article is saved', before: article, after: article, reloads: false },
])('loads the lists of news again on the same device: $change', async ({ before, after, reloads }) => {
  // The reply to the save request contains the page as it is after the change.
  const socket = { pushes: () => NEVER, reconnected: NEVER, request: async () => ({ sitesPage: after }) };
  TestBed.configureTestingModule({
    providers: [
      { provide: ToastService, useValue: {} },
      { provide: WebsocketService, useValue: socket },
      { provide: RoPublishService, useValue: { clearPageCache: () => {} } },
    ],
  });
  const reload = vi.fn();
  // Subscribe before saving: `share` doesn't replay earlier emissions, so a later subscriber would
  // miss the change.
  TestBed.inject(SiteNewsService).articleChanges.subscribe(reload);
  await TestBed.inject(SitesPagesService).saveSitesPage(after, before);
  expect(reload).toHaveBeenCalledTimes(reloads ? 1 : 0);
});
