import { isDeletedMessage } from '@common/conversations';
import type { Attachment, ConversationMessage } from '@common/wire/chats';
import { randomUUID } from 'node:crypto';
import { chatsOf } from '../chats/state';
import { foldersOf } from '../club-folders/folders';
import { feedOf } from '../newsfeed/feed';
import type { World } from '../world';
import { storageOf } from './storage';

// Everybody who knows the address of a file can open it. So if something is deleted, its files have to go, too.

/** Identifies an uploaded picture, video or document. */
type UploadKey = Pick<Attachment, 'contentType' | 'contentId'>;

/** Finds the folders of an upload in the addresses of its record. Each upload has folders of its own. */
const UPLOAD_FOLDER = /(?:standard)?(?:clubs|chats)\/(?:\w+\/)*[\da-f]{8}-[\da-f-]{27}/g;

/**
 * Deletes the files of an upload after its post or document was deleted, unless something else still shows them. If they
 * were also in a deleted message, they get a new address instead.
 */
export function deleteUnusedUpload(world: World, key: UploadKey, record: object): void {
  if (isUploadShown(world, key) || moveFilesOfMessage(world, key)) return;

  for (const folder of findFolders(record)) {
    storageOf(world).remove(folder);
  }
}

/** Gives the files of a deleted message a new address, unless something else still shows them. */
export function moveFilesOfDeletedMessage(
  world: World,
  { attachments }: Pick<ConversationMessage, 'attachments'>,
): void {
  const unusedFiles = attachments.filter((attachment) => !isUploadShown(world, attachment));
  for (const file of unusedFiles) {
    moveFilesOfMessage(world, file);
  }
}

/**
 * Gives the files of a club’s document or photo a new address, because fewer people may open it than before. Returns the
 * record with the new address. If it was also sent or posted, it keeps its address, because people open it there, too.
 */
export function moveFilesOfLockedUpload<UploadRecord extends object>(
  world: World,
  key: UploadKey,
  record: UploadRecord,
): UploadRecord {
  const { sketches, sessions } = chatsOf(world);
  const wasSent = (key.contentType === 'SessionEntity' ? sessions : sketches).has(key.contentId);
  return wasSent || isPosted(world, key) ? record : moveFiles(world, record);
}

/**
 * Gives an upload that was in a message a new address. So guardians and administrators can still open it, but nobody who
 * has copied the old address. Returns false if it was never in a message.
 */
function moveFilesOfMessage(world: World, key: UploadKey): boolean {
  const { contentId, contentType } = key;
  const { all: chats, sketches, sessions } = chatsOf(world);
  const document = contentType === 'SessionEntity' ? sessions.get(contentId) : undefined;
  const picture = contentType === 'CustomPractice' ? sketches.get(contentId) : undefined;
  if (document) {
    sessions.set(contentId, moveFiles(world, document));
  } else if (picture) {
    sketches.set(contentId, moveFiles(world, picture));
  } else {
    return false;
  }

  // Devices have stored the old address, so they have to load the messages again.
  const changedAt = Date.now();
  for (const chat of chats.values()) {
    for (const { conversationMessageId } of chat.messages.filter(hasUpload(key))) {
      chat.messageChangeTimes.set(conversationMessageId, changedAt);
      chat.editedAt = changedAt;
    }
  }
  return true;
}

/** Whether a post, a message or one of the clubs’ folders still contains the upload. */
function isUploadShown(world: World, key: UploadKey): boolean {
  const { contentType, contentId } = key;
  const { sessions, media } = foldersOf(world);
  const isInFolder = contentType === 'SessionEntity' ? sessions.has(contentId) : media.has(contentId);
  if (isInFolder || isPosted(world, key)) return true;

  return [...chatsOf(world).all.values()].some(({ messages }) =>
    messages.filter(hasUpload(key)).some((message) => !isDeletedMessage(message)),
  );
}

function isPosted(world: World, { contentType, contentId }: UploadKey): boolean {
  if (contentType === 'SessionEntity') return false;

  return [...feedOf(world).values()].some(
    ({ post }) => post.deleted < 0 && post.postItems.some((item) => item.customPracticeId === contentId),
  );
}

const hasUpload =
  ({ contentType, contentId }: UploadKey) =>
  ({ attachments }: Pick<ConversationMessage, 'attachments'>): boolean =>
    attachments.some((file) => file.contentType === contentType && file.contentId === contentId);

/** Moves the files of an upload to a new random folder. Returns the record with the new addresses. */
function moveFiles<UploadRecord extends object>(world: World, record: UploadRecord): UploadRecord {
  const storage = storageOf(world);
  const newId = randomUUID();
  let text = JSON.stringify(record);
  for (const folder of findFolders(record)) {
    const newFolder = folder.slice(0, folder.lastIndexOf('/') + 1) + newId;
    storage.copyFolder(folder, newFolder);
    storage.remove(folder);
    text = text.replaceAll(folder, newFolder);
  }
  return JSON.parse(text) as UploadRecord;
}

const findFolders = (record: object): Set<string> => new Set(JSON.stringify(record).match(UPLOAD_FOLDER));
