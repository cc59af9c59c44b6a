import { TestBed } from '@angular/core/testing';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { expect, it } from 'vitest';
import { NewsfeedService } from './newsfeed.service';
import { ShareToNewsfeedService } from './share-to-newsfeed.service';

const dataUrl = `data:image/jpeg;base64,${btoa('picture')}`;

it.each([
  ['posts a picture once the library has it', true, ['strivo_Otters.jpeg', 'draft of 5', 'published 9']],
  ['posts nothing when the picture did not arrive', false, ['strivo_Otters.jpeg']],
])('%s', async (_, arrives, expected) => {
  const done: string[] = [];
  const media = {
    uploadImgSelected: async ({ name }: File) => {
      done.push(name);
      return { clubMediaId: 5, gotWsUploadSuccess: async () => arrives, error: () => 'No connection' };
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
  expect(shared).toBe(arrives);
  expect(done).toEqual(expected);
  expect(told).toEqual([arrives ? 'shareToNewsfeed.posted' : 'shareToNewsfeed.failed']);
});
