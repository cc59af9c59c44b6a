import type { NewsfeedComment, NewsfeedMethods, NewsfeedPost } from '@common/wire/newsfeed';
import { type Handlers, insist, type Session } from '../handlers';
import { entryOf } from './feed';

type Asked = { commentId: number; newsfeedPostId: number };
type Method =
  | 'flagCommentAdvertisement'
  | 'flagCommentInappropriate'
  | 'unFlagCommentAdvertisement'
  | 'unFlagCommentInappropriate'
  | 'deleteComment';

/** Comments, and what members do about those that they don’t like. */
export const moderation: Handlers<NewsfeedMethods> = {
  postComment: ({ newsfeedPostId, postItemId, commentId, comment: text }, session) => {
    const entry = entryOf(session, newsfeedPostId);
    insist(text.trim(), 'There is nothing in this comment');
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
    const item = entry.post.postItems.find((other) => other.postItemId === postItemId);
    const list = item ? (item.comments ??= []) : (entry.post.comments ??= []);
    const answered = list.find((other) => other.commentId === commentId);
    insist(answered || commentId < 1, 'This comment is gone');
    (answered ? (answered.replies ??= []) : list).push(comment);
    entry.edited = Date.now();
    return { comment };
  },

  flagCommentAdvertisement: change('flagCommentAdvertisement', (comment) => {
    comment.flaggedAdvertisement = String(Date.now());
  }),
  flagCommentInappropriate: change('flagCommentInappropriate', (comment) => {
    comment.flaggedInappropriate = String(Date.now());
  }),
  unFlagCommentAdvertisement: change('unFlagCommentAdvertisement', (comment, session) => {
    insist(session.administrator, 'Only administrators can clear a complaint');
    comment.flaggedAdvertisement = '';
  }),
  unFlagCommentInappropriate: change('unFlagCommentInappropriate', (comment, session) => {
    insist(session.administrator, 'Only administrators can clear a complaint');
    comment.flaggedInappropriate = '';
  }),
  deleteComment: change('deleteComment', (comment, session) => {
    insist(comment.creatorId === session.userId || session.administrator, 'This is another member’s comment');
    comment.deletorDate = String(Date.now());
  }),
};

/** Everybody in the club gets the whole post, who asked included. */
function change(method: Method, apply: (comment: NewsfeedComment, session: Session) => void) {
  return ({ commentId, newsfeedPostId }: Asked, session: Session) => {
    const entry = entryOf(session, newsfeedPostId);
    const comment = commentsOf(entry.post).find((other) => other.commentId === commentId);
    insist(comment, 'This comment is gone');
    apply(comment, session);
    entry.edited = Date.now();
    session.world.push(method, session.club, { interactionData: { newsfeedPost: entry.post } });
    return {};
  };
}

function commentsOf({ comments = [], postItems }: NewsfeedPost): NewsfeedComment[] {
  return [...comments, ...postItems.flatMap((item) => item.comments ?? [])].flatMap((comment) => [
    comment,
    ...(comment.replies ?? []),
  ]);
}
