/*
 * Checks how pages are looked up by address, and which reason is returned if the sites server
 * refuses to build. The server and the page list are replaced by stubs, so the service's own
 * filtering and error handling decide the results.
 */
import { HttpErrorResponse } from '@angular/common/http';
import { TestBed } from '@angular/core/testing';
import { ClubService } from '@app/session/data/club.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import type { ClubRecord } from '@common/wire/session';
import { expect, it } from 'vitest';
import { RoPublishService } from './ro-publish.service';
import { SiteFilesService } from './site-files.service';

it('finds a page by its former address, unless another page uses it now', async () => {
  const page = (url: string, formerUrls: string[] = [], deleted = -1) => ({
    url,
    deleted,
    data: { formerUrls },
  });
  // `about` is both a former address of the first page and the current address of the second,
  // which has to win. `cup` is marked as deleted, so it must not be found.
  const sitesPages = [page('news/mudAtHillside', ['news/mud', 'about']), page('about'), page('cup', [], 5)];
  TestBed.configureTestingModule({
    providers: [
      { provide: SocketSubjectCacheService, useValue: { request: async () => ({ sitesPages }) } },
      ...[ClubService, SiteFilesReader, SiteFilesService].map((provide) => ({ provide, useValue: {} })),
    ],
  });
  // The empty club is sufficient because the stubbed request ignores the voucher ID that is read
  // from it.
  const find = (url: string) => TestBed.inject(RoPublishService).loadPage(url, {} as ClubRecord);
  expect(await Promise.all(['/news/mud', 'about', 'cup'].map(find))).toEqual([
    sitesPages[0],
    sitesPages[1],
    undefined,
  ]);
});

// A plain text is passed on, but HTML and a missing reply both lead to the general message.
it.each([
  ['This website has no webmaster', 'This website has no webmaster'],
  ['<html><h1>502 Bad Gateway</h1></html>', 'website.publish.noAnswer'],
  [null, 'website.publish.noAnswer'],
])('returns a readable reason why nothing was built: %s', async (error, reason) => {
  const refused = () => Promise.reject(new HttpErrorResponse({ status: 502, error }));
  TestBed.configureTestingModule({
    providers: [
      { provide: SiteFilesService, useValue: { post: refused } },
      { provide: ClubService, useValue: { getCurrentClub: () => ({ club: 'saltmarsh' }) } },
      ...[SocketSubjectCacheService, SiteFilesReader].map((provide) => ({ provide, useValue: {} })),
    ],
  });
  // Two routes are requested because a single one has a special case, in which certain error
  // replies count as success.
  expect(await TestBed.inject(RoPublishService).buildRoutes(['page=about', 'page=news'])).toBe(reason);
});
