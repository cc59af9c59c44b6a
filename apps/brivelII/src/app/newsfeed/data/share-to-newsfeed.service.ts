import { inject, Injectable } from '@angular/core';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { dataUrlToFile } from '@app/shared/data/files/file-handling.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import type { SharedItem } from '@app/shared/data/share-to.service';
import { MINUTE_MS } from '@common/time';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { NewsfeedService } from './newsfeed.service';

/** After this time, the person gets an error. */
const POSTING_TIMEOUT_MS = MINUTE_MS;

/** Creates a post from something that was shared within the app, or from another app. */
@Injectable({ providedIn: 'root' })
export class ShareToNewsfeedService {
  private readonly account = inject(UserAccountService);
  private readonly newsfeed = inject(NewsfeedService);
  private readonly loader = inject(LoaderService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /** Returns false if nothing was posted; the person has seen an error then. */
  async share(item: SharedItem): Promise<boolean> {
    try {
      const newsfeedPost = await this.loader.withLoader(() => this.createPost(item), POSTING_TIMEOUT_MS);
      await this.newsfeed.mergeNew([newsfeedPost], { keepOldPosts: true });
    } catch (error) {
      const isTold = error instanceof RequestError || error instanceof TimeOutError;
      if (!isTold) {
        console.warn('Nothing was posted', error);
      }
      const hasLeft = error instanceof RequestError && !isWorthReporting(error);
      if (!hasLeft) {
        await this.toasts.presentToast(isTold ? error.message : 'shareToNewsfeed.failed');
      }
      return false;
    }
    void this.toasts.presentToast('shareToNewsfeed.posted');
    return true;
  }

  private async createPost({ dataUrl, fileName, text = '' }: SharedItem): Promise<NewsfeedPost> {
    if (!dataUrl) return this.createTextPost(text);

    const asked = Date.now();
    const upload = await this.clubMedia.uploadImgSelected(dataUrlToFile(dataUrl, fileName));
    if (!upload || !(await this.clubMedia.whenAddedOrCancelled(upload))) throw new Error(upload?.error());
    // The person has already been told to try again. Posting now would create the post twice.
    if (Date.now() - asked > POSTING_TIMEOUT_MS) throw new Error('Nobody waits for it any more');

    const { newsfeedPostId } = await this.clubMedia.createNewsfeedPost([upload.clubMediaId], text);
    return this.clubMedia.publishNewsfeed(newsfeedPostId);
  }

  private async createTextPost(caption: string): Promise<NewsfeedPost> {
    const { userAccountId } = this.account.getCurrentUser();
    const { newsfeedPost } = await this.wss.request('createNewsfeedPost', {
      newsfeedPostId: -1,
      posted: Date.now(),
      deleted: -1,
      posterId: userAccountId,
      userAccountId,
      addressBookId: this.account.clubService.getCurrentClub().addressBookId,
      contactLabelId: -1,
      eventFixtureId: -1,
      brivelPost: false,
      multiPostCaption: '',
      postItems: [{ caption, customPracticeId: -1, link: '' }],
      linkData: await this.newsfeed.fetchLinkData(caption),
    });
    return newsfeedPost;
  }
}
