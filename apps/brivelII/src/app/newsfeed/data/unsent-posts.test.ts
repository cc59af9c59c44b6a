/*
 * Checks that logging out asks first while a post is still stored on the device, and that refusing
 * keeps the person logged in. The services for storing posts, for files and for logging out are
 * the real ones, and what surrounds them is stubbed.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { BrandingService } from '@app/platform/data/branding.service';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { PersistedQueue } from '@app/session/data/persisted-queue';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { NavController } from '@ionic/angular/nav-controller';
import { of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { UnsentPostsService } from './unsent-posts.service';

it('asks for confirmation before logging out while the photos of a post are uploading', async () => {
  // Answers no to the question, which is why `logout` must not be called at the end.
  const confirm = vi.fn(async () => false);
  const logout = vi.fn();
  // The stubs report no unsent requests and no rows of other tabs, so the stored post alone
  // accounts for the count of 1. The stubbed `text` returns that count in place of a sentence, so
  // that the number itself can be checked.
  TestBed.configureTestingModule({
    providers: [
      { provide: AlertsService, useValue: { confirm } },
      { provide: BrandingService, useValue: {} },
      { provide: LanguageService, useValue: { text: (_key: string, { count }: { count: number }) => count } },
      { provide: NavController, useValue: {} },
      { provide: PersistedQueue, useValue: { addRequestsOfOtherTabs: async () => undefined } },
      {
        provide: StoreWorkerAdapterService,
        useValue: { isLoaded: of(true), getRowsOfAllTabs: async () => [] },
      },
      { provide: UserAccountService, useValue: { logout } },
      { provide: WebsocketService, useValue: { networkConnected: of(false), unsentRequestIds: [] } },
    ],
  });
  const photos = [new File(['photo'], 'mug.png', { type: 'image/png' })];
  TestBed.inject(UnsentPostsService).store({
    uuid: 'a',
    club: 'saltmarsh',
    photos,
    post: {} as NewsfeedPost,
  });
  const files = TestBed.inject(DeviceFilesService);
  // `store()` returns before its files are written. Two entries mean that both the photo and
  // `post.json`, which is written last, are there.
  await vi.waitFor(async () => expect(await files.list('data', 'posts/a')).toHaveLength(2));
  await TestBed.inject(LogOutService).logout();
  expect(confirm).toHaveBeenCalledWith('session.notSent.title', 1, 'session.notSent.leave');
  expect(logout).not.toHaveBeenCalled();
});
