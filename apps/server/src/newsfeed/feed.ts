import type { NewsfeedPost, UserReaction } from '@common/wire/newsfeed';
import { insist, type Session } from '../handlers';
import { areaState } from '../world';
import { demoFeed } from './demo-feed';

export interface Entry {
  post: NewsfeedPost;
  reactions: UserReaction[];
  /** When the post, a comment or a reaction changed last. */
  edited: number;
}

/** The posts of all clubs by their ids, those that aren't published included. */
export const feedOf = areaState((world) => {
  const feed = new Map<number, Entry>();
  for (const entry of demoFeed(world)) feed.set(entry.post.newsfeedPostId, entry);
  return feed;
});

/** What the club's members see, the newest first. */
export function published({ world, clubRecord }: Session): Entry[] {
  return [...feedOf(world).values()]
    .filter(({ post }) => post.addressBookId === clubRecord.addressBookId && post.posted > 0)
    .sort((one, other) => other.post.posted - one.post.posted);
}

/** A post that the member may see: a published one of the club, or an own draft. */
export function entryOf(session: Session, newsfeedPostId: number): Entry {
  const entry = feedOf(session.world).get(newsfeedPostId);
  const isHere = entry?.post.addressBookId === session.clubRecord.addressBookId;
  const isShown = entry && entry.post.deleted < 0 && (entry.post.posted > 0 || isOwn(session, entry));
  insist(isHere && isShown, 'This post is gone');
  return entry;
}

export const isOwn = ({ userId }: Session, { post }: Entry) => post.userAccountId === userId;
