import { isDeletedMessage } from '@common/conversations';
import type { Attachment, Conversation, ConversationMessage } from '@common/wire/chats';

/** Merges new messages into a list and sorts it. A new version of a message replaces the old one. */
export function mergeMessages(
  newMessages: readonly ConversationMessage[],
  existingMessages: readonly ConversationMessage[] = [],
): ConversationMessage[] {
  return sortBySentAsc(unionMessages(newMessages, existingMessages));
}

/**
 * Combines two lists. If both contain the same message, that of the first list is kept, with the attachments of both.
 */
export function unionMessages(
  first: readonly ConversationMessage[],
  second: readonly ConversationMessage[],
): ConversationMessage[] {
  const union: ConversationMessage[] = [];
  const positions = new MessageIndexes();
  for (const message of [...first, ...second]) {
    const index = positions.findIndex(message);
    if (index === undefined) {
      positions.add(message, union.length);
      union.push(message);
    } else {
      union[index] = mergeVersions(union[index] as ConversationMessage, message);
    }
  }
  return union;
}

/**
 * Finds the index of a message in a list. Unsent messages have no id yet, so they are found by their sender and local
 * time.
 */
class MessageIndexes {
  private readonly indexById = new Map<number, number>();
  private readonly entriesBySentLocal = new Map<number, { message: ConversationMessage; index: number }[]>();

  findIndex(message: ConversationMessage): number | undefined {
    const { conversationMessageId, sentLocal } = message;
    const index = isSent(message) ? this.indexById.get(conversationMessageId) : undefined;
    if (index !== undefined) return index;

    const entries = this.entriesBySentLocal.get(sentLocal);
    return entries?.find((entry) => isSameUnsentMessage(entry.message, message))?.index;
  }

  add(message: ConversationMessage, index: number): void {
    const { conversationMessageId, sentLocal } = message;
    if (isSent(message)) {
      this.indexById.set(conversationMessageId, index);
    }
    if (sentLocal > 0) {
      const entries = this.entriesBySentLocal.get(sentLocal) ?? [];
      entries.push({ message, index });
      this.entriesBySentLocal.set(sentLocal, entries);
    }
  }
}

/**
 * Whether an unsent message is the same as another one from the same moment. The time alone isn't enough, because
 * somebody with two devices can send two messages in the same millisecond.
 */
function isSameUnsentMessage(first: ConversationMessage, second: ConversationMessage): boolean {
  const areBothSent = isSent(first) && isSent(second);
  if (areBothSent || !isSameSender(first, second)) return false;

  const areBothUnsent = !isSent(first) && !isSent(second);
  return areBothUnsent ? !hasOtherUuid(first, second) : !hasOtherText(first, second);
}

function hasOtherUuid(first: ConversationMessage, second: ConversationMessage): boolean {
  return !!first.sendUuid && !!second.sendUuid && first.sendUuid !== second.sendUuid;
}

/** Deleted messages may come without their text, so it can't be compared. */
function hasOtherText(first: ConversationMessage, second: ConversationMessage): boolean {
  return first.message !== second.message && !isDeletedMessage(first) && !isDeletedMessage(second);
}

/**
 * Whether two messages have the same sender. Unsent messages may not have a `conversationUserId` yet, but they always
 * have a `userAccountId`.
 */
function isSameSender(first: ConversationMessage, second: ConversationMessage): boolean {
  if (first.conversationUserId === second.conversationUserId) return true;

  const isIdMissing = first.conversationUserId === -1 || second.conversationUserId === -1;
  return isIdMissing && first.userAccountId === second.userAccountId;
}

/** Fields that only exist on the device. They are kept when the server sends a new version of the message. */
const DEVICE_FIELDS = [
  'quotedMessage',
  'poll',
  'viewedMessageAcked',
  'showUnread',
  'optimisedVersion',
] as const satisfies (keyof ConversationMessage)[];

/** The size of the message on the screen. It is only kept as long as the text is the same. */
const SIZE_FIELDS = [
  'calculatedHeight',
  'calculatedChatWidth',
  'calcHeightHasImages',
] as const satisfies (keyof ConversationMessage)[];

