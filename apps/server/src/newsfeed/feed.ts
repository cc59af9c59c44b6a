import { websiteLanguage } from '@common/site-pages';
import type { ServerOnly } from '@common/visibility';
import type { Discussion, NewsfeedComment, NewsfeedPost, UserReaction } from '@common/wire/newsfeed';
import { areaState } from '../area-state';
import { chatsOf } from '../chats/state';
import type { Session } from '../handlers';
import { canReach, hasBlocked, hasBlockedAllOthers, type Participants } from '../protection/blocked-people';
import { relativeIdsOf } from '../protection/relatives';
import { defineRecordAccess } from '../record-access';
import type { Member, World } from '../world';
import { demoFeed } from './demo-feed';

export interface FeedEntry {
  post: ServerOnly<NewsfeedPost>;
  reactions: UserReaction[];
  /** Private discussions about the post. They are stored separately, because the post itself is sent to everybody. */
  discussions?: StoredDiscussion[];
  /** When the post, a comment or a reaction was last changed. */
  edited: number;
}

export type StoredDiscussion = Discussion & { postItemId: number };

/** The posts of all clubs, by id. Drafts are included. */
export const feedOf = areaState((world) => {
  const feed = new Map<number, FeedEntry>();
  for (const entry of demoFeed(world)) {
    feed.set(entry.post.newsfeedPostId, entry);
  }
  return feed;
});

/** The post as a member may read it. If it was deleted, it has no content any more. */
export function postFor(world: World, reader: Reader, entry: FeedEntry): NewsfeedPost {
  if (!isShownTo(world, reader, entry)) return { ...toSendablePost(entry.post), ...DELETED_POST_CONTENT };

  const post = entry.post.deleted > 0 ? remainsOfPost(world, reader, entry) : toSendablePost(entry.post);
  const itemIds = post.postItems.map(({ postItemId }) => postItemId);
  const visibleDiscussions = readableDiscussions(world, reader, entry);
  const discussionsAbout = (itemId: number) =>
    visibleDiscussions.flatMap(({ postItemId, ...discussion }) => {
      // A discussion stays with the post if its picture was deleted.
      const placeId = itemIds.includes(postItemId) ? postItemId : -1;
      return placeId === itemId ? [withReadableComments(world, reader, discussion)] : [];
    });
  const { comments, postItems } = hideComments(world, post, reader);
  return {
    ...post,
    comments,
    postItems: postItems.map((item) => ({ ...item, discussions: discussionsAbout(item.postItemId ?? 0) })),
    discussions: discussionsAbout(-1),
  };
}

function toSendablePost(storedPost: FeedEntry['post']): Omit<FeedEntry['post'], 'unseen'> {
  const { unseen: serverOnlyMark, ...post } = storedPost;
  void serverOnlyMark;
  return post;
}

const DELETED_POST_CONTENT = {
  contactLabelId: -1,
  eventFixtureId: -1,
  multiPostCaption: '',
  comments: [],
  postItems: [{ caption: '', customPracticeId: -1, link: '', deleted: -1 }],
  resourceTags: [],
  linkData: undefined,
};

/**
 * Whether a post still exists for a member. Some people can see what was written below a deleted one: the administrators
 * until they have decided about a reported comment, and guardians what others have written to their child. Otherwise,
 * nobody could check a complaint after the author has deleted the post.
 */
export function isShownTo(world: World, reader: Reader, entry: FeedEntry): boolean {
  if (entry.post.deleted <= 0) return true;

  const hasReport = commentsOf(entry.post).some((comment) => needsDecision(world, reader, comment));
  return hasReport || readableDiscussions(world, reader, entry).length > 0;
}

/** Whether a member has to decide about a comment, or about a reply to it. */
const needsDecision = (world: World, reader: Reader, comment: NewsfeedComment): boolean =>
  [comment, ...(comment.replies ?? [])].some((reported) => canDecideAbout(world, reader, reported));

/** The comments on a post and on its items, each with its replies. */
export const commentsOf = ({ comments = [], postItems }: Pick<NewsfeedPost, 'comments' | 'postItems'>) => [
  ...comments,
  ...postItems.flatMap((item) => item.comments ?? []),
];

const deletedTexts = { en: 'This has been deleted', es: 'Esto se ha eliminado' };

const deletedText = (world: World, { club }: Reader) => deletedTexts[websiteLanguage(world.clubs.get(club)!)];

