import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { stickyToastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import type { NewsfeedMethods, NewsfeedPost, UserReaction } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import { filter, firstValueFrom, map, type Observable } from 'rxjs';
import { postDetail, reportPost } from '../newsfeed.screens';
import { addSentComment, changeComment, type CommentChange } from './comments';
import { FeedPostsService, FeedView, MergeOptions } from './feed-posts.service';
import { FeedSyncService } from './feed-sync.service';
import { wideScreenModalOptions } from './newsfeed-posts';
import { PostAuthorsService } from './post-authors.service';
import { PostDraftsService } from './post-drafts.service';
import { PostMediaService } from './post-media.service';
import { PostSendingService } from './post-sending.service';
import { SocialFeedService } from './social-feed.service';

/** How many pages of older posts are searched for a linked post. */
const MAX_SEARCHED_PAGES = 10;

export type CommentAction =
  | 'flagCommentAdvertisement'
  | 'flagCommentInappropriate'
  | 'unFlagCommentAdvertisement'
  | 'unFlagCommentInappropriate'
  | 'deleteComment';

/**
 * The newsfeed of the current club, and everything that members can do in it.
 *
 * The methods without a comment only call the class that does the work, where they are also explained.
 */
@Service()
export class NewsfeedService {
  private readonly authors = inject(PostAuthorsService);
  private readonly socialFeed = inject(SocialFeedService);
  private readonly drafts = inject(PostDraftsService);
  private readonly sending = inject(PostSendingService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly socket = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);
  private readonly alerts = inject(AlertsService);
  private readonly loader = inject(LoaderService);
  private readonly sheets = inject(SheetsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly resolution = inject(ResolutionService);
  private readonly modals = inject(ModalService);
  private readonly language = inject(LanguageService);
  private readonly feedPosts = inject(FeedPostsService);
  private readonly feedSync = inject(FeedSyncService);

  readonly viewNewsfeed = this.feedPosts.viewNewsfeed;
  readonly userMap = this.authors.userMap;

  constructor() {
    // Nothing else starts this service, because it only reacts to new posts.
    inject(PostMediaService);
  }

  /** Reacts to a post or one of its items. Returns undefined if this failed; the person has seen an error then. */
  async recordReaction(
    newsfeedPostId: number,
    reactionTypeId: number,
    postItemId?: number,
  ): Promise<UserReaction | undefined> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return undefined;

    const reaction = { newsfeedPostId, postItemId: postItemId || -1, commentId: -1, reactionTypeId };
    const recordedReaction = await this.requestOrShowError(async () => {
      const { userReaction } = await this.socket.request('reactToPost', reaction);
      await this.feedPosts.mergeNew([], { reactions: [userReaction], keepOldPosts: true });
      return userReaction;
    });
    return recordedReaction || undefined;
  }

  /**
   * Sends a comment on a post or one of its items. With a `commentId`, it is a reply. If it tags members or belongs to
   * a discussion, only these members can read it. Returns false if the server refused; the person has seen an error
   * then.
   */
  async postComment(
    comment: Omit<NewsfeedMethods['postComment']['request'], 'newsfeedPostId'>,
    newsfeedPostId: number,
  ): Promise<NewsfeedMethods['postComment']['reply'] | false> {
    const { club } = this.clubs.getCurrentClub();
    return this.requestOrShowError(async () => {
      const reply = await this.socket.request('postComment', { ...comment, newsfeedPostId }, { club });
      void this.waitForPost(club, newsfeedPostId).then((post) => {
        const changedPost = addSentComment(post, reply, comment);
        return this.feedPosts.mergeNew([changedPost], { keepOldPosts: true });
      });
      return reply;
    });
  }

  /** Waits until the club is open and its feed contains the post. */
  private waitForPost(club: string, newsfeedPostId: number): Promise<NewsfeedPost> {
    const findInClub = () => {
      const isClubOpen = this.clubs.getCurrentClub().club === club;
      return isClubOpen ? this.feedPosts.findPost(newsfeedPostId) : undefined;
    };
    return firstValueFrom(
      this.feedPosts.watchNewsFeed().pipe(
        map(findInClub),
        filter((post) => !!post),
      ),
    );
  }

  /** Flags or deletes a comment. The change is shown immediately, and undone if the server refuses. */
  async moderateComment(action: CommentAction, commentId: number, newsfeedPostId: number): Promise<boolean> {
    const newFields = moderationChanges[action](String(Date.now()));
    const previousFields = await this.changeShownComment(newsfeedPostId, commentId, newFields);
    const reply = await this.requestOrShowError(() =>
      this.socket.request(action, { commentId, newsfeedPostId }),
    );
    if (reply) return true;

    await this.changeShownComment(newsfeedPostId, commentId, previousFields);
    return false;
  }

  /** Returns the previous values of the changed fields. */
  private async changeShownComment(
    newsfeedPostId: number,
    commentId: number,
    newFields: CommentChange,
  ): Promise<CommentChange> {
    const post = this.feedPosts.findPost(newsfeedPostId);
    if (!post) return {};

    const { changed, before } = changeComment(post, commentId, newFields);
    await this.feedPosts.mergeNew([changed], { keepOldPosts: true, event: 'commentUpdate' });
    return before;
  }

  /**
   * Returns the server's reply, or false if it refused. The error stays on the screen until the person does something
   * else.
   */
  private async requestOrShowError<Reply>(sendRequest: () => Promise<Reply>): Promise<Reply | false> {
    const reply = await stickyToastOnError(this.toasts, 'feed-refused', sendRequest());
    // The post may have been deleted while this device was asleep, so load the latest changes.
    if (reply === false) {
      this.feedSync.fetchNewComments();
    }
    return reply;
  }

  /** Returns false if the server refused; the person has seen an error then. */
  async deletePost(newsfeedPostId: number): Promise<'success' | false> {
    return this.requestOrShowError(async () => {
      const { newsfeedPost } = await this.socket.request('deleteNewsfeedPost', { newsfeedPostId });
      await this.feedPosts.mergeNew([newsfeedPost], { keepOldPosts: true });
      return 'success' as const;
    });
  }

  async deletePostMessage({ newsfeedPostId }: NewsfeedPost): Promise<void> {
    const isSure = await this.alerts.confirm(
      'home.newsfeed.deleteAreYouSure',
      undefined,
      'home.newsfeed.deleteYes',
      'home.newsfeed.deleteNo',
    );
    if (!isSure) return;

    await this.loader.withLoader(() => this.deletePost(newsfeedPostId));
  }

  /** Opens the menu of a post. Returns "blocked" if the person has blocked its author. */
  async cardOptions(
    post: NewsfeedPost,
    currentUserId: number,
    isAdmin: boolean,
  ): Promise<'blocked' | undefined> {
    const isOwnPost = post.userAccountId === currentUserId;
    const canDelete = isOwnPost || isAdmin;
    const redButton = (key: string) => ({ text: `home.newsfeed.${key}`, role: 'destructive' as const });
    const choice = await this.sheets.ask('home.newsfeed.postOptions', {
      report: redButton('reportPost'),
      block: isOwnPost ? undefined : redButton('blockUser'),
      delete: canDelete ? redButton('deletePost') : undefined,
    });
    if (choice === 'report') {
      await this.reportPost(post);
    }
    if (choice === 'delete') {
      await this.deletePostMessage(post);
    }
    const isBlocked = choice === 'block' && (await this.blockUser(post));
    return isBlocked ? 'blocked' : undefined;
  }

  /** Opens a post, for example from a link. If it isn't on the device, it is loaded first. */
  async openPost(newsfeedPostId: number, discussionsFirst = false): Promise<void> {
    const findExistingPost = () => {
      const post = this.feedPosts.findPost(newsfeedPostId);
      return post && post.deleted < 0 ? post : undefined;
    };
    try {
      if (discussionsFirst || !findExistingPost()) {
        await this.loader.withLoader(() => this.fetchUntilFound(findExistingPost));
      }
    } catch (error) {
      const isExpected = error instanceof RequestError || error instanceof TimeOutError;
      if (!isExpected) throw error;
      if (!findExistingPost()) return this.toasts.presentToast(error.message);
    }

    const post = findExistingPost();
    if (post) {
      await this.showPost(post, discussionsFirst);
    } else {
      await this.toasts.presentToast('home.newsfeed.gone');
    }
  }

  private async showPost(cardData: NewsfeedPost, discussionsFirst: boolean): Promise<void> {
    const inputs = {
      cardData,
      userFromMap: this.addressBook.getContactSync(cardData.userAccountId),
      currentClub: this.clubs.getCurrentClub(),
      discussionsFirst,
    };
    const isPhone = this.resolution.isMobileResolution;
    await this.modals.open(postDetail, inputs, isPhone ? sidePanel : wideScreenModalOptions(cardData));
  }

  /** Loads new posts, and then older and older ones, until the wanted post is there. */
  private async fetchUntilFound(findPost: () => NewsfeedPost | undefined): Promise<void> {
    await this.feedSync.refreshNewsFeed();
    for (let page = 0; page < MAX_SEARCHED_PAGES && !findPost(); page++) {
      const hasOlderPosts = await this.feedSync.getOlder();
      if (!hasOlderPosts) return;
    }
  }

  /** Opens the form to report a post to the club's officers. */
  async reportPost(card: NewsfeedPost): Promise<void> {
    await this.modals.open(reportPost, { card }, sidePanel);
  }

  /** Blocks the author of a post, after a confirmation. This also applies to chats. */
  async blockUser({ userAccountId }: NewsfeedPost): Promise<boolean> {
    const name = this.addressBook.getContactSync(userAccountId)?.firstName ?? '';
    const text = (key: string) => this.language.text(`home.newsfeed.block.${key}`, { name });
    const isSure = await this.alerts.confirm(text('sure'), text('text'), text('yes'));
    if (!isSure) return false;

    const isBlocked = await this.addressBook.blockUser(userAccountId);
    if (!isBlocked) return false;

    const undoButton = { text: text('undo'), action: () => this.addressBook.unBlockUser(userAccountId) };
    void this.toasts.presentToast(text('done'), undefined, undoButton);
    return true;
  }

  watchNewsFeed(): Observable<FeedView> {
    return this.feedPosts.watchNewsFeed();
  }

  refreshNewsFeed(): Promise<void> {
    return this.feedSync.refreshNewsFeed();
  }

  doFetchChecks(fetchFromAllSources?: boolean): Promise<void> {
    return this.feedSync.doFetchChecks({ allSources: fetchFromAllSources });
  }

  getOlder(newsfeedPostId?: number): Promise<boolean> {
    return this.feedSync.getOlder(newsfeedPostId);
  }

  mergeNew(newPosts: NewsfeedPost[], options?: MergeOptions): Promise<NewsfeedPost[]> {
    return this.feedPosts.mergeNew(newPosts, options);
  }

  profilePictureUpdate(contact: Contact): void {
    this.feedPosts.profilePictureUpdate(contact);
  }

  updateCalculatedHeights(heightsByPostId: ReadonlyMap<number, number>): void {
    this.feedPosts.updateCalculatedHeights(heightsByPostId);
  }

  wsFacebookNewsFeed(): Promise<void> {
    return this.socialFeed.wsFacebookNewsFeed();
  }

  wsTwitterNewsFeed(): Promise<void> {
    return this.socialFeed.wsTwitterNewsFeed();
  }

  getSavedPost(userAccountId: number): NewsfeedPost {
    return this.drafts.getSavedPost(userAccountId);
  }

  setSavedPost(post?: NewsfeedPost, options?: { club?: string; photoCount?: number }): void {
    this.drafts.setSavedPost(post, options);
  }

  doPost(
    club: ClubRecord,
    post: NewsfeedPost,
    onUploaded: (post: NewsfeedPost) => void,
    filesKey?: string,
  ): Promise<'success' | false> {
    return this.sending.doPost(club, post, onUploaded, filesKey);
  }

  resumeSendingPosts(): Promise<void> {
    return this.sending.resumeSendingPosts();
  }
}

/** The fields of a comment that an action changes. */
const moderationChanges: Record<CommentAction, (now: string) => CommentChange> = {
  flagCommentAdvertisement: (now) => ({ flaggedAdvertisement: now }),
  flagCommentInappropriate: (now) => ({ flaggedInappropriate: now }),
  unFlagCommentAdvertisement: () => ({ flaggedAdvertisement: '' }),
  unFlagCommentInappropriate: () => ({ flaggedInappropriate: '' }),
  deleteComment: (now) => ({ deletorDate: now }),
};
