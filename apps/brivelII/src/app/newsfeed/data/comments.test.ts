/*
 * Checks that comments are added in the right place, never twice, and counted according to their
 * flags. The tests share one small post and compare nested lists of ids instead of whole objects.
 */
import type { NewsfeedComment, NewsfeedPost } from '@common/wire/newsfeed';
import { expect, it } from 'vitest';
import { addComment, changeComment, countComments } from './comments';

const comment = (commentId: number, more: Partial<NewsfeedComment> = {}) =>
  ({
    commentId,
    comment: 'Well played',
    flaggedAdvertisement: '',
    flaggedInappropriate: '',
    replies: [],
    ...more,
  }) as NewsfeedComment;
const post = {
  comments: [comment(1, { replies: [comment(2)] })],
  postItems: [{ postItemId: 7, comments: [comment(3)] }, { postItemId: 8 }],
} as unknown as NewsfeedPost;
/**
 * Writes a comment with replies as a pair: comment 1 with reply 2 becomes `[1, [2]]`, and one
 * without replies is just its id. A missing list stays undefined.
 */
const ids = (list?: NewsfeedComment[]): unknown =>
  list?.map(({ commentId, replies = [] }) => (replies.length ? [commentId, ids(replies)] : commentId));

// Each row has the target, then the expected ids of the post itself, of item 7 and of item 8. Item
// 8 starts without a list, so the last row also covers creating one.
it.each([
  [{ postItemId: -1, commentId: -1 }, [[1, [2]], 9], [3], undefined],
  [{ postItemId: -1, commentId: 1 }, [[1, [2, 9]]], [3], undefined],
  [{ postItemId: 7, commentId: 3 }, [[1, [2]]], [[3, [9]]], undefined],
  [{ postItemId: 8, commentId: -1 }, [[1, [2]]], [3], [9]],
])('adds a comment on %o to the right list', (to, own, first, second) => {
  const { comments, postItems } = addComment(post, comment(9), to);
  expect([ids(comments), ids(postItems[0]?.comments), ids(postItems[1]?.comments)]).toEqual([
    own,
    first,
    second,
  ]);
});

it('shows a comment only once if the feed delivers it before the reply to the request', () => {
  const place = { postItemId: -1, commentId: 1 };
  const twice = addComment(addComment(post, comment(9), place), comment(9), place);
  expect(ids(twice.comments)).toEqual([[1, [2, 9]]]);
});

it('hides a flagged reply from everybody except administrators, until the flag is removed', () => {
  // `before` holds the empty flag from the fixture, so applying it again removes the flag and the
  // count returns from 1 to 2.
  const { changed, before } = changeComment(post, 2, { flaggedInappropriate: '5' });
  expect([countComments(changed.comments, false), countComments(changed.comments, true)]).toEqual([1, 2]);
  expect(countComments(changeComment(changed, 2, before).changed.comments, false)).toBe(2);
});