/** Combines two versions of a message. The new version is kept, with data that only the old one has. */
function mergeVersions(
  newVersion: ConversationMessage,
  oldVersion: ConversationMessage,
): ConversationMessage {
  if (newVersion === oldVersion) return newVersion;

  // An answer from the server can be older than a push that arrived before it. So a deleted message stays deleted.
  const wasDeletedMeanwhile = isDeletedMessage(oldVersion) && !isDeletedMessage(newVersion);
  const [current, outdated] = wasDeletedMeanwhile ? [oldVersion, newVersion] : [newVersion, oldVersion];
  // A deleted message comes without its files, except for the few people who may still see them.
  const attachments = isDeletedMessage(current) ? current.attachments : mergeAttachments(current, outdated);
  const merged: ConversationMessage = { ...current, attachments };
  const hasSameText = current.deleted === outdated.deleted && current.message === outdated.message;
  const fieldsToKeep = hasSameText ? [...DEVICE_FIELDS, ...SIZE_FIELDS] : DEVICE_FIELDS;
  for (const field of fieldsToKeep) {
    const isMissing = merged[field] === undefined && outdated[field] !== undefined;
    if (isMissing) {
      Object.assign(merged, { [field]: outdated[field] });
    }
  }
  return merged;
}

/** Combines the attachments of two versions of a message. Data that was already loaded for a file is kept. */
export function mergeAttachments(
  first: Pick<ConversationMessage, 'attachments'>,
  second: Pick<ConversationMessage, 'attachments'>,
): Attachment[] {
  const merged: Attachment[] = [];
  for (const attachment of [...(first.attachments ?? []), ...(second.attachments ?? [])]) {
    const index = merged.findIndex((other) => isSameAttachment(other, attachment));
    if (index === -1) {
      merged.push(attachment);
    } else {
      merged[index] = withLoadedFile(merged[index] as Attachment, attachment);
    }
  }
  return merged;
}

const ATTACHMENT_ID_FIELDS = ['attachmentId', 'contentId', 'attachmentLocalId', 'localId'] as const;

/** Compares two attachments by the first kind of id that both of them have. */
function isSameAttachment(first: Attachment, second: Attachment): boolean {
  const idField = ATTACHMENT_ID_FIELDS.find((field) => (first[field] ?? 0) > 0 && (second[field] ?? 0) > 0);
  return !!idField && first[idField] === second[idField];
}

/** Adds the file's data from the other version of an attachment, if this version has none. */
function withLoadedFile(attachment: Attachment, otherVersion: Attachment): Attachment {
  const { sketchData, sessionData, localAttachmentImg } = otherVersion;
  const isLoaded = attachment.sketchData || attachment.sessionData;
  const isOtherLoaded = sketchData || sessionData;
  if (isLoaded || !isOtherLoaded) return attachment;
  return { ...attachment, sketchData, sessionData, localAttachmentImg };
}

/** Whether the server has received the message and given it an id. */
export const isSent = ({ conversationMessageId }: ConversationMessage) => conversationMessageId > 0;

/** Sorts messages by their ids, because clocks differ. Unsent messages have no id, so they are inserted by their time. */
export function sortBySentAsc(messages: readonly ConversationMessage[]): ConversationMessage[] {
  const sentMessages = messages
    .filter(isSent)
    .sort((first, second) => first.conversationMessageId - second.conversationMessageId);
  const uniqueMessages: ConversationMessage[] = [];
  const positions = new MessageIndexes();
  for (const message of insertUnsentMessages(sentMessages, messages)) {
    const isDuplicate = positions.findIndex(message) !== undefined;
    if (!isDuplicate) {
      positions.add(message, uniqueMessages.length);
      uniqueMessages.push(message);
    }
  }
  return updateMessageIndexes(uniqueMessages);
}

/** Takes the unsent messages from `messages`, and inserts them into `sentMessages` by their times. */
export function insertUnsentMessages(
  sentMessages: readonly ConversationMessage[],
  messages: readonly ConversationMessage[],
): ConversationMessage[] {
  const unsentMessages = messages
    .filter((message) => !isSent(message))
    .sort((first, second) => first.sentTimestamp - second.sentTimestamp);
  const result = [...sentMessages];
  for (const message of unsentMessages) {
    let index = result.length;
    while (index > 0 && (result[index - 1] as ConversationMessage).sentTimestamp > message.sentTimestamp) {
      index--;
    }
    result.splice(index, 0, message);
  }
  return updateMessageIndexes(result);
}

/**
 * Sets the index of each message. It changes the existing objects, so that unchanged messages aren't rendered again.
 */
function updateMessageIndexes(messages: ConversationMessage[]): ConversationMessage[] {
  messages.forEach((message, index) => {
    message.messageIndex = index;
  });
  return messages;
}

/** Sets `latestMessage` to the last sent message in the list, unless `latestMessage` is newer. */
export function updateLatestMessage(conversation: Conversation): Conversation {
  const latestMessage = conversation.messages.filter(isSent).at(-1);
  if (!latestMessage) return conversation;

  const latestMessageId = latestMessage.conversationMessageId;
  const isOlder = latestMessageId < (conversation.latestMessageId ?? 0);
  return isOlder ? conversation : { ...conversation, latestMessage, latestMessageId };
}
