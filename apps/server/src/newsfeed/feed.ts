import type { ServerOnly } from '@common/visibility';
import type { Discussion, NewsfeedComment, NewsfeedPost, UserReaction } from '@common/wire/newsfeed';
import type { Session } from '../handlers';
import { defineRecordAccess } from '../record-access';
import { areaState, type Member, type World } from '../world';
import { demoFeed } from './demo-feed';

export interface Entry {
  post: ServerOnly<NewsfeedPost>;
  reactions: UserReaction[];
  /** Never part of the post itself, which everybody gets. */
  discussions?: StoredDiscussion[];
  /** When the post, a comment or a reaction changed last. */
  edited: number;
}

export type StoredDiscussion = Discussion & { postItemId: number };

/** The posts of all clubs by their ids, those that aren't published included. */
export const feedOf = areaState((world) => {
  const feed = new Map<number, Entry>();
  for (const entry of demoFeed(world)) {
    feed.set(entry.post.newsfeedPostId, entry);
  }
  return feed;
});

/** The post as a member may read it: of a deleted one only that it is gone. */
export function postFor(reader: Reader, entry: Entry): NewsfeedPost {
  const { discussions = [] } = entry;
  const { unseen, ...post } = entry.post;
  void unseen;
  if (post.deleted > 0) return { ...post, ...emptied };

  const shown = discussions.filter((discussion) => mayRead(reader, discussion));
  const of = (id: number) =>
    shown.flatMap(({ postItemId, ...discussion }) => (postItemId === id ? [discussion] : []));
  const { comments, postItems } = withoutHidden(post, reader);
  return {
    ...post,
    comments,
    postItems: postItems.map((item) => ({ ...item, discussions: of(item.postItemId ?? 0) })),
    discussions: of(-1),
  };
}

const emptied = {
  contactLabelId: -1,
  eventFixtureId: -1,
  multiPostCaption: '',
  comments: [],
  postItems: [{ caption: '', customPracticeId: -1, link: '', deleted: -1 }],
  resourceTags: [],
  linkData: undefined,
};

/** Deleted comments keep their text for nobody, those with a complaint for who decides about it. */
function withoutHidden(
  { comments, postItems }: Pick<NewsfeedPost, 'comments' | 'postItems'>,
  { administrator }: Pick<Reader, 'administrator'>,
): Pick<NewsfeedPost, 'comments' | 'postItems'> {
  const show = (list: NewsfeedComment[] = []): NewsfeedComment[] =>
    list.map((comment) => {
      const isHidden = comment.deletorDate || (isReported(comment) && !administrator);
      if (isHidden) return { ...comment, comment: '', replies: [] };
      return { ...comment, replies: show(comment.replies) };
    });
  return {
    comments: show(comments),
    postItems: postItems.map((item) => ({ ...item, comments: show(item.comments) })),
  };
}

export const isReported = ({ flaggedAdvertisement, flaggedInappropriate, deletorDate }: NewsfeedComment) =>
  !deletorDate && !!(flaggedAdvertisement || flaggedInappropriate);

/** Whether a post shows a picture of the page to which it links. */
export function isInPost(world: World, address: string): boolean {
  return [...feedOf(world).values()].some(({ post: { deleted, linkData } }) =>
    linkData?.allMetaData?.ogImage?.some(({ url }) => deleted < 0 && url === address),
  );
}

export type Reader = Pick<Member, 'userAccountId' | 'administrator'>;

/** Who takes part, and as long as there is a complaint also who decides about it. */
export function mayRead({ userAccountId, administrator }: Reader, discussion: Discussion): boolean {
  return (
    discussion.userAccountIds.includes(userAccountId) ||
    (administrator && discussion.comments.some(isReported))
  );
}

/** What the club's members see, the newest first. */
export function published({ world, clubRecord }: Session): Entry[] {
  return [...feedOf(world).values()]
    .filter(({ post }) => post.addressBookId === clubRecord.addressBookId && post.posted > 0)
    .sort((one, other) => other.post.posted - one.post.posted);
}

const isOwn = ({ userId }: Session, { post }: Entry) => post.userAccountId === userId;

/** A published one of the club, or an own draft. */
const isShown = (session: Session, entry: Entry) =>
  entry.post.addressBookId === session.clubRecord.addressBookId &&
  entry.post.deleted < 0 &&
  (entry.post.posted > 0 || isOwn(session, entry));

export const post = defineRecordAccess(
  'post',
  ({ world }, id) => feedOf(world).get(id),
  (session, entry) => isShown(session, entry),
  {
    // Whoever sees a post may say something about it.
    answer: [() => true, ''],
    write: [(session, entry) => isOwn(session, entry), 'This post is by another member'],
    delete: [
      (session, entry) => isOwn(session, entry) || session.administrator,
      'This post is by another member',
    ],
  },
);

/** A text, a picture or a video of one's own post. */
export const postItem = defineRecordAccess(
  'part of a post',
  ({ world }, id) =>
    [...feedOf(world).values()]
      .flatMap((entry) => entry.post.postItems.map((item) => ({ entry, item })))
      .find(({ item }) => item.postItemId === id),
  (session, { entry }) => isShown(session, entry),
  { write: [(session, { entry }) => isOwn(session, entry), 'This post is by another member'] },
);