/** A deleted post, with a text in place of its content, and with the comments about which the reader has to decide. */
function remainsOfPost(world: World, reader: Reader, entry: FeedEntry): Omit<FeedEntry['post'], 'unseen'> {
  const caption = deletedText(world, reader);
  return {
    ...toSendablePost(entry.post),
    ...DELETED_POST_CONTENT,
    deleted: -1,
    comments: commentsOf(entry.post).filter((comment) => needsDecision(world, reader, comment)),
    postItems: DELETED_POST_CONTENT.postItems.map((item) => ({ ...item, caption })),
  };
}

/**
 * Removes the comments of people whom the reader has blocked, and the texts of deleted and reported comments.
 * Only the administrators who decide about a reported comment can still read it.
 */
function hideComments(
  world: World,
  { comments, postItems }: Pick<NewsfeedPost, 'comments' | 'postItems'>,
  reader: Reader,
): Pick<NewsfeedPost, 'comments' | 'postItems'> {
  const isVisible = (comment: NewsfeedComment) =>
    !hasBlocked(world, reader.userAccountId, comment.creatorId) || canDecideAbout(world, reader, comment);
  const hideTexts = (list: NewsfeedComment[] = []): NewsfeedComment[] =>
    list.filter(isVisible).map((comment) => {
      const { deletorDate, replies } = comment;
      if (deletorDate && needsDecision(world, reader, comment)) {
        const marks = { deletorDate: '', flaggedAdvertisement: '', flaggedInappropriate: '' };
        return { ...comment, ...marks, comment: deletedText(world, reader), replies: hideTexts(replies) };
      }
      const isHidden = deletorDate || (isReported(comment) && !canDecideAbout(world, reader, comment));
      if (isHidden) return { ...comment, comment: '', replies: [] };
      return { ...comment, replies: hideTexts(replies) };
    });
  return {
    comments: hideTexts(comments),
    postItems: postItems.map((item) => ({ ...item, comments: hideTexts(item.comments) })),
  };
}

export const isReported = ({ flaggedAdvertisement, flaggedInappropriate, deletorDate }: NewsfeedComment) =>
  !deletorDate && !!(flaggedAdvertisement || flaggedInappropriate);

/**
 * Whether somebody decides about a reported comment. All administrators do, except for its author and the author’s
 * family. They could otherwise find out who has reported it, and show an insult again. If no other administrator has
 * opened the club yet, they decide about it after all.
 */
export function canDecideAbout(
  world: World,
  { club, userAccountId, isAdministrator }: Reader,
  comment: NewsfeedComment,
): boolean {
  if (!isAdministrator || !isReported(comment)) return false;

  const authorsFamily = relativeIdsOf(world, club, comment.creatorId);
  const isOther = (id: number) => !authorsFamily.has(id);
  const hasOtherAdministrator = world
    .members(club)
    .some(
      ({ isAdministrator: isDecider, waiting, detailsTypedByClub, userAccountId: id }) =>
        isDecider && !waiting && !detailsTypedByClub && isOther(id),
    );
  return isOther(userAccountId) || !hasOtherAdministrator;
}

/** Whether a post shows this picture as a preview of a link. */
export function isLinkPreviewPicture(world: World, address: string): boolean {
  const existingEntries = [...feedOf(world).values()].filter((entry) => entry.post.deleted < 0);
  return existingEntries.some((entry) => {
    const pictures = entry.post.linkData?.allMetaData?.ogImage ?? [];
    return pictures.some(({ url }) => url === address);
  });
}

export type Reader = Pick<Member, 'club' | 'userAccountId' | 'isAdministrator'>;

/**
 * The person who reads the newsfeed. If an administrator sees the app as another member, this is the administrator.
 * Otherwise, they could read the member’s private discussions, and decide about reports in another one’s name.
 */
export function feedReaderOf({ world, club, userId, actingUserId, member }: Session): Reader {
  if (actingUserId === userId) return member;

  const isAdministrator = !!world.membership(club, actingUserId)?.isAdministrator;
  return { club, userAccountId: actingUserId, isAdministrator };
}

/**
 * Whether a member may read a discussion. Everybody who takes part may, unless they have blocked all others. So may
 * administrators if somebody has reported a comment in it.
 */
