import type { ModalLoader } from '@app/shared/modal.service';
import type { ContactLabel, RestartWarning } from '@common/wire/contacts';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import type { Author } from './data/post-authors.service';

/** The initial content of a new post. */
export interface NewPost {
  prefilledText?: string;
  /** Whether the text can be edited. By default, this is possible until the post is sent. */
  allowTextEdit?: boolean;
  allowPhotoAdd?: boolean;
  postEventFixtureId?: number;
  postContactLabel?: ContactLabel;
  dataUrl?: string;
}

// Modals that other areas can open.

/** Announces that the server will be unavailable for a while. */
export const restartWarning: ModalLoader<{ restartWarning: RestartWarning }, void> = () =>
  import('./components/restart-warning.component').then((m) => m.RestartWarningComponent);

/** Asks for permission to show notifications on this device. */
export const pushPermission: ModalLoader<{ inApp: boolean }, true> = () =>
  import('./pages/push-permission.page').then((m) => m.PushPermissionPromptComponent);

/** Shows one post in full, with its comments. */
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

/** Reports a post to the club's officers. */
export const reportPost: ModalLoader<{ card: NewsfeedPost }, void> = () =>
  import('./pages/report-post.page').then((m) => m.ReportPostComponent);

/** Creates a post, optionally about an event or a team. */
export const newPost: ModalLoader<NewPost, void> = () =>
  import('./pages/new-post.page').then((m) => m.NewPostComponent);
