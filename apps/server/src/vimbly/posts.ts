import { hasSamePicture } from '@common/posts/merge-posts';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPost } from '@common/wire/vimbly';
import type { Request } from '@common/wire/wire';
import { designWriters } from '@common/writers';
import { randomUUID } from 'node:crypto';
import { refuseUnless, type Session, type UntrustedId, type WithUntrustedIds } from '../handlers';
import { defineRecordAccess, isMissingId, matchesId } from '../record-access';
import { canManageMediaOfClub, mediaOf } from '../shared/media';
import { storageOf } from '../shared/storage';
import { areaState, type World } from '../world';
import { allowedChanges } from '../writing';

/** The code of Brivel’s own club, in which support staff see the posts of all clubs. */
const PRODUCT_CLUB = 'brivel';

/** All posts for social media, by id. */
export const postsOf = areaState(() => new Map<number, VimblyPost>());

export function findPosts(
  session: Session,
  {
    authorId,
    dravoVoucherId,
  }: Pick<WithUntrustedIds<Request<'findVimblyPosts'>>, 'authorId' | 'dravoVoucherId'>,
): VimblyPost[] {
  const { world, clubRecord, userId, club } = session;
  const isEverywhere = isMissingId(dravoVoucherId);
  const isOwnClub = matchesId(dravoVoucherId, clubRecord.dravoVoucherId);
  const mayLook = isEverywhere ? club === PRODUCT_CLUB && session.user.isSupportUser : isOwnClub;
  refuseUnless(mayLook, 'These posts belong to another club');
  const mayAll = isEverywhere || canManageMediaOfClub(session);
  return (
    [...postsOf(world).values()]
      .filter((post) => mayAll || post.userAccountId === userId)
      // The lottery’s banner belongs to the club’s emails, and can’t be edited here.
      .filter(({ type }) => type !== 'lotteryemailbanner')
      .filter((post) => isEverywhere || matchesId(dravoVoucherId, post.dravoVoucherId))
      .filter((post) => (isMissingId(authorId) ? mayAll : matchesId(authorId, post.userAccountId)))
      .sort((one, other) => other.created - one.created || other.vimblyPostId - one.vimblyPostId)
      .map((post) => withTags(world, post))
  );
}

/** Updates the people in a post’s photos. They may have been tagged after the photo was added to the post. */
export function withTags(world: World, post: VimblyPost): VimblyPost {
  const items = mediaOf(world);
  const sections = replaceMedia(post.sections, (item) => {
    const { resourceTags } = items.get(item.clubMediaId) ?? item;
    return { ...item, resourceTags };
  });
  return { ...post, sections };
}

/** Opens a post of the author, or of the whole club for people who manage its media. */
export const openPost = defineRecordAccess(
  'post',
  ({ world }, id) => postsOf(world).get(id),
  (session, { dravoVoucherId, userAccountId }) =>
    dravoVoucherId === session.clubRecord.dravoVoucherId &&
    (userAccountId === session.userId || canManageMediaOfClub(session)),
);

export function savePost(
  session: Session,
  sent: WithUntrustedIds<VimblyPost>,
): { vimblyPost: VimblyPost; isOutdated?: boolean } {
  const known = isMissingId(sent.vimblyPostId) ? undefined : openPost(session, sent.vimblyPostId, 'see');
  const { world } = session;
  if (known && known.modified !== sent.modified)
    return { vimblyPost: withTags(world, known), isOutdated: true };

  const content = allowedChanges<VimblyPost, 'author'>(sent, designWriters, (who) => who === 'author');
  // Some pictures may have been deleted while the post was open.
  const items = mediaOf(world);
  if (content.sections) {
    content.sections = removeMedia(content.sections, (id) => !items.has(id));
  }
  return { vimblyPost: withTags(world, storePost(session, content, known)) };
}

export function storePost(
  { world, clubRecord, userId }: Session,
  content: Partial<VimblyPost>,
  known?: VimblyPost,
): VimblyPost {
  const { dravoVoucherId } = clubRecord;
  const now = Date.now();
  const post: VimblyPost = {
    ...DEFAULT_FIELDS,
    ...known,
    ...content,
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
  // The post looks different now, so the picture that was created from it is outdated.
  if (known?.status === 'Generated' && !hasSamePicture(known, post)) {
    post.status = 'Draft';
  }
  postsOf(world).set(post.vimblyPostId, post);
  return post;
}

/** Removes deleted pictures and videos from posts. */
export function removeMediaFromDesigns(
  { world, clubRecord }: Session,
  deletedMediaIds: ReadonlySet<number>,
): void {
  for (const post of postsOf(world).values()) {
    if (post.dravoVoucherId !== clubRecord.dravoVoucherId) continue;
    const sections = removeMedia(post.sections, (id) => deletedMediaIds.has(id));
    if (JSON.stringify(sections) === JSON.stringify(post.sections)) continue;
    const changed = { ...post, sections, modified: Math.max(Date.now(), post.modified + 1) };
    // The picture that was created from the post still contains them.
    if (post.status === 'Generated') {
      changed.status = 'Draft';
    }
    // The small picture of a draft contains them, too. The app creates a new one if it is missing.
    if (!post.generatedClubMedia && post.thumbnailFileName) {
      storageOf(world).remove(`${post.directory}/${post.thumbnailFileName}`);
      changed.thumbnailFileName = 'none.png';
    }
    postsOf(world).set(post.vimblyPostId, changed);
  }
}

const removeMedia = (sections: VimblyPost['sections'], isGone: (clubMediaId: number) => boolean) =>
  replaceMedia(sections, (item) => (isGone(item.clubMediaId) ? undefined : item));

function replaceMedia(sections: VimblyPost['sections'], replace: (item: ClubMedia) => ClubMedia | undefined) {
  type Place = { clubMedia?: ClubMedia; mediaPlacement?: string } | undefined;
  const text = JSON.stringify(sections, (_, place: Place) => {
    if (!place?.clubMedia) return place;
    const clubMedia = replace(place.clubMedia);
    return { ...place, clubMedia, ...(!clubMedia && place.mediaPlacement && { mediaPlacement: 'None' }) };
  });
  return JSON.parse(text) as VimblyPost['sections'];
}

export function deletePost(session: Session, named: UntrustedId): void {
  const { directory, vimblyPostId, thumbnailFileName, generatedClubMedia } = openPost(session, named, 'see');
  postsOf(session.world).delete(vimblyPostId);
  // A picture that was created from the post may be in the newsfeed or in a chat, so it isn’t deleted.
  const gone = generatedClubMedia ? thumbnailFileName && `${directory}/${thumbnailFileName}` : directory;
  if (gone) {
    storageOf(session.world).remove(gone);
  }
}

const DEFAULT_FIELDS = {
  type: 'result',
  format: 'Post',
  sections: [],
  postTemplateId: '',
  reelTemplateId: '',
  showFormatOptions: false,
  playMode: 'play',
  imageTimeoffset: 7.5,
  durationBeforeSponsors: 10,
  durationWithoutSponsors: 10,
  socialHandles: {},
  joinGallery: false,
  resourceTags: [],
} satisfies Partial<VimblyPost>;
