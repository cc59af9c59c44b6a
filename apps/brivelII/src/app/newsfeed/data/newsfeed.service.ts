import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { UploadError } from '@app/platform/data/background-uploader.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { runInBackground } from '@app/session/data/quietly';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { stickyToastOnError } from '@app/session/data/toast-on-error';
import { RequestError } from '@app/session/data/websocket.service';
import { AttachmentPickerService } from '@app/shared/data/attachments/attachment-picker.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { withTimeout } from '@common/wait';
import type { Attachment } from '@common/wire/chats';
import type { LinkData, NewsfeedMethods, NewsfeedPost, PostItem, UserReaction } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import { filter, firstValueFrom, map } from 'rxjs';
import { postDetail, reportPost } from '../newsfeed.screens';
import { type CommentChange, addSentComment, changeComment } from './comments';
import { convertLinkPreview, findFirstLink } from './link-data';
import { createEmptyPost, isValidId, wideScreenModalOptions } from './newsfeed-posts';
import { NewsfeedSync } from './newsfeed-sync';
import { type UnsentPost, UnsentPostsService } from './unsent-posts.service';

export type { Author, FeedView } from './newsfeed-sync';

interface Draft {
  posterId: number;
  caption: string;
  /** The number of photos. They are only in the page's memory, so a reload loses them. */
  photos?: number;
}

/** A draft that belongs to an event or a post. Each club has one more draft, for a general post. */
type DraftKey = `event ${number}` | `comment ${number}`;

/** The stored drafts. Each has a club's code or a `DraftKey` as its key. */
function readDrafts(): Partial<Record<string, Draft>> {
  return JSON.parse(sessionStorage.getItem(draftStorageKeys.news) ?? '{}');
}

/**
 * Finds the person's draft. Phones may close the page while somebody takes a photo, so drafts are kept in the session
 * storage.
 */
function findDraft(userAccountId: number, key: string): Draft {
  const draft = readDrafts()[key];
  return draft?.posterId === userAccountId ? draft : { posterId: userAccountId, caption: '' };
}

/** Stores a draft, or deletes it if it has neither text nor photos. */
function storeDraft(key: string, draft: Draft): void {
  const isEmpty = !draft.caption && !draft.photos;
  try {
    const drafts = { ...readDrafts(), [key]: isEmpty ? undefined : draft };
    sessionStorage.setItem(draftStorageKeys.news, JSON.stringify(drafts));
  } catch {
    // The storage is full, so the draft only lasts until the page is closed.
  }
}

/** If a linked page doesn't answer within this time, the post contains only its address. */
const LINK_DATA_TIMEOUT_MS = 4000;
const REFUSED_POST_TOAST = 'post-refused';
/** How many pages of older posts are searched for a linked post. */
const MAX_SEARCHED_PAGES = 10;

export type CommentAction =
  | 'flagCommentAdvertisement'
  | 'flagCommentInappropriate'
  | 'unFlagCommentAdvertisement'
  | 'unFlagCommentInappropriate'
  | 'deleteComment';

/** The fields of a comment that an action changes. */
const moderationChanges: Record<CommentAction, (now: string) => CommentChange> = {
  flagCommentAdvertisement: (now) => ({ flaggedAdvertisement: now }),
  flagCommentInappropriate: (now) => ({ flaggedInappropriate: now }),
  unFlagCommentAdvertisement: () => ({ flaggedAdvertisement: '' }),
  unFlagCommentInappropriate: () => ({ flaggedInappropriate: '' }),
  deleteComment: (now) => ({ deletorDate: now }),
};

/** The selected files of a post that is being sent. */
interface PostFiles {
  /** The key under which the files were selected. */
  filesKey: string;
  photoCount: number;
  /** Identifies the request, so that the server creates the post only once. */
  uuid: string;
}

