import { looksLike } from '@common/posts/merge-posts';
import type { VimblyPost } from '@common/wire/vimbly';
import { randomUUID } from 'node:crypto';
import { insist, type Session } from '../handlers';
import { managesMedia } from '../shared/media';
import { storageOf } from '../shared/storage';
import { areaState } from '../world';

/** The product's own people see what all clubs make. */
const PRODUCT_CLUB = 'brivel';

/** By their ids. */
export const postsOf = areaState(() => new Map<number, VimblyPost>());

export function findPosts(session: Session, authorId: number, dravoVoucherId: number): VimblyPost[] {
  const { world, clubRecord, userId, club } = session;
  const isEverywhere = dravoVoucherId === -1;
  const isOwnClub = dravoVoucherId === clubRecord.dravoVoucherId;
  const mayLook = isEverywhere ? club === PRODUCT_CLUB && session.user.isSupportUser : isOwnClub;
  insist(mayLook, 'These posts belong to another club');
  const mayAll = isEverywhere || managesMedia(session);
  return (
    [...postsOf(world).values()]
      // It belongs to the club's mails, and nobody changes it by hand.
      .filter(({ type }) => type !== 'lotteryemailbanner')
      .filter((post) => isEverywhere || post.dravoVoucherId === dravoVoucherId)
      .filter((post) => (authorId === -1 ? mayAll : post.userAccountId === authorId))
      .filter((post) => mayAll || post.userAccountId === userId)
      .sort((one, other) => other.created - one.created || other.vimblyPostId - one.vimblyPostId)
  );
}

/** The author's own, and the club's for those who look after its media. */
export function changeablePost(session: Session, vimblyPostId: number): VimblyPost {
  const post = postsOf(session.world).get(vimblyPostId);
  insist(post?.dravoVoucherId === session.clubRecord.dravoVoucherId, 'This post is gone');
  insist(post.userAccountId === session.userId || managesMedia(session), 'This is another member’s post');
  return post;
}

export function savePost(
  session: Session,
  sent: VimblyPost,
): { vimblyPost: VimblyPost; isOutdated?: boolean } {
  const { world, clubRecord, userId } = session;
  const isNew = sent.vimblyPostId < 1;
  const known = isNew ? undefined : changeablePost(session, sent.vimblyPostId);
  if (known && known.modified !== sent.modified) return { vimblyPost: known, isOutdated: true };
  const { dravoVoucherId } = clubRecord;
  const now = Date.now();
  const post: VimblyPost = {
    ...sent,
    vimblyPostId: known?.vimblyPostId ?? world.nextId('vimblyPost'),
    userAccountId: known?.userAccountId ?? userId,
    dravoVoucherId,
    directory: known?.directory ?? `clubs/${dravoVoucherId}/posts/${randomUUID()}`,
    thumbnailFileName: known?.thumbnailFileName ?? null,
    status: known?.status ?? 'Draft',
    generatedClubMediaId: known?.generatedClubMediaId ?? -1,
    generatedClubMedia: known?.generatedClubMedia,
    created: known?.created ?? now,
    modified: Math.max(now, (known?.modified ?? 0) + 1),
  };
  // What was made of it no longer shows it.
  if (known?.status === 'Generated' && !looksLike(known, post)) post.status = 'Draft';
  postsOf(world).set(post.vimblyPostId, post);
  return { vimblyPost: post };
}

export function deletePost(session: Session, vimblyPostId: number): void {
  const { directory } = changeablePost(session, vimblyPostId);
  postsOf(session.world).delete(vimblyPostId);
  if (directory) storageOf(session.world).remove(directory);
}
