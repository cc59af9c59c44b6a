import type { NewsfeedPost, PostItem, UserReaction } from '@common/wire/newsfeed';

/** So many posts stay on the device. */
export const KEPT = 50;

export const isSocial = ({ isFBFeed, isInstaFeed, isTweet }: NewsfeedPost) =>
  !!(isFBFeed || isInstaFeed || isTweet);

/** A member wrote it, and the server knows it by its id. */
export const isMembersPost = (post: NewsfeedPost) => !post.brivelPost && !isSocial(post);

/** The last one to which the feed goes back without a gap. */
export const oldestOf = (posts: readonly NewsfeedPost[]) =>
  posts.filter((post) => isMembersPost(post) && !post.isApart).at(-1);

/** How a post opens on a wide window: its pictures beside what is said about it, or a text above that. */
export function besideComments({ postItems, eventFixtureId }: NewsfeedPost): { cssClass: string } {
  const hasMedia = postItems.some(
    ({ sketchData, customPracticeId, clubMedia, clubMediaId, remoteImage }) =>
      sketchData ?? clubMedia ?? (exists(customPracticeId) || exists(clubMediaId) || !!remoteImage),
  );
  return { cssClass: `newsfeedCommentsMod${hasMedia || exists(eventFixtureId) ? '' : ' noAttachments'}` };
}

/** A collection of photos has a text of its own, else it is that of its first item. */
export const textOf = ({ mainMessage, multiPostCaption, postItems }: NewsfeedPost): string =>
  mainMessage || multiPostCaption || postItems[0]?.caption || '';

/** None is -1, 0 or nothing at all. */
export const exists = (id: number | undefined): id is number => (id ?? 0) > 0;

export const newestFirst = (posts: readonly NewsfeedPost[]) =>
  [...posts].sort((one, other) => other.posted - one.posted || one.newsfeedPostId - other.newsfeedPostId);

/** Puts new posts in the place of those with the same id, and reactions in the place of the same member's. */
export function mergePosts(
  stored: readonly NewsfeedPost[],
  incoming: readonly NewsfeedPost[],
  reactions: readonly UserReaction[] = [],
): { merged: NewsfeedPost[]; changed: NewsfeedPost[] } {
  const known = new Map(stored.map((post) => [post.newsfeedPostId, post]));
  const changed = new Map(
    incoming.map((post) => [post.newsfeedPostId, withKept(post, known.get(post.newsfeedPostId))]),
  );
  for (const id of new Set(reactions.map(({ newsfeedPostId }) => newsfeedPostId))) {
    const post = changed.get(id) ?? known.get(id);
    const own = reactions.filter(({ newsfeedPostId }) => newsfeedPostId === id);
    if (post) {
      changed.set(id, withReactions(post, own));
    }
  }
  const merged = newestFirst([...new Map([...known, ...changed]).values()]);
  return { merged, changed: [...changed.values()] };
}

/** What the server leaves out of a post stays as the device has it. */
function withKept(post: NewsfeedPost, twin: NewsfeedPost | undefined): NewsfeedPost {
  if (!twin) return post;
  const twins = new Map(twin.postItems.map((item) => [item.postItemId, item]));
  return {
    ...post,
    userReactions: post.userReactions ?? twin.userReactions,
    // What goes to everybody has none.
    discussions: post.discussions ?? twin.discussions,
    calculatedHeight: twin.calculatedHeight,
    isApart: post.isApart ?? twin.isApart,
    postItems: post.postItems.map((item) => {
      const known = item.postItemId ? twins.get(item.postItemId) : undefined;
      if (!known) return item;
      const sketchData = item.customPracticeId === known.customPracticeId ? known.sketchData : undefined;
      return { sketchData, userReactions: known.userReactions, discussions: known.discussions, ...item };
    }),
  };
}

function withReactions(post: NewsfeedPost, incoming: UserReaction[]): NewsfeedPost {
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
      exists(item.postItemId) ? { ...item, userReactions: to(item.postItemId, item.userReactions) } : item,
    ),
  };
}

export interface Cards {
  /** Since when there is the club. */
  clubSince: number;
  /** What members wrote is known. */
  greets: boolean;
  hasProducts: boolean;
  hasReels: boolean;
}

/** Adds the cards that the app makes itself: an introduction to a short feed, products third, reels fifth. */
export function withCards(
  posts: readonly NewsfeedPost[],
  { clubSince, greets, hasProducts, hasReels }: Cards,
) {
  let feed = newestFirst(posts);
  if (greets && feed.length < 4) {
    feed.push(card(1234, clubSince, { introSlider: true }));
  }
  const placeAfter = (count: number, longerThan: number, id: number, kind: Partial<NewsfeedPost>) => {
    const above = feed.length > longerThan ? feed[count - 1] : undefined;
    feed = newestFirst([...feed, card(id, above ? above.posted - 1 : clubSince, kind)]);
  };
  if (hasProducts) {
    placeAfter(2, 2, 4321, { productSlider: true });
  }
  if (hasReels) {
    placeAfter(4, 5, 54321, { brivelReels: true });
  }
  return feed;
}

const cardIds = new Set([1234, 4321, 54321]);

/** Earlier versions of the app stored their own cards. */
export const isMadeCard = ({ newsfeedPostId, brivelPost }: NewsfeedPost) =>
  brivelPost && cardIds.has(newsfeedPostId);

function card(newsfeedPostId: number, posted: number, kind: Partial<NewsfeedPost>): NewsfeedPost {
  return {
    ...emptyPost([{ caption: '', customPracticeId: -1, link: '', deleted: -1 }]),
    newsfeedPostId,
    posted,
    brivelPost: true,
    ...kind,
  };
}

/** A post of nobody, about nothing. */
export function emptyPost(postItems: PostItem[]): NewsfeedPost {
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