/** The newsfeed of the current club, and everything that members can do in it. */
@Service()
export class NewsfeedService extends NewsfeedSync {
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly unsentPosts = inject(UnsentPostsService);
  private readonly resolution = inject(ResolutionService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly savedPost = this.clubs.createClubState<NewsfeedPost>();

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
      await this.mergeNew([], { reactions: [userReaction], keepOldPosts: true });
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
        return this.mergeNew([changedPost], { keepOldPosts: true });
      });
      return reply;
    });
  }

  /** Waits until the club is open and its feed contains the post. */
  private waitForPost(club: string, newsfeedPostId: number): Promise<NewsfeedPost> {
    const findInClub = () => {
      const isClubOpen = this.clubs.getCurrentClub().club === club;
      return isClubOpen ? this.findPost(newsfeedPostId) : undefined;
    };
    return firstValueFrom(
      this.watchNewsFeed().pipe(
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
    const post = this.findPost(newsfeedPostId);
    if (!post) return {};

    const { changed, before } = changeComment(post, commentId, newFields);
    await this.mergeNew([changed], { keepOldPosts: true, event: 'commentUpdate' });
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
      this.fetchNewComments();
    }
    return reply;
  }

  /** Returns false if the server refused; the person has seen an error then. */
  async deletePost(newsfeedPostId: number): Promise<'success' | false> {
    return this.requestOrShowError(async () => {
      const { newsfeedPost } = await this.socket.request('deleteNewsfeedPost', { newsfeedPostId });
      await this.mergeNew([newsfeedPost], { keepOldPosts: true });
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
      const post = this.findPost(newsfeedPostId);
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
    await this.refreshNewsFeed();
    for (let page = 0; page < MAX_SEARCHED_PAGES && !findPost(); page++) {
      const hasOlderPosts = await this.getOlder();
      if (!hasOlderPosts) return;
    }
  }

  /** The person's draft of a post for the whole club. */
  getSavedPost(userAccountId: number): NewsfeedPost {
    const savedPost = this.savedPost.value;
    if (savedPost) return savedPost;

    const { caption } = findDraft(userAccountId, this.clubs.getCurrentClub().club);
    const post = this.emptyPost(userAccountId);
    const draftPost = { ...post, postItems: post.postItems.map((item) => ({ ...item, caption })) };
    this.savedPost.next(draftPost);
    return draftPost;
  }

  /** Saves the draft, or deletes it if there is no post. */
  setSavedPost(
    post?: NewsfeedPost,
    { club = this.clubs.getCurrentClub().club, photoCount = 0 }: { club?: string; photoCount?: number } = {},
  ): void {
    const isClubOpen = club === this.clubs.getCurrentClub().club;
    if (isClubOpen) {
      this.savedPost.next(post);
    }
    const caption = post?.postItems[0]?.caption ?? '';
    storeDraft(club, { posterId: post?.posterId ?? 0, caption, photos: photoCount });
  }

  /**
   * How many photos the draft contained. They aren't stored, so the person may have to add them again. Without a key,
   * it is the draft for the whole club.
   */
  draftPhotoCount(key: DraftKey | undefined, userAccountId: number): number {
    const draft = findDraft(userAccountId, key ?? this.clubs.getCurrentClub().club);
    return draft.photos ?? 0;
  }

  /** The text of the person's draft, which survives if the phone closes the page. */
  draftText(key: DraftKey, userAccountId: number): string {
    return findDraft(userAccountId, key).caption;
  }

  /** Saves a draft, or deletes it if it has neither text nor photos. */
  saveDraftText(key: DraftKey, userAccountId: number, text = '', photos = 0): void {
    storeDraft(key, { posterId: userAccountId, caption: text, photos });
  }

  /** Creates a post without content, written by this person in the current club. */
  emptyPost(userAccountId: number): NewsfeedPost {
    const emptyItem = {
      caption: '',
      customPracticeId: -1,
      link: '',
      contentType: 'CustomPractice',
      contentId: -1,
    } as const;
    const { addressBookId } = this.clubs.getCurrentClub();
    return { ...createEmptyPost([emptyItem]), posterId: userAccountId, userAccountId, addressBookId };
  }

  /**
   * Uploads the selected files and sends the post. Returns false if this failed; the person has seen an error then.
   * `onUploaded` receives the post after the upload, so that another attempt can skip the upload. `filesKey` is the key
   * under which the files were selected.
   */
  async doPost(
    club: ClubRecord,
    post: NewsfeedPost,
    onUploaded: (post: NewsfeedPost) => void,
    filesKey = club.club,
  ): Promise<'success' | false> {
    const uuid = crypto.randomUUID();
    const selectedFiles = await firstValueFrom(this.picker.getPostFiles(filesKey));
    const photos = selectedFiles
      .filter((file) => !file.sendIdent)
      .map(({ data, name, type }) => new File([data], data.name ?? name, { type }));
    const hasPhotos = photos.length > 0;
    if (hasPhotos) {
      this.unsentPosts.store({ uuid, club: club.club, post, photos });
    }
    try {
      const files = { uuid, filesKey, photoCount: photos.length };
      return await this.uploadAndSendPost(club, post, onUploaded, files);
    } finally {
      if (hasPhotos) {
        await this.unsentPosts.remove(uuid);
      }
    }
  }

  /** Sends posts whose photos were still uploading when the phone closed the page. */
  async resumeSendingPosts(): Promise<void> {
    const { userAccountId } = this.account.getCurrentUser();
    await this.unsentPosts.resumeAll((unsentPost) => this.resumeSending(unsentPost, userAccountId));
  }

  /** If the post can't be sent, it is saved as a draft, so that the person can try again. */
  private async resumeSending(unsentPost: UnsentPost, userAccountId: number): Promise<'done' | 'failed'> {
    const { uuid, club: clubCode, post, photos } = unsentPost;
    const club = this.clubs.getClubs().find((record) => record.club === clubCode);
    const isOwnPost = post.posterId === userAccountId;
    if (!club || !isOwnPost) return 'done';

    this.deleteDraftsOf(post, clubCode);
    void this.toasts.presentToast('home.newPost.goesOn');
    this.picker.fileSelected({ currentClubName: uuid }, photos);
    let uploadedPost: NewsfeedPost | undefined;
    const onUploaded = (readyPost: NewsfeedPost) => {
      uploadedPost = readyPost;
    };
    const files = { uuid, filesKey: uuid, photoCount: photos.length };
    const isSent = await this.uploadAndSendPost(club, post, onUploaded, files);
    if (isSent) return 'done';

    this.picker.removeFilesFor({ currentClubName: uuid });
    if (!uploadedPost) {
      this.picker.fileSelected({ currentClubName: clubCode }, photos);
    }
    this.setSavedPost(uploadedPost ?? post, { club: clubCode });
    return 'failed';
  }

  /** Deletes the drafts of a post that is being sent. */
  private deleteDraftsOf({ posterId, postItems, eventFixtureId }: NewsfeedPost, club: string): void {
    const clubDraft = findDraft(posterId, club);
    const isSamePost = clubDraft.caption === postItems[0]?.caption;
    if (isSamePost) {
      this.setSavedPost(undefined, { club });
    }
    if (isValidId(eventFixtureId)) {
      this.saveDraftText(`event ${eventFixtureId}`, posterId);
    }
  }

  private async uploadAndSendPost(
    club: ClubRecord,
    post: NewsfeedPost,
    onUploaded: (post: NewsfeedPost) => void,
    { uuid, filesKey, photoCount }: PostFiles,
  ): Promise<'success' | false> {
    void this.toasts.dismiss(REFUSED_POST_TOAST);
    const sentLocal = Date.now();
    try {
      const [uploads, linkData] = await Promise.all([
        this.picker.newsFeedAttachmentChecker({ club: filesKey }, sentLocal, club.club),
        this.fetchLinkData(post.postItems[0]?.caption ?? ''),
      ]);
      const postItems = addUploads(post.postItems, uploads);
      const readyPost = { ...post, postItems, linkData, sentLocal };
      delete readyPost.user;
      onUploaded(readyPost);
      // The person removed a file during the upload, so they want to change the post first.
      if (uploads.length < photoCount) return false;

      await this.sendPost(readyPost, club.club, { uuid, hasPhotos: photoCount > 0 });
    } catch (error) {
      const isExpected = error instanceof RequestError || error instanceof UploadError;
      if (!isExpected) throw error;

      void this.toasts.presentError(REFUSED_POST_TOAST, error.message);
      return false;
    }
    this.userActions.record('postedOnNewsfeed');
    return 'success';
  }

  /** Sends a post, even if the person switches clubs or closes the app. Then adds it to the feed. */
  private async sendPost(
    post: NewsfeedPost,
    club: string,
    { uuid, hasPhotos }: { uuid: string; hasPhotos: boolean },
  ): Promise<void> {
    const request = this.socket.request('createNewsfeedPost', post, { club, persisted: true, uuid });
    // From now on, the request itself is stored on the device.
    if (hasPhotos) {
      void this.unsentPosts.remove(uuid);
    }
    const { newsfeedPost } = await request;
    const isClubOpen = club === this.clubs.getCurrentClub().club;
    if (isClubOpen) {
      runInBackground(this.mergeNew([newsfeedPost], { keepOldPosts: true }), 'The newsfeed');
    } else {
      this.refetchMembersPosts(club);
    }
  }

  /** Loads the title and picture of the first page that a text links to. Gives up after a few seconds. */
  async fetchLinkData(text: string): Promise<LinkData | undefined> {
    const url = findFirstLink(text);
    if (!url) return undefined;

    const { ChatUtilsService } = await import('@app/chats/data/chat-utils.service');
    const request = this.injector.get(ChatUtilsService).getUrlScrape(url, true);
    const linkPreview = await withTimeout(request, LINK_DATA_TIMEOUT_MS);
    return linkPreview ? convertLinkPreview(linkPreview) : undefined;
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
}

/** Adds uploaded files to the items of a post. The first picture or video carries the text of the post. */
function addUploads(postItems: PostItem[], uploads: Pick<Attachment, 'contentId'>[]): PostItem[] {
  const [firstItem, ...otherItems] = postItems;
  const isTextOnly = !isValidId(firstItem?.customPracticeId);
  const earlierMedia = isTextOnly ? otherItems : postItems;
  const newMedia = uploads.map(({ contentId }) => ({ caption: '', customPracticeId: contentId, link: '' }));
  const [firstMedia, ...otherMedia] = [...earlierMedia, ...newMedia];
  if (!firstMedia) return postItems;

  return [{ ...firstMedia, caption: firstItem?.caption ?? '' }, ...otherMedia];
}
