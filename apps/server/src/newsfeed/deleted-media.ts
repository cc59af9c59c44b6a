import type { Session } from '../handlers';
import { feedOf, postFor } from './feed';

/** Removes deleted pictures and videos from posts. If a post had no other content, it is deleted, too. */
export function removeMediaFromPosts(
  { world, club, clubRecord }: Session,
  deletedMediaIds: ReadonlySet<number>,
): void {
  for (const entry of feedOf(world).values()) {
    const { post } = entry;
    const [first] = post.postItems;
    const left = post.postItems.filter(({ clubMediaId = -1 }) => !deletedMediaIds.has(clubMediaId));
    const isSame = left.length === post.postItems.length;
    if (!first || isSame || post.deleted > 0 || post.addressBookId !== clubRecord.addressBookId) continue;
    // The caption of the first item is the text of the whole post.
    const text = post.multiPostCaption || first.caption;
    const isEmpty = !left.length && !text.trim() && !post.linkData && post.eventFixtureId < 1;
    if (isEmpty) {
      post.deleted = Date.now();
    }
    if (left[0] !== first) {
      post.multiPostCaption = text;
    }
    post.postItems = left.length ? left : [{ ...first, clubMediaId: -1, clubMedia: undefined }];
    entry.edited = Date.now();
    if (post.posted < 0) continue;
    for (const reader of world.members(club)) {
      if (reader.waiting) continue;
      const news = { newsfeedPost: postFor(reader, entry) };
      world.push(isEmpty ? 'deleteNewsfeedPost' : 'savePostItem', club, news, [reader.userAccountId]);
    }
  }
}
