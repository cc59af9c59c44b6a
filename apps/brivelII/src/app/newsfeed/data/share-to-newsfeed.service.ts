/*
 * Turns a shared picture or text into a newsfeed post and shows the result to the person. A
 * picture goes through the club's media library first, while a text is sent directly with the data
 * of its link. Either way the server's post is merged into the loaded newsfeed. Errors from these
 * steps end up in one place, which chooses the message, and the caller only gets true or false.
 */
import { inject, Service } from '@angular/core';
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
import { LinkDataService } from './link-data.service';
import { createEmptyPost } from './newsfeed-posts';
import { NewsfeedService } from './newsfeed.service';

/** After this time, the person gets an error. */
const POSTING_TIMEOUT_MS = MINUTE_MS;

/** Creates a post from something that was shared within the app, or from another app. */
@Service()
export class ShareToNewsfeedService {
  private readonly account = inject(UserAccountService);
  private readonly newsfeed = inject(NewsfeedService);
  private readonly linkData = inject(LinkDataService);
  private readonly loader = inject(LoaderService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  /** Returns false if nothing was posted; the person has seen an error then. */
  async share(item: SharedItem): Promise<boolean> {
    try {
      const newsfeedPost = await this.loader.withLoader(() => this.createPost(item), POSTING_TIMEOUT_MS);
      // Adds the new post to the posts that are already loaded instead of replacing them.
      await this.newsfeed.mergeNew([newsfeedPost], { keepOldPosts: true });
    } catch (error) {
      await this.showError(error);
      return false;
    }
    // Not awaited, so the caller gets its answer without waiting for the toast.
    void this.toasts.presentToast('shareToNewsfeed.posted');
    return true;
  }

  private async showError(error: unknown): Promise<void> {
    // Only these two kinds of errors carry a text for the person. Others are logged and shown as a
    // general failure.
    const hasMessage = error instanceof RequestError || error instanceof TimeOutError;
    if (!hasMessage) {
      console.warn('Nothing was posted', error);
    }
    // A request also fails if the person changes to another club. They don't expect an error then.
    const isUnimportant = error instanceof RequestError && !isWorthReporting(error);
    if (!isUnimportant) {
      await this.toasts.presentToast(hasMessage ? error.message : 'shareToNewsfeed.failed');
    }
  }

  private async createPost({ dataUrl, fileName, text = '' }: SharedItem): Promise<NewsfeedPost> {
    // A picture decides the kind of post. With one, the text becomes its caption.
    if (!dataUrl) return this.createTextPost(text);

    const startedAt = Date.now();
    const upload = await this.clubMedia.uploadImgSelected(dataUrlToFile(dataUrl, fileName));
    // The post refers to the picture by its id in the library, so it has to wait until the picture
    // is there. The result is empty if that didn't happen.
    const addedMedia = upload ? await this.clubMedia.whenAddedOrCancelled(upload) : undefined;
    // This is a plain Error, so its text goes to the log and the person sees the general message.
    if (!upload || !addedMedia) throw new Error(upload?.error());

    // The person has already been told to try again. Posting now would create the post twice.
    const hasTimedOut = Date.now() - startedAt > POSTING_TIMEOUT_MS;
    if (hasTimedOut) throw new Error('Nobody waits for it any more');

    // Posting takes two steps: the first returns an id, and publishing that id returns the
    // finished post.
    const { newsfeedPostId } = await this.clubMedia.createNewsfeedPost([upload.clubMediaId], text);
    return this.clubMedia.publishNewsfeed(newsfeedPostId);
  }

  private async createTextPost(caption: string): Promise<NewsfeedPost> {
    const { userAccountId } = this.account.getCurrentUser();
    // The fields after the spread replace those of the empty post, so they must stay below it.
    const post = {
      ...createEmptyPost([{ caption, customPracticeId: -1, link: '' }]),
      posted: Date.now(),
      posterId: userAccountId,
      userAccountId,
      addressBookId: this.account.clubService.getCurrentClub().addressBookId,
    };
    // Must finish before the request, because the link data is sent along with the post. If it
    // throws, nothing is posted.
    const linkData = await this.linkData.fetchLinkData(caption);
    const { newsfeedPost } = await this.socket.request('createNewsfeedPost', { ...post, linkData });
    return newsfeedPost;
  }
}
