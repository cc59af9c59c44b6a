import type { NewsfeedPost, PostItem, UserReaction } from '@common/wire/newsfeed';

/** The number of posts that are stored on the device. */
export const MAX_STORED_POSTS = 50;

export const isSocialMediaPost = ({ isFBFeed, isInstaFeed, isTweet }: NewsfeedPost) =>
  !!(isFBFeed || isInstaFeed || isTweet);

/** True for posts that members wrote in the app. Only these exist on the server. */
export const isMembersPost = (post: NewsfeedPost) => !post.brivelPost && !isSocialMediaPost(post);

/**
 * The oldest post of the feed. Posts with `isApart` may be older, but don't count, because the posts between them and
 * the feed aren't loaded yet.
 */
export const lastPostBeforeGap = (posts: readonly NewsfeedPost[]) =>
  posts.filter((post) => isMembersPost(post) && !post.isApart).at(-1);

/** The CSS class for an open post on a wide screen: pictures are shown beside the comments, a mere text above them. */
export function wideScreenModalOptions({ postItems, eventFixtureId }: NewsfeedPost): { cssClass: string } {
  const hasAttachment = isValidId(eventFixtureId) || postItems.some(hasMedia);
  return { cssClass: hasAttachment ? 'newsfeedCommentsMod' : 'newsfeedCommentsMod noAttachments' };
}

function hasMedia({ sketchData, customPracticeId, clubMedia, clubMediaId, remoteImage }: PostItem): boolean {
  const isUploaded = !!sketchData || isValidId(customPracticeId);
  const isFromLibrary = !!clubMedia || isValidId(clubMediaId);
  return isUploaded || isFromLibrary || !!remoteImage;
}

/** The text of a post. An album has its own; other posts use the caption of their first item. */
export const postText = ({ mainMessage, multiPostCaption, postItems }: NewsfeedPost): string =>
  mainMessage || multiPostCaption || postItems[0]?.caption || '';

/** The server sends -1, 0 or nothing if there is no id. */
export const isValidId = (id: number | undefined): id is number => (id ?? 0) > 0;

export const sortNewestFirst = (posts: readonly NewsfeedPost[]) =>
  [...posts].sort((a, b) => b.posted - a.posted || a.newsfeedPostId - b.newsfeedPostId);

/**
 * Merges new posts and reactions into the stored ones. A post replaces the one with the same id, and a reaction
 * replaces the member's previous one.
 */
export function mergePosts(
  storedPosts: readonly NewsfeedPost[],
  newPosts: readonly NewsfeedPost[],
  newReactions: readonly UserReaction[] = [],
): { merged: NewsfeedPost[]; changed: NewsfeedPost[] } {
  const storedById = new Map(storedPosts.map((post) => [post.newsfeedPostId, post]));
  const changedById = new Map<number, NewsfeedPost>();
  for (const post of newPosts) {
    const id = post.newsfeedPostId;
    changedById.set(id, restoreOmittedFields(post, storedById.get(id)));
  }
  const reactedPostIds = new Set(newReactions.map(({ newsfeedPostId }) => newsfeedPostId));
  for (const id of reactedPostIds) {
    const post = changedById.get(id) ?? storedById.get(id);
    if (post) {
      const reactionsToPost = newReactions.filter(({ newsfeedPostId }) => newsfeedPostId === id);
      changedById.set(id, addReactions(post, reactionsToPost));
    }
  }
  const mergedById = new Map([...storedById, ...changedById]);
  return { merged: sortNewestFirst([...mergedById.values()]), changed: [...changedById.values()] };
}

/** Adds the fields that the server has left out of a post. They come from the copy on the device. */
function restoreOmittedFields(post: NewsfeedPost, storedPost: NewsfeedPost | undefined): NewsfeedPost {
  if (!storedPost) return post;

  return {
    ...post,
    userReactions: post.userReactions ?? storedPost.userReactions,
    // A post that the server sends to everybody doesn't contain private discussions.
    discussions: post.discussions ?? storedPost.discussions,
    calculatedHeight: storedPost.calculatedHeight,
    isApart: post.isApart ?? storedPost.isApart,
    postItems: post.postItems.map((item) => restoreOmittedItemFields(item, storedPost.postItems)),
  };
}

