import { canManageMedia } from '@common/rights';
import { DAY_MS } from '@common/time';
import {
  cleanFileName,
  maxUploadMegabytes,
  type UploadKind,
  uploadKind,
  uploadProblem,
} from '@common/uploads';
import type { ServerOnly } from '@common/visibility';
import type { ClubMedia, MediaMethods, ResourceTag } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import type { Method, Push } from '@common/wire/wire';
import { createHash, randomUUID } from 'node:crypto';
import { runLater } from '../background';
import { acceptedAmong, member, team } from '../contacts/record-access';
import { directoryOf } from '../contacts/state';
import { event } from '../events/record-access';
import { type Handlers, Refusal, refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { feedOf } from '../newsfeed/feed';
import { takeFromNews } from '../newsfeed/lost-media';
import { shopOf } from '../payments/products/shop';
import { defineRecordAccess, matchesAnyId, matchesId } from '../record-access';
import { takeFromDesigns } from '../vimbly/posts';
import { areaState, type Member, type World } from '../world';
import { removeBackground } from './cut-out';
import { demoMedia } from './demo-media';
import { storageOf } from './storage';

/** The pictures and videos of all clubs, by their id. */
export const mediaOf = areaState((world) => {
  const items = new Map<number, ClubMedia>();
  for (const { club } of world.demoClubs()) {
    for (const fields of demoMedia(world, club)) {
      addMedia(world, items, fields);
    }
  }
  return items;
});

export const createMedia = (world: World, fields: Partial<ClubMedia>): ClubMedia =>
  addMedia(world, mediaOf(world), fields);

function addMedia(world: World, items: Map<number, ClubMedia>, fields: Partial<ClubMedia>): ClubMedia {
  const clubMediaId = world.nextId('clubMedia');
  const item: ClubMedia = {
    dravoVoucherId: 0,
    userAccountId: 0,
    created: Date.now(),
    originalFileName: '',
    originalExt: '',
    originalFileLocation: '',
    originalSize: 0,
    originalWidth: 0,
    mimeType: '',
    mediaDirectory: '',
    optimisedDirectory: '',
    previewFileLocations: [],
    thumbsDirectory: '',
    thumbnailExt: 'png',
    thumbnailStatus: 'processing',
    transcodingStatus: null,
    totalStorageSize: 0,
    caption: '',
    tags: null,
    metadata: null,
    bgRemoved: false,
    bgRemovedMediaId: 0,
    lastFrame: false,
    transcriptionDate: -1,
    newsfeedPostCount: -1,
    orderIndex: -1,
    uuid: null,
    resourceTags: [],
    discussions: [],
    ...fields,
    clubMediaId,
  };
  for (const tag of item.resourceTags) {
    tag.resourceId = clubMediaId;
  }
  items.set(clubMediaId, item);
  return item;
}

/** How long the server pretends to process a video, in milliseconds. */
const PROCESSING_MS = 1500;

export const mediaHandlers: Handlers<MediaMethods> = {
  getClubMedia: ({ known }, session) => {
    refuseUnless(canManageMediaOfClub(session), 'Only people who manage the club’s media can see all of it');
    const clubMedia = libraryOf(session);
    const name = createHash('sha256').update(JSON.stringify(clubMedia)).digest('hex');
    return name === known ? { name } : { name, clubMedia };
  },
  getUserClubMedia: ({ userAccountId: named }, session) => {
    const { userAccountId } = member(session, named, 'see');
    refuseUnless(
      session.canActFor(userAccountId) || canManageMediaOfClub(session),
      'These belong to another member',
    );
    const own = (item: ClubMedia) => item.userAccountId === userAccountId;
    return { userClubMedia: libraryOf(session).filter(own) };
  },

  editClubMedia: ({ clubMediaId, tags, originalFileName, caption }, session) => {
    const item = media(session, clubMediaId, 'change');
    if (tags !== undefined) {
      item.tags = tags.slice(0, 200) || null;
    }
    if (originalFileName) {
      item.originalFileName = cleanFileName(originalFileName);
    }
    if (caption !== undefined) {
      item.caption = caption.slice(0, 2000);
    }
    return { clubMedia: item };
  },
  deleteClubMedia: ({ clubMediaIds }, session) => {
    const shown = shopOf(session.world)(session.club).pictures;
    const isAsked = matchesAnyId(clubMediaIds);
    // Another administrator may have deleted some of them already.
    const there = mediaOfClub(session).filter(({ clubMediaId }) => isAsked(clubMediaId));
    const asked = there.map(({ clubMediaId }) => media(session, clubMediaId, 'change'));
    // Pictures of products can’t be deleted, because products of other seasons may use them, too.
    const items = asked.filter(({ clubMediaId }) => !shown.has(clubMediaId));
    const sold = asked.flatMap(({ clubMediaId }) => (shown.has(clubMediaId) ? clubMediaId : []));
    for (const item of items) {
      mediaOf(session.world).delete(item.clubMediaId);
      storageOf(session.world).remove(folderOf(item));
    }
    const gone = new Set(items.map(({ clubMediaId }) => clubMediaId));
    takeFromNews(session, gone);
    takeFromDesigns(session, gone);
    return { removedAssets: !sold.length || items.length > 0, ...(sold.length && { sold }) };
  },

  addResourceTags: ({ tags }, session) => {
    const refusals: Refusal[] = [];
    const added = tags.flatMap((tag) => {
      const { place, resourceId } = findRecordToTag(session, tag);
      try {
        return {
          place,
          saved: { ...(copyTagOfFormerMember(session, tag) ?? createTag(session, tag)), resourceId },
        };
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        refusals.push(error);
        return [];
      }
    });
    // If one of the people has left the club meanwhile, the others are still tagged.
    if (refusals[0] && !added.length) throw refusals[0];
    return {
      tags: added.map(({ place, saved }) => {
        const { resourceTags = [] } = place;
        // Somebody else may have added the same tag already.
        const known = resourceTags.find(
          ({ targetType, targetId }) => targetType === saved.targetType && targetId === saved.targetId,
        );
        if (!known) {
          place.resourceTags = [...resourceTags, saved];
        }
        return known ?? saved;
      }),
    };
  },
  removeResourceTags: ({ resourceTagIds }, session) => {
    const isAsked = matchesAnyId(resourceTagIds);
    const removed = removePostTags(session, isAsked);
    for (const item of mediaOfClub(session)) {
      const gone = item.resourceTags.filter(({ resourceTagId = 0 }) => isAsked(resourceTagId));
      if (!gone.length) continue;
      refuseUnless(canChangeMedia(session, item), 'This belongs to another member');
      item.resourceTags = item.resourceTags.filter((tag) => !gone.includes(tag));
      removed.push(...gone.map(({ resourceTagId = 0 }) => resourceTagId));
    }
    return { resourceTagIds: removed };
  },

  initUpload: ({ fileExtension, contentType, fileSize, width, originalFileName, tags }, session) => {
    const fault = uploadProblem(contentType, fileSize);
    const kind = uploadKind(contentType) as UploadKind;
    if (fault === 'tooLarge') throw new Refusal(`Files can be up to ${maxUploadMegabytes(kind)} MB`);

    refuseUnless(!fault && kind !== 'document', 'Only pictures and videos can be uploaded');
    const extension = /^\w{1,10}$/.test(fileExtension) ? fileExtension.toLowerCase() : 'bin';
    const { dravoVoucherId } = session.clubRecord;
    // The folder has a random name, so that nobody can guess the address of a file.
    const folder = `clubs/${dravoVoucherId}/media/${randomUUID()}`;
    const clubMedia = createMedia(session.world, {
      dravoVoucherId,
      userAccountId: session.userId,
      originalFileName: `${cleanFileName(originalFileName)}.${extension}`,
      originalExt: extension,
      originalFileLocation: `${folder}/originals/original.${extension}`,
      originalSize: fileSize,
      originalWidth: width,
      mimeType: contentType,
      thumbsDirectory: `${folder}/thumbnails`,
      tags: tags ?? null,
    });
    const uploadUri = storageOf(session.world).createUploadAddress(
      clubMedia.originalFileLocation,
      contentType,
    );
    return { clubMedia, uploadUri };
  },
  uploadSuccess: ({ clubMediaId, width, fileSize }, session) => {
    const item = media(session, clubMediaId, 'change');
    const storage = storageOf(session.world);
    const file = storage.find(item.originalFileLocation);
    refuseUnless(file, 'The file hasn’t been uploaded completely');
    const folder = folderOf(item);
    Object.assign(item, {
      originalWidth: width > 0 ? width : item.originalWidth,
      originalSize: file.content.length || fileSize,
      totalStorageSize: storage.sizeOfFolder(folder),
      mediaDirectory: folder,
      optimisedDirectory: `${folder}/optimised`,
      thumbnailStatus: 'success',
    });
    if (isVideo(item)) {
      simulateProcessing(session, item, {});
    }
    return { clubMedia: { ...item } };
  },

  transcodeClubMedia: ({ clubMediaId }, session) => {
    const item = media(session, clubMediaId, 'change');
    simulateProcessing(session, item, {});
    return { clubMedia: { ...item } };
  },
  stabilizeClubMedia: ({ clubMediaId }, session) => {
    const item = media(session, clubMediaId, 'change');
    refuseUnless(isVideo(item), 'Only a video can be stabilised');
    simulateProcessing(session, item, { metadata: 'serverStabilized' });
    item.thumbnailStatus = 'stabilizingVideo';
    return { clubMedia: { ...item } };
  },
  removeMediaBackground: async ({ clubMediaId }, session) => {
    const item = media(session, clubMediaId, 'change');
    const picture = isVideo(item) ? undefined : await withoutBackground(session.world, item);
    const destClubMedia = copyMedia(session, item);
    item.bgRemovedMediaId = destClubMedia.clubMediaId;
    if (picture) {
      replaceFile(session.world, destClubMedia, picture);
    }
    simulateProcessing(session, destClubMedia, { bgRemoved: true });
    return { clubMedia: { ...item, destClubMedia: { ...destClubMedia } } };
  },
};

/** The error for a picture that is broken or has an unknown format. It names the picture. */
export const unreadablePictureError = (name: string): Refusal =>
  new Refusal(`“${name}” can’t be read. Please choose another picture.`);

async function withoutBackground(world: World, item: ClubMedia): Promise<Buffer> {
  const original = storageOf(world).find(item.originalFileLocation);
  refuseUnless(original, 'The file hasn’t been uploaded completely');
  return removeBackground(Buffer.from(original.content)).catch(() => {
    throw unreadablePictureError(item.originalFileName);
  });
}

/** Replaces the file of a copied picture by one with a transparent background. */
function replaceFile(world: World, copy: ClubMedia, picture: Buffer): void {
  const storage = storageOf(world);
  const folder = folderOf(copy);
  storage.remove(folder);
  Object.assign(copy, {
    originalExt: 'png',
    mimeType: 'image/png',
    originalFileLocation: `${folder}/originals/original.png`,
    originalSize: picture.length,
  });
  storage.save(copy.originalFileLocation, 'image/png', picture);
}

/** How long an app takes at most to confirm an upload after its file has arrived, in milliseconds. */
const CONFIRMATION_TIMEOUT_MS = 300_000;
const WEEK_MS = 7 * DAY_MS;

function libraryOf(session: Session): ClubMedia[] {
  const storage = storageOf(session.world);
  return mediaOfClub(session)
    .filter(isInLibrary)
    .map((item) => {
      if (item.mediaDirectory) return item;
      const waits = storage.find(item.originalFileLocation) ? CONFIRMATION_TIMEOUT_MS : WEEK_MS;
      // Nobody is processing this upload any more, so the app has to check what has become of it.
      return Date.now() - item.created > waits ? { ...item, thumbnailStatus: null } : item;
    });
}

/** Whether an item was uploaded to the library. Pictures that were generated from a post are stored with the post. */
const isInLibrary = ({ originalFileLocation }: ClubMedia) => !originalFileLocation.includes('/posts/');

const isVideo = ({ mimeType }: ClubMedia) => mimeType.startsWith('video/');

/** The folder of an item. It is known as soon as the item has a path. */
const folderOf = ({ originalFileLocation }: ClubMedia) =>
  originalFileLocation.replace(/\/originals\/.*$/, '');

function copyMedia({ world, userId }: Session, item: ClubMedia): ClubMedia {
  const folder = folderOf(item);
  const copy = folder.slice(0, folder.lastIndexOf('/') + 1) + randomUUID();
  storageOf(world).copyFolder(folder, copy);
  const fields = JSON.parse(JSON.stringify(item).replaceAll(folder, copy)) as ClubMedia;
  return createMedia(world, { ...fields, userAccountId: userId, created: Date.now(), resourceTags: [] });
}

/** The pictures and videos of this club. */
function mediaOfClub({ world, clubRecord }: Session): ClubMedia[] {
  return [...mediaOf(world).values()].filter((item) => item.dravoVoucherId === clubRecord.dravoVoucherId);
}

/**
 * Whether the person manages the club’s pictures and videos: administrators, and people who are responsible for its
 * social media.
 */
export const canManageMediaOfClub = ({ rights }: Session): boolean => rights.canManageMedia;

/** Whether the person may change an item: their own, or all if they manage the library. */
const canChangeMedia = (session: Session, { userAccountId }: ClubMedia) =>
  userAccountId === session.userId || canManageMediaOfClub(session);

/** Opens a picture or video of the library. People who can see it may also use it in a post. */
export const media = defineRecordAccess(
  'picture or video',
  (session, id): ClubMedia | undefined => mediaOfClub(session).find(({ clubMediaId }) => clubMediaId === id),
  (session, item) => session.canActFor(item.userAccountId) || canManageMediaOfClub(session),
  { change: [(session, item) => canChangeMedia(session, item), 'This belongs to another member'] },
);

/** Finds the picture, video or post to which a tag is added. Only the person’s own posts can be tagged. */
function findRecordToTag(
  session: Session,
  { resourceType, resourceId }: WithUntrustedIds<ResourceTag>,
): { place: { resourceTags?: ResourceTag[] }; resourceId: number } {
  if (resourceType === 'CLUB_MEDIA') {
    const item = media(session, resourceId, 'change');
    return { place: item, resourceId: item.clubMediaId };
  }

  const posts = ownPosts(session);
  const places =
    resourceType === 'POST_ITEM'
      ? posts.flatMap(({ postItems }) => postItems).map((place) => ({ place, id: place.postItemId ?? 0 }))
      : posts.map((place) => ({ place, id: place.newsfeedPostId }));
  const found = places.find(({ id }) => matchesId(resourceId, id));
  refuseUnless(found, 'Only your own posts, pictures and videos can be tagged');
  return { place: found.place, resourceId: found.id };
}

function ownPosts({ world, userId, clubRecord }: Session): ServerOnly<NewsfeedPost>[] {
  return [...feedOf(world).values()]
    .map(({ post }) => post)
    .filter(
      ({ userAccountId, addressBookId }) =>
        userAccountId === userId && addressBookId === clubRecord.addressBookId,
    );
}

function removePostTags(session: Session, isAsked: (id: number) => boolean): number[] {
  const places = ownPosts(session).flatMap((post) => [post, ...post.postItems]);
  return places.flatMap((place) => {
    const gone = (place.resourceTags ?? []).filter(({ resourceTagId = 0 }) => isAsked(resourceTagId));
    if (gone.length) {
      place.resourceTags = place.resourceTags?.filter((tag) => !gone.includes(tag));
    }
    return gone.map(({ resourceTagId = 0 }) => resourceTagId);
  });
}

/** If a tagged member has left the club, copies of the picture can still keep the tag. */
function copyTagOfFormerMember(
  session: Session,
  tag: WithUntrustedIds<ResourceTag>,
): ResourceTag | undefined {
  if (tag.resourceType !== 'CLUB_MEDIA' || tag.targetType !== 'USER_ACCOUNT') return undefined;
  if (acceptedAmong(session, [tag.targetId]).length) return undefined;
  const known = mediaOfClub(session)
    .filter((item) => canChangeMedia(session, item))
    .flatMap(({ resourceTags }) => resourceTags)
    .find(({ targetId, targetType }) => targetType === tag.targetType && matchesId(tag.targetId, targetId));
  const resourceTagId = session.world.nextId('resourceTag');
  return known && { ...known, resourceTagId, tagged: Date.now(), taggedById: session.userId };
}

/** Creates a tag with the member’s or team’s real name. It must belong to this club. */
export function createTag(
  session: Session,
  {
    resourceType,
    targetType,
    targetId,
  }: Pick<WithUntrustedIds<ResourceTag>, 'resourceType' | 'targetType' | 'targetId'>,
): ResourceTag {
  const resourceTagId = session.world.nextId('resourceTag');
  const tag = { resourceTagId, resourceType, targetType, tagged: Date.now(), taggedById: session.userId };
  if (targetType === 'USER_ACCOUNT') {
    const [{ userAccountId = 0 } = {}] = acceptedAmong(session, [targetId]);
    const person = session.world.personIn(session.club, userAccountId);
    refuseUnless(userAccountId && person, 'We can’t find this member');
    return { ...tag, targetId: userAccountId, firstName: person.firstName, lastName: person.lastName };
  }
  if (targetType === 'CONTACT_LABEL') {
    const { teamId, name: label } = team(session, targetId, 'see');
    return { ...tag, targetId: teamId, label };
  }

  refuseUnless(targetType === 'EVENT_FIXTURE', 'This doesn’t belong to this club');
  return { ...tag, targetId: event(session, targetId, 'see').eventFixtureId };
}

/** Pretends to process an item, and then tells everybody who can see it. */
function simulateProcessing(session: Session, item: ClubMedia, change: Partial<ClubMedia>) {
  const { world, club } = session;
  item.thumbnailStatus = 'processing';
  runLater(PROCESSING_MS, () => {
    // If the item was deleted meanwhile, this would bring it back.
    if (!mediaOf(world).has(item.clubMediaId)) return;

    const path = item.originalFileLocation;
    const previews = item.originalExt === 'webm' ? 'webm' : 'mp4';
    Object.assign(item, {
      ...change,
      thumbnailStatus: 'success',
      previewFileLocations: isVideo(item) ? [{ ext: previews, path }] : [],
    });
    const { addresses } = directoryOf(world);
    const sees = ({ userAccountId, isAdministrator, waiting, addressId }: Member) => {
      const person = { voucherAdministrator: isAdministrator, address: addresses.get(addressId) };
      return userAccountId === item.userAccountId || (!waiting && canManageMedia(person));
    };
    const ids = world
      .members(club)
      .filter(sees)
      .map(({ userAccountId }) => userAccountId);
    for (const method of ['hvecDone', 'webmHvecDone'] as const satisfies Method[]) {
      world.push(method, club, { destClubMedia: item } as Push<typeof method>, ids);
    }
  });
}
