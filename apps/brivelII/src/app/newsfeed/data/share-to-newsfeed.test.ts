/*
 * Checks what sharing to the newsfeed does, in which order, and what the person is told. The first
 * test sends a picture through a faked media library that logs its steps, and moves the clock to
 * imitate a slow upload. The second lets the loader fail as if the person had changed clubs. In
 * both, the loader is replaced by one without a time limit.
 */
import { TestBed } from '@angular/core/testing';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/request-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { expect, it, vi } from 'vitest';
import { NewsfeedService } from './newsfeed.service';
import { ShareToNewsfeedService } from './share-to-newsfeed.service';

/**
 * The content must be valid base64, because the service really converts it to a file.
 */
const dataUrl = `data:image/jpeg;base64,${btoa('picture')}`;

// Each row has a title, the seconds that the upload takes, and the expected steps. 0 seconds
// stands for a failed upload, and 61 is just over the limit of one minute.
it.each([
  [
    'creates a post once the picture is in the library',
    1,
    ['strivo_Otters.jpeg', 'draft of 5', 'published 9'],
  ],
  ['creates no post if the upload fails', 0, ['strivo_Otters.jpeg']],
  ['creates no post after the person was told to try again', 61, ['strivo_Otters.jpeg']],
])('%s', async (_, seconds, expected) => {
  // Only the date is faked, so that promises and timers keep working as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  // A file name alone means that the work stopped after the upload.
  const isPosted = expected.length > 1;
  const done: string[] = [];
  const media = {
    uploadImgSelected: async ({ name }: File) => {
      // The test shares "strivo_Otters" without an extension, so the name also shows that ".jpeg"
      // was added.
      done.push(name);
      return { clubMediaId: 5, error: () => 'No connection' };
    },
    whenAddedOrCancelled: async () => {
      // The clock moves between the service's start time and its check, so the row with 61 seconds
      // looks too late without a real wait.
      vi.setSystemTime(Date.now() + seconds * 1000);
      return seconds ? { clubMediaId: 5 } : undefined;
    },
    createNewsfeedPost: async (ids: number[]) => {
      done.push(`draft of ${ids}`);
      return { newsfeedPostId: 9 };
    },
    publishNewsfeed: async (id: number) => done.push(`published ${id}`),
  };
  const told: string[] = [];
  TestBed.configureTestingModule({
    providers: [
      { provide: ClubMediaService, useValue: media },
      { provide: LoaderService, useValue: { withLoader: (work: () => unknown) => work() } },
      { provide: NewsfeedService, useValue: { mergeNew: async () => undefined } },
      { provide: ToastService, useValue: { presentToast: async (text: string) => told.push(text) } },
      { provide: UserAccountService, useValue: {} },
      { provide: WebsocketService, useValue: {} },
    ],
  });
  const shared = await TestBed.inject(ShareToNewsfeedService).share({ dataUrl, fileName: 'strivo_Otters' });
  expect(shared).toBe(isPosted);
  expect(done).toEqual(expected);
  // The text "No connection" must not appear here, because the service shows only the general
  // message for a plain error.
  expect(told).toEqual([isPosted ? 'shareToNewsfeed.posted' : 'shareToNewsfeed.failed']);
});

it('shows no error to a person who has changed to another club', async () => {
  const presentToast = vi.fn();
  // The promise is already rejected, so share has to pick it up without an await in between.
  // Otherwise it would count as an unhandled rejection.
  const sending = Promise.reject(new RequestError('This was the other club', 'club'));
  TestBed.configureTestingModule({
    providers: [
      { provide: ClubMediaService, useValue: {} },
      { provide: LoaderService, useValue: { withLoader: () => sending } },
      { provide: NewsfeedService, useValue: {} },
      { provide: ToastService, useValue: { presentToast } },
      { provide: UserAccountService, useValue: {} },
      { provide: WebsocketService, useValue: {} },
    ],
  });
  const isPosted = await TestBed.inject(ShareToNewsfeedService).share({ text: 'Well done!', fileName: '' });
  // The caller still learns that nothing was posted, although the person sees no error.
  expect(isPosted).toBe(false);
  expect(presentToast).not.toHaveBeenCalled();
});
