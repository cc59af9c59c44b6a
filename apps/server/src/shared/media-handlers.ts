/*
 * Answers the requests about a club’s media library: reading, editing, deleting, tagging,
 * uploading and processing. Most changes first get the item through `media` with 'change', then
 * alter the shared record in place and return it or a copy. An upload takes two requests:
 * `initUpload` creates the record and an address for the file, and `uploadSuccess` completes the
 * record once the file is in the storage. Deleting also has to clean up the storage, the posts and
 * the designs, which refer to the same ids.
 */
import {
  cleanFileName,
  maxUploadMegabytes,
  uploadKind,
  type UploadKind,
  uploadProblem,
} from '@common/uploads';
import type { MediaMethods } from '@common/wire/media';
import { createHash, randomUUID } from 'crypto';
import { member } from '../contacts/record-access';
import { type Handlers, Refusal, refuseUnless } from '../handlers';
import { removeMediaFromPosts } from '../newsfeed/deleted-media';
import { shopOf } from '../payments/products/shop';
import { matchesAnyId } from '../record-access';
import { removeMediaFromDesigns } from '../vimbly/posts';
import {
  canChangeMedia,
  canManageMediaOfClub,
  copyMedia,
  createMedia,
  folderOf,
  isVideo,
  libraryOf,
  MAX_CAPTION_LENGTH,
  media,
  mediaOf,
  mediaOfClub,
  replaceFile,
  simulateProcessing,
  withoutBackground,
} from './media';
import { storageOf } from './storage';
import {
  addTag,
  copyTagOfFormerMember,
  createTag,
  findRecordToTag,
  MAX_TAGS_LENGTH,
  removeNamesOfFamily,
  removePostTags,
  removeTags,
} from './tags';

export const mediaHandlers: Handlers<MediaMethods> = {
  getClubMedia: ({ known }, session) => {
    refuseUnless(canManageMediaOfClub(session), 'Only people who manage the club’s media can see all of it');
    const clubMedia = libraryOf(session);
    // The hash covers the whole library as JSON, so a different caption or order changes it. The
    // app receives it as `name` and sends it back as `known`, and if both are equal, the answer
    // leaves out the library.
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
      // A missing field keeps the old tags, while an empty text removes them: it is stored as
      // null.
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
    // Gets every item before the first one is deleted. If one of them is refused, the request ends
    // here and nothing is lost.
    const requestedItems = existingItems.map(({ clubMediaId }) => media(session, clubMediaId, 'change'));
    // Pictures of products can’t be deleted, because the products of earlier seasons may still use them.
    const productPictureIds = shopOf(session.world)(session.club).pictureIds;
    const deletedItems = requestedItems.filter(({ clubMediaId }) => !productPictureIds.has(clubMediaId));
    // Removes the record and its whole folder, including thumbnails and other versions. The posts
    // and designs follow below, with the ids of the items that are really gone.
    for (const item of deletedItems) {
      mediaOf(session.world).delete(item.clubMediaId);
      storageOf(session.world).remove(folderOf(item));
    }
    const deletedIds = new Set(deletedItems.map(({ clubMediaId }) => clubMediaId));
    removeMediaFromPosts(session, deletedIds);
    removeMediaFromDesigns(session, deletedIds);

    const keptItems = requestedItems.filter(({ clubMediaId }) => productPictureIds.has(clubMediaId));
    if (!keptItems.length) return { removedAssets: true };
    // If three items were requested and one belongs to a product, `removedAssets` is true and
    // `sold` contains that one id. If all of them belong to products, `removedAssets` is false.
    return {
      removedAssets: deletedItems.length > 0,
      sold: keptItems.map(({ clubMediaId }) => clubMediaId),
    };
  },

  addResourceTags: ({ tags }, session) => {
    const refusals: Refusal[] = [];
    const newTags = tags.flatMap((requestedTag) => {
      // This is outside the `try`, so a record that can’t be tagged fails the whole request,
      // unlike a person who can’t be.
      const { record, resourceId } = findRecordToTag(session, requestedTag);
      try {
        const tag = copyTagOfFormerMember(session, requestedTag) ?? createTag(session, requestedTag);
        return { record, tag: { ...tag, resourceId } };
      } catch (error) {
        // Only refusals are collected. Any other error is a real failure and must not be hidden by
        // the tags that worked.
        if (!(error instanceof Refusal)) throw error;
        refusals.push(error);
        return [];
      }
    });
    // Some of the people may have left the club meanwhile. The request only fails if nobody could be tagged.
    const [firstRefusal] = refusals;
    if (firstRefusal && !newTags.length) throw firstRefusal;

    // The tags are added after all of them have been checked, so a request that fails above has
    // changed no record. With three tags and one refusal, two are added and returned.
    return { tags: newTags.map(({ record, tag }) => addTag(record, tag)) };
  },
  removeResourceTags: ({ resourceTagIds }, session) => {
    const isRequested = matchesAnyId(resourceTagIds);
    const removedIds = [
      ...removeNamesOfFamily(session, isRequested),
      ...removePostTags(session, isRequested),
    ];
    for (const item of mediaOfClub(session)) {
      const hasRequestedTag = item.resourceTags.some(({ resourceTagId = 0 }) => isRequested(resourceTagId));
      // Skips untouched items before the permission is checked. Otherwise, any item of another
      // member in the library would refuse the request.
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
    // The extension becomes part of a path, so it may contain only letters, digits and
    // underscores. "JPG" becomes "jpg", while "tar.gz" becomes "bin" because of its dot.
    const extension = /^\w{1,10}$/.test(fileExtension) ? fileExtension.toLowerCase() : 'bin';
    const { dravoVoucherId } = session.clubRecord;
    // The folder has a random name, so that nobody can guess the address of a file.
    const folder = `clubs/${dravoVoucherId}/media/${randomUUID()}`;
    // The record exists before its file does. Its path has to be the one for which the upload
    // address is created below, because `uploadSuccess` looks for the file there.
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
    // The real length of the stored file takes precedence over the size that the app reports,
    // which is used only if that length is 0. A width that isn’t positive keeps the one from
    // `initUpload`.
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
    // Returns a copy, so fields that are set on the item afterwards don’t change this answer.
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
    // Set after the call above, so that no status which that call sets immediately can replace it
    // in the answer.
    item.thumbnailStatus = 'stabilizingVideo';
    return { clubMedia: { ...item } };
  },
  removeMediaBackground: async ({ clubMediaId }, session) => {
    const item = media(session, clubMediaId, 'change');
    let picture: Buffer | undefined;
    if (!isVideo(item)) {
      // Creates the new picture before the copy, so if this fails, no useless copy stays in the
      // library. A video skips this step and only gets the copy and the simulated processing.
      picture = await withoutBackground(session.world, item);
    }
    const destClubMedia = copyMedia(session, item);
    // The original keeps its background and its file. It only remembers the id of the copy, whose
    // file is replaced below.
    item.bgRemovedMediaId = destClubMedia.clubMediaId;
    if (picture) {
      replaceFile(session.world, destClubMedia, picture);
    }
    simulateProcessing(session, destClubMedia, { bgRemoved: true });
    return { clubMedia: { ...item, destClubMedia: { ...destClubMedia } } };
  },
};
