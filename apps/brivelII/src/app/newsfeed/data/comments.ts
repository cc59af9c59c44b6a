import type { NewsfeedComment, NewsfeedPost } from '@common/wire/newsfeed';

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
  const add = (list: readonly NewsfeedComment[] = []) => {
    if (commentId < 1) return [...list, comment];
    return list.map((known) =>
      known.commentId === commentId ? { ...known, replies: [...(known.replies ?? []), comment] } : known,
    );
  };
  if (postItemId < 1) return { ...post, comments: add(post.comments) };
  const postItems = post.postItems.map((item) =>
    item.postItemId === postItemId ? { ...item, comments: add(item.comments) } : item,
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
  const postItems = post.postItems.map((item) => ({ ...item, comments: change(item.comments) }));
  return { changed: { ...post, comments: change(post.comments), postItems }, before };
}
