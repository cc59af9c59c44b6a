import type { NewsfeedComment, NewsfeedMethods, NewsfeedPost } from '@common/wire/newsfeed';

export type CommentChange = Partial<NewsfeedComment>;

/** What a comment is about: an item of the post, and the comment that it replies to. The ids are -1 if there is none. */
type CommentTarget = Pick<NewsfeedComment, 'postItemId' | 'commentId'>;

/** The comments and private discussions of a post, or of one of its items. */
type CommentLists = Pick<NewsfeedPost, 'comments' | 'discussions'>;

/**
 * The comments that the reader may see: no deleted ones, none by people whom the reader has blocked, and flagged ones
 * only for administrators. The server leaves out the text for those who don’t decide about it.
 */
export function visibleComments(
  comments: readonly NewsfeedComment[] = [],
  isAdministrator: boolean,
  blockedIds: readonly number[] = [],
): NewsfeedComment[] {
  return comments.filter((comment) => {
    const isFlagged = !!comment.flaggedAdvertisement || !!comment.flaggedInappropriate;
    const isHidden = isFlagged
      ? !isAdministrator || !comment.comment
      : blockedIds.includes(comment.userAccountId);
    return !comment.deletorDate && !isHidden;
  });
}

/** Counts the comments and the replies to them. */
export function countComments(
  comments: readonly NewsfeedComment[] | undefined,
  isAdministrator: boolean,
  blockedIds?: readonly number[],
) {
  const shownComments = visibleComments(comments, isAdministrator, blockedIds);
  const shownReplies = shownComments.flatMap(({ replies }) =>
    visibleComments(replies, isAdministrator, blockedIds),
  );
  return shownComments.length + shownReplies.length;
}

/** Returns the post with a new comment at the end of the list to which it belongs. */
export function addComment(
  post: NewsfeedPost,
  newComment: NewsfeedComment,
  { postItemId, commentId }: CommentTarget,
): NewsfeedPost {
  const isReply = commentId > 0;
  return changeCommentLists(post, postItemId, ({ comments = [] }) => {
    if (!isReply) return { comments: appendOnce(comments, newComment) };

    const withReply = comments.map((comment) =>
      comment.commentId === commentId
        ? { ...comment, replies: appendOnce(comment.replies, newComment) }
        : comment,
    );
    return { comments: withReply };
  });
}

/** A refresh of the feed may already have added the comment. Then it is replaced, so that it isn't shown twice. */
function appendOnce(comments: NewsfeedComment[] = [], newComment: NewsfeedComment): NewsfeedComment[] {
  const otherComments = comments.filter(({ commentId }) => commentId !== newComment.commentId);
  return [...otherComments, newComment];
}

/** Adds a comment that was just sent to the post. The server may have started a private discussion for it. */
export function addSentComment(
  post: NewsfeedPost,
  { comment, discussion }: NewsfeedMethods['postComment']['reply'],
  target: CommentTarget,
): NewsfeedPost {
  if (!discussion) return addComment(post, comment, target);

  return changeCommentLists(post, target.postItemId, ({ discussions = [] }) => {
    const otherDiscussions = discussions.filter(
      ({ discussionId }) => discussionId !== discussion.discussionId,
    );
    return { discussions: [...otherDiscussions, discussion] };
  });
}

/** Changes the comments or discussions of an item. If the id is -1, it changes those of the post itself. */
function changeCommentLists(
  post: NewsfeedPost,
  postItemId: number,
  change: (lists: CommentLists) => CommentLists,
): NewsfeedPost {
  if (postItemId < 1) return { ...post, ...change(post) };

  const postItems = post.postItems.map((item) =>
    item.postItemId === postItemId ? { ...item, ...change(item) } : item,
  );
  return { ...post, postItems };
}

/** Changes one comment or reply of a post. `before` contains the previous values of the changed fields. */
export function changeComment(
  post: NewsfeedPost,
  commentId: number,
  newFields: CommentChange,
): { changed: NewsfeedPost; before: CommentChange } {
  const comments = [post, ...post.postItems].flatMap(allComments);
  const comment = comments.find((candidate) => candidate.commentId === commentId);
  if (!comment) return { changed: post, before: {} };

  const fieldNames = Object.keys(newFields) as (keyof NewsfeedComment)[];
  const previousFields = fieldNames.map((name) => [name, comment[name]]);
  const changed = {
    ...replaceComment(post, commentId, newFields),
    postItems: post.postItems.map((item) => replaceComment(item, commentId, newFields)),
  };
  return { changed, before: Object.fromEntries(previousFields) };
}

function allComments({ comments = [], discussions = [] }: CommentLists): NewsfeedComment[] {
  const inDiscussions = discussions.flatMap((discussion) => discussion.comments);
  return [...comments, ...inDiscussions].flatMap((comment) => [comment, ...(comment.replies ?? [])]);
}

function replaceComment<Lists extends CommentLists>(
  lists: Lists,
  commentId: number,
  newFields: CommentChange,
): Lists {
  const changeIfFound = (comment: NewsfeedComment): NewsfeedComment =>
    comment.commentId === commentId
      ? { ...comment, ...newFields }
      : { ...comment, replies: comment.replies?.map(changeIfFound) };
  return {
    ...lists,
    comments: lists.comments?.map(changeIfFound),
    discussions: lists.discussions?.map((discussion) => ({
      ...discussion,
      comments: discussion.comments.map(changeIfFound),
    })),
  };
}
