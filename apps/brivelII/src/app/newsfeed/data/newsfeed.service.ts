import { inject, Injectable } from '@angular/core';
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
import type { LinkData, NewsfeedMethods, NewsfeedPost, UserReaction } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import { filter, firstValueFrom, map } from 'rxjs';
import { postDetail, reportPost } from '../newsfeed.screens';
import { type CommentChange, addSentComment, changeComment } from './comments';
import { convertLinkPreview, findFirstLink } from './link-data';
import { isValidId, wideScreenModalOptions } from './newsfeed-posts';
import { NewsfeedSync } from './newsfeed-sync';
import { UnsentPostsService } from './unsent-posts.service';

export type { Author, FeedView } from './newsfeed-sync';

interface Draft {
  posterId: number;
  caption: string;
  /** The number of photos. They are only in the page's memory, so a reload loses them. */
  photos?: number;
}

/** A draft that belongs to an event or a post. Each club has one more draft, for a general post. */
type DraftKey = `event ${number}` | `comment ${number}`;

/** The stored drafts. Each has a club's code or a `Place` as its key. */
const readDrafts = () =>
  JSON.parse(sessionStorage.getItem(draftStorageKeys.news) ?? '{}') as Partial<Record<string, Draft>>;

/**
 * Finds the person's draft. Phones may close the page while somebody takes a photo, so drafts are kept in the session
 * storage.
 */
function findDraft(userAccountId: number, key: string): Draft {
  const draft = readDrafts()[key];
  return draft?.posterId === userAccountId ? draft : { posterId: userAccountId, caption: '' };
}

