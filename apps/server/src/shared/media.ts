import { randomUUID } from 'node:crypto';
import { cleanFileName, largestUpload, type UploadKind, uploadFault, uploadKind } from '@common/uploads';
import type { ClubMedia, MediaMethods } from '@common/wire/media';
import { type Handlers, insist, Refusal, type Session } from '../handlers';
import { areaState, type World } from '../world';
import { storageOf } from './storage';

/** The libraries of all clubs, by the items' ids. */
export const mediaOf = areaState(() => new Map<number, ClubMedia>());

export function newMedia(world: World, fields: Partial<ClubMedia>): ClubMedia {
  const clubMediaId = world.nextId('clubMedia');
  const item: ClubMedia = {
    clubMediaId,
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
  };
  mediaOf(world).set(clubMediaId, item);
  return item;
}

/** The folder of an item, known once its file has a place. */
export const folderOf = ({ originalFileLocation }: ClubMedia) =>
  originalFileLocation.replace(/\/originals\/.*$/, '');

export const mediaHandlers: Handlers<MediaMethods> = {
  initUpload: ({ fileExtension, contentType, fileSize, width, originalFileName, tags }, session) => {
    const fault = uploadFault(contentType, fileSize);
    const kind = uploadKind(contentType) as UploadKind;
    if (fault === 'tooLarge') throw new Refusal(`Files may have up to ${largestUpload(kind)} MB`);
    insist(!fault && kind !== 'document', 'Only pictures and videos can be uploaded');
    const extension = /^\w{1,10}$/.test(fileExtension) ? fileExtension.toLowerCase() : 'bin';
    const { dravoVoucherId } = session.clubRecord;
    // Nobody can guess the folder of another's file.
    const folder = `clubs/${dravoVoucherId}/media/${randomUUID()}`;
    const clubMedia = newMedia(session.world, {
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
    const uploadUri = storageOf(session.world).expect(clubMedia.originalFileLocation, contentType);
    return { clubMedia, uploadUri };
  },

  uploadSuccess: ({ clubMediaId, width, fileSize }, session) => {
    const item = ownItem(session, clubMediaId);
    const storage = storageOf(session.world);
    const file = storage.find(item.originalFileLocation);
    insist(file, 'The file has not arrived');
    const folder = folderOf(item);
    const isVideo = item.mimeType.startsWith('video/');
    Object.assign(item, {
      originalWidth: width > 0 ? width : item.originalWidth,
      originalSize: file.content.length || fileSize,
      totalStorageSize: storage.size(folder),
      mediaDirectory: folder,
      optimisedDirectory: `${folder}/optimised`,
      thumbnailStatus: 'success',
      previewFileLocations: isVideo ? [{ ext: item.originalExt, path: item.originalFileLocation }] : [],
    });
    return { clubMedia: item };
  },
};

function ownItem({ world, userId, clubRecord }: Session, clubMediaId: number): ClubMedia {
  const item = mediaOf(world).get(clubMediaId);
  insist(
    item?.dravoVoucherId === clubRecord.dravoVoucherId && item.userAccountId === userId,
    'There is no such upload',
  );
  return item;
}