function restoreOmittedItemFields(item: PostItem, storedItems: readonly PostItem[]): PostItem {
  const storedItem = storedItems.find(({ postItemId }) => postItemId && postItemId === item.postItemId);
  if (!storedItem) return item;

  const hasSameMedia = item.customPracticeId === storedItem.customPracticeId;
  const storedFields = {
    sketchData: hasSameMedia ? storedItem.sketchData : undefined,
    userReactions: storedItem.userReactions,
    discussions: storedItem.discussions,
  };
  return { ...storedFields, ...item };
}

/** Adds reactions to the post and to its items. */
function addReactions(post: NewsfeedPost, newReactions: UserReaction[]): NewsfeedPost {
  const reactionsToItem = (id: number) => newReactions.filter(({ postItemId }) => postItemId === id);
  const reactionsToPost = reactionsToItem(-1);
  return {
    ...post,
    userReactions: replaceReactions(post.userReactions, reactionsToPost),
    postItems: post.postItems.map((item) => {
      if (!isValidId(item.postItemId)) return item;
      return {
        ...item,
        userReactions: replaceReactions(item.userReactions, reactionsToItem(item.postItemId)),
      };
    }),
  };
}

/** Adds new reactions to a list. Each member has only one reaction, so a new one replaces the previous one. */
function replaceReactions(
  previousReactions: UserReaction[] = [],
  newReactions: UserReaction[],
): UserReaction[] {
  if (!newReactions.length) return previousReactions;

  const newByMember = new Map(newReactions.map((reaction) => [reaction.userAccountId, reaction]));
  const reactionsOfOthers = previousReactions.filter(({ userAccountId }) => !newByMember.has(userAccountId));
  return [...newByMember.values(), ...reactionsOfOthers];
}

// The app's own cards

const INTRODUCTION_CARD_ID = 1234;
const PRODUCTS_CARD_ID = 4321;
const REELS_CARD_ID = 54321;
/** A feed with at least this number of posts needs no introduction. */
const LONG_ENOUGH_FEED = 4;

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
): NewsfeedPost[] {
  // The feed is sorted by time, so a card gets a time just before that of the post above. Without one, it comes last.
  const timeBelow = (post: NewsfeedPost | undefined) => (post ? post.posted - 1 : clubSince);

  let feed = sortNewestFirst(posts);
  if (canShowIntroduction && feed.length < LONG_ENOUGH_FEED) {
    feed.push(createAppCard(INTRODUCTION_CARD_ID, clubSince, { introSlider: true }));
  }
  if (hasProducts) {
    const secondPost = feed.length > 2 ? feed[1] : undefined;
    const card = createAppCard(PRODUCTS_CARD_ID, timeBelow(secondPost), { productSlider: true });
    feed = sortNewestFirst([...feed, card]);
  }
  if (hasReels) {
    const fourthPost = feed.length > 5 ? feed[3] : undefined;
    const card = createAppCard(REELS_CARD_ID, timeBelow(fourthPost), { brivelReels: true });
    feed = sortNewestFirst([...feed, card]);
  }
  return feed;
}

/** True for the app's own cards. Earlier versions of the app also stored them on the device. */
export const isAppCard = ({ newsfeedPostId, brivelPost }: NewsfeedPost) =>
  brivelPost && [INTRODUCTION_CARD_ID, PRODUCTS_CARD_ID, REELS_CARD_ID].includes(newsfeedPostId);

/** Creates a card. `content` says what it shows, such as the club's products. */
function createAppCard(
  newsfeedPostId: number,
  posted: number,
  content: Pick<NewsfeedPost, 'introSlider' | 'productSlider' | 'brivelReels'>,
): NewsfeedPost {
  const emptyItem = { caption: '', customPracticeId: -1, link: '', deleted: -1 };
  return { ...createEmptyPost([emptyItem]), newsfeedPostId, posted, brivelPost: true, ...content };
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
