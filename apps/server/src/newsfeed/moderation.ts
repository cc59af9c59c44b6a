import type { Discussion, NewsfeedComment, NewsfeedMethods } from '@common/wire/newsfeed';
import { type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { isMissingId, matchesId } from '../record-access';
import { findOrStartDiscussion, notifyDiscussionMembers } from './discussions';
import { canReadDiscussion, type FeedEntry, isReported, post, postFor } from './feed';
import { notificationsOf } from './notifications';

type ModerationRequest = Record<'commentId' | 'newsfeedPostId', UntrustedId>;
type ModerationMethod =
  | 'flagCommentAdvertisement'
  | 'flagCommentInappropriate'
  | 'unFlagCommentAdvertisement'
  | 'unFlagCommentInappropriate'
  | 'deleteComment';

/** Handlers for comments, and for reporting and deleting them. */
export const moderation: Handlers<NewsfeedMethods> = {
  postComment: (asked, session) => {
    const { commentId, comment: text } = asked;
    const entry = post(session, asked.newsfeedPostId, 'answer');
    const { newsfeedPostId, postItems } = entry.post;
    const item = postItems.find((other) => matchesId(asked.postItemId, other.postItemId ?? 0));
    const postItemId = item?.postItemId ?? -1;
    const discussion = findOrStartDiscussion(asked, entry, postItemId, session);
    refuseUnless(text.trim(), 'This comment is empty');
    const { userId } = session;
    const comment: NewsfeedComment = {
      commentId: session.world.nextId('newsfeedComment'),
      userAccountId: userId,
      creatorId: userId,
      comment: text.slice(0, 2000),
      timestamp: Date.now(),
      postItemId,
      replies: [],
      flaggedAdvertisement: '',
      flaggedInappropriate: '',
      deletorDate: '',
    };
    entry.edited = Date.now();
    if (discussion) {
      discussion.comments.push(comment);
      notifyDiscussionMembers(session, newsfeedPostId, discussion);
      const { discussionId, userAccountIds, comments } = discussion;
      return { comment, discussion: { discussionId, userAccountIds, comments } };
    }

    const list = item ? (item.comments ??= []) : (entry.post.comments ??= []);
    // Nobody could read a reply to a hidden comment.
    const answered = list.find((other) => matchesId(commentId, other.commentId) && isVisible(other, session));
    refuseUnless(answered ?? isMissingId(commentId), 'This comment no longer exists');
    (answered ? (answered.replies ??= []) : list).push(comment);
    return { comment };
  },

  flagCommentAdvertisement: createModerationHandler('flagCommentAdvertisement', (comment) => {
    comment.flaggedAdvertisement = String(Date.now());
  }),
  flagCommentInappropriate: createModerationHandler('flagCommentInappropriate', (comment) => {
    comment.flaggedInappropriate = String(Date.now());
  }),
  unFlagCommentAdvertisement: createModerationHandler('unFlagCommentAdvertisement', (comment, session) => {
    refuseUnless(session.isAdministrator, 'Only administrators can close a complaint');
    comment.flaggedAdvertisement = '';
  }),
  unFlagCommentInappropriate: createModerationHandler('unFlagCommentInappropriate', (comment, session) => {
    refuseUnless(session.isAdministrator, 'Only administrators can close a complaint');
    comment.flaggedInappropriate = '';
  }),
  deleteComment: createModerationHandler('deleteComment', (comment, session) => {
    refuseUnless(
      comment.creatorId === session.userId || session.isAdministrator,
      'This comment is by another member',
    );
    comment.deletorDate = String(Date.now());
  }),
};

function isVisible(comment: NewsfeedComment, { isAdministrator }: Session): boolean {
  const { deletorDate, flaggedAdvertisement, flaggedInappropriate } = comment;
  return !deletorDate && (isAdministrator || (!flaggedAdvertisement && !flaggedInappropriate));
}

/**
 * Creates a handler that changes a comment. All members then get the changed post. If the comment is in a private
 * discussion, only those who may read it do.
 */
function createModerationHandler(
  method: ModerationMethod,
  apply: (comment: NewsfeedComment, session: Session) => void,
) {
  return ({ commentId, newsfeedPostId }: ModerationRequest, session: Session) => {
    const { world, club, member } = session;
    const entry = post(session, newsfeedPostId, 'answer');
    const isAsked = (other: NewsfeedComment) => matchesId(commentId, other.commentId);
    const discussion = entry.discussions?.find(
      (one) => canReadDiscussion(member, one) && one.comments.some(isAsked),
    );
    const comment = (discussion?.comments ?? allComments(entry.post)).find(isAsked);
    refuseUnless(comment, 'This comment no longer exists');
    apply(comment, session);
    entry.edited = Date.now();
    for (const reader of world.members(club)) {
      const isConcerned = !discussion || reader.isAdministrator || canReadDiscussion(reader, discussion);
      if (reader.waiting || !isConcerned) continue;
      const newsfeedPost = postFor(reader, entry);
      world.push(method, club, { interactionData: { newsfeedPost } }, [reader.userAccountId]);
    }
    if (method.startsWith('flag')) {
      notifyAdministrators(session, entry, comment, discussion);
    } else if (!isReported(comment)) {
      notificationsOf(world).removeCommentNotifications((about) => about.commentId === comment.commentId);
    }
    return {};
  };
}

/** Notifies the club’s administrators of a reported comment. */
function notifyAdministrators(
  { world, club, userId }: Session,
  { post: { newsfeedPostId } }: FeedEntry,
  { commentId, creatorId }: NewsfeedComment,
  discussion?: Discussion,
): void {
  const { discussionId } = discussion ?? {};
  const about = { contentType: 'NewsfeedComment', comment: { newsfeedPostId, commentId, discussionId } };
  for (const { userAccountId, isAdministrator, waiting } of world.members(club)) {
    const decides = isAdministrator && !waiting && ![userId, creatorId].includes(userAccountId);
    if (decides) {
      notificationsOf(world).add(userAccountId, club, 'reported', [userId], Date.now(), about);
    }
  }
}

function allComments({ comments = [], postItems }: FeedEntry['post']): NewsfeedComment[] {
  return [...comments, ...postItems.flatMap((item) => item.comments ?? [])].flatMap((comment) => [
    comment,
    ...(comment.replies ?? []),
  ]);
}
