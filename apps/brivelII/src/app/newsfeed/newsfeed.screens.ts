import type { ModalLoader } from '@app/shared/modal.service';
import type { ContactLabel, RestartWarning } from '@common/wire/contacts';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import type { Author } from './data/newsfeed.service';

/** What a new post starts with. */
export interface NewPost {
  prefilledText?: string;
  /** By itself until it is sent. */
  allowTextEdit?: boolean;
  allowPhotoAdd?: boolean;
  postEventFixtureId?: number;
  postContactLabel?: ContactLabel;
  dataUrl?: string;
}

// What other areas may open here.

/** The server will be away for a while. */
export const restartWarning: ModalLoader<{ restartWarning: RestartWarning }, void> = () =>
  import('./components/restart-warning.component').then((m) => m.RestartWarningComponent);

/** Asks whether this device may show notifications. */
export const pushPermission: ModalLoader<{ inApp: boolean }, true> = () =>
  import('./pages/push-permission.page').then((m) => m.PushPermissionPromptComponent);

/** One post from close by. */
export const postDetail: ModalLoader<
  {
    cardData: NewsfeedPost;
    userFromMap: Author | undefined;
    currentClub: ClubRecord;
    commentsFocused?: boolean;
    itemIndex?: number;
    discussionsFirst?: boolean;
  },
  void
> = () => import('./pages/feed-post-detail.component').then((m) => m.FeedPostDetailComponent);

/** Tells the club's officers what is wrong with a post. */
export const reportPost: ModalLoader<{ card: NewsfeedPost }, void> = () =>
  import('./pages/report-post.page').then((m) => m.ReportPostComponent);

/** Writes a post, about an event or a team if one is named. */
export const newPost: ModalLoader<NewPost, void> = () =>
  import('./pages/new-post.page').then((m) => m.NewPostComponent);
