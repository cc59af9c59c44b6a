import type { ServerOnly } from '@common/visibility';
import type { Discussion, NewsfeedComment, NewsfeedPost, UserReaction } from '@common/wire/newsfeed';
import { areaState } from '../area-state';
import { chatsOf } from '../chats/state';
import type { Session } from '../handlers';
import { canReach, hasBlocked, hasBlockedAllOthers, type Participants } from '../protection/blocked-people';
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
  const { discussions = [] } = entry;
  const post = toSendablePost(entry.post);
  if (post.deleted > 0) return { ...post, ...DELETED_POST_CONTENT };

  const readableDiscussions = discussions.filter((discussion) =>
    canReadDiscussion(world, reader, discussion),
  );
  const discussionsAbout = (itemId: number) =>
    readableDiscussions.flatMap(({ postItemId, ...discussion }) =>
      postItemId === itemId ? [withReadableComments(world, reader, discussion)] : [],
    );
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
      const isHidden =
        comment.deletorDate || (isReported(comment) && !canDecideAbout(world, reader, comment));
      if (isHidden) return { ...comment, comment: '', replies: [] };
      return { ...comment, replies: hideTexts(comment.replies) };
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
 * guardians. They could otherwise find out who has reported it, and show an insult again. If no other administrator has
 * opened the club yet, they decide about it after all.
 */
export function canDecideAbout(
  world: World,
  { club, userAccountId, isAdministrator }: Reader,
  comment: NewsfeedComment,
): boolean {
  if (!isAdministrator || !isReported(comment)) return false;

  const { creatorId } = comment;
  const authorAndGuardians = [creatorId, ...(world.membership(club, creatorId)?.guardianIds ?? [])];
  const isOther = (id: number) => !authorAndGuardians.includes(id);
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

/**
 * A discussion without the comments of people who can’t reach the reader, and without the texts of deleted ones. As in
 * chats, guardians can read what somebody has written to their child and then deleted.
 */
function withReadableComments(
  world: World,
  { club, userAccountId }: Reader,
  discussion: Discussion,
): Discussion {
  const participants = participantsOf(world, club, discussion);
  const isReadingAlong = participants.userIds.some((id) =>
    participants.guardianIdsOf(id).includes(userAccountId),
  );
  const comments = discussion.comments
    .filter(({ creatorId }) => canReach(world, participants, creatorId, userAccountId))
    .map((comment) => {
      if (!comment.deletorDate) return comment;
      return isReadingAlong ? { ...comment, deletorDate: '' } : { ...comment, comment: '' };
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
  entry.post.deleted < 0 &&
  (entry.post.posted > 0 || isAuthor(session, entry));

export const post = defineRecordAccess(
  'post',
  ({ world }, id) => feedOf(world).get(id),
  (session, entry) => canSeePost(session, entry),
  {
    // Everybody who sees a post may comment on it.
    answer: [() => true, ''],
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
