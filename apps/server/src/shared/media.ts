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
import { acceptedMembersAmong, member, team } from '../contacts/record-access';
import { directoryOf } from '../contacts/state';
import { event } from '../events/record-access';
import { type Handlers, Refusal, refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { removeMediaFromPosts } from '../newsfeed/deleted-media';
import { feedOf } from '../newsfeed/feed';
import { shopOf } from '../payments/products/shop';
import { defineRecordAccess, matchesAnyId, matchesId } from '../record-access';
import { removeMediaFromDesigns } from '../vimbly/posts';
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
const MAX_TAGS_LENGTH = 200;
const MAX_CAPTION_LENGTH = 2000;

export const mediaHandlers: Handlers<MediaMethods> = {
  getClubMedia: ({ known }, session) => {
    refuseUnless(canManageMediaOfClub(session), 'Only people who manage the club’s media can see all of it');
    const clubMedia = libraryOf(session);
    const hash = createHash('sha256').update(JSON.stringify(clubMedia)).digest('hex');
    const isUnchanged = hash === known;
    return isUnchanged ? { name: hash } : { name: hash, clubMedia };
  },
  getUserClubMedia: ({ userAccountId: requestedId }, session) => {
    const { userAccountId } = member(session, requestedId, 'see');
    refuseUnless(
      session.canActFor(userAccountId) || canManageMediaOfClub(session),
      'These belong to another member',
    );
    const userClubMedia = libraryOf(session).filter((item) => item.userAccountId === userAccountId);
    return { userClubMedia };
  },

  editClubMedia: ({ clubMediaId, tags, originalFileName, caption }, session) => {
    const item = media(session, clubMediaId, 'change');
    if (tags !== undefined) {
      item.tags = tags.slice(0, MAX_TAGS_LENGTH) || null;
    }
    if (originalFileName) {
      item.originalFileName = cleanFileName(originalFileName);
    }
    if (caption !== undefined) {
      item.caption = caption.slice(0, MAX_CAPTION_LENGTH);
    }
    return { clubMedia: item };
  },
  deleteClubMedia: ({ clubMediaIds }, session) => {
    const isRequested = matchesAnyId(clubMediaIds);
    // Another administrator may already have deleted some of the requested pictures and videos.
    const existingItems = mediaOfClub(session).filter(({ clubMediaId }) => isRequested(clubMediaId));
    const requestedItems = existingItems.map(({ clubMediaId }) => media(session, clubMediaId, 'change'));
    // Pictures of products can’t be deleted, because the products of earlier seasons may still use them.
    const productPictureIds = shopOf(session.world)(session.club).pictureIds;
    const deletedItems = requestedItems.filter(({ clubMediaId }) => !productPictureIds.has(clubMediaId));
    for (const item of deletedItems) {
      mediaOf(session.world).delete(item.clubMediaId);
      storageOf(session.world).remove(folderOf(item));
    }
    const deletedIds = new Set(deletedItems.map(({ clubMediaId }) => clubMediaId));
    removeMediaFromPosts(session, deletedIds);
    removeMediaFromDesigns(session, deletedIds);

    const keptItems = requestedItems.filter(({ clubMediaId }) => productPictureIds.has(clubMediaId));
    if (!keptItems.length) return { removedAssets: true };
    return {
      removedAssets: deletedItems.length > 0,
      sold: keptItems.map(({ clubMediaId }) => clubMediaId),
    };
  },

  addResourceTags: ({ tags }, session) => {
    const refusals: Refusal[] = [];
    const newTags = tags.flatMap((requestedTag) => {
      const { record, resourceId } = findRecordToTag(session, requestedTag);
      try {
        const tag = copyTagOfFormerMember(session, requestedTag) ?? createTag(session, requestedTag);
        return { record, tag: { ...tag, resourceId } };
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        refusals.push(error);
        return [];
      }
    });
    // Some of the people may have left the club meanwhile. The request only fails if nobody could be tagged.
    const [firstRefusal] = refusals;
    if (firstRefusal && !newTags.length) throw firstRefusal;

    return { tags: newTags.map(({ record, tag }) => addTag(record, tag)) };
  },
  removeResourceTags: ({ resourceTagIds }, session) => {
    const isRequested = matchesAnyId(resourceTagIds);
    const removedIds = removePostTags(session, isRequested);
    for (const item of mediaOfClub(session)) {
      const hasRequestedTag = item.resourceTags.some(({ resourceTagId = 0 }) => isRequested(resourceTagId));
      if (!hasRequestedTag) continue;

      refuseUnless(canChangeMedia(session, item), 'This belongs to another member');
      removedIds.push(...removeTags(item, isRequested));
    }
    return { resourceTagIds: removedIds };
  },

  initUpload: ({ fileExtension, contentType, fileSize, width, originalFileName, tags }, session) => {
    const problem = uploadProblem(contentType, fileSize);
    const kind = uploadKind(contentType) as UploadKind;
    if (problem === 'tooLarge') throw new Refusal(`Files can be up to ${maxUploadMegabytes(kind)} MB`);

    refuseUnless(!problem && kind !== 'document', 'Only pictures and videos can be uploaded');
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
    let picture: Buffer | undefined;
    if (!isVideo(item)) {
      picture = await withoutBackground(session.world, item);
    }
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

/** The app confirms each upload when the file has arrived. If this takes longer, the app was probably closed. */
const CONFIRMATION_TIMEOUT_MS = 300_000;
const WEEK_MS = 7 * DAY_MS;

/** Returns the pictures and videos that were uploaded to the club’s library. */
function libraryOf(session: Session): ClubMedia[] {
  const storage = storageOf(session.world);
  return mediaOfClub(session)
    .filter(isInLibrary)
    .map((item) => {
      const isConfirmed = !!item.mediaDirectory;
      if (isConfirmed) return item;

      const hasArrived = !!storage.find(item.originalFileLocation);
      const timeout = hasArrived ? CONFIRMATION_TIMEOUT_MS : WEEK_MS;
      const isAbandoned = Date.now() - item.created > timeout;
      // Remove the status “processing”. Otherwise, the app would show for ever that the file is being processed.
      return isAbandoned ? { ...item, thumbnailStatus: null } : item;
    });
}

/** Whether an item was uploaded to the library. Pictures that were generated from a post are stored with the post. */
const isInLibrary = ({ originalFileLocation }: ClubMedia) => !originalFileLocation.includes('/posts/');

const isVideo = ({ mimeType }: ClubMedia) => mimeType.startsWith('video/');

/** The folder in the storage that contains the item’s file and everything that is made from it. */
const folderOf = ({ originalFileLocation }: ClubMedia) =>
  originalFileLocation.replace(/\/originals\/.*$/, '');

function copyMedia({ world, userId }: Session, item: ClubMedia): ClubMedia {
  const folder = folderOf(item);
  const parentFolder = folder.slice(0, folder.lastIndexOf('/'));
  const newFolder = `${parentFolder}/${randomUUID()}`;
  storageOf(world).copyFolder(folder, newFolder);
  const fields = JSON.parse(JSON.stringify(item).replaceAll(folder, newFolder)) as ClubMedia;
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

/**
 * Members can change the pictures and videos that they have uploaded. People who manage the library can change all of
 * them.
 */
const canChangeMedia = (session: Session, { userAccountId }: ClubMedia) =>
  userAccountId === session.userId || canManageMediaOfClub(session);

/** Finds the picture or video that a request names. People who may see it may also use it in a post. */
export const media = defineRecordAccess(
  'picture or video',
  (session, id): ClubMedia | undefined => mediaOfClub(session).find(({ clubMediaId }) => clubMediaId === id),
  (session, item) => session.canActFor(item.userAccountId) || canManageMediaOfClub(session),
  { change: [(session, item) => canChangeMedia(session, item), 'This belongs to another member'] },
);

interface TaggedRecord {
  resourceTags?: ResourceTag[];
}

/** Adds a tag to a record. If somebody else has already added the same tag, returns the existing one. */
function addTag(record: TaggedRecord, tag: ResourceTag): ResourceTag {
  const { resourceTags = [] } = record;
  const existingTag = resourceTags.find(
    ({ targetType, targetId }) => targetType === tag.targetType && targetId === tag.targetId,
  );
  if (existingTag) return existingTag;

  record.resourceTags = [...resourceTags, tag];
  return tag;
}

/** Removes the requested tags from a record. Returns their ids. */
function removeTags(record: TaggedRecord, isRequested: (resourceTagId: number) => boolean): number[] {
  const { resourceTags = [] } = record;
  const removedTags = resourceTags.filter(({ resourceTagId = 0 }) => isRequested(resourceTagId));
  if (removedTags.length) {
    record.resourceTags = resourceTags.filter((tag) => !removedTags.includes(tag));
  }
  return removedTags.map(({ resourceTagId = 0 }) => resourceTagId);
}

/** Finds the picture, video or post that somebody wants to tag. People can tag only their own posts. */
function findRecordToTag(
  session: Session,
  { resourceType, resourceId }: WithUntrustedIds<ResourceTag>,
): { record: TaggedRecord; resourceId: number } {
  if (resourceType === 'CLUB_MEDIA') {
    const item = media(session, resourceId, 'change');
    return { record: item, resourceId: item.clubMediaId };
  }

  const posts = ownPosts(session);
  const postItems = posts.flatMap((post) => post.postItems);
  const ownRecords =
    resourceType === 'POST_ITEM'
      ? postItems.map((item) => ({ record: item, resourceId: item.postItemId ?? 0 }))
      : posts.map((post) => ({ record: post, resourceId: post.newsfeedPostId }));
  const requestedRecord = ownRecords.find((own) => matchesId(resourceId, own.resourceId));
  refuseUnless(requestedRecord, 'Only your own posts, pictures and videos can be tagged');
  return requestedRecord;
}

function ownPosts({ world, userId, clubRecord }: Session): ServerOnly<NewsfeedPost>[] {
  return [...feedOf(world).values()]
    .map(({ post }) => post)
    .filter(
      ({ userAccountId, addressBookId }) =>
        userAccountId === userId && addressBookId === clubRecord.addressBookId,
    );
}

/** Removes the requested tags from the person’s own posts, and from the pictures in them. */
function removePostTags(session: Session, isRequested: (resourceTagId: number) => boolean): number[] {
  const records = ownPosts(session).flatMap((post) => [post, ...post.postItems]);
  return records.flatMap((record) => removeTags(record, isRequested));
}

/**
 * Returns the tag for the copy of a picture that shows a former member. Former members can’t be tagged any more, but
 * the copy keeps the tag of the original picture.
 */
function copyTagOfFormerMember(
  session: Session,
  tag: WithUntrustedIds<ResourceTag>,
): ResourceTag | undefined {
  if (tag.resourceType !== 'CLUB_MEDIA' || tag.targetType !== 'USER_ACCOUNT') return undefined;
  const isStillMember = acceptedMembersAmong(session, [tag.targetId]).length > 0;
  if (isStillMember) return undefined;

  const existingTag = mediaOfClub(session)
    .filter((item) => canChangeMedia(session, item))
    .flatMap(({ resourceTags }) => resourceTags)
    .find(({ targetId, targetType }) => targetType === tag.targetType && matchesId(tag.targetId, targetId));
  if (!existingTag) return undefined;

  const resourceTagId = session.world.nextId('resourceTag');
  return { ...existingTag, resourceTagId, tagged: Date.now(), taggedById: session.userId };
}

/** Creates a tag for a member, team or event of this club. The name in it comes from the server’s own records. */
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
    const [taggedMember] = acceptedMembersAmong(session, [targetId]);
    const person = taggedMember && session.world.personIn(session.club, taggedMember.userAccountId);
    refuseUnless(person, 'We can’t find this member');
    const { firstName, lastName } = person;
    return { ...tag, targetId: taggedMember.userAccountId, firstName, lastName };
  }
  if (targetType === 'CONTACT_LABEL') {
    const { teamId, name: label } = team(session, targetId, 'see');
    return { ...tag, targetId: teamId, label };
  }

  refuseUnless(targetType === 'EVENT_FIXTURE', 'This doesn’t belong to this club');
  return { ...tag, targetId: event(session, targetId, 'see').eventFixtureId };
}

/** Pretends to process a picture or video, and then tells everybody who can see it that it is ready. */
function simulateProcessing(session: Session, item: ClubMedia, change: Partial<ClubMedia>) {
  const { world, club } = session;
  item.thumbnailStatus = 'processing';
  runLater(PROCESSING_MS, () => {
    // The item may have been deleted meanwhile. Then send no push, because it would bring the item back in the app.
    const isDeleted = !mediaOf(world).has(item.clubMediaId);
    if (isDeleted) return;

    const path = item.originalFileLocation;
    const previewExtension = item.originalExt === 'webm' ? 'webm' : 'mp4';
    Object.assign(item, {
      ...change,
      thumbnailStatus: 'success',
      previewFileLocations: isVideo(item) ? [{ ext: previewExtension, path }] : [],
    });
    const viewerIds = viewerIdsOf(world, club, item);
    for (const method of ['hvecDone', 'webmHvecDone'] as const satisfies Method[]) {
      world.push(method, club, { destClubMedia: item } as Push<typeof method>, viewerIds);
    }
  });
}

/** The ids of the people who can see an item in the library: its owner, and people who manage the library. */
function viewerIdsOf(world: World, club: string, item: ClubMedia): number[] {
  const { addresses } = directoryOf(world);
  const canSee = ({ userAccountId, isAdministrator, waiting, addressId }: Member) => {
    const contact = { voucherAdministrator: isAdministrator, address: addresses.get(addressId) };
    return userAccountId === item.userAccountId || (!waiting && canManageMedia(contact));
  };
  const viewers = world.members(club).filter(canSee);
  return viewers.map(({ userAccountId }) => userAccountId);
}
