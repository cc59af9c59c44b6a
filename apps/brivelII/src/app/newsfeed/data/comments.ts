import type { Discussion, NewsfeedComment, NewsfeedMethods, NewsfeedPost } from '@common/wire/newsfeed';

export type CommentChange = Partial<NewsfeedComment>;

/** The comments that the reader may see: no deleted ones, and flagged ones only for administrators. */
export function visibleComments(
  comments: readonly NewsfeedComment[] = [],
  isAdministrator: boolean,
): NewsfeedComment[] {
  return comments.filter(
    ({ deletorDate, flaggedAdvertisement, flaggedInappropriate }) =>
      !deletorDate && (isAdministrator || (!flaggedAdvertisement && !flaggedInappropriate)),
  );
}

/** Counts the comments and the replies to them. */
export function countComments(comments: readonly NewsfeedComment[] | undefined, isAdministrator: boolean) {
  return visibleComments(comments, isAdministrator).reduce(
    (sum, { replies }) => sum + 1 + visibleComments(replies, isAdministrator).length,
    0,
  );
}

/**
 * Returns the post with a new comment at the end of the right list: the post's, an item's, or the replies to a comment.
 */
export function addComment(
  post: NewsfeedPost,
  comment: NewsfeedComment,
  { postItemId, commentId }: Pick<NewsfeedComment, 'postItemId' | 'commentId'>,
): NewsfeedPost {
  // A refresh of the feed may already have added this comment, so remove it first.
  const behind = (list: readonly NewsfeedComment[] = []) => [
    ...list.filter((known) => known.commentId !== comment.commentId),
    comment,
  ];
  const add = (list: readonly NewsfeedComment[] = []) => {
    if (commentId < 1) return behind(list);
    return list.map((known) =>
      known.commentId === commentId ? { ...known, replies: behind(known.replies) } : known,
    );
  };
  if (postItemId < 1) return { ...post, comments: add(post.comments) };
  const postItems = post.postItems.map((item) =>
    item.postItemId === postItemId ? { ...item, comments: add(item.comments) } : item,
  );
  return { ...post, postItems };
}

/** Adds a comment that was just sent to the post. The server may have started a private discussion for it. */
export function addSentComment(
  post: NewsfeedPost,
  { comment, discussion }: NewsfeedMethods['postComment']['reply'],
  target: Pick<NewsfeedComment, 'postItemId' | 'commentId'>,
): NewsfeedPost {
  if (!discussion) return addComment(post, comment, target);
  const put = (list: readonly Discussion[] = []) => [
    ...list.filter(({ discussionId }) => discussionId !== discussion.discussionId),
    discussion,
  ];
  if (target.postItemId < 1) return { ...post, discussions: put(post.discussions) };
  const postItems = post.postItems.map((item) =>
    item.postItemId === target.postItemId ? { ...item, discussions: put(item.discussions) } : item,
  );
  return { ...post, postItems };
}

/** Changes one comment or reply of a post. `before` contains the previous values of the changed fields. */
export function changeComment(
  post: NewsfeedPost,
  commentId: number,
  fields: CommentChange,
): { changed: NewsfeedPost; before: CommentChange } {
  let before: CommentChange = {};
  const change = (list?: readonly NewsfeedComment[]): NewsfeedComment[] | undefined =>
    list?.map((comment) => {
      if (comment.commentId !== commentId) return { ...comment, replies: change(comment.replies) };
      const names = Object.keys(fields) as (keyof NewsfeedComment)[];
      before = Object.fromEntries(names.map((name) => [name, comment[name]]));
      return { ...comment, ...fields };
    });
  const all = <Place extends Pick<NewsfeedPost, 'comments' | 'discussions'>>(place: Place): Place => ({
    ...place,
    comments: change(place.comments),
    discussions: place.discussions?.map((one) => ({ ...one, comments: change(one.comments) ?? [] })),
  });
  return { changed: { ...all(post), postItems: post.postItems.map(all) }, before };
}
