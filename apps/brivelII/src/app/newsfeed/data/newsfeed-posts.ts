import type { NewsfeedPost, PostItem, UserReaction } from '@common/wire/newsfeed';

/** The number of posts that are stored on the device. */
export const MAX_STORED_POSTS = 50;

export const isSocialMediaPost = ({ isFBFeed, isInstaFeed, isTweet }: NewsfeedPost) =>
  !!(isFBFeed || isInstaFeed || isTweet);

/** True for posts that members wrote in the app. Only these exist on the server. */
export const isMembersPost = (post: NewsfeedPost) => !post.brivelPost && !isSocialMediaPost(post);

/** The oldest post up to which none is missing. Posts with `isApart` may be older, but were loaded on their own. */
export const lastPostBeforeGap = (posts: readonly NewsfeedPost[]) =>
  posts.filter((post) => isMembersPost(post) && !post.isApart).at(-1);

/** The CSS class for an open post on a wide screen: pictures are shown beside the comments, a mere text above them. */
export function wideScreenModalOptions({ postItems, eventFixtureId }: NewsfeedPost): { cssClass: string } {
  const hasMedia = postItems.some(
    ({ sketchData, customPracticeId, clubMedia, clubMediaId, remoteImage }) =>
      sketchData ?? clubMedia ?? (isValidId(customPracticeId) || isValidId(clubMediaId) || !!remoteImage),
  );
  return { cssClass: `newsfeedCommentsMod${hasMedia || isValidId(eventFixtureId) ? '' : ' noAttachments'}` };
}

/** The text of a post. An album has its own; other posts use the caption of their first item. */
export const postText = ({ mainMessage, multiPostCaption, postItems }: NewsfeedPost): string =>
  mainMessage || multiPostCaption || postItems[0]?.caption || '';

/** The server sends -1, 0 or nothing if there is no id. */
export const isValidId = (id: number | undefined): id is number => (id ?? 0) > 0;

export const sortNewestFirst = (posts: readonly NewsfeedPost[]) =>
  [...posts].sort((one, other) => other.posted - one.posted || one.newsfeedPostId - other.newsfeedPostId);

/**
 * Merges new posts and reactions into the stored ones. A post replaces the one with the same id, and a reaction
 * replaces the member's previous one.
 */
export function mergePosts(
  stored: readonly NewsfeedPost[],
  incoming: readonly NewsfeedPost[],
  reactions: readonly UserReaction[] = [],
): { merged: NewsfeedPost[]; changed: NewsfeedPost[] } {
  const known = new Map(stored.map((post) => [post.newsfeedPostId, post]));
  const changed = new Map(
    incoming.map((post) => [post.newsfeedPostId, restoreOmittedFields(post, known.get(post.newsfeedPostId))]),
  );
  for (const id of new Set(reactions.map(({ newsfeedPostId }) => newsfeedPostId))) {
    const post = changed.get(id) ?? known.get(id);
    const own = reactions.filter(({ newsfeedPostId }) => newsfeedPostId === id);
    if (post) {
      changed.set(id, addReactions(post, own));
    }
  }
  const merged = sortNewestFirst([...new Map([...known, ...changed]).values()]);
  return { merged, changed: [...changed.values()] };
}

/** Adds the fields that the server has left out of a post. They come from the copy on the device. */
function restoreOmittedFields(post: NewsfeedPost, storedPost: NewsfeedPost | undefined): NewsfeedPost {
  if (!storedPost) return post;
  const twins = new Map(storedPost.postItems.map((item) => [item.postItemId, item]));
  return {
    ...post,
    userReactions: post.userReactions ?? storedPost.userReactions,
    // A post that the server sends to everybody doesn't contain private discussions.
    discussions: post.discussions ?? storedPost.discussions,
    calculatedHeight: storedPost.calculatedHeight,
    isApart: post.isApart ?? storedPost.isApart,
    postItems: post.postItems.map((item) => {
      const known = item.postItemId ? twins.get(item.postItemId) : undefined;
      if (!known) return item;
      const sketchData = item.customPracticeId === known.customPracticeId ? known.sketchData : undefined;
      return { sketchData, userReactions: known.userReactions, discussions: known.discussions, ...item };
    }),
  };
}

function addReactions(post: NewsfeedPost, incoming: UserReaction[]): NewsfeedPost {
  const to = (postItemId: number, kept: UserReaction[] = []) => {
    const latest = new Map(
      incoming
        .filter((reaction) => reaction.postItemId === postItemId)
        .map((reaction) => [reaction.userAccountId, reaction]),
    );
    return latest.size
      ? [...latest.values(), ...kept.filter(({ userAccountId }) => !latest.has(userAccountId))]
      : kept;
  };
  return {
    ...post,
    userReactions: to(-1, post.userReactions),
    postItems: post.postItems.map((item) =>
      isValidId(item.postItemId) ? { ...item, userReactions: to(item.postItemId, item.userReactions) } : item,
    ),
  };
}

export interface AppCardConditions {
  /** When the club was created. */
  clubSince: number;
  /** True if the introduction may be shown, because the members' posts are loaded. */
  canShowIntroduction: boolean;
  hasProducts: boolean;
  hasReels: boolean;
}

/**
 * Inserts the app's own cards: an introduction if there are few posts, the club's products in third place, and reels in
 * fifth.
 */
export function insertAppCards(
  posts: readonly NewsfeedPost[],
  { clubSince, canShowIntroduction, hasProducts, hasReels }: AppCardConditions,
) {
  let feed = sortNewestFirst(posts);
  if (canShowIntroduction && feed.length < 4) {
    feed.push(createAppCard(1234, clubSince, { introSlider: true }));
  }
  const placeAfter = (count: number, longerThan: number, id: number, kind: Partial<NewsfeedPost>) => {
    const above = feed.length > longerThan ? feed[count - 1] : undefined;
    feed = sortNewestFirst([...feed, createAppCard(id, above ? above.posted - 1 : clubSince, kind)]);
  };
  if (hasProducts) {
    placeAfter(2, 2, 4321, { productSlider: true });
  }
  if (hasReels) {
    placeAfter(4, 5, 54321, { brivelReels: true });
  }
  return feed;
}

const appCardIds = new Set([1234, 4321, 54321]);

/** True for the app's own cards. Earlier versions of the app also stored them on the device. */
export const isAppCard = ({ newsfeedPostId, brivelPost }: NewsfeedPost) =>
  brivelPost && appCardIds.has(newsfeedPostId);

function createAppCard(newsfeedPostId: number, posted: number, kind: Partial<NewsfeedPost>): NewsfeedPost {
  return {
    ...createEmptyPost([{ caption: '', customPracticeId: -1, link: '', deleted: -1 }]),
    newsfeedPostId,
    posted,
    brivelPost: true,
    ...kind,
  };
}

/** A post without an author or content. */
export function createEmptyPost(postItems: PostItem[]): NewsfeedPost {
  return {
    newsfeedPostId: -1,
    posted: -1,
    deleted: -1,
    posterId: -1,
    userAccountId: -1,
    addressBookId: -1,
    contactLabelId: -1,
    eventFixtureId: -1,
    brivelPost: false,
    multiPostCaption: '',
    postItems,
  };
}
