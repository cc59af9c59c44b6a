/*
 * Takes in comments on newsfeed posts, hides the ones that members report, and lets administrators
 * keep or delete them. A new comment goes either into a private discussion or into the public list
 * below the post or one of its items. The moderation methods share one path: find the comment,
 * change it, mark the post as edited, push the post to the people who may read it, then update
 * notifications. State lives on the comment itself, as time strings where an empty string means
 * "not flagged" or "not deleted". Only the rejected complaints are kept separately.
 */
import type { Discussion, NewsfeedComment, NewsfeedMethods } from '@common/wire/newsfeed';
import { areaState } from '../area-state';
import { type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { isMissingId, matchesId } from '../record-access';
import { findOrStartDiscussion, notifyDiscussionMembers } from './discussions';
import {
  canDecideAbout,
  canReadDiscussion,
  commentsOf,
  type FeedEntry,
  feedReaderOf,
  isReported,
  post,
  postFor,
} from './feed';
import { notificationsOf } from './notifications';

type ModerationRequest = Record<'commentId' | 'newsfeedPostId', UntrustedId>;
type ModerationMethod =
  | 'flagCommentAdvertisement'
  | 'flagCommentInappropriate'
  | 'unFlagCommentAdvertisement'
  | 'unFlagCommentInappropriate'
  | 'deleteComment';

/**
 * These names are also the fields of the comment, so a complaint can be read and set with
 * `comment[complaint]`.
 */
type Complaint = 'flaggedAdvertisement' | 'flaggedInappropriate';

/**
 * Longer text is cut, not refused: of 2,500 characters, the first 2,000 are stored.
 */
const MAX_COMMENT_LENGTH = 2000;

/** The complaints that an administrator has rejected. The key contains the comment and the complaint. */
const rejectedComplaintsOf = areaState(() => new Set<string>());

/**
 * For comment 57, the key is "57 flaggedAdvertisement". Rejecting that complaint therefore still
 * lets somebody report the comment as inappropriate.
 */
const complaintKey = ({ commentId }: NewsfeedComment, complaint: Complaint) => `${commentId} ${complaint}`;

/** Handlers for comments, and for reporting and deleting them. */
export const moderation: Handlers<NewsfeedMethods> = {
  postComment: (request, session) => {
    const entry = post(session, request.newsfeedPostId, 'answer');
    const { newsfeedPostId, postItems } = entry.post;
    const item = postItems.find(({ postItemId = 0 }) => matchesId(request.postItemId, postItemId));
    // -1 means that no item matched, so the comment belongs to the post as a whole.
    const postItemId = item?.postItemId ?? -1;
    // This comes before the search for a discussion, so that a blank comment can't start one. Only
    // the check trims the text; the comment keeps its outer spaces.
    refuseUnless(request.comment.trim(), 'This comment is empty');
    const discussion = findOrStartDiscussion(request, entry, postItemId, session);
    const comment = createComment(session, request.comment, postItemId);
    entry.edited = Date.now();
    // A comment in a discussion returns here and never reaches the public list, where everybody
    // who sees the post could read it.
    if (discussion) {
      discussion.comments.push(comment);
      notifyDiscussionMembers(session, newsfeedPostId, discussion);
      const { discussionId, userAccountIds, comments } = discussion;
      return { comment, discussion: { discussionId, userAccountIds, comments } };
    }

    addPublicComment(comment, item ?? entry.post, request.commentId, session);
    return { comment };
  },

  flagCommentAdvertisement: createModerationHandler('flagCommentAdvertisement', (comment, session) =>
    reportComment(session, comment, 'flaggedAdvertisement'),
  ),
  flagCommentInappropriate: createModerationHandler('flagCommentInappropriate', (comment, session) =>
    reportComment(session, comment, 'flaggedInappropriate'),
  ),
  unFlagCommentAdvertisement: createModerationHandler('unFlagCommentAdvertisement', (comment, session) =>
    rejectComplaint(session, comment, 'flaggedAdvertisement'),
  ),
  unFlagCommentInappropriate: createModerationHandler('unFlagCommentInappropriate', (comment, session) =>
    rejectComplaint(session, comment, 'flaggedInappropriate'),
  ),
  deleteComment: createModerationHandler('deleteComment', (comment, session) => {
    // Once a comment is reported, its author can't delete it unless they are an administrator who
    // may decide about it.
    if (isReported(comment)) {
      refuseUnlessDecider(session, comment);
    }
    refuseUnless(
      comment.creatorId === session.userId || session.isAdministrator,
      'This comment is by another member',
    );
    // The comment stays in its list with its replies. `isVisible` treats a non-empty date as
    // deleted.
    comment.deletorDate = String(Date.now());
  }),
};

/**
 * Hides a comment until an administrator has decided about it. Their decision is final. Otherwise, whoever has blamed
 * somebody in a post could hide the answer again and again.
 */
function reportComment({ world }: Session, comment: NewsfeedComment, complaint: Complaint): void {
  const isRejected = rejectedComplaintsOf(world).has(complaintKey(comment, complaint));
  refuseUnless(!isRejected, 'An administrator has already decided that this comment can stay');
  // Another report of the same kind only replaces the time.
  comment[complaint] = String(Date.now());
}

/**
 * Clears a complaint and remembers the decision, so that `reportComment` refuses the same
 * complaint from then on.
 */
function rejectComplaint(session: Session, comment: NewsfeedComment, complaint: Complaint): void {
  refuseUnlessDecider(session, comment);
  // Must be read before the field is cleared. If there was no complaint, nothing is remembered,
  // and the comment can still be reported later.
  const wasReported = !!comment[complaint];
  if (wasReported) {
    rejectedComplaintsOf(session.world).add(complaintKey(comment, complaint));
  }
  comment[complaint] = '';
}

/**
 * Lets an administrator through if the comment isn't reported, or if `canDecideAbout` allows them
 * to decide. Other members are always refused.
 */
function refuseUnlessDecider(session: Session, comment: NewsfeedComment): void {
  // Another administrator may have decided a moment ago.
  const canDecide = !isReported(comment) || canDecideAbout(session.world, feedReaderOf(session), comment);
  refuseUnless(
    session.isAdministrator && canDecide,
    'Only another administrator can decide about this comment',
  );
}

function createComment({ world, userId }: Session, text: string, postItemId: number): NewsfeedComment {
  return {
    commentId: world.nextId('newsfeedComment'),
    userAccountId: userId,
    creatorId: userId,
    comment: text.slice(0, MAX_COMMENT_LENGTH),
    timestamp: Date.now(),
    postItemId,
    replies: [],
    flaggedAdvertisement: '',
    flaggedInappropriate: '',
    deletorDate: '',
  };
}

/**
 * Adds a comment to a post or to one of its items. If the comment is a reply, `answeredId` is the id of the comment
 * that it answers.
 */
function addPublicComment(
  comment: NewsfeedComment,
  postOrItem: { comments?: NewsfeedComment[] },
  answeredId: UntrustedId,
  session: Session,
): void {
  // Stores the new list on the post or item, because otherwise the comment would be pushed to a
  // list that nobody keeps.
  postOrItem.comments ??= [];
  const { comments } = postOrItem;
  if (isMissingId(answeredId)) {
    comments.push(comment);
    return;
  }

  // Searches only the top level, so a reply can't be answered itself and threads stay one level
  // deep.
  const answeredComment = comments.find(({ commentId }) => matchesId(answeredId, commentId));
  // Nobody can reply to a hidden comment, because the reply would be hidden, too.
  const canReply = !!answeredComment && isVisible(answeredComment, session);
  refuseUnless(canReply, 'This comment no longer exists');
  answeredComment.replies = [...(answeredComment.replies ?? []), comment];
}

function isVisible(comment: NewsfeedComment, { world, member }: Session): boolean {
  return !comment.deletorDate && (!isReported(comment) || canDecideAbout(world, member, comment));
}

/** Creates a handler that changes a comment, and sends the changed post to everybody who can read the comment. */
function createModerationHandler(
  method: ModerationMethod,
  changeComment: (comment: NewsfeedComment, session: Session) => void,
) {
  return (request: ModerationRequest, session: Session) => {
    const entry = post(session, request.newsfeedPostId, 'report');
    const isRequested = ({ commentId }: NewsfeedComment) => matchesId(request.commentId, commentId);
    const readableDiscussions = entry.discussions?.filter((candidate) =>
      canReadDiscussion(session.world, feedReaderOf(session), candidate),
    );
    // Only readable discussions are searched. A comment in any other discussion is refused as if
    // it didn't exist, which doesn't reveal it.
    const discussion = readableDiscussions?.find(({ comments }) => comments.some(isRequested));
    const comments = discussion?.comments ?? allComments(entry.post);
    const comment = comments.find(isRequested);
    refuseUnless(comment, 'This comment no longer exists');
    // A refusal in here ends the request before the post is marked as edited or pushed. The change
    // must also come first because the push and the choice of administrators depend on the new
    // state.
    changeComment(comment, session);
    entry.edited = Date.now();
    pushModeratedPost(method, entry, discussion, session);
    // The "unFlag" methods start with "un", so this is true only for the two methods that report a
    // comment.
    const isNewComplaint = method.startsWith('flag');
    if (isNewComplaint) {
      notifyAdministrators(session, entry, comment, discussion);
    } else if (!isReported(comment)) {
      // Runs only when no complaint is left, so withdrawing one of two complaints keeps the
      // notifications. It removes them from the lists of all people.
      notificationsOf(session.world).removeCommentNotifications(
        ({ commentId }) => commentId === comment.commentId,
      );
    }
    return {};
  };
}

function pushModeratedPost(
  method: ModerationMethod,
  entry: FeedEntry,
  discussion: Discussion | undefined,
  { world, club }: Session,
): void {
  // The post is built separately for each reader, because `postFor` depends on who is reading.
  for (const reader of world.members(club)) {
    const canRead = !discussion || reader.isAdministrator || canReadDiscussion(world, reader, discussion);
    if (canRead && !reader.waiting) {
      const newsfeedPost = postFor(world, reader, entry);
      world.push(method, club, { interactionData: { newsfeedPost } }, [reader.userAccountId]);
    }
  }
}

/** Notifies the administrators who decide about a reported comment. */
function notifyAdministrators(
  { world, club, userId }: Session,
  { post: { newsfeedPostId } }: FeedEntry,
  reportedComment: NewsfeedComment,
  discussion?: Discussion,
): void {
  const { commentId, creatorId } = reportedComment;
  const comment = { newsfeedPostId, commentId, discussionId: discussion?.discussionId };
  const content = { contentType: 'NewsfeedComment', comment };
  const administrators = world
    .members(club)
    .filter((member) => !member.waiting && canDecideAbout(world, member, reportedComment));
  for (const { userAccountId } of administrators) {
    // Skips the person who reported the comment and its author. If administrators 3, 5 and 8 may
    // decide, and 5 reports a comment by 8, only 3 is notified.
    const isInvolved = userAccountId === userId || userAccountId === creatorId;
    if (!isInvolved) {
      notificationsOf(world).add(userAccountId, club, 'reported', [userId], Date.now(), content);
    }
  }
}

/**
 * Lists each comment followed by its replies, so that replies can be moderated, too.
 */
const allComments = (storedPost: FeedEntry['post']): NewsfeedComment[] =>
  commentsOf(storedPost).flatMap((comment) => [comment, ...(comment.replies ?? [])]);

/** Deletes the reported comments below a post if the signed-in person decides about them, and deletes the post. */
export function deleteReportedComments(
  { world, member }: Session,
  { post: storedPost, discussions = [] }: FeedEntry,
): void {
  // Includes discussions that the signed-in person may not be able to read; `canDecideAbout` alone
  // selects the comments.
  const comments = [...allComments(storedPost), ...discussions.flatMap((discussion) => discussion.comments)];
  for (const comment of comments.filter((candidate) => canDecideAbout(world, member, candidate))) {
    comment.deletorDate = String(Date.now());
  }
}
