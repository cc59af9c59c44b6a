import { hasSamePicture } from '@common/posts/merge-posts';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPost } from '@common/wire/vimbly';
import type { Request } from '@common/wire/wire';
import { designWriters } from '@common/writers';
import { randomUUID } from 'node:crypto';
import { areaState } from '../area-state';
import { refuseUnless, type Session, type UntrustedId, type WithUntrustedIds } from '../handlers';
import { defineRecordAccess, isMissingId, matchesId } from '../record-access';
import { canManageMediaOfClub, mediaOf } from '../shared/media';
import { storageOf } from '../shared/storage';
import type { World } from '../world';
import { allowedChanges } from '../writing';

/** The code of Brivel’s own club, in which support staff see the posts of all clubs. */
const PRODUCT_CLUB = 'brivel';

/** All posts for social media, by id. */
export const postsOf = areaState(() => new Map<number, VimblyPost>());

/**
 * Finds the posts of a club, the newest first. Members who don’t manage the club’s media see only their own posts.
 * Support staff see the posts of all clubs.
 */
export function findPosts(
  session: Session,
  request: Pick<WithUntrustedIds<Request<'findVimblyPosts'>>, 'authorId' | 'dravoVoucherId'>,
): VimblyPost[] {
  const { authorId, dravoVoucherId } = request;
  const { world, clubRecord, userId } = session;
  const isForAllClubs = isMissingId(dravoVoucherId);
  const isSupportStaff = session.club === PRODUCT_CLUB && session.user.isSupportUser;
  const isOwnClub = matchesId(dravoVoucherId, clubRecord.dravoVoucherId);
  refuseUnless(isForAllClubs ? isSupportStaff : isOwnClub, 'These posts belong to another club');

  const canSeeAllAuthors = isForAllClubs || canManageMediaOfClub(session);
  const visiblePosts = [...postsOf(world).values()].filter(
    (post) => canSeeAllAuthors || post.userAccountId === userId,
  );
  const requestedPosts = visiblePosts.filter((post) => {
    const isOfClub = isForAllClubs || matchesId(dravoVoucherId, post.dravoVoucherId);
    const isByAuthor = isMissingId(authorId) ? canSeeAllAuthors : matchesId(authorId, post.userAccountId);
    // The banner for the lottery is a part of the club’s emails, and can’t be edited here.
    const isLotteryBanner = post.type === 'lotteryemailbanner';
    return isOfClub && isByAuthor && !isLotteryBanner;
  });
  return requestedPosts
    .sort((a, b) => b.created - a.created || b.vimblyPostId - a.vimblyPostId)
    .map((post) => withTags(world, post));
}

/**
 * Updates who is tagged in the photos of a post. Somebody may have tagged people after the photo was added to the post.
 */
export function withTags(world: World, post: VimblyPost): VimblyPost {
  const mediaById = mediaOf(world);
  const sections = replaceMedia(post.sections, (media) => {
    const { resourceTags } = mediaById.get(media.clubMediaId) ?? media;
    return { ...media, resourceTags };
  });
  return { ...post, sections };
}

/**
 * Finds the post that a request names. Members can open their own posts, and people who manage the club’s media can
 * open all posts of the club.
 */
export const openPost = defineRecordAccess(
  'post',
  ({ world }, id) => postsOf(world).get(id),
  (session, { dravoVoucherId, userAccountId }) =>
    dravoVoucherId === session.clubRecord.dravoVoucherId &&
    (userAccountId === session.userId || canManageMediaOfClub(session)),
);

/**
 * Saves a post. If another person has changed it meanwhile, nothing is saved, and the reply contains that person’s
 * version with `isOutdated`.
 */
export function savePost(
  session: Session,
  sentPost: WithUntrustedIds<VimblyPost>,
): { vimblyPost: VimblyPost; isOutdated?: boolean } {
  const { world } = session;
  const storedPost = isMissingId(sentPost.vimblyPostId)
    ? undefined
    : openPost(session, sentPost.vimblyPostId, 'see');
  const isOutdated = !!storedPost && storedPost.modified !== sentPost.modified;
  if (isOutdated) return { vimblyPost: withTags(world, storedPost), isOutdated };

  const content = allowedChanges<VimblyPost, 'author'>(sentPost, designWriters, (who) => who === 'author');
  // Some pictures may have been deleted while the post was open, so remove them from it.
  const mediaById = mediaOf(world);
  if (content.sections) {
    content.sections = removeMedia(content.sections, (id) => !mediaById.has(id));
  }
  return { vimblyPost: withTags(world, storePost(session, content, storedPost)) };
}

