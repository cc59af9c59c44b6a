import type { Discussion, NewsfeedComment, NewsfeedMethods, NewsfeedPost } from '@common/wire/newsfeed';

export type Change = Partial<NewsfeedComment>;

/** Deleted ones are gone for everybody; flagged ones are only for administrators. */
export function seenComments(
  comments: readonly NewsfeedComment[] = [],
  isAdministrator: boolean,
): NewsfeedComment[] {
  return comments.filter(
    ({ deletorDate, flaggedAdvertisement, flaggedInappropriate }) =>
      !deletorDate && (isAdministrator || (!flaggedAdvertisement && !flaggedInappropriate)),
  );
}

/** With the answers to them. */
export function countComments(comments: readonly NewsfeedComment[] | undefined, isAdministrator: boolean) {
  return seenComments(comments, isAdministrator).reduce(
    (sum, { replies }) => sum + 1 + seenComments(replies, isAdministrator).length,
    0,
  );
}

/** The post with a new comment at the end of its list: that of an item or of the post, or below what it answers. */
export function withComment(
  post: NewsfeedPost,
  comment: NewsfeedComment,
  { postItemId, commentId }: Pick<NewsfeedComment, 'postItemId' | 'commentId'>,
): NewsfeedPost {
  // The feed may have brought it already.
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

/** The post with what was said just now, where the server put it. */
export function withAnswer(
  post: NewsfeedPost,
  { comment, discussion }: NewsfeedMethods['postComment']['reply'],
  about: Pick<NewsfeedComment, 'postItemId' | 'commentId'>,
): NewsfeedPost {
  if (!discussion) return withComment(post, comment, about);
  const put = (list: readonly Discussion[] = []) => [
    ...list.filter(({ discussionId }) => discussionId !== discussion.discussionId),
    discussion,
  ];
  if (about.postItemId < 1) return { ...post, discussions: put(post.discussions) };
  const postItems = post.postItems.map((item) =>
    item.postItemId === about.postItemId ? { ...item, discussions: put(item.discussions) } : item,
  );
  return { ...post, postItems };
}

/** Changes one comment or answer, wherever it stands. `before` says what the changed fields were. */
export function changeComment(
  post: NewsfeedPost,
  commentId: number,
  fields: Change,
): { changed: NewsfeedPost; before: Change } {
  let before: Change = {};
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