export function canReadDiscussion(world: World, reader: Reader, discussion: Discussion): boolean {
  const { club, userAccountId } = reader;
  const takesPart = discussion.userAccountIds.includes(userAccountId);
  const isBlocked = hasBlockedAllOthers(world, participantsOf(world, club, discussion), userAccountId);
  return (
    (takesPart && !isBlocked) || discussion.comments.some((comment) => canDecideAbout(world, reader, comment))
  );
}

/** The discussions below a post that a member may read. */
function readableDiscussions(
  world: World,
  reader: Reader,
  { post: { deleted, userAccountId: authorId }, discussions = [] }: FeedEntry,
): StoredDiscussion[] {
  const isNeeded = (discussion: Discussion) =>
    deleted <= 0 ||
    (authorId !== reader.userAccountId && isReadingAlong(world, reader, discussion)) ||
    discussion.comments.some((comment) => canDecideAbout(world, reader, comment));
  return discussions.filter(
    (discussion) => canReadDiscussion(world, reader, discussion) && isNeeded(discussion),
  );
}

/** Whether somebody is in a discussion as the guardian of a child. */
function isReadingAlong(world: World, { club, userAccountId }: Reader, discussion: Discussion): boolean {
  const { userIds, guardianIdsOf } = participantsOf(world, club, discussion);
  return userIds.some((id) => guardianIdsOf(id).includes(userAccountId));
}

/**
 * A discussion without the comments of people who can’t reach the reader, and without the texts of deleted ones. As in
 * chats, guardians can read what somebody has written to their child and then deleted.
 */
function withReadableComments(world: World, reader: Reader, discussion: Discussion): Discussion {
  const participants = participantsOf(world, reader.club, discussion);
  const isGuardian = isReadingAlong(world, reader, discussion);
  const comments = discussion.comments
    .filter(({ creatorId }) => canReach(world, participants, creatorId, reader.userAccountId))
    .map((comment) => {
      if (!comment.deletorDate) return comment;
      return isGuardian ? { ...comment, deletorDate: '' } : { ...comment, comment: '' };
    });
  return { ...discussion, comments };
}

/** The people in a private discussion. As in chats, the guardians of children read along. */
export function participantsOf(
  world: World,
  club: string,
  { userAccountIds }: Pick<Discussion, 'userAccountIds'>,
): Participants {
  return {
    userIds: userAccountIds,
    guardianIdsOf: (id) => chatsOf(world).guardians.guardianIdsReadingAlong(club, id, { isByChoice: true }),
  };
}

/** The posts that the club’s members can see, with the newest first. */
export function publishedPosts({ world, clubRecord }: Session): FeedEntry[] {
  return [...feedOf(world).values()]
    .filter(({ post }) => post.addressBookId === clubRecord.addressBookId && post.posted > 0)
    .sort((a, b) => b.post.posted - a.post.posted);
}

const isAuthor = ({ userId }: Session, { post }: FeedEntry) => post.userAccountId === userId;

/** Whether the person can see a post: published posts of the club, and their own drafts. */
const canSeePost = (session: Session, entry: FeedEntry) =>
  entry.post.addressBookId === session.clubRecord.addressBookId &&
  isShownTo(session.world, feedReaderOf(session), entry) &&
  (entry.post.posted > 0 || isAuthor(session, entry));

export const post = defineRecordAccess(
  'post',
  ({ world }, id) => feedOf(world).get(id),
  (session, entry) => canSeePost(session, entry),
  {
    // Everybody who sees a post may comment on it, and report the comments of others.
    answer: [(_, entry) => entry.post.deleted <= 0, 'This post no longer exists'],
    report: [() => true, ''],
    write: [(session, entry) => isAuthor(session, entry), 'This post is by another member'],
    delete: [
      (session, entry) => isAuthor(session, entry) || session.isAdministrator,
      'This post is by another member',
    ],
  },
);

/** Finds the item of a post that a request names, such as a text, picture or video. Only the author can change it. */
export const postItem = defineRecordAccess(
  'part of a post',
  ({ world }, id) =>
    [...feedOf(world).values()]
      .flatMap((entry) => entry.post.postItems.map((item) => ({ entry, item })))
      .find(({ item }) => item.postItemId === id),
  (session, { entry }) => canSeePost(session, entry),
  { write: [(session, { entry }) => isAuthor(session, entry), 'This post is by another member'] },
);