/** Creates a post, or changes the content of `storedPost`. */
export function storePost(
  { world, clubRecord, userId }: Session,
  content: Partial<VimblyPost>,
  storedPost?: VimblyPost,
): VimblyPost {
  const { dravoVoucherId } = clubRecord;
  const now = Date.now();
  const post: VimblyPost = {
    ...DEFAULT_FIELDS,
    ...storedPost,
    ...content,
    vimblyPostId: storedPost?.vimblyPostId ?? world.nextId('vimblyPost'),
    userAccountId: storedPost?.userAccountId ?? userId,
    dravoVoucherId,
    directory: storedPost?.directory ?? `clubs/${dravoVoucherId}/posts/${randomUUID()}`,
    thumbnailFileName: storedPost?.thumbnailFileName ?? null,
    status: storedPost?.status ?? 'Draft',
    generatedClubMediaId: storedPost?.generatedClubMediaId ?? -1,
    generatedClubMedia: storedPost?.generatedClubMedia,
    created: storedPost?.created ?? now,
    modified: Math.max(now, (storedPost?.modified ?? 0) + 1),
  };
  const isGraphicOutdated = storedPost?.status === 'Generated' && !hasSamePicture(storedPost, post);
  if (isGraphicOutdated) {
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
    const hasChanged = JSON.stringify(sections) !== JSON.stringify(post.sections);
    if (hasChanged) {
      replaceSections(world, post, sections);
    }
  }
}

/** Changes the sections of a post. The graphics that were created from the old sections are outdated then. */
function replaceSections(world: World, post: VimblyPost, sections: VimblyPost['sections']): void {
  const changedPost = { ...post, sections, modified: Math.max(Date.now(), post.modified + 1) };
  if (post.status === 'Generated') {
    changedPost.status = 'Draft';
  }
  const hasOnlyThumbnail = !post.generatedClubMedia && !!post.thumbnailFileName;
  if (hasOnlyThumbnail) {
    storageOf(world).remove(`${post.directory}/${post.thumbnailFileName}`);
    changedPost.thumbnailFileName = MISSING_THUMBNAIL;
  }
  postsOf(world).set(post.vimblyPostId, changedPost);
}

/** The name of a file that doesn’t exist. If the app can’t load a thumbnail, it creates a new one. */
const MISSING_THUMBNAIL = 'none.png';

const removeMedia = (sections: VimblyPost['sections'], isRemoved: (clubMediaId: number) => boolean) =>
  replaceMedia(sections, (media) => (isRemoved(media.clubMediaId) ? undefined : media));

/**
 * Replaces the pictures and videos in the sections of a post. If `replace` returns undefined for a picture or video, it
 * is removed.
 */
function replaceMedia(
  sections: VimblyPost['sections'],
  replace: (media: ClubMedia) => ClubMedia | undefined,
): VimblyPost['sections'] {
  type Value = { clubMedia?: ClubMedia; mediaPlacement?: string } | undefined;
  // `JSON.stringify()` visits all values, also those deep within the sections.
  const json = JSON.stringify(sections, (_key, value: Value) => {
    if (!value?.clubMedia) return value;

    const clubMedia = replace(value.clubMedia);
    const needsNoPlace = !clubMedia && !!value.mediaPlacement;
    return needsNoPlace ? { ...value, clubMedia, mediaPlacement: 'None' } : { ...value, clubMedia };
  });
  return JSON.parse(json) as VimblyPost['sections'];
}

export function deletePost(session: Session, id: UntrustedId): void {
  const { directory, vimblyPostId, thumbnailFileName, generatedClubMedia } = openPost(session, id, 'see');
  postsOf(session.world).delete(vimblyPostId);
  const thumbnailPath = thumbnailFileName ? `${directory}/${thumbnailFileName}` : undefined;
  // If a graphic was created from the post, it may be in the newsfeed or in a chat. Then keep it, and delete only the
  // thumbnail.
  const mayGraphicBeInUse = !!generatedClubMedia;
  const removedPath = mayGraphicBeInUse ? thumbnailPath : directory;
  if (removedPath) {
    storageOf(session.world).remove(removedPath);
  }
}

/** The content of a new post. */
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