function storeDraft(key: string, posterId = 0, caption = '', photos = 0): void {
  const draft: Draft | undefined = caption || photos ? { posterId, caption, photos } : undefined;
  try {
    sessionStorage.setItem(draftStorageKeys.news, JSON.stringify({ ...readDrafts(), [key]: draft }));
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

const moderationChanges: Record<CommentAction, (now: string) => CommentChange> = {
  flagCommentAdvertisement: (now) => ({ flaggedAdvertisement: now }),
  flagCommentInappropriate: (now) => ({ flaggedInappropriate: now }),
  unFlagCommentAdvertisement: () => ({ flaggedAdvertisement: '' }),
  unFlagCommentInappropriate: () => ({ flaggedInappropriate: '' }),
  deleteComment: (now) => ({ deletorDate: now }),
};

/** The newsfeed of the current club, and everything that members can do in it. */
@Injectable({ providedIn: 'root' })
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
    if ((await this.offlineCheck.checkNow()).offline) return undefined;
    const about = { newsfeedPostId, postItemId: postItemId || -1, commentId: -1 };
    const recorded = await this.requestOrShowError(async () => {
      const { userReaction } = await this.wss.request('reactToPost', { ...about, reactionTypeId });
      await this.mergeNew([], { reactions: [userReaction], keepOldPosts: true });
      return userReaction;
    });
    return recorded || undefined;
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
      const answer = await this.wss.request('postComment', { ...comment, newsfeedPostId }, { club });
      void this.waitForPost(club, newsfeedPostId).then((post) =>
        this.mergeNew([addSentComment(post, answer, comment)], { keepOldPosts: true }),
      );
      return answer;
    });
  }

  /** Waits until the club is open and contains the post. */
  private waitForPost(club: string, newsfeedPostId: number): Promise<NewsfeedPost> {
    const post = () =>
      this.clubs.getCurrentClub().club === club &&
      this.posts.find((known) => known.newsfeedPostId === newsfeedPostId);
    return firstValueFrom(
      this.watchNewsFeed().pipe(
        map(post),
        filter((found) => !!found),
      ),
    );
  }

  /** Flags or deletes a comment. The change is shown immediately, and undone if the server refuses. */
  async moderateComment(action: CommentAction, commentId: number, newsfeedPostId: number): Promise<boolean> {
    const change = async (fields: CommentChange) => {
      const post = this.posts.find((known) => known.newsfeedPostId === newsfeedPostId);
      if (!post) return {};
      const { changed, before } = changeComment(post, commentId, fields);
      await this.mergeNew([changed], { keepOldPosts: true, event: 'commentUpdate' });
      return before;
    };
    const before = await change(moderationChanges[action](String(Date.now())));
    if (await this.requestOrShowError(() => this.wss.request(action, { commentId, newsfeedPostId })))
      return true;
    await change(before);
    return false;
  }

  /**
   * Returns the server's reply, or false if it refused. The error stays on the screen until the person does something
   * else.
   */
  private async requestOrShowError<Answer>(ask: () => Promise<Answer>): Promise<Answer | false> {
    const answer = await stickyToastOnError(this.toasts, 'feed-refused', ask());
    // The post may have been deleted while this device was asleep, so load the latest changes.
    if (answer === false) {
      this.fetchNewComments();
    }
    return answer;
  }

  /** Returns false if the server refused; the person has seen an error then. */
  async deletePost(newsfeedPostId: number): Promise<'success' | false> {
    return this.requestOrShowError(async () => {
      const { newsfeedPost } = await this.wss.request('deleteNewsfeedPost', { newsfeedPostId });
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
    const isOwn = post.userAccountId === currentUserId;
    const grave = (key: string) => ({ text: `home.newsfeed.${key}`, role: 'destructive' as const });
    const way = await this.sheets.ask('home.newsfeed.postOptions', {
      report: grave('reportPost'),
      block: isOwn ? undefined : grave('blockUser'),
      delete: isOwn || isAdmin ? grave('deletePost') : undefined,
    });
    if (way === 'report') {
      await this.reportPost(post);
    }
    if (way === 'delete') {
      await this.deletePostMessage(post);
    }
    return way === 'block' && (await this.blockUser(post)) ? 'blocked' : undefined;
  }

  /** Opens a post, for example from a link. If it isn't on the device, it is loaded first. */
  async openPost(newsfeedPostId: number, discussionsFirst = false): Promise<void> {
    const find = () => this.posts.find((post) => post.newsfeedPostId === newsfeedPostId && post.deleted < 0);
    try {
      if (discussionsFirst || !find()) {
        await this.loader.withLoader(() => this.fetchUntilFound(find));
      }
    } catch (error) {
      if (!(error instanceof RequestError || error instanceof TimeOutError)) throw error;
      if (!find()) return this.toasts.presentToast(error.message);
    }
    const cardData = find();
    if (!cardData) return this.toasts.presentToast('home.newsfeed.gone');

    const userFromMap = this.addressBook.getContactSync(cardData.userAccountId);
    const currentClub = this.clubs.getCurrentClub();
    const look = this.resolution.isMobileResolution ? sidePanel : wideScreenModalOptions(cardData);
    await this.modals.open(postDetail, { cardData, userFromMap, currentClub, discussionsFirst }, look);
  }

  private async fetchUntilFound(find: () => NewsfeedPost | undefined): Promise<void> {
    await this.refreshNewsFeed();
    for (let page = 0; page < MAX_SEARCHED_PAGES && !find(); page++) {
      if (!(await this.getOlder())) return;
    }
  }

  /** The person's draft of a post for the whole club. */
  getSavedPost(userAccountId: number): NewsfeedPost {
    if (!this.savedPost.value) {
      const post = this.emptyPost(userAccountId);
      const { caption } = findDraft(userAccountId, this.clubs.getCurrentClub().club);
      this.savedPost.next({ ...post, postItems: post.postItems.map((item) => ({ ...item, caption })) });
    }
    return this.savedPost.value as NewsfeedPost;
  }

  /** Saves the draft, or deletes it if there is no post. */
  setSavedPost(post?: NewsfeedPost, club = this.clubs.getCurrentClub().club, photos = 0): void {
    if (club === this.clubs.getCurrentClub().club) {
      this.savedPost.next(post);
    }
    storeDraft(club, post?.posterId, post?.postItems[0]?.caption, photos);
  }

  /** How many photos the draft contained. They aren't stored, so the person may have to add them again. */
  draftPhotoCount(userAccountId: number, key: DraftKey | '' = ''): number {
    return findDraft(userAccountId, key || this.clubs.getCurrentClub().club).photos ?? 0;
  }

  /** The text of the person's draft, which survives if the phone closes the page. */
  draftText(key: DraftKey, userAccountId: number): string {
    return findDraft(userAccountId, key).caption;
  }

  /** Saves a draft, or deletes it if it has neither text nor photos. */
  saveDraftText(key: DraftKey, userAccountId: number, text?: string, photos = 0): void {
    storeDraft(key, userAccountId, text, photos);
  }

  emptyPost(userAccountId: number): NewsfeedPost {
    const { addressBookId } = this.clubs.getCurrentClub();
    return {
      newsfeedPostId: -1,
      posted: -1,
      deleted: -1,
      posterId: userAccountId,
      userAccountId,
      addressBookId,
      contactLabelId: -1,
      eventFixtureId: -1,
      brivelPost: false,
      multiPostCaption: '',
      postItems: [
        { caption: '', customPracticeId: -1, link: '', contentType: 'CustomPractice', contentId: -1 },
      ],
    };
  }

  /**
   * Uploads the selected files and sends the post. Returns false if this failed; the person has seen an error then.
   * `uploaded` receives the post after the upload, so that another attempt can skip the upload. `place` is the key
   * under which the files were selected.
   */
  async doPost(
    club: ClubRecord,
    post: NewsfeedPost,
    onUploaded: (post: NewsfeedPost) => void,
    filesKey = club.club,
  ): Promise<'success' | false> {
    const uuid = crypto.randomUUID();
    const chosen = (await firstValueFrom(this.picker.getPostFiles(filesKey))).filter(
      (file) => !file.sendIdent,
    );
    const photos = chosen.map(({ data, name, type }) => new File([data], data.name ?? name, { type }));
    if (photos.length) {
      this.unsentPosts.store({ uuid, club: club.club, post, photos });
    }
    try {
      return await this.uploadAndSendPost(club, post, onUploaded, {
        uuid,
        place: filesKey,
        count: photos.length,
      });
    } finally {
      if (photos.length) {
        await this.unsentPosts.remove(uuid);
      }
    }
  }

  /** Sends posts whose photos were still uploading when the phone closed the page. */
  async resumeSendingPosts(): Promise<void> {
    const { userAccountId } = this.account.getCurrentUser();
    await this.unsentPosts.resumeAll(async ({ uuid, club: code, post, photos }) => {
      const club = this.clubs.getClubs().find((known) => known.club === code);
      if (!club || post.posterId !== userAccountId) return true;

      // The post was also saved as a draft, which is no longer needed.
      const { caption } = post.postItems[0] ?? {};
      if (findDraft(userAccountId, code).caption === caption) {
        this.setSavedPost(undefined, code);
      }
      if (isValidId(post.eventFixtureId)) {
        this.saveDraftText(`event ${post.eventFixtureId}`, userAccountId);
      }
      void this.toasts.presentToast('home.newPost.goesOn');
      this.picker.fileSelected({ currentClubName: uuid }, photos);
      let ready: NewsfeedPost | undefined;
      const uploaded = (post: NewsfeedPost) => (ready = post);
      if (await this.uploadAndSendPost(club, post, uploaded, { uuid, place: uuid, count: photos.length }))
        return true;

      this.picker.removeFilesFor({ currentClubName: uuid });
      // Sending failed. Save the post and its photos as a draft, so that the person can try again.
      if (!ready) {
        this.picker.fileSelected({ currentClubName: code }, photos);
      }
      this.setSavedPost(ready ?? post, code);
      return false;
    });
  }

  private async uploadAndSendPost(
    club: ClubRecord,
    post: NewsfeedPost,
    uploaded: (post: NewsfeedPost) => void,
    { uuid, place, count }: { uuid: string; place: string; count: number },
  ): Promise<'success' | false> {
    void this.toasts.dismiss(REFUSED_POST_TOAST);
    const sentLocal = Date.now();
    try {
      const [files, linkData] = await Promise.all([
        this.picker.newsFeedAttachmentChecker({ club: place }, sentLocal, club.club),
        this.fetchLinkData(post.postItems[0]?.caption ?? ''),
      ]);
      const added = files.map(({ contentId }) => ({ caption: '', customPracticeId: contentId, link: '' }));
      const [text, ...others] = post.postItems;
      // The first picture carries the text of the post.
      const items = [...(text && isValidId(text.customPracticeId) ? [text] : []), ...others, ...added];
      const postItems = items.length
        ? items.map((item, at) => (at ? item : { ...item, caption: text?.caption ?? '' }))
        : post.postItems;
      const ready = { ...post, postItems, linkData, sentLocal };
      delete ready.user;
      uploaded(ready);
      // The person removed a file during the upload, so they want to change the post first.
      if (files.length < count) return false;
      // The post is sent even if the person switches clubs or closes the app.
      const options = { club: club.club, persisted: true, uuid };
      const sending = this.wss.request('createNewsfeedPost', ready, options);
      if (count) {
        void this.unsentPosts.remove(uuid);
      }
      const { newsfeedPost } = await sending;
      const isHere = club.club === this.clubs.getCurrentClub().club;
      if (isHere) {
        runInBackground(this.mergeNew([newsfeedPost], { keepOldPosts: true }), 'The newsfeed');
      } else {
        this.refetchMembersPosts(club.club);
      }
    } catch (error) {
      if (!(error instanceof RequestError || error instanceof UploadError)) throw error;
      void this.toasts.presentError(REFUSED_POST_TOAST, error.message);
      return false;
    }
    this.userActions.record('postedOnNewsfeed');
    return 'success';
  }

  /** Loads the title and picture of the first page that a text links to. Gives up after a few seconds. */
  async fetchLinkData(text: string): Promise<LinkData | undefined> {
    const address = findFirstLink(text);
    if (!address) return undefined;

    const { ChatUtilsService } = await import('@app/chats/data/chat-utils.service');
    const asked = this.injector.get(ChatUtilsService).getUrlScrape(address, true);
    const found = await withTimeout(asked, LINK_DATA_TIMEOUT_MS);
    return found ? convertLinkPreview(found) : undefined;
  }

  /** Opens the form to report a post to the club's officers. */
  async reportPost(card: NewsfeedPost): Promise<void> {
    await this.modals.open(reportPost, { card }, sidePanel);
  }

  /** Blocks the author of a post, after a confirmation. This also applies to chats. */
  async blockUser({ userAccountId }: NewsfeedPost): Promise<boolean> {
    const name = this.addressBook.getContactSync(userAccountId)?.firstName ?? '';
    const text = (key: string) => this.language.text(`home.newsfeed.${key}`, { name });
    if (!(await this.alerts.confirm(text('block.sure'), text('block.text'), text('block.yes')))) return false;
    if (!(await this.addressBook.blockUser(userAccountId))) return false;

    const go = () => this.addressBook.unBlockUser(userAccountId);
    void this.toasts.presentToast(text('block.done'), undefined, { text: text('block.undo'), action: go });
    return true;
  }
}
