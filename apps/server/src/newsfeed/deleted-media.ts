import type { NewsfeedComment } from '@common/wire/newsfeed';
import type { Session } from '../handlers';
import { commentsOf, type FeedEntry, feedOf, isReported, postFor } from './feed';

/** Removes deleted pictures and videos from posts. If a post had no other content, it is deleted, too. */
export function removeMediaFromPosts(session: Session, deletedMediaIds: ReadonlySet<number>): void {
  const { world, clubRecord } = session;
  for (const entry of feedOf(world).values()) {
    const { addressBookId, deleted, posted, postItems } = entry.post;
    const isExistingPostOfClub = addressBookId === clubRecord.addressBookId && deleted <= 0;
    const hasDeletedMedia = postItems.some(({ clubMediaId = -1 }) => deletedMediaIds.has(clubMediaId));
    if (!isExistingPostOfClub || !hasDeletedMedia) continue;

    removeItems(entry.post, deletedMediaIds);
    entry.edited = Date.now();
    const isPublished = posted >= 0;
    if (isPublished) {
      pushChangedPost(session, entry);
    }
  }
}

function removeItems(post: FeedEntry['post'], deletedMediaIds: ReadonlySet<number>): void {
  const [firstItem] = post.postItems;
  if (!firstItem) return;

  const remainingItems = post.postItems.filter(({ clubMediaId = -1 }) => !deletedMediaIds.has(clubMediaId));
  // The caption of the first item is the text of the whole post.
  const text = post.multiPostCaption || firstItem.caption;
  const hasOtherContent = !!text.trim() || !!post.linkData || post.eventFixtureId > 0;
  if (!remainingItems.length && !hasOtherContent) {
    post.deleted = Date.now();
  }
  const isFirstItemRemoved = remainingItems[0] !== firstItem;
  if (isFirstItemRemoved) {
    post.multiPostCaption = text;
  }
  const itemWithoutMedia = { ...firstItem, clubMediaId: -1, clubMedia: undefined };
  const previousComments = commentsOf(post);
  post.postItems = remainingItems.length ? remainingItems : [itemWithoutMedia];
  // The administrators still have to decide about reported comments on a deleted picture.
  const lostComments = previousComments.filter((comment) => !commentsOf(post).includes(comment));
  post.comments = [...(post.comments ?? []), ...lostComments.filter(hasReport)];
}

const hasReport = ({ replies = [], ...comment }: NewsfeedComment): boolean =>
  [comment, ...replies].some(isReported);

/** Shows everybody what is left of a post. */
export function pushChangedPost({ world, club }: Session, entry: FeedEntry): void {
  const isDeleted = entry.post.deleted > 0;
  const readers = world.members(club).filter(({ waiting }) => !waiting);
  for (const reader of readers) {
    const newsfeedPost = postFor(world, reader, entry);
    const method = isDeleted ? 'deleteNewsfeedPost' : 'savePostItem';
    world.push(method, club, { newsfeedPost }, [reader.userAccountId]);
  }
}
