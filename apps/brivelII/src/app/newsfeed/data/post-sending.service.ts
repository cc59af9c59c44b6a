import { inject, Service } from '@angular/core';
import { UploadError } from '@app/platform/data/background-uploader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/run-in-background';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { AttachmentPickerService } from '@app/shared/data/attachments/attachment-picker.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import type { Attachment } from '@common/wire/chats';
import type { NewsfeedPost, PostItem } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';
import { FeedPostsService } from './feed-posts.service';
import { FeedSyncService } from './feed-sync.service';
import { LinkDataService } from './link-data.service';
import { isValidId } from './newsfeed-posts';
import { findDraft, PostDraftsService } from './post-drafts.service';
import { type UnsentPost, UnsentPostsService } from './unsent-posts.service';

const REFUSED_POST_TOAST = 'post-refused';

/** The selected files of a post that is being sent. */
interface PostFiles {
  /** The key under which the files were selected. */
  filesKey: string;
  photoCount: number;
  /** Identifies the request, so that the server creates the post only once. */
  uuid: string;
}

/** Uploads the files of new posts, and sends them. */
@Service()
export class PostSendingService {
  private readonly picker = inject(AttachmentPickerService);
  private readonly unsentPosts = inject(UnsentPostsService);
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);
  private readonly userActions = inject(UserActionService);
  private readonly socket = inject(WebsocketService);
  private readonly linkData = inject(LinkDataService);
  private readonly drafts = inject(PostDraftsService);
  private readonly feedPosts = inject(FeedPostsService);
  private readonly feedSync = inject(FeedSyncService);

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
    this.drafts.setSavedPost(uploadedPost ?? post, { club: clubCode });
    return 'failed';
  }

  /** Deletes the drafts of a post that is being sent. */
  private deleteDraftsOf({ posterId, postItems, eventFixtureId }: NewsfeedPost, club: string): void {
    const clubDraft = findDraft(posterId, club);
    const isSamePost = clubDraft.caption === postItems[0]?.caption;
    if (isSamePost) {
      this.drafts.setSavedPost(undefined, { club });
    }
    if (isValidId(eventFixtureId)) {
      this.drafts.saveDraftText(`event ${eventFixtureId}`, posterId);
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
        this.linkData.fetchLinkData(post.postItems[0]?.caption ?? ''),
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
      runInBackground(this.feedPosts.mergeNew([newsfeedPost], { keepOldPosts: true }), 'The newsfeed');
    } else {
      this.feedSync.refetchMembersPosts(club);
    }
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
