import { canManageMedia } from '@common/rights';
import { DAY_MS } from '@common/time';
import type { ClubMedia } from '@common/wire/media';
import type { Method, Push } from '@common/wire/wire';
import { randomUUID } from 'node:crypto';
import { areaState } from '../area-state';
import { runLater } from '../background';
import { directoryOf } from '../contacts/state';
import { Refusal, refuseUnless, type Session } from '../handlers';
import { defineRecordAccess } from '../record-access';
import type { Member, World } from '../world';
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
export const MAX_CAPTION_LENGTH = 2000;

/** The error for a picture that is broken or has an unknown format. It names the picture. */
export const unreadablePictureError = (name: string): Refusal =>
  new Refusal(`“${name}” can’t be read. Please choose another picture.`);

export async function withoutBackground(world: World, item: ClubMedia): Promise<Buffer> {
  const original = storageOf(world).find(item.originalFileLocation);
  refuseUnless(original, 'The file hasn’t been uploaded completely');
  return removeBackground(Buffer.from(original.content)).catch(() => {
    throw unreadablePictureError(item.originalFileName);
  });
}

/** Replaces the file of a copied picture by one with a transparent background. */
export function replaceFile(world: World, copy: ClubMedia, picture: Buffer): void {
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
export function libraryOf(session: Session): ClubMedia[] {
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

export const isVideo = ({ mimeType }: ClubMedia) => mimeType.startsWith('video/');

/** The folder in the storage that contains the item’s file and everything that is made from it. */
export const folderOf = ({ originalFileLocation }: ClubMedia) =>
  originalFileLocation.replace(/\/originals\/.*$/, '');

export function copyMedia({ world, userId }: Session, item: ClubMedia): ClubMedia {
  const folder = folderOf(item);
  const parentFolder = folder.slice(0, folder.lastIndexOf('/'));
  const newFolder = `${parentFolder}/${randomUUID()}`;
  storageOf(world).copyFolder(folder, newFolder);
  const fields = JSON.parse(JSON.stringify(item).replaceAll(folder, newFolder)) as ClubMedia;
  return createMedia(world, { ...fields, userAccountId: userId, created: Date.now(), resourceTags: [] });
}

/** The pictures and videos of this club. */
export function mediaOfClub({ world, clubRecord }: Session): ClubMedia[] {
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
export const canChangeMedia = (session: Session, { userAccountId }: ClubMedia) =>
  userAccountId === session.userId || canManageMediaOfClub(session);

/** Finds the picture or video that a request names. People who may see it may also use it in a post. */
export const media = defineRecordAccess(
  'picture or video',
  (session, id): ClubMedia | undefined => mediaOfClub(session).find(({ clubMediaId }) => clubMediaId === id),
  (session, item) => session.canActFor(item.userAccountId) || canManageMediaOfClub(session),
  { change: [(session, item) => canChangeMedia(session, item), 'This belongs to another member'] },
);

/** Pretends to process a picture or video, and then tells everybody who can see it that it is ready. */
export function simulateProcessing(session: Session, item: ClubMedia, change: Partial<ClubMedia>) {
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
